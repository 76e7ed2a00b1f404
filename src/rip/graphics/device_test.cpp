// The device chain: who gets a call, and what devices hear of changes of the graphics state.
#include "rip/graphics/graphicstest.h"

namespace rip {
namespace {

// The notes of all devices go into one string, so a test also sees in which order the devices were
// called.
std::string heard; // by all spies

// The callbacks capture nothing, so the letter that tells one spy from another has to be part of
// the type.
template<char Id> struct Spy {
    // Each note ends in a space, and so does every expected string that isn't empty. The result is
    // ok, so that a callback can return it as its own.
    static rip_status note(const char* what) {
        heard += Id;
        heard += ':';
        heard += what;
        heard += ' ';
        return rip_status::ok;
    }
    static dev_class device(uint32_t flags) {
        return {
            .name = "@spy",
            .flags = flags,
            .state = 0,
            .colour = [](rip_context*, dev_reason, dev_node*) { return note("colour"); },
            .overprint = [](rip_context*, dev_reason, dev_node*) { return note("overprint"); },
            .transfer = [](rip_context*, dev_reason, dev_node*) { return note("transfer"); },
            .set_path = [](rip_context*, rip_path*, fill_rule, dev_node*) { return note("path"); },
            .fill = [](rip_context*, dev_node*) { return note("fill"); },
            .stroke = [](rip_context*, dev_node*) { return note("stroke"); },
            .clip = [](rip_context*, dev_reason, dev_node*) { return note("clip"); },
            .open = [](rip_context*, dev_node*) { return note("open"); },
            .close = [](rip_context*, dev_node*) { return note("close"); },
        };
    }
};

struct Device : GraphicsTest {
    // Hands over the notes and empties the string, so each expectation sees only what came after
    // the last call.
    std::string take() { return std::exchange(heard, {}); }
    void SetUp() override {
        GraphicsTest::SetUp();
        heard.clear();
    }
    void TearDown() override {
        GraphicsTest::TearDown();
        // Cleared after the base class has finished, so that notes made while it tears down don't
        // reach the next test.
        heard.clear();
    }
};

TEST_F(Device, grestoreTellsOnlyWhatChanged) {
    ASSERT_EQ(dev_set_base(ctx, Spy<'b'>::device(dev_base)), rip_status::ok);
    // Drops the "b:open " that installing the device has caused.
    take();
    // The pointer is used across gs_push and gs_pop, which works only as long as the current state
    // stays at its address and the saved copy goes elsewhere.
    gstate* gs = ctx->gs;
    const auto around = [&](auto change) {
        EXPECT_EQ(gs_push(ctx), rip_status::ok);
        change();
        // Forgets what the change itself has told the device; what is returned below comes from
        // gs_pop alone.
        take();
        EXPECT_EQ(gs_pop(ctx), rip_status::ok);
        return take();
    };
    EXPECT_EQ(around([] {}), "");
    EXPECT_EQ(around([gs] { gs->half_line_width = 7; }), "");
    // The width did go back from 7, though no device heard of it.
    EXPECT_EQ(gs->half_line_width, 0.5F);
    EXPECT_EQ(around([gs] { gs->colour.levels[0] = 5; }), "b:colour ");
    EXPECT_EQ(around([gs] { gs->paint_flags |= paint_overprint; }), "b:overprint ");
    EXPECT_EQ(around([this] {
                  const ps_owner clip = path_seg_alloc(ctx, 0, 0, 5, 5);
                  EXPECT_EQ(gs_clip_set_path(ctx, clip, fill_rule::nonzero), rip_status::ok);
              }),
              "b:clip ");
}

TEST_F(Device, aNeutralisedHeadLetsEveryCallThrough) {
    ASSERT_EQ(dev_set_base(ctx, Spy<'b'>::device(dev_base)), rip_status::ok);
    ASSERT_EQ(dev_push(ctx, Spy<'f'>::device(0)), rip_status::ok);
    ASSERT_EQ(gs_push(ctx), rip_status::ok);
    dev_neutralise_head(ctx);
    take();
    EXPECT_EQ(send_stroke(ctx), rip_status::ok);
    // The head has a stroke callback of its own, yet the call reaches the base.
    EXPECT_EQ(take(), "b:stroke ");
    // The state saved before the change knows of it too.
    EXPECT_EQ(ctx->gs->saved->device_flags, uint32_t{dev_neutralised});
}

TEST_F(Device, clipsGoBackToThatOfTheLastGsave) {
    ASSERT_EQ(gs_push(ctx), rip_status::ok);
    const gstate before = *ctx->gs;
    // Two clipsaves lie above the gsave. Going back over just one of them would leave the clip of
    // size 9.
    for (float size : {9.0F, 5.0F}) {
        const ps_owner clip = path_seg_alloc(ctx, 0, 0, size, size);
        // The other rule than before, so that the check of clip_rule() below shows that the rule
        // is restored with the path.
        EXPECT_EQ(gs_clip_set_path(ctx, clip, fill_rule::evenodd), rip_status::ok);
        ASSERT_EQ(gs_clipsave_core(ctx), rip_status::ok);
    }
    EXPECT_TRUE(gs_clip_to_gsave(ctx));
    EXPECT_EQ(ctx->gs->clip, before.clip);
    EXPECT_EQ(ctx->gs->clip_rule(), fill_rule::nonzero);
    EXPECT_EQ(ctx->gs->saved, before.saved);
    EXPECT_FALSE(gs_clip_to_gsave(ctx));
}

TEST_F(Device, callsGoToTheFirstThatTakesThem) {
    ASSERT_EQ(dev_set_base(ctx, Spy<'b'>::device(dev_base)), rip_status::ok);
    dev_class filter = Spy<'f'>::device(0);
    // Without this callback, strokes pass on to the next device.
    filter.stroke = nullptr;
    ASSERT_EQ(dev_push(ctx, filter), rip_status::ok);
    EXPECT_EQ(take(), "b:open f:open ");
    build("m 0 0 l 5 0 l 5 5 h");
    EXPECT_EQ(send_filled_path(ctx, ctx->gs->path, fill_rule::nonzero), rip_status::ok);
    EXPECT_EQ(send_stroked_path(ctx, ctx->gs->path, fill_rule::stroke), rip_status::ok);
    // Each call finds its device by itself: the path of the stroke still stops at f, while the
    // stroke goes on to b.
    EXPECT_EQ(take(), "f:path f:fill f:path b:stroke ");

    ctx->gs->device_chain->dev.state |= dev_disabled;
    EXPECT_EQ(send_filled_path(ctx, ctx->gs->path, fill_rule::nonzero), rip_status::ok);
    EXPECT_EQ(send_overprint(ctx, reason_setup), rip_status::ok); // disabled devices keep up with the state
    EXPECT_EQ(take(), "b:path b:fill f:overprint ");
    EXPECT_EQ(dev_pop(ctx), rip_status::ok);
    // A disabled device is closed like any other, and the base stays open.
    EXPECT_EQ(take(), "f:close ");
}

// Saved states share the node: they see a device that was put in front of it, and no longer once it has gone.
TEST_F(Device, isPutInFrontForEverybody) {
    ASSERT_EQ(dev_set_base(ctx, Spy<'b'>::device(dev_base)), rip_status::ok);
    ASSERT_EQ(gs_push(ctx), rip_status::ok);
    dev_node* node = ctx->gs->device_chain;
    ASSERT_EQ(dev_push_before(ctx, Spy<'i'>::device(dev_filter), node), rip_status::ok);
    take();
    EXPECT_EQ(send_fill(ctx, ctx->gs->saved->device_chain), rip_status::ok);
    EXPECT_EQ(take(), "i:fill ");
    // Since the insertion, `node` holds the new device and the base lies behind it, so freeing it
    // closes i and not b.
    ASSERT_EQ(dev_node_free(ctx, node), rip_status::ok);
    EXPECT_EQ(send_fill(ctx, ctx->gs->saved->device_chain), rip_status::ok);
    EXPECT_EQ(take(), "i:close b:fill ");
    ASSERT_EQ(gs_pop(ctx), rip_status::ok);
}

TEST_F(Device, namesFindTheNewestClass) {
    // An unknown name gives a usable class and no failure; dev_insert uses the result without a
    // test for one.
    EXPECT_TRUE(dev_find_class(ctx, "@nobody").is("@null"));
    // The new class hides the older one of that name until it is unregistered. Its fill callback
    // tells them apart, as the older one has none.
    ASSERT_EQ(dev_register(ctx, "@nullfilter", Spy<'r'>::device(0)), rip_status::ok);
    EXPECT_NE(dev_find_class(ctx, "@nullfilter").fill, nullptr);
    dev_unregister(ctx, "@nullfilter");
    EXPECT_EQ(dev_find_class(ctx, "@nullfilter").fill, nullptr);
    EXPECT_EQ(dev_set_base(ctx, dev_find_class(ctx, "@nullfilter")), rip_status::rangecheck);
}

// The clip is the path itself as long as it can be; a region only where both cut each other.
TEST_F(Device, clipsStayPaths) {
    ASSERT_EQ(dev_set_base(ctx, Spy<'b'>::device(dev_base)), rip_status::ok);
    gstate* gs = ctx->gs;
    const ps_owner page = path_seg_alloc(ctx, 0, 0, 10, 10);
    ASSERT_EQ(gs_clip_set_path(ctx, page, fill_rule::nonzero), rip_status::ok);
    take();
    build("m 1 1 l 9 1 l 5 9 h");
    ASSERT_EQ(gs_clip(ctx, fill_rule::nonzero), rip_status::ok);
    // The triangle lies wholly inside the page, so the clip shares the path object itself.
    EXPECT_EQ(gs->clip, gs->path);
    EXPECT_EQ(take(), "b:path b:clip ");
    ASSERT_EQ(gs_clip(ctx, fill_rule::nonzero), rip_status::ok); // changes nothing
    EXPECT_EQ(take(), "");
    // This rectangle and the triangle each reach outside the other, so neither path can serve as
    // the clip.
    build("m 4 0 l 20 0 l 20 5 l 4 5 h");
    ASSERT_EQ(gs_clip(ctx, fill_rule::nonzero), rip_status::ok);
    EXPECT_TRUE(gs->clip->empty());
    // The top line is row 5, and a pixel counts as soon as the shape touches it. The triangle's
    // right edge is at x = 9 - (y - 1) / 2: row 2 begins at 8.5 and shows columns 4 to 8, row 3
    // begins at 8 and ends with column 7.
    EXPECT_EQ(picture(gs->clip->region, 10, 6),
              "..........\n....####..\n....####..\n....#####.\n....#####.\n..........\n");
    build("");
    ASSERT_EQ(gs_clip(ctx, fill_rule::evenodd), rip_status::ok); // an empty path hides everything
    EXPECT_TRUE(gs->clip->region->empty());
}

// Running out of memory anywhere leaves a state that can be used and released.
TEST_F(Device, survivesEachFailingAllocation) {
    ASSERT_EQ(dev_set_base(ctx, Spy<'b'>::device(dev_base)), rip_status::ok);
    ASSERT_EQ(gs_clip_set_path(ctx, path_seg_alloc(ctx, 0, 0, 50, 50).get(), fill_rule::nonzero), rip_status::ok);
    const auto work = [this]() -> rip_status {
        gsave_guard saved(ctx);
        rip_status status = saved.status();
        // Keeps the first failure. The argument is evaluated before the test, so the later calls
        // still run on whatever state the failed one has left.
        const auto then = [&status](rip_status next) { status = failed(status) ? status : next; };
        if (!failed(status)) {
            then(path_moveto(ctx, 1, 1));
            for (int i = 0; i < 30; ++i)
                then(path_lineto_user(ctx, static_cast<float>(i * 7 % 50), static_cast<float>(i * 11 % 50)));
            then(path_curveto_user(ctx, 1, 2, 3, 4, 5, 6));
            then(path_close(ctx));
            then(gs_clip(ctx, fill_rule::evenodd));
            then(gs_newpath(ctx));
        }
        return failed(status) ? status : saved.finish();
    };
    rip_status status = rip_status::VMerror;
    // Each round lets a later allocation fail, until the work gets through. Another error ends the
    // loop too, and the last check then reports it, as it does if 1000 is reached.
    for (uint64_t nth = 1; status == rip_status::VMerror && nth < 1000; ++nth) {
        mem_fail_after(ctx, nth);
        status = work();
        // Allocations must work again before the states are popped.
        mem_fail_after(ctx, 0);
        // A failed round may leave saved states behind; the next one has to start from the bottom
        // again.
        while (ctx->gs->saved->kind != saved_kind::bottom)
            ASSERT_EQ(gs_pop(ctx), rip_status::ok);
    }
    EXPECT_EQ(status, rip_status::ok);
}

} // namespace
} // namespace rip
