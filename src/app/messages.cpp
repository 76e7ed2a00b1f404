#include "app/messages.h"

#include "controller/edlerror.h"
#include "controller/textencoding.h"
#include "controller/losses.h"

#include <cstdio>

std::string describeException() {
    try {
        throw;
    } catch (const DIZ::IEDLError& error) {
        const DIZ::CEDLWString text = error.getFormattedMessage(DIZ::getDIZErrorMessage(error.getErrorCode()));
        return "Exception thrown: " + DIZ::dizWideToUtf8String(text);
    } catch (const std::exception& error) {
        return std::string("std::exception thrown: ") + error.what();
    } catch (...) {
        return "Unknown exception thrown";
    }
}

int exitCodeOfException() {
    try {
        throw;
    } catch (const DIZ::IEDLError& error) {
        // The system keeps the low 8 bits; none of them set would read as success.
        return error.getErrorCode() & 0xff ? error.getErrorCode() : 1;
    } catch (...) {
        return 1;
    }
}

void printMessage(const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }

void printLosses(const std::string& heading, const DIZ::CLossReport& losses) {
    for (const std::string& line : losses.describe())
        printMessage(heading + line);
}

void CElapsedTimer::stop() {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_start;
    std::printf("ElapsedTime::%s %f\n", m_name, elapsed.count());
}
