#include "platform/clock.h"

#include <cerrno>
#include <ctime>

namespace platform {

namespace {

calendar_time from_tm(const tm& fields) {
    return {fields.tm_year + 1900, fields.tm_mon + 1, fields.tm_mday, fields.tm_hour,
            fields.tm_min,         fields.tm_sec,     fields.tm_wday, static_cast<int>(fields.tm_gmtoff / 60)};
}

} // namespace

uint64_t clock_nanoseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint64_t>(now.tv_sec) * 1000000000u + static_cast<uint64_t>(now.tv_nsec);
}

uint32_t tick_count() { return static_cast<uint32_t>(clock_nanoseconds() / 1000000u); }

void sleep_milliseconds(uint32_t milliseconds) {
    timespec rest{static_cast<time_t>(milliseconds / 1000), static_cast<long>(milliseconds % 1000) * 1000000};
    while (nanosleep(&rest, &rest) != 0 && errno == EINTR) {
    }
}

int64_t time_now() { return time(nullptr); }

calendar_time to_local_time(int64_t time) {
    const time_t value = time;
    tm fields{};
    localtime_r(&value, &fields);
    return from_tm(fields);
}

calendar_time to_universal_time(int64_t time) {
    const time_t value = time;
    tm fields{};
    gmtime_r(&value, &fields);
    return from_tm(fields);
}

int64_t from_calendar_time(const calendar_time& time) {
    tm fields{};
    fields.tm_year = time.year - 1900;
    fields.tm_mon = time.month - 1;
    fields.tm_mday = time.day;
    fields.tm_hour = time.hour;
    fields.tm_min = time.minute;
    fields.tm_sec = time.second;
    return timegm(&fields) - time.utc_offset * int64_t{60};
}

} // namespace platform
