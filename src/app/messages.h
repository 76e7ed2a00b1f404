// What the program tells its user.
#pragma once

#include <chrono>
#include <string>

// The message of the exception being handled.
std::string describeException();
// And the program's exit code for it: never 0.
int exitCodeOfException();

// One line, whole, also when several threads write.
void printMessage(const std::string& line);

// Prints how long something took.
class CElapsedTimer {
public:
    explicit CElapsedTimer(const char* name) : m_name(name) {}
    void stop();

private:
    const char* m_name;
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};
