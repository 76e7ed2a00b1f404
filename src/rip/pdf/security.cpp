// What a document's security handler is given, and its life.
#include "rip/kernel/context.h"
#include "rip/kernel/file.h"
#include "rip/kernel/names.h"
#include "rip/pdf/document.h"

#include <utility>

namespace rip {

// Finds the encryption dictionary of a PDF, gathers what the handler needs to open it, and lets go
// of it all at the end. pdf_encryption_of takes Encrypt from the trailer or, when repairing a file
// that lacks it, the first other entry that pdf_is_encryption accepts. pdf_security_setup then
// stores the id, password, certificate and dictionary in pdf_security and calls
// rip_pdf_security_open. What it stored before a failure stays there until pdf_security_end.
bool pdf_is_encryption(const ps_dict* dict) {
    const auto has = [dict](ps_value key) { return ps_dict_get(dict, key) != ps_no_value; };
    return ps_dict_get(dict, "Filter"_n).is_name() && ps_dict_get(dict, "V"_n).is_int() &&
           ((has("O"_n) && has("U"_n)) || has("Recipients"_n) || has("CF"_n));
}

ps_value pdf_encryption_of(rip_context* ctx, pdf_document* doc, const ps_dict* trailer) {
    if (ps_dict_get(trailer, "Encrypt"_n) != ps_no_value || !ctx->params.repair_broken_pdf)
        return pdf_dict_get_resolved(ctx, doc, trailer, "Encrypt"_n);
    // The key itself may be damaged. The objects behind other keys are left alone: they may need decryption.
    for (const dict_entry& entry : *trailer) {
        const bool is_known = !entry.used() || entry.key == "Root"_n || entry.key == "Info"_n || entry.key == "ID"_n;
        if (is_known || !(pdf_is_ref(entry.value) || ps_is_dict(entry.value)))
            continue;
        // The holder drops a candidate that doesn't fit at the end of its turn. For the one that
        // fits, release() hands the reference to the caller.
        ps_holder value(ctx, pdf_resolve(ctx, doc, entry.value, false));
        if (ps_is_dict(value.get()) && pdf_is_encryption(value.get().as<ps_dict>()))
            return value.release();
    }
    return ps_no_value;
}

rip_status pdf_security_setup(rip_context* ctx, pdf_security& security, ps_value encrypt, ps_value id,
                              ps_value password, ps_value certificate) {
    if (encrypt == ps_no_value || encrypt.is_null())
        return rip_status::ok;
    if (!ps_is_dict(encrypt))
        return rip_status::invalidaccess;
    // An empty array stays an array here, and so counts as a missing id below.
    if (ps_is_array(id) && id.as<ps_array>()->length)
        id = id.as<ps_array>()->items[0];
    if (ps_is_string(id))
        security.id = ps_ref(id);
    else if (ctx->params.pdf_decrypt_id && !ctx->params.repair_broken_pdf &&
             ps_dict_get(encrypt.as<ps_dict>(), "V"_n) != ps_value::of_int(5)) // whose keys don't depend on it
        return rip_status::invalidaccess; // Other files without one have keys that were made as if it were empty.
    if (password.is_name()) {
        const std::string_view text = ps_name_chars(ctx, password);
        security.password.assign(text.begin(), text.end());
    }
    if (ps_is_string(certificate)) {
        security.certificate = ps_ref(certificate);
    } else if (certificate.is_name()) {
        const ps_holder file(ctx, ps_file_open(ctx, ps_name_chars(ctx, certificate), mode_read));
        if (!ps_is_file(file.get()))
            return file.get().status();
        const ps_value data = pdf_file_read_all(ctx, ps_as_file(file.get()), 0, 0);
        if (data.is_error())
            return data.status();
        // Unlike the string above, this takes over the reference that reading returned, so there
        // is no ps_ref.
        security.certificate = data;
    }
    // This must come before the call, because the handler reads the dictionary from `security`.
    security.encrypt = ps_ref(encrypt);
    return rip_pdf_security_open(ctx, security);
}

// Each value is replaced by a plain status as it is released, so a second call finds no reference
// to drop twice.
void pdf_security_end(rip_context* ctx, pdf_security& security) {
    security.handler.reset();
    for (ps_value* v : {&security.encrypt, &security.id, &security.certificate})
        ps_unref(ctx, std::exchange(*v, rip_status::ok));
}

} // namespace rip
