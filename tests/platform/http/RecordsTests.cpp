#include "platform/http/Request.h"

#include <gtest/gtest.h>

using namespace platform::http;

TEST(HeadersTest, NamesMatchInAnyLetterCase) {
    Headers headers{{"content-TYPE", "a"}, {"x-y", "1"}, {"X-Y", "2"}};
    EXPECT_EQ(headers.begin()->name, "Content-Type");
    EXPECT_EQ(headers.get("X-y"), "1");
    EXPECT_EQ(headers.values("x-Y"), (std::vector<std::string>{"1", "2"}));
    headers.set("x-y", "3");
    headers.remove("Content-type");
    EXPECT_EQ(headers, (Headers{{"X-Y", "3"}}));
    EXPECT_EQ(canonicalName("not a token"), "not a token");
}

TEST(UrlTest, TakesTextsApartAndPutsThemTogether) {
    struct {
        std::string text, hostname, port, uri;
    } cases[] = {
        {"https://a.example:17000/connect?x=1#f", "a.example", "17000", "/connect?x=1"},
        {"https://user:p%40ss@[::1]:443", "::1", "443", "/"},
        {"https://[fe80::1]/a%20b", "fe80::1", "", "/a%20b"},
        {"/only/a:path", "", "", "/only/a:path"},
    };
    for (const auto& c : cases) {
        auto url = Url::parse(c.text);
        ASSERT_TRUE(url) << c.text;
        EXPECT_EQ(url->text(), c.text);
        EXPECT_EQ(url->hostname(), c.hostname);
        EXPECT_EQ(url->port(), c.port);
        EXPECT_EQ(url->requestUri(), c.uri);
    }
    for (std::string bad : {"https://a b/", "https://a/\r\nHost: b", "https://a:x/", "https://a/%2", "https://a/%zz"})
        EXPECT_FALSE(Url::parse(bad)) << bad;
}

TEST(UrlTest, QueriesComeOutSortedAndMerged) {
    Url url = *Url::parse("https://a/?x=1&name=old&x=2&%zz=bad");
    url.setQueryValues({{"name", "a b&c"}, {"b", "ü"}});
    EXPECT_EQ(url.query, "b=%C3%BC&name=a+b%26c&x=1&x=2");
}
