/*
 * Keeps a calendar date and time with its zone, and converts it from and to ISO and PDF date
 * texts. The fields hold the time as read in the zone, so UTC is that time minus the zone;
 * compare, toUTC and toLocalTime all shift it through addMinutes. A month or day of 0 means that
 * this part is unknown, and the writers then stop early unless asked for the full form. The
 * lenient fromPDFFile tries the ISO reader first, then tidies the text and hands it to the strict
 * fromPDFString, which also serves as its range check.
 */
#include "controller/values/edltime.h"

#include "controller/text/numbertext.h"
#include "platform/clock.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <tuple>

namespace DIZ {

namespace {

using Data = IEDLTime::Data;

int daysInMonth(int year, int month) {
    // 2000 and 2024 have a 29th of February, 1900 has not.
    if (month == 2)
        return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0) ? 29 : 28;
    return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

// The sign covers both parts: -05:30 is -330.
int zoneMinutes(const Data& time) { return time.zoneSign * (time.zoneHours * 60 + time.zoneMinutes); }

// Zones reach a day at most, so one change of the month is enough.
Data addMinutes(Data time, int minutes) {
    const int sum = time.hour * 60 + time.minute + minutes;
    // Division in C++ rounds towards zero, but days must round down: a sum of -30 gives -1 day and
    // leaves 1410 minutes, which is 23:30.
    const int days = sum >= 0 ? sum / 1440 : -((1439 - sum) / 1440);
    const int left = sum - days * 1440;
    time.hour = uint16_t(left / 60);
    time.minute = uint16_t(left % 60);

    int day = time.day + days;
    if (day > daysInMonth(time.year, time.month)) {
        day -= daysInMonth(time.year, time.month);
        // The year must change before the month, because it depends on the old month. 31 December
        // 23:30 plus 60 minutes becomes day 32, then 1 January of the next year.
        time.year += time.month >= 12;
        time.month = time.month >= 12 ? 1 : time.month + 1;
    } else if (day < 1 && days < 0) {
        time.year -= time.month <= 1;
        time.month = time.month <= 1 ? 12 : time.month - 1;
        // The month is already the previous one here, as its length is what counts: one day before
        // 1 March 2024 is day 0 + 29.
        day += daysInMonth(time.year, time.month);
    }
    time.day = uint16_t(day);
    return time;
}

void setUniversalZone(Data& time) {
    time.zoneSign = 1;
    time.zoneHours = time.zoneMinutes = 0;
}

void setZone(Data& time, int minutes) {
    // The sign is kept apart from the sizes, so -330 becomes -1, 5 and 30. An offset of 0 counts
    // as positive.
    time.zoneSign = minutes < 0 ? -1 : 1;
    time.zoneHours = uint16_t(std::abs(minutes) / 60);
    time.zoneMinutes = uint16_t(std::abs(minutes) % 60);
}

// Reads two digits. Returns false, and leaves the value, when their number is outside the limits.
bool readTwoDigits(const char*& text, int least, int most, uint16_t& value) {
    // The text must end with a zero: it fails the first test, so nothing behind it is read. The
    // casts are needed because isdigit is undefined for negative values.
    if (!std::isdigit(uint8_t(text[0])) || !std::isdigit(uint8_t(text[1])))
        return false;
    const int number = (text[0] - '0') * 10 + (text[1] - '0');
    if (number < least || number > most)
        return false;
    value = uint16_t(number);
    text += 2;
    return true;
}

} // namespace

bool IEDLTime::init(CClassParams* params) {
    // The cast gives null for a null pointer and for parameters of another type; the present date
    // then stays.
    const auto* data = dynamic_cast<const Data*>(params);
    if (data)
        m_data = *data;
    return data != nullptr;
}

bool IEDLTime::setYear(uint16_t year) {
    if (year < 1 || year > 10000)
        return false;
    m_data.year = year;
    return true;
}

bool IEDLTime::setMonth(uint16_t month) {
    if (month < 1 || month > 12)
        return false;
    m_data.month = month;
    return true;
}

bool IEDLTime::setDay(uint16_t day) {
    if (day < 1 || day > 31)
        return false;
    m_data.day = day;
    return true;
}

bool IEDLTime::setTime(uint16_t hour, uint16_t minute, uint16_t second, uint16_t millisecond, int16_t zoneSign,
                       uint16_t zoneHours, uint16_t zoneMinutes) {
    // All checks come before the first assignment, so a refused time leaves the old one whole.
    if (hour > 23 || minute > 59 || second > 59 || (zoneSign != 1 && zoneSign != -1) || zoneHours > 23 ||
        zoneMinutes > 59)
        return false;
    m_data.hour = hour;
    m_data.minute = minute;
    m_data.second = second;
    m_data.millisecond = millisecond;
    m_data.zoneSign = zoneSign;
    m_data.zoneHours = zoneHours;
    m_data.zoneMinutes = zoneMinutes;
    return true;
}

void IEDLTime::getTime(uint16_t& hour, uint16_t& minute, uint16_t& second, uint16_t& millisecond, int16_t& zoneSign,
                       uint16_t& zoneHours, uint16_t& zoneMinutes) const {
    // Values are matched by position, so both lists must keep the same order.
    std::tie(hour, minute, second, millisecond, zoneSign, zoneHours, zoneMinutes) =
        std::tie(m_data.hour, m_data.minute, m_data.second, m_data.millisecond, m_data.zoneSign, m_data.zoneHours,
                 m_data.zoneMinutes);
}

CEDLString IEDLTime::toISOString() const {
    const Data& t = m_data;
    char text[80];
    // An unknown month hides the day as well, and the text is just the year.
    if (t.month == 0) {
        dizSprintf(text, sizeof text, "%04d", t.year);
        return text;
    }
    if (t.day == 0) {
        dizSprintf(text, sizeof text, "%04d-%02d", t.year, t.month);
        return text;
    }
    int length = dizSprintf(text, sizeof text, "%04d-%02d-%02d", t.year, t.month, t.day);
    // Midnight in UTC is written as a bare date, while midnight at +01:00 gets its time and zone.
    if (!(t.hour || t.minute || t.second || t.millisecond || t.zoneHours || t.zoneMinutes))
        return text;
    length += dizSprintf(text + length, sizeof text - length, "T%02d:%02d:%02d", t.hour, t.minute, t.second);
    if (t.millisecond)
        length += dizSprintf(text + length, sizeof text - length, ".%d", t.millisecond);
    if (t.zoneHours || t.zoneMinutes)
        dizSprintf(text + length, sizeof text - length, "%c%02d:%02d", t.zoneSign < 0 ? '-' : '+', t.zoneHours,
                   t.zoneMinutes);
    else
        dizSprintf(text + length, sizeof text - length, "Z");
    return text;
}

bool IEDLTime::fromISOString(const CEDLString& text) {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, fraction = 0, zoneHours = 0, zoneMinutes = 0;
    char mark = 0, sign = '+';
    // The length selects the form: 4 for a year, 7 for a year and month, 10 for a full date.
    // Anything longer must have a T right after the date.
    if (text.size() == 4) {
        if (std::sscanf(text.c_str(), "%4d", &year) != 1)
            return false;
    } else if (text.size() == 7) {
        if (std::sscanf(text.c_str(), "%4d-%2d", &year, &month) != 2)
            return false;
    } else if (text.size() == 10) {
        if (std::sscanf(text.c_str(), "%4d-%2d-%2d", &year, &month, &day) != 3)
            return false;
    } else {
        if (text.size() <= 10 || std::sscanf(text.c_str(), "%4d-%2d-%2d%c", &year, &month, &day, &mark) != 4 ||
            mark != 'T')
            return false;
        CEDLString time = text.substr(text.find('T') + 1);
        // Hours and minutes are required, but with a Z the hour alone will do, as in T10Z.
        int needed = 2;
        if (time.ends_with('Z')) {
            time.pop_back();
            needed = 1;
        } else if (const size_t zone = time.find_last_of("+-"); zone != time.npos) {
            // The standard also has zones such as +0200 and +02.
            const char* const format = time.find(':', zone) == time.npos ? "%c%2d%2d" : "%c%2d:%2d";
            // The sign and the hours must be there; minutes that are absent, as in +02, stay 0.
            if (std::sscanf(time.c_str() + zone, format, &sign, &zoneHours, &zoneMinutes) < 2)
                return false;
            // The zone is removed so that only the clock time is left to scan.
            time.resize(zone);
        }
        if (std::sscanf(time.c_str(), "%2d:%2d:%2d.%3d", &hour, &minute, &second, &fraction) < needed)
            return false;
    }
    // Collecting the parts apart from m_data keeps the old date when the text can't be read.
    Data read;
    read.year = uint16_t(year);
    read.month = uint16_t(month);
    read.day = uint16_t(day);
    read.hour = uint16_t(hour);
    read.minute = uint16_t(minute);
    read.second = uint16_t(second);
    read.millisecond = uint16_t(fraction);
    read.zoneSign = sign == '-' ? -1 : 1;
    read.zoneHours = uint16_t(zoneHours);
    read.zoneMinutes = uint16_t(zoneMinutes);
    m_data = read;
    return true;
}

CEDLString IEDLTime::toPDFString(bool full) const {
    const Data& t = m_data;
    char text[80];
    int length = dizSprintf(text, sizeof text, "D:%04d", t.year);
    // The full form writes unknown parts as 00 instead of stopping, and fromPDFFile depends on
    // that.
    if (!full && t.month == 0)
        return text;
    length += dizSprintf(text + length, sizeof text - length, "%02d", t.month);
    if (!full && t.day == 0)
        return text;
    length += dizSprintf(text + length, sizeof text - length, "%02d", t.day);
    if (!full && !(t.hour || t.minute || t.second))
        return text;
    length += dizSprintf(text + length, sizeof text - length, "%02d%02d%02d", t.hour, t.minute, t.second);
    // The short form uses Z for UTC, the full form +00'00'.
    if (!full && !(t.zoneHours || t.zoneMinutes))
        dizSprintf(text + length, sizeof text - length, "Z");
    else
        dizSprintf(text + length, sizeof text - length, "%c%02d'%02d'", t.zoneSign < 0 ? '-' : '+', t.zoneHours,
                   t.zoneMinutes);
    return text;
}

bool IEDLTime::fromPDFString(const CEDLString& string) {
    const char* text = string.c_str();
    if (*text == 'D') {
        if (text[1] != ':')
            return false;
        text += 2;
    }
    // The year is read as two pairs, 20 and 24 for 2024.
    uint16_t century, rest;
    if (!readTwoDigits(text, 0, 99, century) || !readTwoDigits(text, 0, 99, rest))
        return false;

    Data read;
    // Parts that are left out keep their defaults, so D:2024 means 1 January.
    read.month = read.day = 1;
    const struct {
        uint16_t& value;
        int least, most;
    } parts[] = {
        {read.month, 1, 12}, {read.day, 1, 31}, {read.hour, 0, 23}, {read.minute, 0, 59}, {read.second, 0, 59}};
    for (const auto& part : parts) {
        // The first character that is no digit ends the date and starts the zone. A single digit
        // left over fails in readTwoDigits.
        if (!std::isdigit(uint8_t(*text)))
            break;
        if (!readTwoDigits(text, part.least, part.most, part.value))
            return false;
    }

    const char zone = *text;
    if (zone) {
        if (zone != '+' && zone != '-' && zone != 'Z')
            return false;
        ++text;
        // Both zone parts need a closing apostrophe here: +05'30' passes and +05'30 doesn't.
        // readZone adds what is lacking.
        if (*text && (!readTwoDigits(text, 0, 23, read.zoneHours) || *text++ != '\''))
            return false;
        if (*text && (!readTwoDigits(text, 0, 59, read.zoneMinutes) || *text++ != '\''))
            return false;
        // Digits after a Z are checked but have no effect.
        if (zone == 'Z')
            setUniversalZone(read);
        else if (zone == '-')
            read.zoneSign = -1;
    }
    // Comparing with the full size refuses leftovers, including text behind an embedded zero.
    if (text != string.c_str() + string.size())
        return false;
    // setYear goes first, so that the year 0000 is refused before anything is stored.
    return setYear(uint16_t(century * 100 + rest)) && setMonth(read.month) && setDay(read.day) &&
           setTime(read.hour, read.minute, read.second, 0, read.zoneSign, read.zoneHours, read.zoneMinutes);
}

// Returns the zone that follows a date's digits in the form of fromPDFString. Its separators vary: +0530, -5'00,
// +05:30.
static CEDLString readZone(std::string_view text) {
    const size_t sign = text.find_first_of("+-");
    if (sign == text.npos)
        return {};
    CEDLString zone(1, text[sign]);
    text.remove_prefix(sign + 1);
    for (int part = 0; part < 2; ++part) { // hours and minutes
        // At most two digits belong to a part, and a missing one is filled with zeros. For -5'00
        // the first part has one digit and becomes 05', the second is 00', which together give
        // -05'00'.
        const size_t digits = std::min({text.find_first_not_of("0123456789"), text.size(), size_t(2)});
        zone += CEDLString(2 - digits, '0') + CEDLString(text.substr(0, digits)) + '\'';
        text.remove_prefix(digits);
        // One separator is skipped, whatever it is. In +0530 a digit follows directly, so nothing
        // is dropped.
        if (!text.empty() && !std::isdigit(uint8_t(text[0])))
            text.remove_prefix(1);
    }
    return zone;
}

bool IEDLTime::fromPDFFile(const CEDLString& text) {
    // Some writers use the form of XML, with a blank for the T.
    constexpr size_t dateSize = std::size("2000-01-01") - 1;
    if (text.size() >= dateSize) {
        CEDLString iso = text;
        if (iso[dateSize] == ' ')
            iso[dateSize] = 'T';
        // The full form matters: a month of 0 is written as 00 and refused, whereas the short form
        // would stop at the year and be read back as 1 January. The PDF form has no fraction, so
        // milliseconds end up as 0.
        if (fromISOString(iso))
            return fromPDFString(toPDFString(true)); // This checks the ranges.
    }
    // Blanks between D: and the digits are skipped; if nothing else follows, the search finds no
    // start.
    const size_t start = text.starts_with("D:") ? text.find_first_not_of(' ', 2) : 0;
    if (start == text.npos)
        return false;
    const size_t end = std::min(text.find_first_not_of("0123456789", start), text.size());
    const CEDLString digits = text.substr(start, end - start), zone = readZone(std::string_view(text).substr(end));
    constexpr size_t daySize = 8, secondSize = 14;
    // The rest of 2024-2-29 is no zone.
    if (digits.size() < daySize && end < text.size())
        return false;
    // A time that is wrong, such as 24:00, doesn't cost the date.
    size_t size = std::min(digits.size() & ~size_t(1), secondSize);
    // Each failure drops the last pair. 20240229240000 fails with 14, 12 and 10 digits because of
    // hour 24, then succeeds with 8 as a plain date.
    for (; !fromPDFString(digits.substr(0, size) + zone); size -= 2) {
        // With no time left to drop, the zone may be what is wrong, so the last attempt goes
        // without it.
        if (size <= daySize)
            return fromPDFString(digits.substr(0, size));
    }
    return true;
}

int32_t IEDLTime::compare(const IEDLTime& other) const {
    // Both times are moved to UTC first, so 10:00+02:00 equals 08:00Z.
    const Data a = addMinutes(m_data, -zoneMinutes(m_data));
    const Data b = addMinutes(other.m_data, -zoneMinutes(other.m_data));
    const auto fields = [](const Data& t) {
        // The tuple holds references, so a and b have to outlive the comparisons. Fields are
        // compared from the year down, and the first difference decides.
        return std::tie(t.year, t.month, t.day, t.hour, t.minute, t.second, t.millisecond);
    };
    if (fields(a) == fields(b))
        return 0;
    return fields(a) < fields(b) ? -1 : 1;
}

void IEDLTime::setToNow() {
    const platform::calendar_time now = platform::to_local_time(platform::time_now());
    m_data.year = uint16_t(now.year);
    m_data.month = uint16_t(now.month);
    m_data.day = uint16_t(now.day);
    m_data.hour = uint16_t(now.hour);
    m_data.minute = uint16_t(now.minute);
    m_data.second = uint16_t(now.second);
    m_data.millisecond = 0;
    setZone(m_data, now.utc_offset);
}

void IEDLTime::toUTC() {
    // The shift must come first, because it needs the zone that the next call clears. 00:30+01:00
    // on 1 March 2024 becomes 23:30 on 29 February.
    m_data = addMinutes(m_data, -zoneMinutes(m_data));
    setUniversalZone(m_data);
}

void IEDLTime::toLocalTime() {
    const int offset = platform::to_local_time(platform::time_now()).utc_offset;
    // Leaving the old zone and entering the new one is a single shift: from +01:00 to +02:00 adds
    // 120 - 60 = 60 minutes.
    m_data = addMinutes(m_data, offset - zoneMinutes(m_data));
    setZone(m_data, offset);
}

} // namespace DIZ
