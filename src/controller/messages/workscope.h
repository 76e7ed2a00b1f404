// Lets work that has no budget of its own end when the caller's is spent.
#pragma once

namespace DrunVexa {

// Throws errTooMuchWork once the budget of this thread's work_scope is spent. An output has a scope for each page that
// it writes: all that transforms, pictures and the writing itself take counts together there.
void throwIfWorkIsSpent();

} // namespace DrunVexa
