/*
 * Takes a snapshot of an instance and puts it back between jobs: the system parameters, and the
 * bytes of the writable strings that lie in the arrays and dictionaries of both VMs. The
 * constructor takes it once. After that, begin_job clears the job's counters and the flag
 * has_left_traces, and wipe copies the snapshot back and reports whether the flag was set in
 * between.
 */
#include "rip/kernel/traces.h"

#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {

job_traces::job_traces(rip_context* ctx) : m_ctx(ctx), m_system(*ctx->system) {
    const auto add = [this](ps_value value) {
        if (!ps_is_string(value) || !value.object()->writable())
            return;
        auto* string = value.as<ps_string>();
        // This reference keeps the string alive, so that wipe can still write to it when a job has
        // dropped the others.
        ps_ref(string);
        m_strings.push_back(string);
        m_bytes.insert(m_bytes.end(), string->bytes, string->bytes + string->length);
    };
    for (const vm_space* space : {ctx->lvm, ctx->gvm})
        for (const ps_container* container = space->newest; container; container = container->older) {
            if (container->type == type_array)
                std::ranges::for_each(*static_cast<const ps_array*>(container), add);
            else
                for (const dict_entry& entry : *static_cast<const ps_dict*>(container))
                    if (entry.used())
                        add(entry.value);
        }
}

void job_traces::begin_job() {
    m_ctx->has_left_traces = false;
    m_ctx->rand_seed = 0;
    rip_elapsed_ms(m_ctx, true);
    m_ctx->user_ms_start = rip_user_time_ms(m_ctx);
    m_ctx->user_ms_before = 0;
    m_ctx->input_before_page = 0;
    m_ctx->work_of_repeated = 0;
}

bool job_traces::wipe() {
    const uint8_t* from = m_bytes.data();
    for (const ps_string* string : m_strings) {
        std::copy_n(from, string->length, string->bytes);
        from += string->length;
    }
    system_params& system = *m_ctx->system;
    const system_params used = std::exchange(system, m_system);
    // These five keep the values the job has left, since nothing here empties the caches or the
    // storage.
    system.cur_font_cache = used.cur_font_cache;
    system.cur_form_cache = used.cur_form_cache;
    system.cur_pattern_cache = used.cur_pattern_cache;
    system.cur_screen_storage = used.cur_screen_storage;
    system.cur_upath_cache = used.cur_upath_cache;
    return !m_ctx->has_left_traces;
}

} // namespace rip
