// This folder's rows for rip/tables.cpp.
#pragma once

#include "rip/tables.h"

namespace rip {

extern const operator_row colour_operators[], halftone_operators[], overprint_operators[], transfer_operators[];

} // namespace rip
