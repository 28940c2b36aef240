/*
 * Errors are immutable trees of shared nodes: an Error is one pointer to a node, and a node points
 * to those of its causes. Wrapping and joining put a new node above the old ones, so the causes
 * keep their addresses, by which they are recognised later. Texts are composed at that moment,
 * while domain, code and detail are looked up through the tree when asked for.
 */
#include "platform/Error.h"

#include <cerrno>
#include <system_error>

namespace platform {

struct Error::Node {
    std::string text;
    std::string domain;
    std::int64_t code = 0;
    std::any detail;
    std::vector<std::shared_ptr<const Node>> causes;

    /// Depth first, nearest first.
    template <class F>
    const Node* find(const F& matches) const {
        if (matches(*this)) return this;
        for (const auto& cause : causes)
            if (const Node* found = cause->find(matches)) return found;
        return nullptr;
    }
};

Error::Error(std::string text) : Error(std::move(text), std::any(), {}) {}

Error::Error(std::string domain, std::int64_t code, std::string text)
    : node_(std::make_shared<Node>(Node{std::move(text), std::move(domain), code, {}, {}})) {}

Error::Error(std::string text, std::any detail, const std::vector<Error>& causes) {
    auto node = std::make_shared<Node>(Node{std::move(text), {}, 0, std::move(detail), {}});
    for (const Error& cause : causes) node->causes.push_back(cause.node_);
    node_ = std::move(node);
}

const std::string& Error::text() const { return node_->text; }

// Falls back to the node's own domain, which is empty then, so that the reference doesn't point to
// a temporary.
const std::string& Error::domain() const {
    const Node* node = node_->find([](const Node& n) { return !n.domain.empty(); });
    return node ? node->domain : node_->domain;
}

// Goes by the domain, not the code: a code given with an empty domain is passed over.
std::int64_t Error::code() const {
    const Node* node = node_->find([](const Node& n) { return !n.domain.empty(); });
    return node ? node->code : 0;
}

bool Error::is(const Error& other) const {
    const Node& wanted = *other.node_;
    return node_->find([&](const Node& n) {
        // Without a domain only the node's address counts: two errors made separately from the
        // same text are different.
        return &n == &wanted || (!n.domain.empty() && n.domain == wanted.domain && n.code == wanted.code);
    }) != nullptr;
}

const std::any* Error::find(bool (*matches)(const std::any&)) const {
    const Node* node = node_->find([&](const Node& n) { return n.detail.has_value() && matches(n.detail); });
    return node ? &node->detail : nullptr;
}

Error wrap(std::string_view context, const Error& cause) {
    std::string text(context);
    if (!text.empty()) text += ": ";
    text += cause.text();
    return Error(std::make_shared<Error::Node>(Error::Node{std::move(text), {}, 0, {}, {cause.node_}}));
}

Error join(std::vector<Error> errors, std::string_view separator) {
    auto node = std::make_shared<Error::Node>();
    for (Error& error : errors) {
        if (!node->causes.empty()) node->text += separator;
        // Must come before the move, which leaves `error` without a node.
        node->text += error.text();
        node->causes.push_back(std::move(error.node_));
    }
    return Error(std::shared_ptr<const Error::Node>(std::move(node)));
}

Error posixError(int number) { return Error("posix", number, std::generic_category().message(number)); }

Error lastPosixError(std::string_view context) { return wrap(context, posixError(errno)); }

} // namespace platform
