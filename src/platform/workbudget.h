// The work that a page may take, or reading a job up to its next page. Documents can repeat what they hold: a few
// kilobytes of forms, macros or patterns within each other stand for more marks than can ever be drawn.
//
// Work is counted where it is done, and never foretold from the document's structure: most of what repeats is clipped
// away, shared or kept. No clock is asked, so that every machine and every number of threads gives the same picture.
// A budget begins with some minutes of work and grows with the input and the page, so that no sound document spends it.
//
//     work_budget budget(bytes_of_the_input, pixels_of_the_page);
//     if (!budget.spend(work_budget::per_mark + pixels * work_budget::per_pixel))
//         ... // The page has failed.
//
// Whoever draws hands the budget on in the context. Some rules keep the result whole and the same everywhere:
// - Each band has a budget for the whole page, and all bands together may spend no more than one of them. Each tells
//   the others now and then, and at its end, what it has done. So the page fails if the sum is too much, in whatever
//   order threads take the bands.
// - The sum leaves out what one band does for all, and what is kept only while a band is drawn.
// - A spent budget is an error of the page, not of a mark: nobody leaves out one mark for it and goes on. An engine
//   returns what stops the page, and its host asks `is_spent` to tell this error from others. The SDK's is
//   errTooMuchWork.
// - The machine or `ulimit -v` refuses memory. What stays in memory has a higher price here, so that a few kilobytes
//   don't fill a machine before their work is found to have no end.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>

namespace platform {

class work_budget {
public:
    // A unit is about a nanosecond of work. Prices are those of the cheapest work of each kind; what takes longer costs
    // a multiple.
    static constexpr uint64_t per_byte = 10;    // of data that are read again, decoded or copied
    static constexpr uint64_t per_pixel = 1;    // that is written by itself; in plain areas many are written at once
    static constexpr uint64_t per_mark = 1'000; // a path, a picture, a run of text, or a node that holds others
    // What stays in memory until the page or the job is finished costs more: minutes of it are a few gigabytes.
    static constexpr uint64_t per_kept_byte = 50;
    static constexpr uint64_t per_kept_mark = 20'000; // with its place in the page model
    // Each byte of the input makes room for so much. A byte of a compressed picture may stand for a thousand samples.
    static constexpr uint64_t room_per_byte = 10'000;

    explicit work_budget(uint64_t input_bytes = 0, uint64_t pixels = 0);

    // Returns false when the budget doesn't suffice. From then on it is spent.
    [[nodiscard]] bool spend(uint64_t units) {
        if (units < m_left - m_tell_at) {
            m_left -= units;
            return true;
        }
        return spend_and_tell(units);
    }
    // Spends units for what one band does for all, such as decoding a picture. Each counts it as if it were alone, or
    // the price would depend on the number of threads. So it isn't part of the page's sum.
    [[nodiscard]] bool spend_on_shared(uint64_t units) {
        if (units >= m_left)
            return spend_and_tell(units);
        m_left -= units;
        m_told -= units;
        m_tell_at -= std::min(units, m_tell_at);
        return true;
    }
    // Spends units for what is kept while the page is drawn. That is about as much at any resolution, so the room that
    // pixels make doesn't pay for it.
    [[nodiscard]] bool spend_on_kept(uint64_t units) {
        if (units >= m_left_to_keep)
            return spend_and_tell(m_left);
        m_left_to_keep -= units;
        return spend_on_shared(units);
    }
    bool is_spent() const { return m_is_spent; }
    uint64_t left() const { return m_left; }
    // From now on, counts this band's work together with that of the page's others. The document's bytes make room for
    // many marks, but not for what is kept: each thread does so by itself.
    void share(std::shared_ptr<std::atomic<uint64_t>> work_of_page, uint64_t input_bytes);
    // Tells the other bands what this one has done. Returns false if the budget is spent.
    [[nodiscard]] bool settle() { return !is_spent() && spend_and_tell(0); }
    // Lets a job that has spent its budget put out what it had finished before. It counts as spent all the same.
    void make_room_for_end() {
        constexpr uint64_t ten_seconds = 10'000'000'000;
        if (!m_is_spent)
            return;
        m_left = m_left_to_keep = ten_seconds;
        m_of_page = nullptr;
    }
    // Leaves no more than these units.
    void cut_to(uint64_t units) {
        if (units < m_left)
            static_cast<void>(spend_on_shared(m_left - units));
        m_left_to_keep = std::min(m_left_to_keep, units);
    }
    // Makes room for input that wasn't known at the beginning.
    void add_input(uint64_t bytes);

private:
    bool spend_and_tell(uint64_t units);

    uint64_t m_left, m_left_to_keep;
    bool m_is_spent = false;
    // These serve a band. It adds its work to the page's sum whenever no more than m_tell_at units are left.
    std::shared_ptr<std::atomic<uint64_t>> m_of_page;
    uint64_t m_most = 0; // The sum stays below this.
    uint64_t m_told = 0; // This was left when the band last told of its work.
    uint64_t m_tell_at = 0;
};

// Some work is done far below whoever has the budget, such as calculating the colours of an image's row when that is
// read. While a scope lives, such work of this thread counts in its budget. Whoever made the scope asks the budget
// afterwards whether that was too much.
class work_scope {
public:
    explicit work_scope(work_budget& budget);
    ~work_scope();
    work_scope(const work_scope&) = delete;
    work_scope& operator=(const work_scope&) = delete;

    // Without a scope, nobody counts.
    static void count(uint64_t units);
    // Returns the budget of this thread's innermost scope, or null.
    static const work_budget* budget();

private:
    work_budget* const m_outer;
};

// Returns how many bytes of memory may be taken for what a document's reader makes of a source of this size. A sound
// page of a few megabytes needs no more than 100 bytes for each of its own. But a few kilobytes that were compressed
// well, or a program of one line, can ask for all memory that there is.
uint64_t most_memory_for(uint64_t source_bytes);
// Does so for the pages of a program. Its few lines may paint each point of a picture by itself, and it took the time
// to do so for each mark, so that only the machine's memory or `ulimit -v` bounds them.
uint64_t most_memory_for_program(uint64_t source_bytes);

} // namespace platform
