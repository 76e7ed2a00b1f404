/*
 * Wraps the POSIX clock, sleep and calendar calls in plain integer types.
 */
#include "platform/clock.h"

#include <cerrno>
#include <ctime>

namespace platform {

uint64_t clock_nanoseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint64_t>(now.tv_sec) * 1000000000u + static_cast<uint64_t>(now.tv_nsec);
}

void sleep_milliseconds(uint32_t milliseconds) {
    // 2500 becomes 2 s and 500000000 ns, since nanosleep rejects 1000000000 ns or more.
    timespec rest{static_cast<time_t>(milliseconds / 1000), static_cast<long>(milliseconds % 1000) * 1000000};
    // After a signal, rest holds the time still left, so the loop sleeps only that.
    while (nanosleep(&rest, &rest) != 0 && errno == EINTR) {
    }
}

int64_t time_now() { return time(nullptr); }

calendar_time to_local_time(int64_t time) {
    const time_t value = time;
    tm fields{};
    localtime_r(&value, &fields);
    // tm counts months from 0 and gives the offset in seconds: 3600 becomes 60.
    return {.year = fields.tm_year + 1900,
            .month = fields.tm_mon + 1,
            .day = fields.tm_mday,
            .hour = fields.tm_hour,
            .minute = fields.tm_min,
            .second = fields.tm_sec,
            .utc_offset = static_cast<int>(fields.tm_gmtoff / 60)};
}

} // namespace platform
