// The standard security handler (passwords; revisions 2 to 6) and the one for certificates. ISO 32000 describes the
// algorithms; 2.A, 2.B and so on are their names there.
#include "rip/graphics/device.h"
#include "rip/kernel/domjob.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/littleendian.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/cipher.h"
#include "rip/pdf/document.h"
#include "rip/pdf/security.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <openssl/evp.h>
#include <openssl/pkcs12.h>
#include <openssl/pkcs7.h>
#include <openssl/provider.h>
#include <string>
#include <utility>
#include <vector>

namespace rip {
namespace {

using namespace cipher_parts;

// ----- the state of an open file

enum class crypt_method : uint8_t { none, identity, rc4, aes128, aes256 };

// One entry of the CF dictionary. With passwords `key` stays empty, while with certificates each
// filter gets a key from its own recipients. A method of `none` means that CFM was missing or
// None, and object_decryptor then passes the data through unchanged.
struct crypt_filter {
    ps_value name{rip_status::ok};
    bytes key; // If it is empty, the file's key counts.
    crypt_method method = crypt_method::none;
};

} // namespace

// What decrypting needs to know after the file is open. `opening` fills it and moves it into
// security.handler when everything has succeeded. From then on security_decrypt reads it as const,
// for all strings and streams.
struct crypt_state {
    int32_t version = 0, revision = 0;
    // In bytes. The 5 (40 bits) stays for version 1, whose Length is not read.
    size_t key_length = 5;
    // Empty if the file was opened without a password because just its attachments are encrypted.
    bytes file_key;
    bool by_certificate = false;
    bool metadata = true;
    std::vector<crypt_filter> filters;
    // These are places in `filters`. There, -1 stands for the file's key with RC4, and -2 for no encryption.
    int stream_filter = -1, string_filter = -1;

    // The pointer leads into `filters`, so it holds until that vector changes. Null means that CF
    // has no filter of this name.
    const crypt_filter* find(ps_value name) const {
        for (const crypt_filter& filter : filters)
            if (filter.name == name)
                return &filter;
        return nullptr;
    }
};

namespace {

// ----- opening

// While it lives, OpenSSL also offers this thread the ciphers that it no longer does by itself. Most certificate files
// in use are encrypted with 40 bits of RC2. The caller's own settings of OpenSSL stay as they are. Keys and
// certificates that are made in the meantime must be freed before it.
class old_ciphers {
public:
    // The members below are ready before this body runs, so the thread changes to a library whose
    // providers are already loaded. If the library could not be made, nothing is changed, and the
    // destructor has nothing to restore.
    old_ciphers() {
        if (library)
            former = OSSL_LIB_CTX_set0_default(library.get());
    }
    // The former library comes back first. After this body the members go in reverse order: the
    // providers are unloaded, then their library is freed.
    ~old_ciphers() {
        if (library)
            OSSL_LIB_CTX_set0_default(former);
    }
    old_ciphers(const old_ciphers&) = delete;
    old_ciphers& operator=(const old_ciphers&) = delete;

private:
    using provider = owned<OSSL_PROVIDER, OSSL_PROVIDER_unload>;

    // This must stay the first member, because the two providers are loaded into it and must be
    // gone before it is freed.
    owned<OSSL_LIB_CTX, OSSL_LIB_CTX_free> library{OSSL_LIB_CTX_new()};
    // OpenSSL no longer loads its default provider by itself once another one is loaded
    // explicitly, so it is asked for here.
    provider usual{library ? OSSL_PROVIDER_load(library.get(), "default") : nullptr};
    provider old{library ? OSSL_PROVIDER_load(library.get(), "legacy") : nullptr}; // It may not be installed.
    OSSL_LIB_CTX* former = nullptr;
};

// One attempt to open a file. `dict` is borrowed from security.encrypt, which must be a dictionary
// and must outlive this object. run() gives `state` away when it succeeds, so it can be called
// just once.
class opening {
public:
    opening(rip_context* ctx, pdf_security& security)
        : ctx(ctx), security(security), dict(security.encrypt.as<ps_dict>()), state(std::make_unique<crypt_state>()) {}

    // The order matters: the lengths are needed to make the keys, and the keys to know the
    // permissions that the device is asked about. On any failure security.handler stays as it was.
    rip_status run() {
        const ps_holder filter(ctx, get("Filter"_n));
        if (filter.get() == ps_no_value)
            return rip_status::invalidaccess;
        // Every filter other than Standard is treated as one for certificates. One that isn't
        // fails later, on its SubFilter, its recipients or the certificate.
        state->by_certificate = !(filter.get() == "Standard"_n);
        if (rip_status status = read_lengths(); failed(status))
            return status;
        int32_t permissions = 0, effective = 0;
        bool owner = false;
        const rip_status status =
            state->by_certificate ? open_by_certificate(effective) : open_by_password(permissions, effective, owner);
        if (failed(status))
            return status;

        // Any answer but ok ends the opening with that status, before the handler is in place.
        if (rip_status told = dev_ask<control::pdf_permissions>(ctx, effective); told != rip_status::ok)
            return told;
        // The second value holds flags: 1 for a certificate and 2 for the owner's password. With
        // passwords the permissions are those written in the file, even for the owner, whose
        // effective ones are -1. With certificates they come from the envelope.
        pdf_encryption_details info{state->by_certificate ? filter.get() : ps_value(rip_status::ok),
                                    (state->by_certificate ? 1U : 0U) | (owner ? 2U : 0U),
                                    state->by_certificate ? effective : permissions,
                                    state->version,
                                    state->revision,
                                    static_cast<int32_t>(state->key_length * 8),
                                    state->metadata};
        if (rip_status told = dev_ask<control::encryption>(ctx, info); told != rip_status::ok)
            return told;
        security.handler = std::move(state);
        return rip_status::ok;
    }

private:
    ps_value get(ps_value key) { return pdf_dict_get_resolved(ctx, security.document, dict, key); }

    static rip_status integer(ps_value v, int64_t& value) {
        return ps_get_integer(v, &value) ? rip_status::ok : rip_status::typecheck;
    }

    // Sets the version and the key length, and for certificates the revision too, so
    // `by_certificate` must be known before. For passwords the revision comes later, from R.
    rip_status read_lengths() {
        const ps_holder version(ctx, get("V"_n)), length(ctx, get("Length"_n)), sub(ctx, get("SubFilter"_n));
        int64_t v = 0;
        if (version.get() != ps_no_value)
            if (rip_status status = integer(version.get(), v); failed(status))
                return status;
        state->version = static_cast<int32_t>(v);
        if (sub.get() != ps_no_value && state->by_certificate) {
            if (sub.get() == "adbe.pkcs7.s3"_n)
                state->revision = 2;
            else if (sub.get() == "adbe.pkcs7.s4"_n || sub.get() == "adbe.pkcs7.s5"_n)
                state->revision = 3;
            else
                return rip_status::invalidaccess;
        }
        // What counts if Length is missing: 128 bits for version 4, otherwise 40. For version 5
        // this 40 is not looked at, as the check below asks whether a length was given.
        int64_t bits = v == 4 ? 128 : 40;
        const bool given = length.get() != ps_no_value;
        if (given && v != 1)
            if (rip_status status = integer(length.get(), bits); failed(status))
                return status;
        // Some writers give bytes. From version 4 on the crypt filters tell the method, and with it the length.
        if (ctx->params.repair_broken_pdf) {
            // A Length of 16 becomes 128 bits. One of 32 becomes 256, which suits version 5; for
            // version 2 or 4 it is out of range, and the test below makes it 128.
            if (bits >= 5 && bits <= 32)
                bits *= 8;
            if (v == 5)
                bits = 256;
            else if (bits % 8 || bits < 40 || bits > 128)
                bits = 128;
        }
        switch (v) {
        case 1:
            break;
        case 2:
        case 4:
            // Zero and negative lengths end here too, so the cast below gets 5 to 16 bytes.
            if (bits % 8 || bits < 40 || bits > 128)
                return rip_status::rangecheck;
            state->key_length = static_cast<size_t>(bits / 8);
            break;
        case 5:
            if (given && bits != 256)
                return rip_status::rangecheck;
            state->key_length = 32;
            break;
        default:
            return rip_status::invalidaccess;
        }
        return rip_status::ok;
    }

    // A missing entry counts as true, which is the default of EncryptMetadata. A value of another
    // type counts as false.
    bool flag(const ps_dict* from, ps_value key) {
        const ps_holder value(ctx, pdf_dict_get_resolved(ctx, security.document, from, key));
        return value.get() == ps_no_value || value.get().is_true();
    }

    // ----- crypt filters

    rip_status read_filters() {
        const ps_holder all(ctx, get("CF"_n));
        if (all.get() == ps_no_value)
            return rip_status::invalidaccess;
        if (!ps_is_dict(all.get()))
            return rip_status::typecheck;
        for (const dict_entry& entry : *all.get().as<ps_dict>()) {
            // The loop runs over the places of the dictionary's table, and some of them may be
            // empty.
            if (!entry.used())
                continue;
            const ps_holder value(ctx, pdf_resolve(ctx, security.document, entry.value));
            if (!entry.key.is_name() || !ps_is_dict(value.get()))
                return rip_status::typecheck;
            const auto* description = value.get().as<ps_dict>();
            const ps_holder method(ctx, pdf_dict_get_resolved(ctx, security.document, description, "CFM"_n));
            crypt_filter filter;
            filter.name = entry.key;
            if (method.get() == "V2"_n)
                filter.method = crypt_method::rc4;
            else if (method.get() == "AESV2"_n)
                filter.method = crypt_method::aes128;
            else if (method.get() == "AESV3"_n)
                filter.method = crypt_method::aes256;
            else if (method.get() != ps_no_value && !(method.get() == "None"_n)) {
                // A method that isn't known refuses the whole file, even if StmF and StrF name
                // other filters. The error info gets its name.
                ps_set_errorinfo(ctx, "CFM"_n, method.get());
                return rip_status::invalidaccess;
            }
            if (state->by_certificate) {
                int32_t permissions;
                const bool metadata = flag(description, "EncryptMetadata"_n);
                // `permissions` has no value until this succeeds, so the failure must return
                // before it is used.
                if (rip_status status = read_recipients(description, metadata, filter.key, permissions); failed(status))
                    return status;
                // For RC4 and AES-128 this cuts the 20 bytes of SHA-1 to 16. AES-256 in version 5
                // keeps all 32 of SHA-256.
                filter.key.resize(filter.method == crypt_method::aes256 ? 32 : 16);
                filter_permissions = permissions;
            }
            state->filters.push_back(std::move(filter));
        }
        if (state->filters.empty())
            return rip_status::rangecheck;
        // The two choices are places in `filters`, so they are looked up when the list is
        // complete.
        if (rip_status status = select("StmF"_n, state->stream_filter); failed(status))
            return status;
        return select("StrF"_n, state->string_filter);
    }

    // Turns the name under `key` into a place in `filters`. A missing entry, null and Identity all
    // give -2, no encryption. If StmF names the first filter that was read, the result is 0. A
    // name that CF lacks is an error.
    rip_status select(ps_value key, int& chosen) {
        const ps_holder name(ctx, get(key));
        chosen = -2;
        if (name.get() == ps_no_value || name.get().is_null() || name.get() == "Identity"_n)
            return rip_status::ok;
        if (!name.get().is_name())
            return rip_status::typecheck;
        const crypt_filter* found = state->find(name.get());
        if (!found)
            return rip_status::invalidaccess;
        chosen = static_cast<int>(found - state->filters.data());
        return rip_status::ok;
    }

    // ----- passwords

    // A string of the dictionary. Some writers add zeros to it.
    rip_status text(ps_value key, size_t least, bytes& result) {
        const ps_holder value(ctx, get(key));
        // `least` is a lower limit, so longer strings pass. The callers use just the part that
        // they need.
        if (!ps_is_string(value.get()) || value.get().as<ps_string>()->length < least)
            return rip_status::typecheck;
        const auto* string = value.get().as<ps_string>();
        result.assign(string->bytes, string->bytes + string->length);
        return rip_status::ok;
    }

    // Empty if the file has no id; the key is then made without one. The view points into the
    // string that `security` holds.
    byte_view id() const {
        if (!ps_is_string(security.id))
            return {};
        const auto* string = security.id.as<ps_string>();
        return {string->bytes, string->length};
    }

    // Tries the password as the owner's and then as the user's. In here invalidaccess means that a
    // password didn't fit, so the next attempt follows. Any other failure, such as a missing O,
    // ends the opening at once.
    rip_status open_by_password(int32_t& permissions, int32_t& effective, bool& owner) {
        if (state->version >= 4) {
            if (rip_status status = read_filters(); failed(status))
                return status;
            // This has to be read before the passwords are tried, because derive_key puts it into
            // the key. Before version 4 it stays true.
            state->metadata = flag(dict, "EncryptMetadata"_n);
        }
        const ps_holder revision(ctx, get("R"_n)), given(ctx, get("P"_n));
        int64_t value;
        if (rip_status status = integer(revision.get(), value); failed(status))
            return status;
        state->revision = static_cast<int32_t>(value);
        if (state->revision < 2 || state->revision > 6)
            return rip_status::invalidaccess;
        if (given.get() == ps_no_value)
            return rip_status::invalidaccess;
        if (rip_status status = integer(given.get(), value); failed(status))
            return status;
        // Some files write P as an unsigned number. The cast keeps the lower 32 bits, so
        // 4294967292 becomes -4, the same permissions.
        permissions = static_cast<int32_t>(value);

        const bool modern = state->revision >= 5;
        // The owner comes first, so that a password which fits both ways gives the owner's rights.
        rip_status status = modern ? check_modern(true) : check_owner(permissions);
        owner = status == rip_status::ok;
        if (status == rip_status::invalidaccess)
            status = modern ? check_modern(false) : check_user(security.password, permissions);
        if (status == rip_status::invalidaccess && security.password.empty() && only_attachments_are_encrypted()) {
            // check_user has left the key of a password that didn't fit. Without a key,
            // object_decryptor::create refuses the attachments instead of decrypting them wrongly.
            state->file_key.clear();
            effective = permissions;
            return rip_status::ok;
        }
        if (status == rip_status::invalidaccess) {
            // The device may replace the error by a status of its own. If it answers ok, the file
            // is refused all the same.
            const rip_status answer = dev_ask<control::access_refused>(ctx);
            return answer != rip_status::ok ? answer : status;
        }
        if (failed(status))
            return status;
        // Perms is encrypted with the file's key, so this can't be checked before a password has
        // fitted.
        if (state->version >= 5)
            if (status = check_permissions(permissions); failed(status))
                return status;
        // -1 has all bits set: the owner may do everything.
        effective = owner ? -1 : permissions;
        return rip_status::ok;
    }

    // Everybody may read the pages of such a file. Its attachments name their crypt filter, and stay closed.
    bool only_attachments_are_encrypted() const {
        // Both must be -2. The initial -1 would mean RC4 with the file's key, and so encrypted
        // pages.
        return state->version >= 4 && state->stream_filter == -2 && state->string_filter == -2;
    }

    // 2: the file's key, from the user's password.
    rip_status derive_key(byte_view password, int32_t permissions) {
        bytes owner_entry;
        if (rip_status status = text("O"_n, 32, owner_entry); failed(status))
            return status;
        // Revision 2 has keys of 5 bytes, whatever Length says. The key is stored before anybody
        // knows whether the password fits; check_user decides that.
        state->file_key = file_key_of(password, owner_entry, permissions, id(), state->revision,
                                      state->revision == 2 ? 5 : state->key_length, state->metadata);
        return rip_status::ok;
    }

    // Makes the file's key from the password, computes from it what U should hold, and compares.
    // If they agree, the key in `state` is the right one.
    rip_status check_user(byte_view password, int32_t permissions) {
        if (rip_status status = derive_key(password, permissions); failed(status))
            return status;
        bytes user_entry;
        if (rip_status status = text("U"_n, 32, user_entry); failed(status))
            return status;
        const bytes check = user_check(state->file_key, id(), state->revision);
        // As many bytes are compared as user_check returns, so what follows them in U doesn't
        // count. Without the lower limit an empty result would equal anything.
        return check.size() >= 16 && std::equal(check.begin(), check.end(), user_entry.begin())
                   ? rip_status::ok
                   : rip_status::invalidaccess;
    }

    // 7: the owner's password hides the user's.
    rip_status check_owner(int32_t permissions) {
        bytes owner_entry;
        if (rip_status status = text("O"_n, 32, owner_entry); failed(status))
            return status;
        // Zeros that were added to O must not be decrypted along with it, as the result serves as
        // the user's password.
        owner_entry.resize(32);
        const bytes key = owner_key(security.password, state->revision,
                                    state->revision == 2 ? 5 : std::min<size_t>(state->key_length, 16));
        if (state->revision == 2)
            owner_entry = rc4_of(key, owner_entry);
        else
            for (int i = 19; i >= 0; --i)
                owner_entry = rc4_of(key, owner_entry, static_cast<uint8_t>(i));
        // A wrong owner's password yields nonsense here, and check_user then refuses it.
        // derive_key reads O again, because this copy has been overwritten.
        return check_user(owner_entry, permissions);
    }

    // Revision 5 takes the plain SHA-256, and revision 6 hardens it. If the digest fails, its
    // result is returned as it is, so check_modern looks at the size.
    bytes modern_hash(byte_view password, byte_view salt, byte_view user_data) const {
        bytes hash = digest(EVP_sha256(), {password, salt, user_data});
        return state->revision == 6 && hash.size() == 32 ? harden(std::move(hash), password, user_data) : hash;
    }

    // For revisions 5 and 6. O and U each hold 48 bytes: a hash (0 to 31), the salt for checking
    // the password (32 to 39) and the salt for the key (40 to 47). The file's key itself is random
    // and lies encrypted in OE and UE.
    rip_status check_modern(bool owner) {
        bytes password;
        if (!prepare_password(security.password, password))
            return rip_status::invalidaccess;
        bytes user_entry, entry, encrypted_key;
        if (rip_status status = text("U"_n, 48, user_entry); failed(status))
            return status;
        if (rip_status status = text(owner ? "O"_n : "U"_n, 48, entry); failed(status))
            return status;
        if (rip_status status = text(owner ? "OE"_n : "UE"_n, 32, encrypted_key); failed(status))
            return status;
        // The owner's hashes include the whole of U, so they fit just this user entry. The user's
        // hashes have nothing in this place.
        const byte_view user_data = owner ? first(user_entry, 48) : byte_view();
        const byte_view all(entry);
        const bytes hash = modern_hash(password, all.subspan(32, 8), user_data);
        if (hash.size() != 32 || !std::equal(hash.begin(), hash.end(), entry.begin()))
            return rip_status::invalidaccess;
        // The password is right. Hashing it again with the other salt gives the key that opens OE
        // or UE, whose 32 bytes are the file's key.
        const bytes key = modern_hash(password, all.subspan(40, 8), user_data);
        const uint8_t no_iv[16] = {};
        state->file_key = aes(EVP_aes_256_cbc(), false, key, no_iv, first(encrypted_key, 32));
        return state->file_key.size() == 32 ? rip_status::ok : rip_status::invalidaccess;
    }

    // Compares P, which anybody can read and change, with the copy in Perms that is encrypted with
    // the file's key.
    rip_status check_permissions(int32_t permissions) {
        bytes entry;
        if (rip_status status = text("Perms"_n, 16, entry); failed(status))
            return status;
        const bytes plain = aes(EVP_aes_256_ecb(), false, state->file_key, nullptr, first(entry, 16));
        // These letters stand at bytes 9 to 11 if the block was decrypted with the right key.
        if (plain.size() != 16 || memcmp(&plain[9], "adb", 3) != 0)
            return rip_status::invalidaccess;
        // The first four bytes are P with the lowest byte first: FC FF FF FF is -4.
        return get_le32(plain.data()) == static_cast<uint32_t>(permissions) ? rip_status::ok
                                                                            : rip_status::invalidaccess;
    }

    // ----- certificates

    rip_status open_by_certificate(int32_t& effective) {
        const old_ciphers ciphers;
        const rip_status status = read_by_certificate(effective);
        // Both are members and would outlive `ciphers`, whose library they belong to. So they are
        // freed here, on success and on failure.
        key.reset();
        certificate.reset();
        return status;
    }

    rip_status read_by_certificate(int32_t& effective) {
        if (!load_certificate()) {
            const rip_status answer = dev_ask<control::access_refused>(ctx);
            return answer != rip_status::ok ? answer : rip_status::invalidaccess;
        }
        const ps_holder sub(ctx, get("SubFilter"_n));
        // These two kinds have one list of recipients, in the encryption dictionary itself. With
        // the others each crypt filter has its own list, and crypt filters exist from version 4
        // on.
        if (sub.get() == "adbe.pkcs7.s3"_n || sub.get() == "adbe.pkcs7.s4"_n) {
            if (rip_status status = read_recipients(dict, true, state->file_key, effective); failed(status))
                return status;
        } else {
            if (state->version < 4)
                return rip_status::typecheck;
            if (rip_status status = read_filters(); failed(status))
                return status;
            // There is a first filter, because read_filters fails on an empty list.
            state->file_key = state->filters[0].key;
            effective = filter_permissions;
        }
        // With 128 bits the 20 bytes of SHA-1 become 16. The minimum keeps a shorter key from
        // being filled up with zeros.
        state->file_key.resize(std::min(state->file_key.size(), state->key_length));
        return rip_status::ok;
    }

    bool load_certificate() {
        if (!ps_is_string(security.certificate))
            return false;
        const auto* data = security.certificate.as<ps_string>();
        // d2i_PKCS12 moves the pointer that it is given, so it gets a copy.
        const unsigned char* p = data->bytes;
        const owned<PKCS12, PKCS12_free> store(d2i_PKCS12(nullptr, &p, static_cast<long>(data->length)));
        const std::string password(security.password.begin(), security.password.end());
        EVP_PKEY* found_key = nullptr;
        X509* found_certificate = nullptr;
        if (!store || !PKCS12_parse(store.get(), password.c_str(), &found_key, &found_certificate, nullptr))
            return false;
        key.reset(found_key);
        certificate.reset(found_certificate);
        // PKCS12_parse can succeed though the store lacks one of them, but an envelope is opened
        // with both.
        return key && certificate;
    }

    // The key of those who may open the file: from the first envelope that ours opens.
    rip_status read_recipients(const ps_dict* from, bool metadata, bytes& result, int32_t& permissions) {
        const ps_holder given(ctx, pdf_dict_get_resolved(ctx, security.document, from, "Recipients"_n));
        ps_value one = given.get();
        // Recipients may be a single string instead of an array. It is then treated as a list of
        // one.
        std::span<const ps_value> list{&one, 1};
        if (one == ps_no_value)
            return rip_status::invalidaccess;
        if (ps_is_array(one))
            list = {one.as<ps_array>()->items, one.as<ps_array>()->length};
        bytes seed, hashed;
        for (ps_value item : list) {
            const ps_holder envelope(ctx, pdf_resolve(ctx, security.document, item));
            if (!ps_is_string(envelope.get()))
                return rip_status::typecheck;
            const auto* data = envelope.get().as<ps_string>();
            // The key depends on all envelopes in their order, also on those for other people. So
            // they are gathered before the test below, and the loop goes on after one has been
            // opened.
            hashed.insert(hashed.end(), data->bytes, data->bytes + data->length);
            if (!seed.empty())
                continue;
            const unsigned char* p = data->bytes;
            const owned<PKCS7, PKCS7_free> message(d2i_PKCS7(nullptr, &p, static_cast<long>(data->length)));
            const owned<BIO, BIO_free_all> content(BIO_new(BIO_s_mem()));
            if (!message || !content || !PKCS7_decrypt(message.get(), key.get(), certificate.get(), content.get(), 0))
                continue;
            // There is more room than the 24 bytes expected, so that longer contents are noticed
            // and not just cut off.
            seed.resize(64);
            const int length = BIO_read(content.get(), seed.data(), static_cast<int>(seed.size()));
            if (length != 24)
                return rip_status::rangecheck;
            seed.resize(24);
        }
        if (seed.empty())
            return rip_status::invalidaccess;
        // Behind the 20 bytes of the seed come the permissions, here with the highest byte first,
        // unlike in Perms: FF FF FF FC is -4.
        permissions = static_cast<int32_t>(uint32_t{seed[20]} << 24 | uint32_t{seed[21]} << 16 |
                                           uint32_t{seed[22]} << 8 | seed[23]);
        // Gives 32 bytes from version 5 on, and 20 before. The ones at the end go in if the
        // metadata is not encrypted, so that flag changes the key.
        result = digest(state->version >= 5 ? EVP_sha256() : EVP_sha1(),
                        {first(seed, 20), hashed, metadata ? byte_view() : byte_view(all_ones)});
        return rip_status::ok;
    }

    rip_context* ctx;
    pdf_security& security;
    const ps_dict* dict;
    std::unique_ptr<crypt_state> state;
    owned<EVP_PKEY, EVP_PKEY_free> key;
    owned<X509, X509_free> certificate;
    // Carries the permissions from read_filters to read_by_certificate. With several filters,
    // those of the last one read remain.
    int32_t filter_permissions = 0;
};

rip_status security_open(rip_context* ctx, pdf_security& security) {
    keep_ciphers_until_exit();
    return opening(ctx, security).run();
}

} // namespace

// ----- decrypting

// One string or stream.
class object_decryptor {
public:
    // Returns null if the file has no such filter, or no key for it; `status` tells.
    static std::unique_ptr<object_decryptor> create(const crypt_state& state, const crypt_request& request,
                                                    rip_status& status) {
        auto result = std::make_unique<object_decryptor>();
        // The method is chosen in steps: first the file's usual filter for strings or streams,
        // then a filter that the request names, which overrides it.
        const int usual = request.is_string ? state.string_filter : state.stream_filter;
        const crypt_filter* filter = usual >= 0 ? &state.filters[static_cast<size_t>(usual)] : nullptr;
        result->method = usual == -2 ? crypt_method::identity : crypt_method::rc4;
        if (filter)
            result->method = filter->method;
        // Attachments can be encrypted this way in a file whose usual filters are Identity. The
        // reverse works too: naming Identity leaves one stream plain.
        if (request.filter_name.is_name()) {
            filter = state.find(request.filter_name);
            if (!filter && !(request.filter_name == "Identity"_n)) {
                status = rip_status::invalidaccess;
                return nullptr;
            }
            result->method = filter ? filter->method : crypt_method::identity;
        }
        if (result->method == crypt_method::none)
            result->method = crypt_method::identity;
        const bytes& base = filter && !filter->key.empty() ? filter->key : state.file_key;
        // Data that isn't encrypted needs no key, so a file that was opened without one can still
        // be read that far.
        if (base.empty() && result->method != crypt_method::identity) {
            status = rip_status::invalidaccess;
            return nullptr;
        }
        // AES-256 uses the key as it is. The older methods mix in the object's number and
        // generation, so each object has its own key.
        result->key = result->method == crypt_method::aes256 ? base
                                                             : object_key(base, request.number, request.generation,
                                                                          result->method == crypt_method::aes128);
        // The cipher keeps its position between calls, so a stream that comes in pieces is
        // decrypted as if it were whole.
        if (result->method == crypt_method::rc4)
            result->stream_cipher = std::make_unique<rc4>(result->key);
        return result;
    }

    // Takes the next piece, of any size, and appends the result to `output`. `last` marks the
    // final piece, which may be empty.
    rip_status add(byte_view data, bool last) {
        if (method == crypt_method::identity || method == crypt_method::rc4) {
            const size_t at = output.size();
            output.insert(output.end(), data.begin(), data.end());
            // Just the new bytes go through the cipher. Those before `at` are plain already.
            if (stream_cipher)
                (*stream_cipher)(output.data() + at, data.size());
            return rip_status::ok;
        }
        // The first block starts the chain.
        while (iv_length < 16 && !data.empty()) {
            // The block may be spread over several pieces. After a piece of 10 bytes, one of 30
            // gives its first 6 to `iv`, and 24 remain to be decrypted.
            iv[iv_length++] = data.front();
            data = data.subspan(1);
        }
        // OpenSSL's own handling of the padding is switched off, as it would reject files that
        // lack it. The size is compared first, because EVP_DecryptInit_ex reads as many bytes as
        // the cipher needs, however long the key is.
        if (iv_length == 16 && !cipher) {
            cipher.reset(EVP_CIPHER_CTX_new());
            const EVP_CIPHER* kind = method == crypt_method::aes256 ? EVP_aes_256_cbc() : EVP_aes_128_cbc();
            if (!cipher || key.size() != static_cast<size_t>(EVP_CIPHER_get_key_length(kind)) ||
                !EVP_DecryptInit_ex(cipher.get(), kind, nullptr, key.data(), iv) ||
                !EVP_CIPHER_CTX_set_padding(cipher.get(), 0))
                return rip_status::invalidaccess;
        }
        // Even empty data ends here, as with AES it must bring at least the first block.
        if (last && iv_length < 16)
            return rip_status::invalidaccess;
        if (!data.empty()) {
            const size_t at = output.size();
            int made = 0;
            // EVP_DecryptUpdate may write up to a block more than it is given, since it keeps
            // incomplete blocks from earlier calls. Afterwards the size is set to what it made.
            output.resize(at + data.size() + 16);
            if (!EVP_DecryptUpdate(cipher.get(), &output[at], &made, data.data(), static_cast<int>(data.size())))
                return rip_status::invalidaccess;
            output.resize(at + static_cast<size_t>(made));
            // 33 bytes after the first block leave 1: two blocks come out, and one byte stays in
            // the cipher.
            rest = (rest + data.size()) % 16;
        }
        // The last byte tells how many were added to fill the last block. Not all writers do so.
        const bool is_filled = !output.empty() && output.back() >= 1 && output.back() <= 16;
        // Some count the end of the line behind the data among them.
        lost_end = last && rest > 0 && !is_filled;
        // If the last byte is 5, five bytes go. If it is 16, a whole block was added, because the
        // data already filled its last one.
        if (last && is_filled)
            output.resize(output.size() - std::min<size_t>(output.back(), output.size()));
        ended = last;
        return rip_status::ok;
    }

    // True when the data ended within a block, which can't be decrypted then.
    bool is_cut_short() const { return lost_end; }

    // The last block stays until it is known to be the last.
    size_t available() const {
        // Padding has at most 16 bytes, so it is still here when add() removes it. Of 40 bytes not
        // yet taken, 24 are available before the end, and of 10 none. RC4 and plain data have no
        // `cipher` and are not held back.
        const bool holds = cipher && !ended;
        return holds ? output.size() - taken - std::min<size_t>(output.size() - taken, 16) : output.size() - taken;
    }
    size_t take(uint8_t* to, size_t room) {
        const size_t n = std::min(room, available());
        std::copy_n(output.begin() + static_cast<ptrdiff_t>(taken), n, to);
        taken += n;
        // Bytes that were taken are removed in large portions, since each removal moves the rest
        // to the front. Without it a long stream would stay in memory as a whole.
        if (taken > 65536) {
            output.erase(output.begin(), output.begin() + static_cast<ptrdiff_t>(taken));
            taken = 0;
        }
        return n;
    }

private:
    crypt_method method = crypt_method::identity;
    bytes key;
    std::unique_ptr<rc4> stream_cipher;
    owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> cipher;
    // The first `iv_length` bytes are set, and the cipher is not started before all 16 are.
    uint8_t iv[16];
    size_t iv_length = 0;
    size_t rest = 0; // bytes of a block that has begun
    bool ended = false, lost_end = false;
    bytes output;
    size_t taken = 0;
};

namespace {

// Is called again and again for one string or stream. The decryptor stays in the request between
// the calls, with its key, its position and the output that didn't fit.
rip_status security_decrypt(rip_context*, crypt_request& request) {
    const crypt_state* state = request.security->handler.get();
    request.output_count = 0;
    if (!state)
        return rip_status::VMerror;
    rip_status status = rip_status::ok;
    if (!request.decryptor)
        request.decryptor = object_decryptor::create(*state, request, status);
    object_decryptor* const decryptor = request.decryptor.get();
    if (!decryptor)
        return status;
    // While output is pending, the input was already added by an earlier call. Adding it again
    // would decrypt it twice.
    if (!request.host_pending)
        status = decryptor->add({request.input, static_cast<size_t>(request.input_count)}, !request.more_input);
    // This must be asked before the decryptor is released below.
    request.cut_short = decryptor->is_cut_short();
    // A negative room counts as none. Cast directly, it would become a huge size.
    if (!failed(status))
        request.output_count = static_cast<int32_t>(
            decryptor->take(request.output, static_cast<size_t>(std::max(request.output_room, 0))));
    // If 100 bytes are ready at the end of the input and there is room for 40, three calls return
    // 40, 40 and 20, and this is true after the first two.
    request.host_pending = !failed(status) && decryptor->available() > 0;
    // After the end or a failure the decryptor goes, so that the next object starts with its own
    // key and first block.
    if (failed(status) || (!request.more_input && !request.host_pending))
        request.decryptor.reset();
    return status;
}

} // namespace

// The two belong together: security_decrypt fails unless security_open has left its handler in
// pdf_security.
void pdf_security_install(rip_config& config) {
    config.pdf_security_open = security_open;
    config.pdf_security_decrypt = security_decrypt;
}

} // namespace rip
