/*
 * Checks CUri with two tables: texts with the parts they split into, and pairs of base and
 * reference with the URI they resolve to. partsOf flattens a CUri into one string, so that a whole
 * result compares at once. Authority and query are not in that string. They show only in whether
 * the text is valid and in where the path begins and ends.
 */
#include "common/support/uri.h"

#include <gtest/gtest.h>

using namespace DIZ;

namespace {

// "scheme|path|fragment", or "invalid".
CEDLString partsOf(const CUri& uri) {
    if (!uri.isValid())
        return "invalid";
    // An absent part leaves its string empty, because the getters then change nothing. So "#5"
    // gives "||5".
    CEDLString scheme, path, fragment;
    uri.getScheme(scheme);
    uri.getPath(path);
    uri.getFragment(fragment);
    return scheme + "|" + path + "|" + fragment;
}

} // namespace

TEST(Uri, parsing) {
    const struct {
        const char *text, *parts;
    } cases[] = {
        {"/Documents/1/FixedDocument.fdoc", "|/Documents/1/FixedDocument.fdoc|"},
        {"x:/a/b?q#f/?", "x|/a/b|f/?"},
        {"x:/", "x|/|"},
        {" x:y", "x|y|"},
        {"\tx:y", "invalid"},
        {"a:b:c", "a|b:c|"},
        {"a/b:c", "|a/b:c|"},
        {":a", "invalid"},
        {"", "||"},
        {"#5", "||5"},
        {"a b", "invalid"},
        {"100%25", "|100%25|"},
        {"100%2", "invalid"},
        {"http://me:pw@host.org:80/p", "http|/p|"},
        {"http://[FE80::1]:8/p", "http|/p|"},
        {"http://[fe80::1.2.3.4]/p", "http|/p|"},
        {"http://[1:2:3:4:5:6:7:8]", "http||"},
        {"http://[1:2:3:4:5:6:7:8:9]", "invalid"},
        {"http://[1::2::3]", "invalid"},
        {"http://[1:2:3:4:5:6:7:]", "invalid"},
        {"http://[v1.a:b]/", "http|/|"},
        {"http://h:8x/", "invalid"},
        {"http://a@b@c/", "invalid"},
        {"file:///a/b", "file|/a/b|"},
        {"\xC3\xA4", "invalid"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(partsOf(CUri(c.text)), c.parts) << c.text;
}

TEST(Uri, resolving) {
    const struct {
        const char *base, *reference, *uri;
    } cases[] = {
        {"/Documents/1/FixedDocument.fdoc", "Pages/1.fpage", "/Documents/1/Pages/1.fpage"},
        {"/Documents/1/Pages/1.fpage", "../Resources/Font.odttf", "/Documents/1/Resources/Font.odttf"},
        {"/a/b?q", "#5", "/a/b?q#5"},
        {"/a/b?q", "?", "/a/b?q"},
        {"/a/b", "/a/b/../c/./d", "/a/c/d"},
        {"/a/b", "../../../x/.", "/x/"},
        {"http://h/a/b", "c?d", "http://h/a/c?d"},
        {"http://h/a/b", "//g/./c", "http://g/c"},
        {"http://h/a/b", "x:y/../z", "x:/z"},
        {"file:///a/b", "c", "file:/a/c"},
        {"a b", "c/../d", "c/../d"}, // no base to stand on
    };
    for (const auto& c : cases) {
        // The base is parsed on its own first. "a b" is invalid as a base, so "c/../d" stands
        // alone and keeps its dots.
        const CUri uri(c.reference, CUri(c.base));
        CEDLString text;
        EXPECT_TRUE(uri.getString(text));
        EXPECT_EQ(text, c.uri) << c.base << " + " << c.reference;
        EXPECT_EQ(uri.getReference(), c.reference);
        // Parsing the resolved text again must give the same parts, so the ranges that resolving
        // leaves behind have to match the new text.
        EXPECT_EQ(partsOf(CUri(text)), partsOf(uri));
    }
}
