// A lack of memory concerns the whole job. Those who call what was refused memory may take its failure for damage in
// the document and go on without it. So the instance notes the lack, and its host looks whenever the engine returns.
#pragma once

#include <cstdint>

namespace rip {

struct rip_context;

void mem_note_shortage(rip_context* ctx);
// Does so after an allocation was refused, unless that is the document's own doing: a damaged one can claim any size,
// or fill the instance's memory with what it repeats without end.
void mem_note_refusal(rip_context* ctx);
// Stays true until the instance is started again.
bool mem_was_short(const rip_context* ctx);

// ----- more than the source explains

// A few kilobytes that were compressed twice can unpack to gigabytes of operands, paths or marks. What is made of such
// a source may take only as much memory as this size of it explains, see platform::most_memory_for. Blocks that are in
// use already count, too.
void mem_begin_source(rip_context* ctx, int64_t bytes);
// Does so for the pages that a program of this size has painted.
void mem_begin_painted_pages(rip_context* ctx, int64_t program_bytes);
void mem_end_source(rip_context* ctx);
// Counts what the host keeps of that source. Returns false when it is too much.
[[nodiscard]] bool mem_keep(rip_context* ctx, uint64_t bytes);
// Asks whether this much more would still be explained. It isn't counted.
[[nodiscard]] bool mem_may_take(rip_context* ctx, uint64_t bytes);
// Asks while a program paints a page whether the pages that it painted may take so much.
[[nodiscard]] bool mem_painted_page_may_take(rip_context* ctx, uint64_t bytes);
// Counts bytes that are allocated or decoded for the source as work of the page: whatever builds, copies or converts
// something takes time in proportion to its size. Those who run the content or the program find the budget spent.
void mem_count_work(rip_context* ctx, uint64_t bytes);
// Whoever finds by other means that data have no end tells it here. The source has failed then.
void mem_note_excess(rip_context* ctx);
// Whoever ends a job that has taken too much calls this: its finished pages still have to be put out, and what it has
// taken is freed only after that.
void mem_make_room_for_end(rip_context* ctx);
// Stays true until the instance is started again.
bool mem_was_excessive(const rip_context* ctx);

} // namespace rip
