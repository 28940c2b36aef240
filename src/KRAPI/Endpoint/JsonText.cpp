#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane {

std::string jsonText(const coding::Json& json) {
    std::string text;
    // A slash can only stand inside a text.
    for (char c : json.dump(-1, ' ', true, coding::Json::error_handler_t::replace)) {
        if (c == '/') text += '\\';
        text += c;
    }
    return text;
}

} // namespace kestovane
