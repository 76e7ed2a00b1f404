// A clock for measuring durations, and the date and time of day.
#pragma once

#include <cstdint>

namespace platform {

// Returns the nanoseconds since some moment in the past. This clock is never set back.
uint64_t clock_nanoseconds();

void sleep_milliseconds(uint32_t milliseconds);

// Returns the seconds since 1970, in universal time.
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
