// What the document's structuring comments say about orientation and copies.
#include "rip/distiller/job/job.h"

#include "rip/kernel/scanner.h"

#include <algorithm>
#include <charconv>

namespace rip {
namespace {

struct hints {
    std::optional<int32_t> viewing_angle;
    std::optional<bool> page_landscape, document_landscape;
    bool unreliable = false; // If true, the program that made the document is known to get orientations wrong.
    int32_t copies = 0;
};

struct document {
    bool in_defaults = false;
    bool has_pages = false, has_end = false;
    hints defaults, current;
};

struct dsc_state {
    std::vector<document> documents{1}; // The embedded ones that are open follow the first.
};

void skip_blanks(std::string_view& text) { text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size())); }

// Takes the word and the blanks behind it away, if the text begins with it.
bool take_word(std::string_view& text, std::string_view word) {
    if (!text.starts_with(word))
        return false;
    text.remove_prefix(word.size());
    skip_blanks(text);
    return true;
}

std::optional<int32_t> take_integer(std::string_view& text) {
    int32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    if (error != std::errc() || (!text.empty() && text[0] != ' ' && text[0] != '\t'))
        return std::nullopt;
    skip_blanks(text);
    return value;
}

std::optional<int32_t> viewing_angle(std::string_view text) {
    using matrix = std::array<int32_t, 4>;
    static constexpr matrix turns[] = {{1, 0, 0, 1}, {0, 1, -1, 0}, {-1, 0, 0, -1}, {0, -1, 1, 0}};
    matrix given;
    for (int32_t& number : given)
        number = take_integer(text).value_or(INT32_MAX);
    const auto found = std::ranges::find(turns, given);
    return found == std::end(turns) ? std::nullopt : std::optional(static_cast<int32_t>(found - turns) * 90);
}

std::optional<bool> is_landscape(std::string_view text) {
    if (text.starts_with("Landscape") || text.starts_with("Portrait"))
        return text[0] == 'L';
    return std::nullopt;
}

} // namespace

void dist_dsc_comment(dist_state& state, std::string_view text) {
    std::vector<document>& documents = state.part<dsc_state>().documents;
    document& inner = documents.back();
    hints& section = inner.in_defaults ? inner.defaults : inner.current;
    // The first comment of its kind holds.
    const auto note = [&state](auto& hint, auto told, uint32_t comment) {
        if (!hint && !(state.params.ignored_orientation_comments & comment))
            hint = told;
    };
    text.remove_prefix(std::min(text.find_first_not_of('%'), text.size()));

    if (take_word(text, "Page:")) {
        inner.has_pages = true;
        inner.current.viewing_angle.reset();
        inner.current.page_landscape.reset();
    } else if (take_word(text, "Title:")) {
        inner.current.unreliable = text.ends_with(".qxd");
    } else if (take_word(text, "Trailer") || take_word(text, "EOF")) {
        inner.has_end = true;
    } else if (take_word(text, "BeginDefaults")) {
        inner.in_defaults = true;
    } else if (take_word(text, "EndDefaults")) {
        inner.in_defaults = false;
    } else if (take_word(text, "ViewingOrientation:")) {
        note(section.viewing_angle, viewing_angle(text), comment_viewing_orientation);
    } else if (take_word(text, "PageOrientation:")) {
        note(section.page_landscape, is_landscape(text), comment_page_orientation);
    } else if (take_word(text, "Orientation:")) {
        note(inner.current.document_landscape, is_landscape(text), comment_orientation);
    } else if (take_word(text, "BeginDocument:")) {
        documents.emplace_back();
        state.ctx->scanner->in_picture = true;
    } else if (take_word(text, "EndDocument")) {
        if (documents.size() > 1)
            documents.pop_back();
        state.ctx->scanner->in_picture = documents.size() > 1;
    } else if (take_word(text, "RBIBeginNonPPDFeature:") ||
               (!state.ctx->dom && take_word(text, "BeginNonPPDFeature:"))) {
        take_word(text, "*");
        if (take_word(text, "NumCopies"))
            section.copies = take_integer(text).value_or(0);
    }
}

void dist_dsc_reset(dist_state& state) {
    state.part<dsc_state>() = {};
    state.ctx->scanner->in_picture = false;
}

bool dist_dsc_in_embedded_document(dist_state& state) { return state.part<dsc_state>().documents.size() > 1; }

bool dist_dsc_has_end(dist_state& state) { return state.part<dsc_state>().documents.front().has_end; }

bool dist_dsc_breaks_off(dist_state& state) {
    return state.part<dsc_state>().documents.front().has_pages && !dist_dsc_has_end(state);
}

int32_t dist_dsc_rotation(dist_state& state, float width, float height) {
    const document& inner = state.part<dsc_state>().documents.back();
    const hints &defaults = inner.defaults, &page = inner.current;
    if (page.unreliable)
        return -1;
    for (const std::optional<int32_t>& angle : {page.viewing_angle, defaults.viewing_angle})
        if (angle)
            return *angle;
    for (const std::optional<bool>& landscape :
         {page.page_landscape, defaults.page_landscape, page.document_landscape}) {
        if (!landscape)
            continue;
        if (*landscape == (width > height) || width == height)
            return 0;
        return width > height ? state.params.rotate_landscape_to_portrait : state.params.rotate_portrait_to_landscape;
    }
    return -1;
}

int32_t dist_dsc_copies(dist_state& state) {
    const document& outermost = state.part<dsc_state>().documents.front();
    return outermost.current.copies > 0 ? outermost.current.copies : std::max(outermost.defaults.copies, 0);
}

} // namespace rip
