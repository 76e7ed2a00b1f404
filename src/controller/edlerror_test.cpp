/*
 * Checks how errors become text, how throwError records its place and parameters, and which errors
 * attempt() swallows. The expected texts include the place prefix and the spaces that the
 * formatting leaves, so a change to the layout in CEDLError shows up here.
 */
#include "controller/attempt.h"

#include <gtest/gtest.h>

using namespace DIZ;

TEST(EDLError, fillsItsText) {
    CEDLError error(0, nullptr, 0);
    error.setParameter(0, "a");
    error.setParameter(2, u"c");
    // Six is the first index past the end. Neither this call nor the next may change a parameter.
    error.setParameter(6, "no");
    error.setParameter(-1, "no");
    // A parameter that was never set leaves nothing, hence the two spaces in "a  c". Places above
    // %6 give '?', while %0, %a and a final '%' are copied as they stand.
    struct {
        const char16_t *text, *message;
    } cases[] = {
        {u"File %1 not found", u"File a not found"},
        {u"%1 %2 %3", u"a  c"},
        {u"%7%9%A%Z", u"????"},
        {u"%0%a%%1%", u"%0%a%a%"},
    };
    for (auto c : cases)
        EXPECT_EQ(error.getFormattedMessage(c.text), c.message);
}

TEST(EDLError, describesItselfForLogs) {
    CEDLError error(17, "controller/edlvector", 12);
    EXPECT_STREQ(error.what(), "DIZ error [controller/edlvector:12] 17");
    // The second parameter stays hidden until the first one is set.
    error.setParameter(1, 5);
    EXPECT_STREQ(error.what(), "DIZ error [controller/edlvector:12] 17");
    error.setParameter(0, 0.5);
    EXPECT_STREQ(error.what(), "DIZ error [controller/edlvector:12] 17 with parameters: 0.500000 5 ");
    // The byte 0xff never occurs in UTF-8, so the place is left out. The temporary error lives
    // until the comparison is done, and with it the text of what().
    EXPECT_STREQ(CEDLError(-3, "\xff", 1).what(), "DIZ error -3");
}

TEST(EDLError, knowsItsTexts) {
    EXPECT_EQ(getDIZErrorMessage(errFileNotFound), u"File %1 not found");
    EXPECT_EQ(getDIZErrorMessage(1035), u"Multiple CoreProperty relationships");
    for (int unknown : {0, 3, 3000, -1})
        EXPECT_EQ(getDIZErrorMessage(unknown), u"");
}

TEST(EDLError, isThrownWithItsPlaceAndParameters) {
    int line = 0;
    try {
        // The default arguments of ErrorSite take the line of the throwError call, so that call
        // must stay directly below this one.
        line = __LINE__ + 1;
        throwError(errXMLParser, "part.xml", 3, int64_t(1) << 40, CEDLWString(u"\u00e9"));
    } catch (const std::exception& caught) {
        // The catch is by std::exception, so the cast also shows that the interface can be reached
        // from there.
        auto* error = dynamic_cast<const IEDLError*>(&caught);
        ASSERT_NE(error, nullptr);
        EXPECT_EQ(error->getErrorCode(), 1019);
        CEDLWString place = u"[controller/edlerror_test:" + CEDLWString(3, u'0') + u"] ";
        for (int i = 2, rest = line; i >= 0; --i, rest /= 10)
            place[place.size() - 5 + size_t(i)] = char16_t(u'0' + rest % 10);
        if (line < 100)
            place.erase(place.size() - 5, 1);
        EXPECT_EQ(error->getFormattedMessage(getDIZErrorMessage(1019)),
                  place + u"XML Parser Error in part.xml at line:3, column:1099511627776 \u00e9");
    }
    try {
        // 0xc3 starts a sequence of two bytes, but 0x28 can't continue one.
        throwError(errGeneral, "\xc3\x28");
    } catch (const IEDLError& error) {
        EXPECT_TRUE(
            error.getFormattedMessage(u"%1").ends_with(u"<CEDLError parameter not convertible to wide string>"));
    }
}

TEST(Attempt, damageCostsOnlyTheResult) {
    const auto failWith = [](int32_t code) { return [code]() -> int { throwError(code); }; };
    EXPECT_EQ(attempt([] { return 7; }), 7);
    // A swallowed error gives the zero value of the result type; for a function without a result,
    // attempt() tells by a bool whether it got through.
    EXPECT_EQ(attempt(failWith(errImageDecode)), 0);
    EXPECT_TRUE(attempt([] {}));
    EXPECT_FALSE(attempt([] { throwError(errImageDecode); }));
    // These three concern more than one damaged part, so they must reach the caller.
    for (const int32_t fatal : {errPanic, errAborted, errOutOfMemory})
        EXPECT_THROW(attempt(failWith(fatal)), IEDLError) << fatal;
}
