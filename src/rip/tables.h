// The constant tables that each folder exports; rip/tables.cpp joins them in their order.
#pragma once

#include "rip/kernel/context.h"

namespace rip {

// A folder's operators: an array that ends with an empty row.
struct operator_row {
    const char* name;
    operator_fn* run;
    int variant = -1; // read back by functions that serve several operators
};

// What a folder does when a context comes and goes. Started in table order, ended in the reverse.
struct rip_module {
    const char* name;
    rip_status (*create)(rip_context*);   // the folder's own record; systemdict does not exist yet
    rip_status (*toplevel)(rip_context*); // the standard dictionaries and files are there
    void (*destroy)(rip_context*);        // also after a failed create
};

extern const operator_row* const operator_tables[];     // in systemdict; ended by null
extern const operator_row* const pdf_operator_tables[]; // in PDFDict
extern const rip_module* const rip_modules[];
extern const dev_class* const device_classes[]; // found by name, after those of the host; ended by null

} // namespace rip
