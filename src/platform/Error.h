#pragma once
// Failures as values. Every fallible function of the project returns Result<T>; no exception crosses a
// module's border.

#include <any>
#include <cstdint>
#include <expected>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace platform {

/// A failure: a text, an optional domain and code, an optional typed detail, and the errors that caused it.
/// Copies share their identity, so an error that was wrapped can still be recognised:
///
///     inline const Error ErrClosed{"closed"};
///     return fail(wrap("read header", ErrClosed));   // text() == "read header: closed"
///     if (e.is(ErrClosed)) …
///
/// Cheap to copy; safe to share between threads.
class Error {
public:
    explicit Error(std::string text);
    Error(std::string domain, std::int64_t code, std::string text);

    /// An error that carries a typed value, to be had back with `as<T>()`. It is also all of `causes`, whose
    /// texts are not added.
    template <class T>
    static Error with(T detail, std::string text, const std::vector<Error>& causes = {}) {
        return Error(std::move(text), std::any(std::move(detail)), causes);
    }

    /// The whole text, the causes' texts included.
    const std::string& text() const;

    /// Domain and code of the nearest error in the chain that has them; "" and 0 when none has.
    const std::string& domain() const;
    std::int64_t code() const;

    /// True when this error, or one that it wraps, is `other` (or a copy of it), or has its domain and code.
    bool is(const Error& other) const;

    /// The nearest detail of type T in the chain; null when there is none.
    template <class T>
    const T* as() const {
        return std::any_cast<T>(find([](const std::any& a) { return a.type() == typeid(T); }));
    }

    friend Error wrap(std::string_view context, const Error& cause);
    friend Error join(std::vector<Error> errors, std::string_view separator);

private:
    struct Node;
    explicit Error(std::shared_ptr<const Node> node) : node_(std::move(node)) {}
    Error(std::string text, std::any detail, const std::vector<Error>& causes);
    const std::any* find(bool (*matches)(const std::any&)) const;

    std::shared_ptr<const Node> node_;
};

/// "context: text of the cause"; an empty context adds no text.
Error wrap(std::string_view context, const Error& cause);

/// Several errors as one; each can still be recognised. `errors` must not be empty.
Error join(std::vector<Error> errors, std::string_view separator = "\n");

template <class T = void>
using Result = std::expected<T, Error>;

/// For `return fail("no such key");` in a function that returns a Result.
inline std::unexpected<Error> fail(Error error) { return std::unexpected<Error>(std::move(error)); }
inline std::unexpected<Error> fail(std::string text) { return fail(Error(std::move(text))); }
inline std::unexpected<Error> fail(std::string_view context, const Error& cause) { return fail(wrap(context, cause)); }

/// The error of the last system call: "text of errno", domain "posix", code errno.
Error posixError(int number);
/// "context: text of errno", for errno as it stands.
Error lastPosixError(std::string_view context);

} // namespace platform
