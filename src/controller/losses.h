// What a page loses on its way from the file to the output, collected so that it can be told in plain lines.
//
// Whoever has to leave something out calls reportLoss and goes on. Whoever wants to know puts a CLossScope around the
// work: the losses of that thread then go to its report.
//
//     constexpr CLossKind lostFont{"font is missing", "fonts are missing"};
//     reportLoss(lostFont, "Arial"); // 1 font is missing (Arial)
//
// An input that reads ahead of the page that is asked for, or keeps what it has read for later pages, collects into a
// report of its own and calls repeat() whenever it hands that content out.
#pragma once

#include <cstdint>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace DIZ {

// A kind of loss is the text that follows the count in a line, in words that a user understands. Without `many`, `one`
// is a whole sentence that is shown without a count. The texts must outlive all reports.
struct CLossKind {
    const char* one;
    const char* many;
};

// All formats share these kinds. The others are declared where they are reported.
inline constexpr CLossKind lossImageLeftOut{"image is damaged and was left out",
                                            "images are damaged and were left out"};
inline constexpr CLossKind lossImageInPart{"image is damaged and was drawn in part",
                                           "images are damaged and were drawn in part"};
inline constexpr CLossKind lossOfProfile{"colour profile is damaged and was ignored",
                                         "colour profiles are damaged and were ignored"};
inline constexpr CLossKind lossOfLook{"Something could not be drawn as it should be", nullptr};

// Several threads may add to one report.
class CLossReport {
public:
    // A loss with a name or an identity is counted once, however often it is met. Names are shown, identities aren't.
    void add(CLossKind kind, std::string_view name = {}, uint64_t identity = 0);
    bool isEmpty() const;
    // Returns one line for each kind, in the order in which they were first met: "2 images are damaged and were left
    // out".
    std::vector<std::string> describe() const;
    // Reports everything once more, to the scope of the calling thread.
    void repeat() const;
    // Adds everything to another report, and counts as no new loss of the thread.
    void addTo(CLossReport& report) const;

private:
    struct CEntry {
        CLossKind kind;
        uint64_t anonymous = 0;
        std::set<std::string, std::less<>> names;
        std::set<uint64_t> identities;
    };
    CEntry& findEntryLocked(CLossKind kind);

    mutable std::mutex m_lock;
    std::vector<CEntry> m_entries;
};

// While it lives, the losses of this thread go to the report, and not to that of the scope around it.
class CLossScope {
public:
    explicit CLossScope(CLossReport* report); // With null, the losses are discarded.
    ~CLossScope();
    CLossScope(const CLossScope&) = delete;
    CLossScope& operator=(const CLossScope&) = delete;

    // Returns the report of the calling thread, or null. Work that is handed to another thread takes it along.
    static CLossReport* getCurrent();

private:
    CLossReport* const m_outer;
};

void reportLoss(CLossKind kind, std::string_view name = {});
// Counts `thing` only once. This serves losses that every band of a page meets again.
void reportLossOf(CLossKind kind, const void* thing);
// This number grows with every loss of the calling thread. What was made while it grew must not be reused without
// reporting the loss again.
uint64_t countReportedLosses();
uint64_t countReportedLosses(CLossKind kind);

} // namespace DIZ
