// These functions word what the program tells its user.
#pragma once

#include <chrono>
#include <string>

namespace DIZ {
class CLossReport;
class IEDLTempStore;
} // namespace DIZ

// Returns the message of the exception that is being handled.
std::string describeException();
// These do the same for a page that can't be encoded, or can't be drawn. Once the temporary store was full, that is the
// reason of every failure. For drawing, the line gives the reason in a user's words, then the message.
std::string describeEncodingFailure(DIZ::IEDLTempStore& store);
std::string describePageFailure(DIZ::IEDLTempStore& store);
// Returns the program's exit code for the exception that is being handled. It is never 0.
int exitCodeOfException();
// Prints the message of the exception that has ended the program, and whether the source isn't what its name says.
// Returns the exit code.
int reportFailure(const std::string& sourcePath);

// Writes one line to the standard error stream. Lines of different threads don't mix.
void printMessage(const std::string& line);

// Prints a line for each kind of loss, such as "Page 3: 2 images are damaged and were drawn in part".
void printLosses(const std::string& heading, const DIZ::CLossReport& losses);

// This stopwatch starts when it is made. Each call of stop prints the time since then to the standard output.
class CElapsedTimer {
public:
    explicit CElapsedTimer(const char* name) : m_name(name) {}
    void stop();

private:
    const char* m_name;
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};
