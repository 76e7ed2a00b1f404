// Strings and procedures as files, for filters. (Strings read as files: file_from_data_source in rip/kernel/file.h.)
//
// Each takes over the caller's reference unless it returns an error.
#pragma once

#include "rip/kernel/file.h"

namespace rip {

ps_value string_target_new(rip_context* ctx, ps_value string);
// Asks the procedure for a string whenever it needs data; an empty one ends it.
ps_value proc_source_new(rip_context* ctx, ps_value procedure);
// Hands the data to the procedure in the strings that it returns: string flag -> next string. The first string is
// empty, the last call has the flag false.
ps_value proc_target_new(rip_context* ctx, ps_value procedure);

} // namespace rip
