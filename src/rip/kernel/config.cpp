/*
 * Supplies the default host functions and the calls by which the rest of the engine reaches the
 * host. The rip_config constructor installs console versions of message, error_output and fatal,
 * so these work before the host edits the record. Text passes from rip_printf, rip_tell and
 * rip_warn through rip_host_message to the host. The calls find their function through config_of,
 * which accepts a null context, and do without one that is null; user_object_release instead needs
 * a context with a configuration.
 */
#include "rip/kernel/config.h"

#include "rip/kernel/context.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string>

namespace rip {

// ----- what the host may leave as it is

static void message_to_console(rip_context* ctx, const char* text, size_t length) {
    // A null ctx->files counts as no binary protocol, and the bytes then go out unchanged.
    if (!ctx->files || !ctx->files->binary_protocol) {
        rip_console_write(1, {text, length});
        return;
    }
    std::string quoted;
    for (size_t i = 0; i < length; ++i) {
        // Under the binary protocol these control bytes go out as byte 1 and then the byte with
        // bit 0x40 flipped. So 0x04 becomes 0x01 0x44, and 0x01 itself becomes 0x01 0x41.
        if (text[i] && std::string_view("\1\3\4\5\x11\x13\x14\x1c").find(text[i]) != std::string_view::npos) {
            quoted += '\1';
            quoted += static_cast<char>(text[i] ^ 0x40);
        } else
            quoted += text[i];
    }
    rip_console_write(1, quoted);
}

static void error_to_console(rip_context*, const char* bytes, size_t length) { fwrite(bytes, 1, length, stderr); }

static void fatal_exit(rip_context* ctx, const char* text) {
    printf("Drun panic: %s\n", text);
    // _Exit doesn't flush the stdio buffers, so the text could be lost without this.
    fflush(stdout);
    if (ctx && ctx->config && ctx->config->panic)
        ctx->config->panic(ctx);
    _Exit(1);
}

rip_config::rip_config() : message(message_to_console), error_output(error_to_console), fatal(fatal_exit) {}

// ----- calling the host

static const rip_config* config_of(const rip_context* ctx) { return ctx ? ctx->config : nullptr; }

void rip_host_message(rip_context* ctx, const char* text, size_t length) {
    if (const rip_config* config = config_of(ctx); config && config->message)
        config->message(ctx, text, length);
}
// The frame is plain text and no format, so both percent signs of a pair reach the host: "x"
// becomes "%%[ x ]%%" and a line end.
void rip_tell(rip_context* ctx, std::string_view text) {
    const std::string line = "%%[ " + std::string(text) + " ]%%\n";
    rip_host_message(ctx, line.data(), line.size());
}
void rip_warn(rip_context* ctx, std::string_view text) { rip_tell(ctx, "Warning: " + std::string(text)); }
void rip_report_loss(rip_context* ctx, const rip_loss& kind, std::string_view name) {
    if (const rip_config* config = config_of(ctx); config && config->loss)
        config->loss(ctx, kind, name.data(), name.size());
}
void rip_host_error_output(rip_context* ctx, const char* bytes, size_t length) {
    if (const rip_config* config = config_of(ctx); config && config->error_output)
        config->error_output(ctx, bytes, length);
}
void rip_host_long_poll(rip_context* ctx) {
    if (const rip_config* config = config_of(ctx); config && config->long_poll)
        config->long_poll(ctx);
}
void rip_host_poll(rip_context* ctx) {
    if (const rip_config* config = config_of(ctx); config && config->poll)
        config->poll(ctx);
}
void rip_host_job_state(rip_context* ctx, job_state state) {
    if (const rip_config* config = config_of(ctx); config && config->job_state_changed)
        config->job_state_changed(ctx, state);
}

rip_status rip_pdf_security_open(rip_context* ctx, pdf_security& security) {
    const rip_config* config = config_of(ctx);
    return config && config->pdf_security_open ? config->pdf_security_open(ctx, security) : rip_status::invalidaccess;
}
rip_status rip_pdf_security_decrypt(rip_context* ctx, crypt_request& request) {
    const rip_config* config = config_of(ctx);
    return config && config->pdf_security_decrypt ? config->pdf_security_decrypt(ctx, request)
                                                  : rip_status::invalidaccess;
}

// Turns the host's answer round: false means that the host keeps the object. The type must be one
// of the two user types, as it is the index into a table of two.
bool user_object_release(rip_context* ctx, ps_object* object) {
    auto* release = ctx->config->release_user_object[object->type - type_user1];
    return !release || !release(ctx, object);
}

void rip_fatal(rip_context* ctx, const char* text) {
    if (const rip_config* config = config_of(ctx); config && config->fatal)
        config->fatal(ctx, text);
    // Keeps the promise not to return when there is no fatal function, or when the host's comes
    // back.
    _Exit(255);
}

int rip_printf(rip_context* ctx, const char* format, ...) {
    char text[512];
    va_list args;
    va_start(args, format);
    int length = vsnprintf(text, sizeof text, format, args);
    va_end(args);
    if (length < 0)
        return -1;
    // vsnprintf returns the length that the whole text would have had. For 600 characters the
    // buffer holds 511 and the final zero, so 511 are sent and returned.
    length = std::min(length, static_cast<int>(sizeof text) - 1);
    rip_host_message(ctx, text, static_cast<size_t>(length));
    return length;
}

} // namespace rip
