#pragma once
// The header fields of an HTTP request or response, whatever version carries them.

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace platform::http {

/// Fields in the order they were added; a name may have several values. Names are kept in canonical form
/// and found in any letter case.
class Headers {
public:
    struct Field {
        std::string name;
        std::string value;
        friend bool operator==(const Field&, const Field&) = default;
    };

    Headers() = default;
    Headers(std::initializer_list<Field> fields) {
        for (const Field& field : fields) add(field.name, field.value);
    }

    void add(std::string_view name, std::string value);
    /// Replaces all earlier values of the name.
    void set(std::string_view name, std::string value);
    void remove(std::string_view name);

    bool contains(std::string_view name) const;
    /// The first value; "" when there is none.
    std::string get(std::string_view name) const;
    std::vector<std::string> values(std::string_view name) const;

    auto begin() const { return fields_.begin(); }
    auto end() const { return fields_.end(); }
    bool empty() const { return fields_.empty(); }

    friend bool operator==(const Headers&, const Headers&) = default;

private:
    std::vector<Field> fields_;
};

/// "content-type" as "Content-Type"; a text that is no token stays as it is.
std::string canonicalName(std::string_view name);
/// "Content-Type" as "content-type", the form in which HTTP/2 and HTTP/3 carry names.
std::string lowerCaseName(std::string_view name);

/// One or more characters that a method or a field name may have.
bool isToken(std::string_view text);
/// No control character but the tab: safe to send as a field's value.
bool isFieldValue(std::string_view text);

/// "Not Found" for 404; "" for a number without a standard phrase.
std::string_view reasonPhrase(int status);

} // namespace platform::http
