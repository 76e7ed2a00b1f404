// System parameters, the clock and random numbers.
#include "rip/kernel/exec.h"

#include "platform/clock.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"

#include <algorithm>
#include <cstdio>
#include <ctime>

namespace rip {

// ----- clock

static int64_t process_ms() {
    timespec time{};
    if (clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time) != 0)
        return 0;
    return time.tv_sec * int64_t{1000} + time.tv_nsec / 1000000;
}

uint32_t rip_elapsed_ms(rip_context* ctx, bool reset) {
    auto now = static_cast<int64_t>(platform::clock_nanoseconds() / 1000000);
    if (reset)
        ctx->clock_base = now;
    return static_cast<uint32_t>(now - ctx->clock_base);
}

uint32_t rip_user_time_ms(rip_context*) { return static_cast<uint32_t>(process_ms()); }

static rip_status op_realtime(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_int(rip_elapsed_ms(ctx)));
}

static rip_status op_usertime(rip_context* ctx, ps_object*) {
    static_cast<void>(rip_spend(ctx, platform::work_budget::per_mark)); // The system takes its time to answer.
    return ps_push(ctx, ps_value::of_int(rip_user_time_ms(ctx) - ctx->user_ms_start + ctx->user_ms_before));
}

// ----- random numbers

static rip_status op_rand(rip_context* ctx, ps_object*) {
    ctx->rand_seed = 907633129U - ctx->rand_seed * 1043968403U;
    uint32_t x = ctx->rand_seed & 0x7FFFFFFF;
    return ps_push(ctx, ps_value::of_int(x ^ x >> 10));
}

static rip_status op_srand(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_number())
        return rip_status::typecheck;
    ctx->rand_seed = static_cast<uint32_t>(ps_number_to_int(*ctx->op));
    ps_pop(ctx);
    return rip_status::ok;
}

static rip_status op_rrand(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_int(static_cast<int32_t>(ctx->rand_seed)));
}

// ----- system parameters

struct number_row {
    std::string_view name;
    int32_t system_params::*member;
    bool settable;
};

static constexpr number_row number_rows[] = {
    {"MaxFontCache", &system_params::max_font_cache, true},
    {"CurFontCache", &system_params::cur_font_cache, false},
    {"MaxUPathCache", &system_params::max_upath_cache, true},
    {"CurUPathCache", &system_params::cur_upath_cache, false},
    {"MaxFormCache", &system_params::max_form_cache, true},
    {"CurFormCache", &system_params::cur_form_cache, false},
    {"MaxPatternCache", &system_params::max_pattern_cache, true},
    {"CurPatternCache", &system_params::cur_pattern_cache, false},
    {"MaxScreenStorage", &system_params::max_screen_storage, true},
    {"CurScreenStorage", &system_params::cur_screen_storage, false},
    {"JobTimeout", &system_params::job_timeout, true},
    {"WaitTimeout", &system_params::wait_timeout, true},
};

struct text_row {
    std::string_view name;
    std::string system_params::*member;
    bool is_password = false; // A password is never reported, and may be given as a number.
};

static constexpr text_row text_rows[] = {
    {"PrinterName", &system_params::printer_name},
    {"FontResourceDir", &system_params::font_resource_dir},
    {"GenericResourceDir", &system_params::generic_resource_dir},
    {"GenericResourcePathSep", &system_params::resource_path_separator},
    {"SystemParamsPassword", &system_params::system_params_password, true},
    {"StartJobPassword", &system_params::start_job_password, true},
};

void system_params_init(rip_context* ctx) {
    const rip_config& config = *ctx->config;
    system_params& s = *ctx->system;
    s = {};
    s.system_params_password = config.system_params_password;
    s.start_job_password = config.start_job_password;
    s.printer_name = config.printer_name;
    s.font_resource_dir = config.font_resource_dir;
    s.generic_resource_dir = config.generic_resource_dir;
    s.resource_path_separator = config.resource_path_separator;
    s.job_timeout = config.job_timeout;
    s.wait_timeout = config.wait_timeout;
    s.max_form_cache = config.max_form_cache;
    s.max_pattern_cache = config.max_pattern_cache;
    s.max_screen_storage = config.max_screen_storage;
    s.max_upath_cache = config.max_upath_cache;
}

static rip_status op_currentsystemparams(rip_context* ctx, ps_object*) {
    ps_dict* dict = ps_dict_new(ctx, 25, ctx->vm_mode);
    if (!dict)
        return rip_status::VMerror;
    ps_holder held(ctx, dict);
    rip_status error = rip_status::ok;
    auto put = [&](std::string_view key, ps_value value) {
        ps_value name = ps_name_intern(ctx, key);
        rip_status status = name.is_error() ? name.status() : ps_dict_put(ctx, dict, name, value);
        if (failed(status)) {
            ps_unref(ctx, value);
            error = status;
        }
    };
    auto put_text = [&](std::string_view key, std::string_view text) {
        if (ps_string* string = ps_string_from(ctx, text, ctx->vm_mode))
            put(key, string);
        else
            error = rip_status::VMerror;
    };
    put_text("DrunVersion", "4001.0");
    put_text("KernelBuild", "vexadrun");
    put_text("RealFormat", "IEEE");
    put("ByteOrder", ps_true);
    put("BuildTime", ps_value::of_int(0));
    put("Revision", ps_value::of_int(ctx->config->revision));
    for (const number_row& row : number_rows)
        put(row.name, ps_value::of_int(ctx->system->*row.member));
    for (const text_row& row : text_rows)
        if (!row.is_password) {
            const std::string& text = ctx->system->*row.member;
            const bool is_unnamed = row.member == &system_params::printer_name && text.empty();
            put_text(row.name, is_unnamed ? ctx->config->instance_name : text);
        }
    if (int64_t size = ctx->config->ram_size ? ctx->config->ram_size(ctx) : 0; size > 0)
        put("RamSize", ps_value::of_int(size));
    return failed(error) ? error : ps_push_ref(ctx, dict);
}

static rip_status system_param_set(rip_context* ctx, std::string_view name, ps_value value) {
    for (const number_row& row : number_rows) {
        if (row.name != name || !row.settable)
            continue;
        int32_t number;
        if (!ps_get_int(value, &number)) // A number that is too large asks for as much as there can be.
            number = value.is_real() && value.real() > 0 ? INT32_MAX : 0;
        number = std::max(number, 0);
        if (row.member == &system_params::max_font_cache) {
            number = static_cast<int32_t>(std::clamp<int64_t>((int64_t{number} + 65535) & ~65535, 65536, 0x7fff0000));
            ctx->params.max_font_item = std::min(ctx->params.max_font_item, number);
        }
        ctx->system->*row.member = number;
        return rip_status::ok;
    }
    for (const text_row& row : text_rows) {
        if (row.name != name)
            continue;
        std::string& text = ctx->system->*row.member;
        char number[32];
        if (ps_is_string(value))
            text = value.as<ps_string>()->text();
        else if (!row.is_password)
            return rip_status::typecheck;
        else if (value.is_int() && snprintf(number, sizeof number, "%lld", static_cast<long long>(value.integer())) > 0)
            text = number;
        else if (value.is_real() &&
                 !failed(rip_snprintf(number, sizeof number, "%g", static_cast<double>(value.real()))))
            text = number;
        else
            return rip_status::typecheck;
        return rip_status::ok;
    }
    return rip_status::ok;
}

static rip_status op_setsystemparams(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    if (rip_status error = ps_check_dict_password(ctx, *ctx->op); failed(error))
        return error;
    for (const dict_entry& entry : *ctx->op->as<ps_dict>())
        if (entry.used() && entry.key.is_name())
            if (rip_status error = system_param_set(ctx, ps_name_chars(ctx, entry.key), entry.value); failed(error))
                return error;
    ps_pop(ctx);
    return rip_status::ok;
}

static rip_status op_currentcontext(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_int(ctx->number));
}
static rip_status op_inpdfjob(rip_context* ctx, ps_object*) { return ps_push(ctx, ps_value::of_bool(ctx->in_pdf_job)); }

const operator_row system_operators[] = {
    {"realtime", op_realtime},
    {"usertime", op_usertime},
    {"rand", op_rand},
    {"srand", op_srand},
    {"rrand", op_rrand},
    {"currentsystemparams", op_currentsystemparams},
    {"setsystemparams", op_setsystemparams},
    {"currentcontext", op_currentcontext},
    {"inPDFjob", op_inpdfjob},
    {},
};

} // namespace rip
