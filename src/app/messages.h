// What the program tells its user.
#pragma once

#include <chrono>
#include <string>

namespace DIZ {
class CLossReport;
}

// The message of the exception being handled.
std::string describeException();
// The same for a page that can't be written: why, in a user's words, and then the message in one line.
std::string describePageFailure();
// And the program's exit code for it: never 0.
int exitCodeOfException();

// One line, whole, also when several threads write.
void printMessage(const std::string& line);

// A line for each kind of loss, such as "Page 3: 2 images are damaged and were drawn in part".
void printLosses(const std::string& heading, const DIZ::CLossReport& losses);

// Prints how long something took.
class CElapsedTimer {
public:
    explicit CElapsedTimer(const char* name) : m_name(name) {}
    void stop();

private:
    const char* m_name;
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};
