/*
 * Two things are checked about the function_record that stands behind a dictionary. The first test
 * copies a stream deeply and expects the copy's dictionary to share the record. The second
 * compiles and evaluates three sampled functions through function_create, moving pages_output on
 * between them, and counts through `represents` how many dictionaries still hold a record.
 */
#include "rip/functions/function.h"

#include "rip/graphics/graphicstest.h"
#include "rip/kernel/objects.h"

#include <algorithm>
#include <array>
#include <utility>

namespace rip {

struct Function : GraphicsTest {};

TEST_F(Function, globalCopiesOfFunctionStreamsKeepTheirFunction) {
    ps_dict* dict = ps_dict_new(ctx, 1, 0);
    // A record with no function is enough here, since only the identity of the object is compared.
    dict->represents = function_record_new(ctx, nullptr);
    pdf_stream* stream = pdf_stream_new(ctx, dict, 0, 0, 1, 0);
    const ps_value copy = ps_object_copy_deep(ctx, stream);
    ASSERT_TRUE(copy.is_object(type_pdf_stream));
    EXPECT_TRUE(copy.object()->global());
    EXPECT_TRUE(copy.as<pdf_stream>()->dictionary->global());
    EXPECT_EQ(copy.as<pdf_stream>()->dictionary->represents, dict->represents);
    ps_unref(ctx, copy);
    ps_unref(ctx, stream);
    ps_unref(ctx, dict);
}

// A document's dictionaries live as long as it is open, and each of its pages may have such functions. A page may also
// use many of them in turn.
TEST_F(Function, documentsKeepFewLargeTablesOfOtherPages) {
    ctx->gs->state_flags |= state_document_content;
    constexpr int32_t size = 33'000'000;
    const auto array = [&](std::initializer_list<int32_t> numbers) {
        ps_array* made = ps_array_new(ctx, numbers.size(), 0);
        std::ranges::transform(numbers, made->items, [](int32_t number) { return ps_value::of_int(number); });
        return ps_value(made);
    };
    ps_string* table = ps_string_new(ctx, size, 0);
    // Each sample is 51 of 255, so interpolation gives 0.2 at any input.
    std::fill_n(table->bytes, size, uint8_t{51});
    std::array<ps_dict*, 3> dicts{};
    const auto evaluate = [&](ps_dict* dict) {
        std::shared_ptr<const function> made;
        EXPECT_EQ(function_create(ctx, dict, made), rip_status::ok);
        float value = 0.5F;
        EXPECT_EQ(made ? (*made)(&value, &value) : rip_status::undefined, rip_status::ok);
        return value;
    };
    for (ps_dict*& dict : dicts) {
        dict = ps_dict_new(ctx, 8, 0);
        // The dictionary takes over the reference of each value it is given. The table is shared
        // by all three, so each gets a reference of its own, and the test's own one is dropped at
        // the end.
        for (const auto& [key, value] :
             std::initializer_list<std::pair<ps_value, ps_value>>{{"FunctionType"_n, ps_value::of_int(0)},
                                                                  {"Domain"_n, array({0, 1})},
                                                                  {"Range"_n, array({0, 1})},
                                                                  {"BitsPerSample"_n, ps_value::of_int(8)},
                                                                  {"Size"_n, array({size})},
                                                                  {"DataSource"_n, ps_ref(ps_value(table))}})
            ASSERT_EQ(ps_dict_give(ctx, dict, key, value), rip_status::ok);
        EXPECT_FLOAT_EQ(evaluate(dict), 0.2F);
        // The next dictionary is thus used on a later page than this one, which makes this record
        // one of another page.
        ++ctx->graphics->pages_output;
    }
    const auto count_kept = [&] {
        return std::ranges::count_if(dicts, [](const ps_dict* dict) { return dict->represents != nullptr; });
    };
    EXPECT_EQ(count_kept(), 2);
    // The page number stays the same in this loop, so all three records belong to the current page
    // and none may be dropped.
    for (ps_dict* dict : dicts)
        EXPECT_FLOAT_EQ(evaluate(dict), 0.2F);
    EXPECT_EQ(count_kept(), 3) << "this page uses all";
    for (ps_dict* dict : dicts)
        ps_unref(ctx, dict);
    ps_unref(ctx, table);
}

} // namespace rip
