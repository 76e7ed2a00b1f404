#include "rip/fonts/encodings.h"
#include "rip/fonts/font.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <charconv>
#include <string>

namespace rip {

rip_status read_font_resource(rip_context* ctx, std::string_view name, std::vector<uint8_t>& data) {
    const ps_value file = ps_file_open(ctx, name, mode_read);
    if (!ps_is_file(file))
        return file.status();
    const ps_holder held(ctx, file);
    constexpr size_t piece = 64 << 10;
    for (;;) {
        const size_t had = data.size();
        data.resize(had + piece);
        const int64_t n = ps_file_read_some(ctx, ps_as_file(file), data.data() + had, piece);
        data.resize(had + static_cast<size_t>(std::max<int64_t>(n, 0)));
        if (n < 0)
            return rip_status::ioerror;
        if (static_cast<size_t>(n) < piece)
            return rip_status::ok;
    }
}

namespace {

// The tokens of such a file, without comments. Names begin with '/'.
std::vector<std::string_view> tokens_of(std::string_view text) {
    std::vector<std::string_view> tokens;
    constexpr std::string_view blanks = " \t\r\n\f", ends = " \t\r\n\f/[]{}<>%";
    for (size_t at = text.find_first_not_of(blanks); at != std::string_view::npos;
         at = text.find_first_not_of(blanks, at)) {
        if (text[at] == '%') {
            at = std::min(text.find_first_of("\r\n", at), text.size());
            continue;
        }
        const size_t end = std::min(text.find_first_of(ends, at + 1), text.size());
        tokens.push_back(text.substr(at, end - at));
        at = end;
    }
    return tokens;
}

std::string read_text(rip_context* ctx, std::string_view name) {
    std::vector<uint8_t> data;
    static_cast<void>(read_font_resource(ctx, name, data));
    return {data.begin(), data.end()};
}

int number_of(std::string_view token) {
    int v = -1;
    std::from_chars(token.data(), token.data() + token.size(), v);
    return v;
}

bool read_encoding(rip_context* ctx, std::string_view name, encoding& names) {
    const std::string text = read_text(ctx, "%resource%Encoding/" + std::string(name));
    names.fill(".notdef"_n);
    size_t code = 0;
    bool inside = false;
    std::string_view before, count;
    for (std::string_view token : tokens_of(text)) {
        if (token == "[")
            inside = true;
        else if (token == "]")
            break;
        else if (inside && token == "{")
            count = before;
        else if (inside && token == "repeat")
            code += static_cast<size_t>(std::max(number_of(count), 1)) - 1; // the name within was one
        else if (inside && token[0] == '/' && code < names.size())
            names[code++] = ps_name_intern(ctx, token.substr(1));
        before = token;
    }
    return inside;
}

} // namespace

const encoding* encoding_named(rip_context* ctx, ps_value name) {
    auto& known = ctx->fonts->encodings;
    if (const auto found = known.find(name.literal().bits); found != known.end())
        return found->second.get();
    auto names = std::make_unique<encoding>();
    if (!name.is_name() || !read_encoding(ctx, ps_name_chars(ctx, name), *names))
        names = nullptr;
    return (known[name.literal().bits] = std::move(names)).get();
}

uint32_t unicode_of_glyph(rip_context* ctx, ps_value name) {
    auto& list = ctx->fonts->characters;
    if (list.empty()) {
        const std::string text = read_text(ctx, "%resource%CharSet/AdobeGlyphList");
        std::string_view before;
        for (std::string_view token : tokens_of(text)) {
            if (before.size() > 1 && before[0] == '/' && token[0] >= '0' && token[0] <= '9')
                list.emplace(before.substr(1), number_of(token));
            before = token;
        }
        list.emplace("", 0);
    }
    std::string_view chars = ps_name_chars(ctx, name);
    if (const auto found = list.find(chars); found != list.end())
        return found->second;
    if (const size_t dot = chars.find('.'); dot != std::string_view::npos && dot > 0) { // a variant
        chars = chars.substr(0, dot);
        if (const auto found = list.find(chars); found != list.end())
            return found->second;
    }
    const size_t skip = chars.starts_with("uni") && chars.size() >= 7 ? 3
                        : chars.starts_with("u") && chars.size() >= 5 ? 1
                                                                      : 0;
    if (!skip)
        return 0;
    const std::string_view digits = chars.substr(skip, skip == 3 ? 4 : 6);
    uint32_t code = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), code, 16);
    return error == std::errc() && end == digits.data() + digits.size() ? code : 0;
}

} // namespace rip
