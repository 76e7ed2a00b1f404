/*
 * Checks how date texts are read, written, compared and moved between zones. The strict PDF
 * reader, the lenient reader for dates from files and the ISO reader each get their own texts, and
 * what they stored is judged mostly by writing it out again. The zone test then converts times and
 * checks that they still name the same moment.
 */
#include "controller/values/edltime.h"

#include <gtest/gtest.h>

using namespace DIZ;

namespace {

shared_ptr<IEDLTime> timeFromISO(const char* text) {
    shared_ptr<IEDLTime> time = new CRCObjectSingle<IEDLTime>;
    EXPECT_TRUE(time->fromISOString(text)) << text;
    return time;
}

} // namespace

// A missing month or day is written as 01, so "D:2024" gives "D:20240101". The brief form writes a
// zero zone as Z and the full form as +00'00'. Zone minutes may be absent, as in -05', but when
// given they need their closing apostrophe here. Digits after Z are accepted and ignored.
TEST(EDLTime, pdfDates) {
    const struct {
        const char *read, *brief, *full; // null: refused
    } cases[] = {
        {"D:2024", "D:20240101", "D:20240101000000+00'00'"},
        {"202402", "D:20240201", "D:20240201000000+00'00'"},
        {"D:20240229123000+05'30'", "D:20240229123000+05'30'", "D:20240229123000+05'30'"},
        {"D:20240229123000-05'", "D:20240229123000-05'00'", "D:20240229123000-05'00'"},
        {"D:20240229123000Z", "D:20240229123000Z", "D:20240229123000+00'00'"},
        {"D:20240229123000Z02'00'", "D:20240229123000Z", "D:20240229123000+00'00'"},
        {"D:20240229123000+05'30", nullptr, nullptr},
        {"D:20240229123000+24'00'", nullptr, nullptr},
        {"D:202413", nullptr, nullptr},
        {"D:2024011", nullptr, nullptr},
        {"D:202", nullptr, nullptr},
        {"D:0000", nullptr, nullptr},
        {"D2024", nullptr, nullptr},
        {"D:2024 ", nullptr, nullptr},
        {"", nullptr, nullptr},
    };
    for (const auto& c : cases) {
        shared_ptr<IEDLTime> time = new CRCObjectSingle<IEDLTime>;
        // A fatal check, so that a text refused by mistake isn't formatted afterwards.
        ASSERT_EQ(time->fromPDFString(c.read), c.brief != nullptr) << c.read;
        if (c.brief) {
            EXPECT_EQ(time->toPDFString(false), c.brief);
            EXPECT_EQ(time->toPDFString(true), c.full);
        }
    }
}

// Unlike the strict reader, this one takes a zone without apostrophes, a one-digit zone hour and
// ISO forms with a space for the T. A bad month still refuses the whole text, while hour 24 reads
// as 00:00 of the same day.
TEST(EDLTime, datesOfFilesAreReadAsFarAsTheyGo) {
    const struct {
        const char *text, *full; // null: refused
    } cases[] = {
        {"D:20240229123000+05'30'", "D:20240229123000+05'30'"},
        {"D:20240229123000+05'30", "D:20240229123000+05'30'"},
        {"20240229123000+0530", "D:20240229123000+05'30'"},
        {"D:20240229123000.5 +05:30", "D:20240229123000+05'30'"},
        {"D:20240229123000-5'00'", "D:20240229123000-05'00'"},
        {"D:20240229123000-08", "D:20240229123000-08'00'"},
        {"D: 20240229123000z", "D:20240229123000+00'00'"},
        {"D:20240229240000Z", "D:20240229000000+00'00'"},
        {"D:2024", "D:20240101000000+00'00'"},
        {"2024-02-29 12:30:00", "D:20240229123000+00'00'"},
        {"2024-02-29T12:30:00-08:00", "D:20240229123000-08'00'"},
        {"2024-02-29", "D:20240229000000+00'00'"},
        {"2024-2-29", nullptr},
        {"D:2024-02-29", nullptr},
        {"2024-13-29T12:30:00Z", nullptr},
        {"D:20241329123000", nullptr},
        {"2/29/2024 12:30", nullptr},
        {"today", nullptr},
        {"D:", nullptr},
        {"", nullptr},
    };
    for (const auto& c : cases) {
        shared_ptr<IEDLTime> time = new CRCObjectSingle<IEDLTime>;
        ASSERT_EQ(time->fromPDFFile(c.text), c.full != nullptr) << c.text;
        if (c.full)
            EXPECT_EQ(time->toPDFString(true), c.full) << c.text;
    }
}

// Month and day stay 0 when absent, which lets "2024" come back without them. Once a time is
// given, seconds and zone are always written: "T10:20" becomes "T10:20:00Z".
TEST(EDLTime, isoDatesComeBackAsTheyWere) {
    for (const char* text : {"2024", "2024-03", "2024-03-05", "2024-03-05T10:20:30.25-04:00", "2024-03-05T10:20:00Z",
                             "2024-03-05T00:00:00+01:00"})
        EXPECT_EQ(timeFromISO(text)->toISOString(), text);
    EXPECT_EQ(timeFromISO("2024-03-05T10:20")->toISOString(), "2024-03-05T10:20:00Z");
    EXPECT_EQ(timeFromISO("2024-03-05T10:20:30-0430")->toISOString(), "2024-03-05T10:20:30-04:30");
    EXPECT_EQ(timeFromISO("2024-03-05T10:20:30+02")->toISOString(), "2024-03-05T10:20:30+02:00");
    // Digits after the third are dropped.
    EXPECT_EQ(timeFromISO("2024-03-05T10:20:30.123456789Z")->toISOString(), "2024-03-05T10:20:30.123Z");
    shared_ptr<IEDLTime> time = new CRCObjectSingle<IEDLTime>;
    // One object can serve all of these, since only the refusal is checked.
    for (const char* text : {"", "20x4-03-05", "2024-03-05 10:20:30", "2024-03-05T", "2024-03-05T10+01:00"})
        EXPECT_FALSE(time->fromISOString(text)) << text;
}

// Universal time is local time minus the zone: 00:30 at +01:00 is 23:30 the day before. With
// -23:59, 20:00 becomes 43:59, which is 19:59 on the next day. The February rows cover both a leap
// year and a common one.
TEST(EDLTime, zonesCrossDaysMonthsAndYears) {
    const struct {
        const char *local, *universal;
    } cases[] = {
        {"2024-01-01T00:30:00+01:00", "2023-12-31T23:30:00Z"}, {"2024-03-01T01:00:00+02:00", "2024-02-29T23:00:00Z"},
        {"2023-02-28T23:00:00-02:00", "2023-03-01T01:00:00Z"}, {"2023-12-31T20:00:00-23:59", "2024-01-01T19:59:00Z"},
        {"2024-06-15T12:00:00+05:45", "2024-06-15T06:15:00Z"},
    };
    for (const auto& c : cases) {
        const auto local = timeFromISO(c.local), universal = timeFromISO(c.universal);
        EXPECT_TRUE(local->equals(*universal)) << c.local;
        local->toUTC();
        EXPECT_EQ(local->toISOString(), c.universal);
        // The result depends on the zone of the machine, so it is compared as a moment and not as
        // text.
        local->toLocalTime();
        EXPECT_TRUE(local->equals(*universal)) << c.local;
    }
    EXPECT_EQ(timeFromISO("2024-01-01")->compare(*timeFromISO("2024-01-02")), -1);

    const auto now = timeFromISO("2024");
    now->setToNow();
    EXPECT_EQ(now->compare(*timeFromISO("2024")), 1);
    EXPECT_EQ(now->getClassID(), IEDLTime::classID);
}

// The sign is kept apart from the zone's hours and minutes, so -04:45 reads as -1, 4, 45 and not
// as two negative numbers.
TEST(EDLTime, fieldsCanBeReadOneByOne) {
    const auto time = timeFromISO("2024-03-05T10:20:30.250-04:45");
    EXPECT_EQ(std::make_tuple(time->getYear(), time->getMonth(), time->getDay()), std::make_tuple(2024, 3, 5));
    uint16_t hour, minute, second, millisecond, zoneHours, zoneMinutes;
    int16_t zoneSign;
    time->getTime(hour, minute, second, millisecond, zoneSign, zoneHours, zoneMinutes);
    EXPECT_EQ(std::make_tuple(hour, minute, second, millisecond, zoneSign, zoneHours, zoneMinutes),
              std::make_tuple(10, 20, 30, 250, -1, 4, 45));
}
