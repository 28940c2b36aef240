// tellun-authority FOLDER: makes the two roots of a test installation.

#include "peer/authority/Authority.h"

#include <iostream>

int main(int count, char** arguments) {
    if (count != 2) {
        std::cerr << "usage: tellun-authority FOLDER\n";
        return 2;
    }
    auto authority = peer::Authority::make();
    auto saved = authority ? authority->save(arguments[1]) : platform::fail(authority.error());
    if (!saved) std::cerr << saved.error().text() << "\n";
    return saved ? 0 : 1;
}
