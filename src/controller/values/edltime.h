// IEDLTime: a date and time with its zone, as PDF and XML write it.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

namespace DIZ {

class IEDLTime : public IEDLObject {
public:
    static constexpr CClassID classID{"a788d388-bf46-61cd-3098-9ea2b9f82c72"};

    // The zone tells how far local time is ahead of universal time: sign * (hours, minutes). Month or day is 0 when the
    // text that was read ended before it.
    struct Data : CClassParams {
        uint16_t year = 0, month = 0, day = 0;
        uint16_t hour = 0, minute = 0, second = 0;
        uint16_t millisecond = 0; // A text gives up to three digits after the point, which are taken as they stand.
        int16_t zoneSign = 1;     // It is 1 or -1.
        uint16_t zoneHours = 0, zoneMinutes = 0;
    };

    const CClassID& getClassID() const override { return classID; }
    bool init(CClassParams* params) override;

    // Each setter refuses values that no calendar has, but doesn't check them against the other fields.
    bool setYear(uint16_t year); // 1 to 10000
    bool setMonth(uint16_t month);
    bool setDay(uint16_t day);
    bool setTime(uint16_t hour, uint16_t minute, uint16_t second, uint16_t millisecond, int16_t zoneSign,
                 uint16_t zoneHours, uint16_t zoneMinutes);
    uint16_t getYear() const { return m_data.year; }
    uint16_t getMonth() const { return m_data.month; }
    uint16_t getDay() const { return m_data.day; }
    void getTime(uint16_t& hour, uint16_t& minute, uint16_t& second, uint16_t& millisecond, int16_t& zoneSign,
                 uint16_t& zoneHours, uint16_t& zoneMinutes) const;
    const Data& getData() const { return m_data; }

    CEDLString toISOString() const;
    bool fromISOString(const CEDLString& text);
    // Returns a text like "D:20240229123000+05'30'". Unless full is set, trailing fields of zero are left out.
    CEDLString toPDFString(bool full) const;
    // Earlier fields may have changed when this fails.
    bool fromPDFString(const CEDLString& text);
    // Reads the date of a file as far as it can be understood. Writers have many forms of their own.
    bool fromPDFFile(const CEDLString& text);

    // Returns -1, 0 or 1 when this time is earlier, equal or later, taking the zones into account.
    int32_t compare(const IEDLTime& other) const;
    bool equals(const IEDLTime& other) const { return compare(other) == 0; }

    void setToNow();
    void toUTC();
    void toLocalTime(); // Converts to the zone that this machine has now.

private:
    Data m_data;
};

} // namespace DIZ
