/*
 * Runs redacted() over short texts in the forms secrets take, such as plain pairs, JSON, escaped
 * JSON and headers, and then over very long ones.
 */
#include "KRLog/Redaction.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(RedactionTest, TakesSecretsOut) {
    // Harmless neighbours should stay readable, so x=1 survives behind a token in a query. An
    // unquoted password has no clear end, and the rest of that text goes with it. A token cut off
    // before its closing quote is still removed.
    const std::pair<std::string, std::string> cases[] = {
        {"nothing secret: 5", "nothing secret: 5"},
        {"a password=x1 and more", "a password=[REDACTED]"},
        {R"(PASSWORD: "x1")", R"(password: "[REDACTED]")"},
        {R"({"password" : "hunter2"})", R"({"password":"[REDACTED]"})"},
        {R"({"email":"a@b.example","id":5})", R"({"email":"[REDACTED]":5})"},
        {R"({\"username\":\"bob\"})", R"({\"username\":\"[REDACTED]\"})"},
        {R"({"oldPassword":"a\"b","userEmail" : "c","id":5})",
         R"({"oldPassword":"[REDACTED]","userEmail":"[REDACTED]","id":5})"},
        {R"({"token":"aa.bb.cc","id":5})", R"({"token":"[REDACTED]","id":5})"},
        {R"({ "renewToken" : "plain \"x\" text", "id":5})", R"({ "renewToken":"[REDACTED]", "id":5})"},
        {R"(token: "aa.bb.cc")", R"(token: "[REDACTED]")"},
        {"GET /?token=aa&x=1", "GET /?token=[REDACTED]&x=1"},
        {R"({\"token\":\"aa bb\",\"id\":5})", R"({\"token\":[REDACTED],\"id\":5})"},
        {R"({"token":"cut off here)", R"({"token":[REDACTED])"},
        {R"({"token":12345,"id":5})", R"({"token":[REDACTED],"id":5})"},
        {R"({"token":{"value":"aa"}})", R"({"token":[REDACTED])"},
        {"token: Bearer aa", "token: [REDACTED]"},
        {R"("Authorization: Bearer aa.bb.cc")", R"("Authorization: Bearer [REDACTED]")"},
        {"Authorization: Bearer aa.bb.cc\nAccept: */*", "Authorization: Bearer [REDACTED]\nAccept: */*"},
        {R"({"Authorization":"Bearer aa_b="})", R"({"Authorization":"Bearer [REDACTED]"})"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(redacted(text), expected) << text;
}

TEST(RedactionTest, LongTextsKeepNoSecret) {
    const std::string secret(1'000'000, 's');
    // Three letters are needed in the search, because the key "password" itself contains "ss".
    for (std::string start : {"{\"token\":\"", "password=", "{\"email\" : \"", "token=\\\""})
        EXPECT_EQ(redacted(start + secret + "\"}").find("sss"), std::string::npos) << start;
    std::string escaped = "{\"token\":\"";
    // Each round adds a letter and an escape, so the value has 300,000 backslashes to step over
    // before its closing quote.
    for (int i = 0; i < 300'000; ++i) escaped += "s\\n";
    EXPECT_EQ(redacted(escaped + "\"}").find("s\\ns"), std::string::npos);
}
