#include "rip/functions/function.h"

#include "rip/graphics/graphicstest.h"
#include "rip/kernel/objects.h"

namespace rip {

struct Function : GraphicsTest {};

TEST_F(Function, globalCopiesOfFunctionStreamsKeepTheirFunction) {
    ps_dict* dict = ps_dict_new(ctx, 1, 0);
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

} // namespace rip
