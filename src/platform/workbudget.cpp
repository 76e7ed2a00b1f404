/*
 * Keeps budgets of work as 64-bit counts of the units left. A budget starts with a base amount
 * plus room for input and pixels. What the inline functions of the header can't settle by a
 * subtraction ends in `spend_and_tell`, which also adds a band's work to the page's sum, once
 * `share` has given it one. A thread-local pointer leads `work_scope::count` to the innermost
 * budget of its thread.
 */
#include "platform/workbudget.h"

#include "platform/environment.h"
#include "platform/memory.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace platform {

static constexpr uint64_t room_per_pixel = 5'000; // It may lie below hundreds of translucent marks.
static constexpr uint64_t two_minutes = 120'000'000'000;
static constexpr uint64_t most = 1ULL << 60; // The sum of a few of these doesn't overflow.

// The count is limited before the multiplication, so the product stays at or below `most` even for
// UINT64_MAX bytes.
static uint64_t room_for(uint64_t count, uint64_t room_for_each) {
    return std::min(count, most / room_for_each) * room_for_each;
}

static uint64_t room_at_first() {
    const auto units = environment("VEXA_WORK_BUDGET");
    return units ? std::min<uint64_t>(std::strtoull(units->c_str(), nullptr, 10), most) : two_minutes;
}

work_budget::work_budget(uint64_t input_bytes, uint64_t pixels)
    : m_left(room_at_first() + room_for(input_bytes, room_per_byte) + room_for(pixels, room_per_pixel)),
      m_left_to_keep(m_left - room_for(pixels, room_per_pixel)) {}

void work_budget::share(std::shared_ptr<std::atomic<uint64_t>> work_of_page, uint64_t input_bytes) {
    if (is_spent())
        return;
    m_left += room_for(input_bytes, room_per_byte);
    m_of_page = std::move(work_of_page);
    m_most = m_told = m_left;
    // This adds nothing to the sum, but it sets the first m_tell_at, a portion below what is left,
    // and notices a page that has already failed.
    static_cast<void>(settle());
}

bool work_budget::spend_and_tell(uint64_t units) {
    m_left -= std::min(units, m_left);
    if (m_of_page) {
        constexpr uint64_t portion = 100'000'000;
        const uint64_t done = m_told - m_left, all = m_of_page->fetch_add(done) + done;
        if (all >= m_most)
            m_left = 0;
        if (m_left == 0) // The page has failed, and the other bands needn't go on.
            m_of_page->store(m_most);
        m_told = m_left;
        m_tell_at = m_left - std::min(m_left, portion);
    }
    m_is_spent |= m_left == 0;
    return m_left > 0;
}

static thread_local work_budget* budget_of_thread = nullptr;

work_scope::work_scope(work_budget& budget) : m_outer(std::exchange(budget_of_thread, &budget)) {}
work_scope::~work_scope() { budget_of_thread = m_outer; }

const work_budget* work_scope::budget() { return budget_of_thread; }

void work_scope::count(uint64_t units) {
    if (budget_of_thread)
        static_cast<void>(budget_of_thread->spend(units));
}

uint64_t most_memory_for(uint64_t source_bytes) {
    // Hatches and grids of three million equal strokes are files of some hundred kilobytes.
    constexpr uint64_t least = uint64_t{768} << 20, for_each_byte = 300;
    // The floor of 768 MiB holds for sources up to about 2.7 million bytes. Beyond that each byte
    // adds 300.
    return std::max(least, room_for(source_bytes, for_each_byte));
}

uint64_t most_memory_for_program(uint64_t source_bytes) {
    // Four million small pictures or letters take 2 GB.
    return std::max(most_memory_for(source_bytes), std::min(physical_memory(), address_space_limit()) / 8);
}

void work_budget::add_input(uint64_t bytes) {
    if (is_spent())
        return;
    // Cutting to `most` before the addition keeps the result at 2^61 or less, however often input
    // is added.
    for (uint64_t* left : {&m_left, &m_left_to_keep})
        *left = std::min(*left, most) + room_for(bytes, room_per_byte);
}

} // namespace platform
