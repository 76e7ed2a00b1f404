// A lack of memory concerns the whole job. Those who call what was refused memory may take its failure for damage in
// the document and go on without it. So the instance notes the lack, and its host looks whenever the engine returns.
#pragma once

namespace rip {

struct rip_context;

void mem_note_shortage(rip_context* ctx);
// Does so after an allocation was refused, unless that is the document's own doing: a damaged one can claim any size,
// or fill the instance's memory with what it repeats without end.
void mem_note_refusal(rip_context* ctx);
// Stays true until the instance is started again.
bool mem_was_short(const rip_context* ctx);

} // namespace rip
