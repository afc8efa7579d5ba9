#include "api/web_address.h"

#include <gtest/gtest.h>

namespace pexlo {

// On the right what Node's URL makes of it; empty where it refuses, or finds another scheme or a user name.
TEST(WebAddress, IsReadAsABrowserWould)
{
    const std::pair<std::string, std::string> cases[] = {
        {"HTTPS://Example.COM", "https://example.com/"},
        {" \1https://a.example/x\ty\n ", "https://a.example/xy"},
        {"http:a.example", "http://a.example/"},
        {"https:\\\\a.example\\b\\..\\c", "https://a.example/c"},
        {"https://a.example:443/", "https://a.example/"},
        {"http://a.example:00080", "http://a.example/"},
        {"http://a.example:0", "http://a.example:0/"},
        {"https://a.example:65536", ""},
        {"https://a.example:x", ""},
        {"https://a.example/a/%2E%2e/b/./c/..", "https://a.example/b/"},
        {"https://a.example//a//../ž \"<`{|%zz?ž \"'<`#ž \"'<`#",
         "https://a.example//a/%C5%BE%20%22%3C%60%7B|%zz?%C5%BE%20%22%27%3C`#%C5%BE%20%22'%3C%60#"},
        {"https://a.example?#", "https://a.example/?#"},
        {"https://příklad.example/", "https://xn--pklad-zsa96e.example/"},
        {"https://faß.example", "https://xn--fa-hia.example/"},
        {"https://Ｅ。example", "https://e.example/"},
        {"https://a%2Eb.example", "https://a.b.example/"},
        {"https://xn--a.example", ""},
        {"https://-a_b$.example.", "https://-a_b$.example./"},
        {"https://a b.example", ""},
        {"https://a%00.example", ""},
        {"https://a^b", ""},
        {"https://", ""},
        {"https://:80", ""},
        {"http://0x7f.1", "http://127.0.0.1/"},
        {"http://017700000001/", "http://127.0.0.1/"},
        {"http://1.2.3.4./", "http://1.2.3.4/"},
        {"http://1.2.3.256", ""},
        {"http://a.1", ""},
        {"http://09", ""},
        {"http://[0:0::FFFF:1.2.3.4]:8", "http://[::ffff:102:304]:8/"},
        {"http://[::1", ""},
        {"http://[::1%25eth0]", ""},
        {"https://bank.example@evil.example", ""},
        {"https://:p@ss@a.example", "https://:p%40ss@a.example/"},
        {"https://@a.example", "https://a.example/"},
        {"https://a.example\\@evil.example", "https://a.example/@evil.example"},
        {"javascript:alert(1)", ""},
        {"file:///etc/passwd", ""},
        {"mailto:a@b.example", ""},
        {"//a.example", ""},
        {"a.example", ""},
    };
    for (const auto& [text, address] : cases)
        EXPECT_EQ(normalise_web_address(text).value_or(""), address) << text;
}

}
