// Encryption: the settings, the dictionary that readers need, and the key of each object.
#include "rip/distiller/writer/security.h"

#include "rip/distiller/writer/textstring.h"
#include "rip/distiller/writer/writer.h"
#include "rip/kernel/losses.h"
#include "rip/pdf/cipher.h"

#include <openssl/pkcs7.h>
#include <openssl/rand.h>
#include <openssl/x509.h>
#include <unicode/unistr.h>
#include <unicode/ustring.h>

namespace rip {
namespace {

using namespace cipher_parts;

constexpr size_t aes_block = 16;

// The view copies nothing, so the text must outlive it.
byte_view view_of(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
dist_string string_of(byte_view data) { return {{data.begin(), data.end()}}; }

bytes joined(bytes start, byte_view rest) {
    start.insert(start.end(), rest.begin(), rest.end());
    return start;
}

// A failure shows in the state, not in the result, which has n bytes either way.
bytes random_bytes(dist_state& state, size_t n) {
    bytes result(n);
    if (RAND_bytes(result.data(), static_cast<int>(n)) != 1)
        state.fail(rip_status::ioerror);
    return result;
}

// ----- settings

enum class method : uint8_t { none, rc4, aes128, aes256 };

struct settings {
    std::optional<std::string> owner_password, user_password;
    const dist_array* recipients = nullptr;
    int32_t permissions = -4;
    bool encrypt_metadata = true;
    int32_t version = 0, revision = 0;
    size_t key_length = 0; // This is in bytes.
    method cipher = method::none;
};

// Takes a number, an array of names or null. The revision must be chosen before, because it
// decides which bits count.
rip_status read_permissions(const dist_value& given, settings& result) {
    static constexpr std::pair<const char*, int32_t> bits[] = {{"CanPrint", 4},
                                                               {"CanChange", 8},
                                                               {"CanCopy", 16},
                                                               {"CanNotes", 32},
                                                               {"CanFillInFormFields", 256},
                                                               {"CanExtractTextAndGraphics", 512},
                                                               {"CanAssemble", 1024},
                                                               {"CanPrintHiRes", 2048}};
    // With all bits set, settings that say nothing of permissions allow everything.
    int32_t allowed = -1;
    if (const int64_t* number = given.as<int64_t>()) {
        allowed = static_cast<int32_t>(*number);
    } else if (const dist_array* names = given.as<dist_array>()) {
        allowed = 0;
        for (const dist_value& name : *names) {
            if (!name.as<dist_name>())
                return rip_status::typecheck;
            // A name that isn't in the table adds no bit and raises no error.
            for (const auto& [text, bit] : bits)
                allowed |= name.is_name(text) ? bit : 0;
        }
    } else if (!given.is_null()) {
        return rip_status::typecheck;
    }
    // The bits that the revision gives no meaning are set, but for the lowest two.
    const int32_t meaningful = result.revision == 2 ? 0x3C : 0xF3C;
    // With revision 4, an array of just CanPrint gives 4. Setting the bits outside 0xF3C makes
    // that 0xFFFFF0C7, and clearing the lowest two makes it 0xFFFFF0C4, which is -3900 as the
    // signed number that goes into the dictionary.
    result.permissions = (allowed | ~meaningful) & ~3;
    return rip_status::ok;
}

// Chooses the strongest method that readers of the level know, unless the length of the key says otherwise.
rip_status choose_version(const dist_dict& given, int32_t level, settings& result) {
    // Below level 15 the wish for plain metadata is ignored, and they are encrypted with the rest.
    result.encrypt_metadata = !(given.get("EncryptMetadata") == dist_value(false) && level > 14);
    // Without KeyLength, levels below 14 get version 1, levels 14 and 15 version 2, levels 16 and
    // 17 version 4, and higher ones version 5. Plain metadata at level 15 need version 4, because
    // versions 1 and 2 have no crypt filters to say so.
    int32_t version = 4;
    if (level > 17)
        version = 5;
    else if (level <= 15 && result.encrypt_metadata)
        version = level < 14 ? 1 : 2;

    const dist_value& bits = given.get("KeyLength");
    if (!bits.is_null() && !bits.as<int64_t>())
        return rip_status::typecheck;
    // KeyLength is in bits: 40 gives 5 bytes, 128 gives 16 and 256 gives 32.
    const int64_t length = bits.is_null() ? 0 : *bits.as<int64_t>() / 8;
    // 192 bits would be 24 bytes, a length that none of the versions here has, so it is refused.
    if (length > 16 && length != 32)
        return rip_status::rangecheck;
    if (length == 32)
        version = 5;
    else if (!bits.is_null() && length <= 5)
        version = result.encrypt_metadata ? 1 : 4;
    else if (!bits.is_null() && (version == 1 || version == 5))
        version = version == 1 ? 2 : 4; // Neither version has keys of this length.

    // Both tables are indexed by the version. Their zeros stand at 0 and 3, which are never chosen
    // above.
    constexpr int32_t revisions[] = {0, 2, 3, 0, 4, 6};
    constexpr size_t key_lengths[] = {0, 5, 16, 0, 16, 32};
    result.version = version;
    result.revision = revisions[version];
    // Just version 2 takes the length as given: 64 bits at level 14 make a key of 8 bytes. With
    // version 4 the same 64 bits still give 16 bytes.
    result.key_length = version == 2 && length > 5 ? static_cast<size_t>(length) : key_lengths[version];
    if (version == 5)
        result.cipher = method::aes256;
    else
        result.cipher = version == 4 && level > 15 ? method::aes128 : method::rc4;
    return rip_status::ok;
}

// It runs twice: dist_sec_set wants the errors early, and the constructor of security wants the
// result for the level that holds when the keys are made.
rip_status dist_sec_settings(const dist_dict& given, int32_t level, settings& result) {
    for (const auto& [key, password] :
         {std::pair{"OwnerPassword", &result.owner_password}, {"UserPassword", &result.user_password}})
        if (const dist_value* value = given.find(key)) {
            if (!value->as<dist_string>())
                return rip_status::typecheck;
            *password = value->text();
        }
    // This points into the given dictionary, which must therefore live as long as the result.
    result.recipients = given.get("Recipients").as<dist_array>();
    if (given.has("Recipients") && !result.recipients)
        return rip_status::typecheck;
    RETURN_IF_FAILED(choose_version(given, level, result));
    // Below version 5, settings without a password and without recipients encrypt nothing. Version
    // 5 goes on with two empty passwords.
    if (!result.owner_password && !result.user_password && !result.recipients && result.version < 5)
        result.cipher = method::none;
    // This comes last because it reads the revision that choose_version has set.
    return read_permissions(given.get("Permissions"), result);
}

// ----- the file's key, and the dictionary that leads to it

struct security {
    settings chosen;
    bytes key; // If it is empty, the file is not encrypted.
    dist_dict dictionary;
    // It stays null until dist_encrypt_obj is first asked for it.
    dist_object* object = nullptr;

    explicit security(dist_state& state);

private:
    dist_name method_name() const {
        // The order must be that of the enumeration method, whose value is the index.
        constexpr const char* names[] = {"None", "V2", "AESV2", "AESV3"};
        return {names[static_cast<size_t>(chosen.cipher)]};
    }
    std::string user_password() const { return chosen.user_password.value_or(""); }
    // An owner password that is missing or empty is replaced by the user password, so the owner's
    // entry can be made in either case.
    std::string owner_password() const {
        return chosen.owner_password.value_or("").empty() ? user_password() : *chosen.owner_password;
    }

    rip_status by_passwords(dist_state& state);
    void up_to_revision4(dist_state& state);
    rip_status revision6(dist_state& state);
    rip_status by_certificates(dist_state& state);
};

// Reads the settings, then makes the key and the dictionary by certificates if there are
// recipients, else by passwords. Whatever fails on the way ends up in the state, since a
// constructor returns no status.
security::security(dist_state& state) {
    if (!state.params.security)
        return;
    rip_status status = dist_sec_settings(*state.params.security, dist_compat_level(state), chosen);
    if (!failed(status) && chosen.cipher != method::none) {
        keep_ciphers_until_exit();
        status = chosen.recipients ? by_certificates(state) : by_passwords(state);
        // A digest that failed gives an empty key. Without this test, such a file would be written
        // as if no encryption had been asked for.
        if (!failed(status) && key.size() != chosen.key_length)
            status = rip_status::invalidaccess;
    }
    if (failed(status)) {
        // An empty key makes dist_encryption_on false and dist_encrypt_obj null, so nothing is
        // encrypted with half-made settings.
        key.clear();
        state.fail(status);
    } else if (key.empty() && !state.params.security->empty()) {
        // The settings are valid, but a misspelt key must not leave the file open without a word.
        constexpr rip_loss loss{"The security settings name no password and no recipients; the file is not encrypted",
                                nullptr};
        rip_report_loss(state.ctx, loss);
    }
}

rip_status security::by_passwords(dist_state& state) {
    dictionary = {
        {"Filter", dist_name{"Standard"}}, {"V", chosen.version}, {"R", chosen.revision}, {"P", chosen.permissions}};
    // Version 1 has keys of 40 bits, which readers assume when Length is absent.
    if (chosen.version > 1)
        dictionary["Length"] = chosen.key_length * 8;
    if (chosen.revision >= 4) {
        // Depending on the parameter, a key of 16 bytes is given here as 16 or as 128. The Length
        // of the outer dictionary is in bits in both cases.
        const dist_dict filter{{"Length", chosen.key_length * (state.params.acrobat_crypt_filter_length ? 1 : 8)},
                               {"AuthEvent", dist_name{"DocOpen"}},
                               {"CFM", method_name()}};
        dictionary.merge(
            {{"CF", dist_dict{{"StdCF", filter}}}, {"StmF", dist_name{"StdCF"}}, {"StrF", dist_name{"StdCF"}}});
        if (!chosen.encrypt_metadata)
            dictionary["EncryptMetadata"] = false;
    }
    if (chosen.revision == 6)
        return revision6(state);
    up_to_revision4(state);
    return rip_status::ok;
}

// The order is fixed: the file's key is computed from the finished owner entry, and the user entry
// from that key.
void security::up_to_revision4(dist_state& state) {
    const byte_view id = view_of(dist_document_id_seed(state));
    const bytes hiding_key = owner_key(view_of(owner_password()), chosen.revision, chosen.key_length);
    bytes owner_entry = padded(view_of(user_password()));
    // Revision 2 makes one pass of RC4. Revisions 3 and 4 make twenty, each with its own number
    // from 0 to 19, and each takes the result of the one before.
    for (uint8_t pass = 0; pass < (chosen.revision == 2 ? 1 : 20); ++pass)
        owner_entry = rc4_of(hiding_key, owner_entry, pass);
    key = file_key_of(view_of(user_password()), owner_entry, chosen.permissions, id, chosen.revision, chosen.key_length,
                      chosen.encrypt_metadata);
    bytes user_entry = user_check(key, id, chosen.revision);
    // The entry must have 32 bytes. A shorter check is filled up with zeros.
    user_entry.resize(32);
    dictionary.merge({{"O", string_of(owner_entry)}, {"U", string_of(user_entry)}});
}

// UnicodeString::toUTF8String needs a variable of the library, which would then be loaded at every start.
std::string utf8_of(const icu::UnicodeString& text) {
    // Three bytes for each UTF-16 unit are enough: a single unit needs at most three, and a
    // surrogate pair, which is two units, needs four.
    std::string utf8(static_cast<size_t>(text.length()) * 3, '\0');
    int32_t length = 0;
    UErrorCode error = U_ZERO_ERROR;
    u_strToUTF8WithSub(utf8.data(), static_cast<int32_t>(utf8.size()), &length, text.getBuffer(), text.length(), 0xFFFD,
                       nullptr, &error);
    // A result that fills the buffer leaves no room for a final zero. ICU reports that as a
    // warning, which U_SUCCESS lets pass.
    utf8.resize(U_SUCCESS(error) ? static_cast<size_t>(length) : 0);
    return utf8;
}

// Passwords are UTF-8 in this revision; one that can't be is taken for a text string.
bool prepare(const std::string& password, bytes& prepared) {
    // Bytes that aren't UTF-8 turn into U+FFFD on the way, so the result differs from the
    // password. A lone E9, for instance, comes back as EF BF BD.
    std::string utf8 = utf8_of(icu::UnicodeString::fromUTF8(password));
    if (utf8 != password) {
        const std::u16string wide = dist_text_to_utf16(password);
        utf8 = utf8_of(icu::UnicodeString(wide.data(), static_cast<int32_t>(wide.size())));
    }
    return prepare_password(view_of(utf8), prepared);
}

// These are the algorithms 8, 9 and 10 of ISO 32000-2.
rip_status security::revision6(dist_state& state) {
    // Here the key is random and depends on no password. The passwords merely hide copies of it,
    // in UE and OE.
    key = random_bytes(state, 32);
    bytes user_entry;
    // U must come before O. The hashes for O take in the whole user entry, while those for U find
    // it still empty.
    for (const auto& [name, given] : {std::pair{"U", user_password()}, {"O", owner_password()}}) {
        bytes password;
        if (!prepare(given, password))
            return rip_status::invalidaccess;
        // The first eight bytes salt the check of the password, the last eight the key that hides
        // the file's key.
        const bytes salts = random_bytes(state, 16);
        const auto hash = [&](size_t salt) {
            const bytes start = digest(EVP_sha256(), {password, byte_view(salts).subspan(salt, 8), user_entry});
            return start.empty() ? start : harden(start, password, user_entry);
        };
        const bytes check = hash(0), hiding_key = hash(8), no_iv(aes_block);
        if (check.size() != 32 || hiding_key.size() != 32)
            return rip_status::invalidaccess;
        // Either password leads a reader to the same hiding key again, and with it to the file's
        // key.
        dictionary[std::string(name) + "E"] = string_of(aes(EVP_aes_256_cbc(), true, hiding_key, no_iv.data(), key));
        // The entry is 48 bytes long: 32 of the check and 16 of the salts, which readers need in
        // the open to repeat the hash.
        user_entry = joined(check, salts);
        dictionary[name] = string_of(user_entry);
    }
    // The 16 bytes of this block are the permissions, four bytes of ones, T or F for the metadata
    // with the letters adb, and four random bytes.
    bytes permissions = joined(joined({}, low_byte_first(chosen.permissions)), all_ones);
    permissions =
        joined(joined(permissions, view_of(chosen.encrypt_metadata ? "Tadb" : "Fadb")), random_bytes(state, 4));
    // As this is encrypted with the file's key, a reader can tell whether P or EncryptMetadata has
    // been changed.
    dictionary["Perms"] = string_of(aes(EVP_aes_256_ecb(), true, key, nullptr, permissions));
    return rip_status::ok;
}

// A group is an array of its permissions and its certificates (DER), in either order. Each of them opens the envelope.
rip_status dist_pubkey_envelope(const dist_value& group, const bytes& seed, const EVP_CIPHER* cipher, bytes& result) {
    const dist_array* pair = group.as<dist_array>();
    if (!pair || pair->size() != 2)
        return rip_status::typecheck;
    // The truth value serves as an index. If the number comes first, it is true: the permissions
    // are at 0 and the certificates at 1. Otherwise the two change places.
    const bool permissions_first = pair->front().is_number();
    const int64_t* permissions = (*pair)[!permissions_first].as<int64_t>();
    const dist_array* given = (*pair)[permissions_first].as<dist_array>();
    if (!permissions || !given || given->empty())
        return rip_status::typecheck;

    const auto free_all = [](STACK_OF(X509) * all) { sk_X509_pop_free(all, X509_free); };
    const std::unique_ptr<STACK_OF(X509), decltype(free_all)> certificates(sk_X509_new_null());
    for (const dist_value& der : *given) {
        // d2i_X509 moves the pointer that it is given, so it gets a variable of its own.
        const uint8_t* start = view_of(der.text()).data();
        owned<X509, X509_free> certificate(d2i_X509(nullptr, &start, std::ssize(der.text())));
        if (!certificate || !sk_X509_push(certificates.get(), certificate.get()))
            return rip_status::typecheck;
        // The stack owns the certificate from here on. Without the release, it would be freed
        // twice.
        static_cast<void>(certificate.release());
    }
    // Here the permissions go high byte first and with the lowest bit set: -4 becomes -3, and its
    // bytes are FF FF FF FD.
    std::array<uint8_t, 4> high_first = low_byte_first(static_cast<int32_t>(*permissions) | 1);
    std::ranges::reverse(high_first);
    const bytes message = joined(seed, high_first);
    // The BIO reads from the message without copying it, so the message must live until the
    // envelope is made.
    const owned<BIO, BIO_free_all> content(BIO_new_mem_buf(message.data(), static_cast<int>(message.size())));
    const owned<PKCS7, PKCS7_free> envelope(
        content ? PKCS7_encrypt(certificates.get(), content.get(), cipher, PKCS7_BINARY) : nullptr);
    if (!envelope)
        return rip_status::typecheck;
    // The first call just measures. A negative answer counts as 0 and ends as ioerror below.
    result.resize(static_cast<size_t>(std::max(i2d_PKCS7(envelope.get(), nullptr), 0)));
    uint8_t* end = result.data();
    return !result.empty() && i2d_PKCS7(envelope.get(), &end) > 0 ? rip_status::ok : rip_status::ioerror;
}

// Every group gets the same seed in an envelope of its own, together with its own permissions.
// Whoever opens one of them can compute the file's key from the seed and the envelopes.
rip_status security::by_certificates(dist_state& state) {
    // RC4 is not offered with certificates, so levels up to 15 end here unless KeyLength asks for
    // 256 bits.
    if (chosen.cipher == method::rc4)
        return rip_status::undefined;
    const bool strong = chosen.cipher == method::aes256;
    const bytes seed = random_bytes(state, 20);
    bytes hashed = seed;
    dist_array envelopes;
    for (const dist_value& group : *chosen.recipients) {
        bytes envelope;
        RETURN_IF_FAILED(dist_pubkey_envelope(group, seed, strong ? EVP_aes_256_cbc() : EVP_aes_128_cbc(), envelope));
        // The envelopes are hashed in the order in which Recipients lists them, because readers
        // hash them in that order too.
        hashed = joined(std::move(hashed), envelope);
        envelopes.push_back(string_of(envelope));
    }
    if (envelopes.empty()) // Nobody could ever open the file.
        return rip_status::rangecheck;
    key = digest(strong ? EVP_sha256() : EVP_sha1(),
                 {hashed, chosen.encrypt_metadata ? byte_view() : byte_view(all_ones)});
    // For AES-128 the 20 bytes of SHA-1 are cut to 16. The minimum keeps the empty result of a
    // failed digest from growing into a key of zeros; the constructor then refuses it.
    key.resize(std::min(key.size(), chosen.key_length));

    const dist_name name{"DefaultCryptFilter"};
    const dist_dict filter{{"CFM", method_name()},
                           {"Recipients", std::move(envelopes)},
                           {"EncryptMetadata", chosen.encrypt_metadata},
                           {"Length", chosen.key_length * 8}};
    dictionary = {{"Filter", dist_name{"Adobe.PubSec"}},
                  {"SubFilter", dist_name{"adbe.pkcs7.s5"}},
                  {"V", chosen.version},
                  {"Length", chosen.key_length * 8},
                  {"CF", dist_dict{{name.text, filter}}},
                  {"StmF", name},
                  {"StrF", name}};
    return rip_status::ok;
}

} // namespace

// Once the part exists, the keys have been made and new settings would come too late. The checked
// result is thrown away, and the settings are kept as given, because the level may still change.
rip_status dist_sec_set(dist_state& state, const dist_dict& given) {
    if (state.find_part<security>())
        return rip_status::invalidaccess;
    settings checked;
    RETURN_IF_FAILED(dist_sec_settings(given, state.latched_params.value_or(state.params.file).level, checked));
    state.params.security = given;
    return rip_status::ok;
}

bool dist_encryption_on(dist_state& state) { return !state.part<security>().key.empty(); }

void dist_keep_metadata_plain(dist_state& state, dist_object& packet) {
    packet.never_compress = packet.never_ascii85 = true;
    packet.never_encrypt = dist_encryption_on(state) && !state.part<security>().chosen.encrypt_metadata;
    if (packet.never_encrypt) // Without a name for the filter, readers take the data as they are.
        packet.dict()["Filter"] = dist_array{dist_name{"Crypt"}};
    // By its type, readers know that the stream isn't encrypted.
    dist_dict entries{{"Type", dist_name{"Metadata"}}, {"Subtype", dist_name{"XML"}}};
    entries.merge(packet.dict());
    packet.value = std::move(entries);
}

dist_object* dist_encrypt_obj(dist_state& state) {
    security& made = state.part<security>();
    if (!made.object && !made.key.empty()) {
        made.object = &dist_obj_new(state, made.dictionary);
        made.object->kind = dist_object_kind::encryption;
        // Readers need this dictionary to find the key, so its own strings must stay plain.
        made.object->never_encrypt = true;
    }
    return made.object;
}

// ----- strings and streams

struct dist_cipher::workings {
    // Exactly one of the two ciphers is in use, and the methods below tell by this one which it
    // is.
    std::optional<rc4> stream_cipher;
    owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> block_cipher;
    std::string iv; // It is empty once it has gone out.
};

dist_cipher::dist_cipher(dist_state& state, const dist_object& object) : owner(state), inner(new workings) {
    const security& file = state.part<security>();
    const method how = file.chosen.cipher;
    // AES-256 uses the file's key as it is. The other methods mix in the number and generation of
    // the object, which must therefore be settled before.
    const bytes key = how == method::aes256
                          ? file.key
                          : object_key(file.key, object.number, object.generation, how == method::aes128);
    if (how == method::rc4) {
        inner->stream_cipher.emplace(key);
        return;
    }
    // Each string or stream begins with a new random block, so equal texts don't give equal bytes.
    const bytes iv = random_bytes(state, aes_block);
    inner->iv = string_of(iv).bytes;
    inner->block_cipher.reset(EVP_CIPHER_CTX_new());
    if (!inner->block_cipher || key.empty() ||
        !EVP_EncryptInit_ex(inner->block_cipher.get(), how == method::aes256 ? EVP_aes_256_cbc() : EVP_aes_128_cbc(),
                            nullptr, key.data(), iv.data()))
        state.fail(rip_status::ioerror);
}

dist_cipher::~dist_cipher() = default;

// AES adds the block of the start value and fills up the last block, with a whole one if the text
// ends on a boundary. So 20 bytes become 48, 16 become 48 and none become 32.
int64_t dist_cipher::encrypted_length(int64_t length) const {
    constexpr auto block = static_cast<int64_t>(aes_block);
    return inner->stream_cipher ? length : (length / block + 2) * block;
}

std::string dist_cipher::add(std::string_view plain) {
    if (inner->stream_cipher) {
        std::string result(plain);
        (*inner->stream_cipher)(reinterpret_cast<uint8_t*>(result.data()), result.size());
        return result;
    }
    // The cipher holds back an unfinished block, so one call may return up to a block more than it
    // was given, or nothing.
    std::string result(plain.size() + aes_block, '\0');
    int made = 0;
    if (!failed(owner.error) && !EVP_EncryptUpdate(inner->block_cipher.get(), reinterpret_cast<uint8_t*>(result.data()),
                                                   &made, view_of(plain).data(), static_cast<int>(plain.size())))
        owner.fail(rip_status::ioerror);
    result.resize(static_cast<size_t>(made));
    // The start value goes out before the first encrypted bytes, whether add or finish is called
    // first.
    return std::exchange(inner->iv, {}) + result;
}

std::string dist_cipher::finish() {
    if (inner->stream_cipher)
        return {};
    // The padding makes the last block a full one, so it goes out whole.
    bytes last(aes_block);
    int made = 0;
    if (!failed(owner.error) && !EVP_EncryptFinal_ex(inner->block_cipher.get(), last.data(), &made))
        owner.fail(rip_status::ioerror);
    return std::exchange(inner->iv, {}) + string_of(last).bytes;
}

} // namespace rip
