#include "app/messages.h"

#include "app/filekind.h"

#include "controller/edlerror.h"
#include "controller/streams/tempstore.h"
#include "controller/text/textencoding.h"
#include "controller/losses.h"

#include <cstdio>
#include <algorithm>
#include <new>

// The first parameter of an error, which its own text may leave out.
static std::string getParameter(const DIZ::IEDLError& error) {
    const size_t placeLength = error.getFormattedMessage(u"").size();
    return DIZ::dizWideToUtf8String(error.getFormattedMessage(u"%1").substr(placeLength));
}

static std::string quoteException() {
    try {
        throw;
    } catch (const DIZ::IEDLError& error) {
        DIZ::CEDLWString text = DIZ::getDIZErrorMessage(error.getErrorCode());
        // Many texts are as general as "Bad arguments". What the thrower knew then says more.
        if (text.find(u"%1") == text.npos && !getParameter(error).empty())
            text += u": %1";
        text = error.getFormattedMessage(text);
        // The TIFF encoder has an error of its own for rows that can't be written.
        const bool cannotWrite = error.getErrorCode() == DIZ::errWrite ||
                                 std::string_view(error.what()).find("Error writing TIFF") != std::string_view::npos;
        return "Exception thrown: " + DIZ::dizWideToUtf8String(text) + (cannotWrite ? " (the disk may be full)" : "");
    } catch (const std::exception& error) {
        return std::string("std::exception thrown: ") + error.what();
    } catch (...) {
        return "Unknown exception thrown";
    }
}

std::string describeException() {
    std::string message = quoteException();
    // A PostScript program may have printed anything before the error that the engine tells.
    const size_t headEnd = message.find('\n'), error = message.rfind("%%[ Error: ");
    if (error != message.npos && error > headEnd)
        message.erase(headEnd + 1, error - headEnd - 1);
    std::replace(message.begin(), message.end(), '\n', ' ');
    message.erase(message.find_last_not_of(' ') + 1);
    return message;
}

static std::string explainException() {
    constexpr const char* memoryShortage = "There is not enough memory for the page";
    try {
        throw;
    } catch (const DIZ::IEDLError& error) {
        switch (error.getErrorCode()) {
        case DIZ::errPageTooLarge:
            return "The page is too large at this resolution";
        case DIZ::errPageNotFound:
            return "The page is missing from the file";
        case DIZ::errMissingResource:
        case DIZ::errZipEntryNotFound:
            return "The page needs something that the package lacks, or has in an unknown format: " +
                   getParameter(error);
        case DIZ::errRead:
            return "The page could not be read";
        case DIZ::errAborted:
            return "The work was interrupted";
        case DIZ::errOutOfMemory:
            return memoryShortage;
        case DIZ::errTooMuchWork:
            return "The page takes too much work or memory to draw";
        default: {
            // The engine names its errors in the text alone.
            const std::string_view text = error.what();
            if (text.find("Out of Memory") != std::string_view::npos)
                return memoryShortage;
            return text.find("execstackoverflow") != std::string_view::npos
                       ? "The page's content is nested too deeply"
                       : "The page is damaged, or holds something that can't be drawn";
        }
        }
    } catch (const std::bad_alloc&) {
        return memoryShortage;
    } catch (...) {
        return "The page could not be drawn";
    }
}

// Empty while there was room for all temporary files.
static std::string describeStoreFailure(DIZ::IEDLTempStore& store) {
    try {
        store.requireNoRefusalsSince(0);
        return {};
    } catch (...) {
        return "The page needs more temporary files than there is room for (" + describeException() + ")";
    }
}

std::string describeEncodingFailure(DIZ::IEDLTempStore& store) {
    const std::string storeFailure = describeStoreFailure(store);
    return storeFailure.empty() ? describeException() : storeFailure;
}

std::string describePageFailure(DIZ::IEDLTempStore& store) {
    if (std::string storeFailure = describeStoreFailure(store); !storeFailure.empty())
        return storeFailure;
    return explainException() + " (" + describeException() + ")";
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

// Whether the error tells that a package is damaged where it lists its documents and pages.
static bool isOfDamagedPackage(int errorCode) {
    switch (errorCode) {
    case DIZ::errContentType:
    case DIZ::errDeflate:
    case DIZ::errMissingAttribute:
    case DIZ::errMissingPart:
    case DIZ::errPart:
    case DIZ::errXMLParser:
        return true;
    default:
        return false;
    }
}

int reportFailure(const std::string& sourcePath) {
    printMessage(describeException());
    const int exitCode = exitCodeOfException();
    if (const std::string wrongContent = describeWrongContent(sourcePath); !wrongContent.empty())
        printMessage(wrongContent);
    else if (exitCode == DIZ::errOpenPDF)
        printMessage(sourcePath + " is too damaged to be opened");
    else if (isOfDamagedPackage(exitCode))
        printMessage(sourcePath + " is damaged and could not be read to its end");
    return exitCode;
}

void printMessage(const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }

void printLosses(const std::string& heading, const DIZ::CLossReport& losses) {
    std::vector<std::string> lines = losses.describe();
    std::ranges::sort(lines); // The threads of a page meet them in any order.
    for (const std::string& line : lines)
        printMessage(heading + line);
}

void CElapsedTimer::stop() {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_start;
    std::printf("ElapsedTime::%s %f\n", m_name, elapsed.count());
}
