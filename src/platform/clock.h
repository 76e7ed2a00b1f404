// Time: for measuring, and the day and hour.
#pragma once

#include <cstdint>

namespace platform {

// Since some moment in the past; never set back.
uint64_t clock_nanoseconds();

void sleep_milliseconds(uint32_t milliseconds);

// Seconds since 1970, universal time.
int64_t time_now();

struct calendar_time {
    int year = 1970;
    int month = 1; // 1 to 12
    int day = 1;   // 1 to 31
    int hour = 0;
    int minute = 0;
    int second = 0;
    int utc_offset = 0; // minutes east of universal time
};

calendar_time to_local_time(int64_t time);

} // namespace platform
