// The scanner in the syntax of PDF files, and its answers to other folders.
#include "psinstance.h"

#include "rip/kernel/context.h"
#include "rip/kernel/file.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/objects.h"
#include "rip/kernel/scanner.h"
#include "rip/pdf/document.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <gtest/gtest.h>
#include <string>
#include <vector>

using namespace rip;

namespace {

// The fixture turns PDF text into one line of tokens, so that tests compare plain strings. fileOf
// makes a file of the bytes, scanAll reads it up to its end or the first error, and show writes a
// value as text.
struct PdfScanner : testing::Test {
    PsInstance instance{"tests/ps/lib"};
    // Members are initialised in the order of their declaration, so this one must stay below
    // instance, which it reads.
    rip_context* ctx = instance.context;

    void SetUp() override { ASSERT_TRUE(instance.runJob("")); }

    // The caller owns the file and gives it back with ps_unref, as scanAll does after its last
    // token.
    ps_value fileOf(std::string_view text) { return ps_file_of_bytes(ctx, {text.begin(), text.end()}); }

    // Calls itself for the items of arrays and for the keys and values of dictionaries. A value of
    // no known type becomes "?", and one that tests as false becomes "end", which is how scanAll
    // shows the end of a file.
    std::string show(ps_value v) {
        char text[64];
        if (v.is_error())
            return "error " + std::string(ps_name_chars(ctx, ps_error_name(v.status())));
        if (v.is_int())
            return std::to_string(v.integer());
        if (v.is_real()) {
            snprintf(text, sizeof text, "%g", static_cast<double>(v.real()));
            return text;
        }
        if (v.is_name())
            return (v.is_exec_name() ? "" : "/") + std::string(ps_name_chars(ctx, v));
        if (v.is_null())
            return "null";
        if (v.is_bool())
            return v.is_true() ? "true" : "false";
        if (ps_is_string(v))
            return "(" + std::string(v.as<ps_string>()->text()) + ")";
        if (ps_is_array(v)) {
            std::string all;
            for (ps_value item : *v.as<ps_array>())
                all += (all.empty() ? "" : " ") + show(item);
            return "[" + all + "]";
        }
        if (ps_is_dict(v)) {
            std::vector<std::string> entries;
            for (const dict_entry& entry : *v.as<ps_dict>())
                if (entry.used())
                    entries.push_back(show(entry.key) + " " + show(entry.value));
            // The order of the table's slots isn't that of the text. Sorting the finished entries
            // gives one spelling for equal dictionaries.
            std::sort(entries.begin(), entries.end());
            std::string all;
            for (const std::string& entry : entries)
                all += (all.empty() ? "" : " ") + entry;
            return "<<" + all + ">>";
        }
        if (v.is_object(type_pdf_reference))
            return std::to_string(v.as<pdf_reference>()->number) + " " +
                   std::to_string(v.as<pdf_reference>()->generation) + " R";
        if (v.is_object(type_pdf_stream))
            return show(v.as<pdf_stream>()->dictionary) + " at " + std::to_string(v.as<pdf_stream>()->offset) +
                   " length " + std::to_string(v.as<pdf_stream>()->length);
        return v ? "?" : "end";
    }

    // All tokens, with what errors leave on the stack.
    std::string scanAll(std::string_view text) {
        ps_value file = fileOf(text);
        std::string all;
        for (bool more = true; more;) {
            // A failing scan may leave operands behind: "]" gives "error syntaxerror (])". The
            // count taken before the scan tells which ones are new. They are shown and popped, so
            // that the next call starts from the same stack.
            int operands = ps_operand_count(ctx);
            ps_value token = ps_scan_token(ctx, ps_as_file(file), scan_mode::pdf_content);
            more = token && !token.is_error();
            all += (all.empty() ? "" : " ") + show(token);
            for (int i = operands; i < ps_operand_count(ctx); ++i)
                all += " " + show(ctx->ostack[i]);
            ps_pop(ctx, ps_operand_count(ctx) - operands);
            ps_unref(ctx, token);
        }
        ps_unref(ctx, file);
        return all;
    }
};

} // namespace

TEST_F(PdfScanner, readsTokens) {
    struct {
        const char *text, *tokens;
    } cases[] = {
        {"1 -2 +3 .5 -.5 4. 0.25 -", "1 -2 3 0.5 -0.5 4 0.25 0 end"},
        {"3000000000 -5000000000", "3000000000 -5000000000 end"}, // places in large files
        {"-10000000000000000000 30000000000000000000.5 00000000000000000000012", "-1e+19 3e+19 12 end"},
        {"12abc 1.5.2 1-2", "12 abc 1.5 0.2 1 -2 end"},
        {"/a#20b /A#42 /#4g / /a/b", "/a b /AB /\x04g / /a /b end"},
        {"true false null trueish", "true false null trueish end"},
        {"[1 [2] /a (b)] [1 0 R 5]", "[1 [2] /a (b)] [1 0 R 5] end"},
        {"<</A 1/A 2/B<</C[]>>>> 7", "<</A 1 /B <</C []>>>> 7 end"},
        {"<41 4> (a\\)\\(b\\\nc)", "(A@) (a)(bc) end"},
        {"1 % comment ) ]\r2", "1 2 end"},
        {"1 % a form feed\f5\n2", "1 2 end"},
        {"q BT 1 0 0 1 72 720 Tm ET", "q BT 1 0 0 1 72 720 Tm ET end"},
        {"R", "R end"},
        {"[1 R]", "error syntaxerror ?"},
        {"]", "error syntaxerror (])"},
        {">>", "error syntaxerror (>>)"},
        {"<</A>>", "error syntaxerror"},
        {"}", "error syntaxerror (})"},
        {"<< /Length 3 >> stream\r\nabc", "<</Length 3>> at 24 length 3 a"},
        {"<< /Length 5 0 R >>\n% c\nstream\nabc", "<</Length 5 0 R>> at 31 length -1 a"},
        {"<< /Length 3 >> streak", "<</Length 3>> streak end"},
    };
    // Just the beginning is compared, as far as the expected text goes. After a stream the scan
    // runs on into its data, so "abc" follows as a token, of which the cases name the first
    // letter.
    for (const auto& c : cases)
        EXPECT_EQ(scanAll(c.text).substr(0, strlen(c.tokens)), c.tokens) << c.text;
}

// Without repair the tokens must differ from those listed, with it they must match. In "<<5/A
// 1/B>>" the key that isn't a name and the key without a value both go, which leaves "<</A 1>>".
// Of two equal keys the first stays.
TEST_F(PdfScanner, repairsNumbersAndDictionaries) {
    const char* const cases[][2] = {
        {"--5 0.00-35 -1.5-2 1-2 5-", "-5 0.0035 -1.52 1 -2 5 0 end"},
        {"<</A 1.2.3/B 1e5/C -/D 4 0 obj/E 1 x>>", "<</A 1.2 /B 100000 /C 0 /D 4 /E 1>> end"},
        {"<<5/A 1/B>>", "<</A 1>> end"},
        {"<</A 3 0 R/A 4 0 R/B 1e5>>", "<</A 3 0 R /B 100000>> end"},
        {"<</A[1[2/B 3>> 4", "<</A [1 [2 /B 3]]>> 4 end"},
        {"[(a) ) > (b)] 5", "[(a) (b)] 5 end"},
    };
    for (const auto& [text, tokens] : cases) {
        EXPECT_NE(scanAll(text), tokens) << text;
        ctx->params.repair_broken_pdf = true;
        EXPECT_EQ(scanAll(text), tokens) << text;
        // The switch belongs to the context that all cases share. The next case begins with a
        // strict scan, so it must be off again.
        ctx->params.repair_broken_pdf = false;
    }
}

TEST_F(PdfScanner, readsStreamsAndTrailers) {
    // Offsets count from the start of the file and not from where the scan began: two letters, 13
    // bytes of dictionary, "stream" and the line end make 22.
    const char text[] = "xx<</Length 6>>stream\nabcdef\nendstream endobj 9";
    ps_value file = fileOf(text);
    ASSERT_EQ(ps_file_seek(ctx, ps_as_file(file), 2), rip_status::ok);
    ps_value object = pdf_scan_object(ctx, ps_as_file(file), nullptr, 4, 0, true);
    ASSERT_TRUE(object.is_object(type_pdf_stream)) << show(object);
    auto* stream = object.as<pdf_stream>();
    EXPECT_EQ(stream->offset, 22);
    EXPECT_EQ(stream->length, 6);
    EXPECT_EQ(stream->number, 4);
    ps_unref(ctx, object);
    ps_unref(ctx, file);

    file = fileOf("<</Size 5>> startxref 12");
    ps_value trailer = pdf_scan_dict_until(ctx, ps_as_file(file), "startxref");
    EXPECT_EQ(show(trailer), "<</Size 5>>");
    ps_unref(ctx, trailer);
    ps_unref(ctx, file);
}

TEST_F(PdfScanner, decryptsStrings) {
    // Stands in for decryption with something that can be worked out by hand. The last byte is
    // dropped and the others are combined with the object's number: with 3, "bcd" becomes "a`".
    // The shorter output shows that the string takes its new length.
    ctx->config->pdf_security_decrypt = [](rip_context*, crypt_request& request) {
        request.output_count = request.input_count - 1;
        for (int32_t i = 0; i < request.output_count; ++i)
            request.output[i] = static_cast<uint8_t>(request.input[i] ^ request.number);
        return rip_status::ok;
    };
    ps_value file = fileOf("[(bcd)] endobj");
    pdf_security security{};
    ps_value object = pdf_scan_object(ctx, ps_as_file(file), &security, 3, 0, false);
    EXPECT_EQ(show(object), "[(a`)]");
    ps_unref(ctx, object);
    ps_unref(ctx, file);
}

// A bare number and one with "i" are inches, 25.4m is one inch, and 36u is half of one. A number
// with "p" comes back negated. Reading stops at the semicolon, and text without a number is
// refused.
TEST_F(PdfScanner, readsLengthsOfOptions) {
    struct {
        const char* text;
        bool ok;
        double inches;
    } cases[] = {{"2", true, 2},       {"1i;x", true, 1}, {"25.4m", true, 1}, {"36u", true, 0.5},
                 {"100p", true, -100}, {"x", false, 0},   {";", false, 0}};
    for (const auto& c : cases) {
        double value = 0;
        ASSERT_EQ(ps_parse_option_length(ctx, c.text, &value), c.ok) << c.text;
        if (c.ok)
            EXPECT_FLOAT_EQ(value, c.inches) << c.text;
    }
}
