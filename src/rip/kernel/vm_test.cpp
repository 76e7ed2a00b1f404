// Objects, dictionaries and memory without the exec loop.
#include "platform/memory.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace rip {
namespace {

// A context with memory, names, VM and the three bottom dictionaries, and nothing else.
struct Vm : testing::Test {
    rip_config config;
    // The context lives inside the fixture and no destructor runs for it, so TearDown has to
    // release by hand what SetUp made.
    alignas(rip_context) char storage[sizeof(rip_context)] = {};
    rip_context* ctx = new (storage) rip_context{};
    ps_value operands[8];

    void SetUp() override {
        ctx->config = &config;
        // Memory comes first because the later steps allocate from it. TearDown goes the other way
        // round and ends with the memory.
        ASSERT_EQ(mem_init(ctx, 0), rip_status::ok);
        ASSERT_EQ(vm_init(ctx), rip_status::ok);
        ASSERT_EQ(ps_names_init(ctx), rip_status::ok);
        ASSERT_EQ(ps_systemdict_init(ctx), rip_status::ok);
        push_dict(ctx->systemdict);
        // The lookup lends its result without a new reference. push_dict adds the one that the
        // dictionary stack then owns.
        push_dict(ps_dict_get(ctx->systemdict, "globaldict"_n).as<ps_dict>());
        ctx->userdict = ps_dict_new(ctx, 8, 0);
        push_dict(ctx->userdict);
        // op points at the top operand, so an empty stack has op one place below ostack, at this
        // element. The first operand goes into operands[1].
        operands[0] = ps_no_value;
        ctx->ostack = operands + 1;
        ctx->op = operands;
        ctx->olimit = operands + 7;
    }
    void TearDown() override {
        // SetUp left userdict with two references, one for ctx and one for the dictionary stack.
        // This drops the first, and ps_dstack_free drops the second. Both must happen before
        // vm_destroy, since no object can be released after it.
        ps_unref(ctx, ctx->userdict);
        ps_unref(ctx, ctx->systemdict);
        ps_dstack_free(ctx);
        vm_destroy(ctx);
        ps_names_free(ctx);
        // The count must be read after the last release and before mem_shutdown. It makes each
        // test of this fixture check for leaks too.
        EXPECT_EQ(mem_bytes_in_use(ctx), 0);
        mem_shutdown(ctx);
    }
    void push_dict(ps_dict* dict) {
        ps_ref(dict);
        ASSERT_EQ(ps_dstack_push(ctx, dict), rip_status::ok);
    }
    ps_value name(std::string_view text) { return ps_name_intern(ctx, text); }
    ps_value load(std::string_view text) { return ps_load(ctx, name(text)); }
    void put(ps_dict* dict, ps_value key, ps_value value) {
        // A failed ASSERT leaves only this helper, and the test goes on after the call. The macro
        // also requires that the helper returns void.
        ASSERT_EQ(ps_dict_put(ctx, dict, key, value), rip_status::ok);
    }
    void put(ps_dict* dict, std::string_view key, int value) { put(dict, name(key), ps_value::of_int(value)); }
    // As the restore frame does without graphics.
    void restore(ps_save* save) {
        ASSERT_TRUE(vm_restore_check(ctx, save));
        ASSERT_EQ(vm_restore_now(ctx, save), rip_status::ok);
        // This gives up the caller's reference that came from vm_save, so the pointer must not be
        // used after restore().
        ps_unref(ctx, save);
    }
};

TEST_F(Vm, namesAreFoundAgainAndForgottenOnRestore) {
    EXPECT_EQ(name("DeviceGray"), "DeviceGray"_n);
    std::vector<ps_value> made;
    uint32_t before = ctx->names.count;
    for (int i = 0; i < 20000; ++i)
        made.push_back(name("name" + std::to_string(i) + std::string(static_cast<size_t>(i) % 40, 'x')));
    for (int i = 0; i < 20000; ++i)
        ASSERT_EQ(ps_name_chars(ctx, made[static_cast<size_t>(i)]).substr(0, 5 + (i > 9)).substr(0, 4), "name");
    // The loop's names are new, so made[i] was the name number before + i. Cutting the count back
    // to before + 1000 keeps made[0] to made[999].
    ps_names_restore(ctx, before + 1000);
    EXPECT_EQ(ps_name_find(ctx, "name0"), made[0]);
    EXPECT_EQ(ps_name_find(ctx, "name1001xx"), ps_no_value);
    EXPECT_EQ(ctx->names.count, before + 1000);
    // The first new name takes the place that was freed first, so its value equals that of the
    // forgotten "name1000". A name value kept across a restore can therefore come to mean another
    // name.
    EXPECT_EQ(name("another"), made[1000]);

    struct {
        // One or two hexadecimal digits after # make a byte: #20 gives a space, and #4g gives byte
        // 4 and leaves the g. Without a digit the # stays as it is.
        std::string_view text, decoded;
    } cases[] = {{"a#20b", "a b"}, {"a#4g", "a\x04g"}, {"a#xyb", "a#xyb"}, {"#", "#"}, {"a#4", "a\x04"}};
    for (const auto& c : cases)
        EXPECT_EQ(ps_name_chars(ctx, ps_name_intern_hex_escapes(ctx, c.text)), c.decoded);
    EXPECT_EQ(ps_error_from_name("interrupt"_n), rip_status::interrupt);
    EXPECT_EQ(ps_error_name(rip_status::typecheck), "typecheck"_n);
    EXPECT_EQ(ps_binary_sysname(480), "DeviceN"_n);
}

// Random changes beside a std::map, with integers, reals and names as keys.
TEST_F(Vm, dictionariesHoldWhatWasPut) {
    std::mt19937 random(1);
    std::map<int, int> model;
    ps_dict* dict = ps_dict_new(ctx, 5, 0);
    // A real with a whole value is the same key as the integer, as the end of this test shows. The
    // added 0.5 keeps them apart: 3 gives the integer 3, 4 gives 4.5, and 5 gives the name k5.
    auto key = [&](int k) {
        return k % 3 == 0   ? ps_value::of_int(k)
               : k % 3 == 1 ? ps_value::of_real(static_cast<float>(k) + 0.5F)
                            : name("k" + std::to_string(k));
    };
    for (int i = 0; i < 50000; ++i) {
        int k = static_cast<int>(random() % 300);
        if (random() % 2) {
            // The key is often absent here. Removing it must then change nothing, just as erase
            // does in the model.
            ps_dict_remove(ctx, dict, key(k));
            model.erase(k);
        } else {
            put(dict, key(k), ps_value::of_int(i));
            model[k] = i;
        }
        ASSERT_EQ(dict->count, model.size());
        int other = static_cast<int>(random() % 300);
        ps_value found = ps_dict_get(dict, key(other));
        // model[other] is evaluated only for a key that is there, so the lookup does not insert
        // one and upset the comparison of sizes.
        ASSERT_EQ(found, model.count(other) ? ps_value::of_int(model[other]) : ps_no_value);
    }
    put(dict, ps_value::of_real(1.0F), ps_true);
    EXPECT_EQ(ps_dict_get(dict, ps_value::of_int(1)), ps_true);
    EXPECT_EQ(ps_dict_put(ctx, dict, ps_null, ps_true), rip_status::typecheck);
    ps_unref(ctx, dict);
}

TEST_F(Vm, dictionariesTakeMemoryForWhatTheyHold) {
    constexpr uint32_t capacity = 400'000'000;
    constexpr int stored = 100'000;
    const uint64_t before = vm_of(ctx, ctx->userdict).bytes;
    ps_dict* dict = ps_dict_new(ctx, capacity, 0);
    ASSERT_TRUE(dict);
    for (int i = 0; i < stored; ++i)
        put(dict, ps_value::of_int(i), ps_value::of_int(-i));
    // 10 MiB is about 104 bytes for each of the 100,000 entries. A table laid out for the full
    // capacity would pass 400 MB with a single byte per entry, so the space must follow the
    // entries and not the capacity.
    EXPECT_LT(vm_of(ctx, dict).bytes - before, 10U << 20);
    EXPECT_EQ(dict->capacity, capacity);
    for (int i = 0; i < stored; i += 997)
        EXPECT_EQ(ps_dict_get(dict, ps_value::of_int(i)), ps_value::of_int(-i));
    ps_unref(ctx, dict);
}

TEST_F(Vm, lookupsFollowTheDictionaryStack) {
    put(ctx->userdict, "x", 1);
    EXPECT_EQ(load("x"), ps_value::of_int(1));
    ps_dict* inner = ps_dict_new(ctx, 1, 0);
    // The push takes over the only reference to inner. No ps_unref follows the pop for that
    // reason, and inner must not be used after it.
    ASSERT_EQ(ps_dstack_push(ctx, inner), rip_status::ok);
    EXPECT_EQ(load("x"), ps_value::of_int(1));
    put(inner, "x", 2); // shadows what was found before
    EXPECT_EQ(load("x"), ps_value::of_int(2));
    // inner was made for 1 entry and userdict for 8, so 100 more entries force both to grow while
    // they are on the stack. The loads afterwards would show an answer that still relied on an old
    // table.
    for (int i = 0; i < 100; ++i) { // both grow
        put(inner, "i" + std::to_string(i), i);
        put(ctx->userdict, "u" + std::to_string(i), i);
    }
    EXPECT_EQ(load("x"), ps_value::of_int(2));
    EXPECT_EQ(load("i7"), ps_value::of_int(7));
    ASSERT_EQ(ps_dstack_pop(ctx), rip_status::ok);
    EXPECT_EQ(load("x"), ps_value::of_int(1));
    EXPECT_EQ(load("u99"), ps_value::of_int(99));
    EXPECT_EQ(load("i7"), ps_no_value);
    ps_dict_remove(ctx, ctx->userdict, name("x"));
    EXPECT_EQ(load("x"), ps_no_value);
    // Only the three bottom dictionaries of SetUp are left, and these cannot be popped.
    EXPECT_EQ(ps_dstack_pop(ctx), rip_status::dictstackunderflow);
}

TEST_F(Vm, restoreBringsBackOldContentAndReleasesCircles) {
    put(ctx->userdict, "kept", 1);
    EXPECT_EQ(load("kept"), ps_value::of_int(1));
    ps_array* array = ps_array_new(ctx, 3, 0);
    put(ctx->userdict, name("array"), array);
    uint64_t before = mem_bytes_in_use(ctx);
    uint32_t names = ctx->names.count;

    auto* outer = vm_save(ctx).as<ps_save>();
    auto* inner = vm_save(ctx).as<ps_save>();
    put(ctx->userdict, "kept", 2);
    for (int i = 0; i < 100; ++i)
        put(ctx->userdict, "new" + std::to_string(i), i);
    // The items are written directly below, and array is older than the saves, so its content must
    // be set aside first. circle and dict are made after the saves and need no such step.
    ASSERT_EQ(vm_array_prepare_write(ctx, array), rip_status::ok);
    ps_array* circle = ps_array_new(ctx, 2, 0);
    ps_dict* dict = ps_dict_new(ctx, 2, 0);
    // dict now has two references, one for this item and one that goes into its own entry "self".
    // The only one to circle goes into "back". The test itself then owns neither, and counting
    // alone would not free them.
    circle->items[0] = ps_ref(ps_value(dict));
    put(dict, name("back"), circle);
    put(dict, name("self"), dict); // two references that only restore finds
    array->items[1] = ps_value::of_int(5);
    EXPECT_EQ(load("new99"), ps_value::of_int(99));
    // The question refers to the save in `checked`, so that is set first. vm_restore_check is not
    // involved here.
    EXPECT_FALSE((ctx->lvm->checked = inner, vm_object_survives_restore(ctx, circle)));

    restore(inner);
    EXPECT_EQ(load("kept"), ps_value::of_int(1));
    EXPECT_EQ(load("new99"), ps_no_value);
    EXPECT_EQ(array->items[1], ps_null);
    // The inner restore has put back the content from before both saves. This change must
    // therefore set it aside anew, now for outer, or the next restore would leave 3.
    put(ctx->userdict, "kept", 3);
    restore(outer);
    EXPECT_EQ(load("kept"), ps_value::of_int(1));
    EXPECT_EQ(ctx->names.count, names);
    EXPECT_LE(mem_bytes_in_use(ctx), before + 4096); // userdict's table lies elsewhere now
    put(ctx->userdict, "x", 7);
    EXPECT_EQ(load("x"), ps_value::of_int(7));
}

TEST_F(Vm, aSaveThatIsDroppedLeavesItsContentToTheOneBefore) {
    put(ctx->userdict, "x", 1);
    auto* first = vm_save(ctx).as<ps_save>();
    ps_value second = vm_save(ctx);
    put(ctx->userdict, "x", 2);
    // The save goes without a restore, so x stays 2. The content with x = 1 was set aside with
    // second and must pass to first, which would otherwise have nothing older than 2 to bring
    // back.
    ps_unref(ctx, second);
    put(ctx->userdict, "x", 3);
    // This pushes by hand: the value goes above the top, then op moves up. The stack takes over
    // the array's reference, and ps_pop releases it.
    ctx->op[1] = ps_array_new(ctx, 1, 0);
    ++ctx->op;
    EXPECT_FALSE(vm_restore_check(ctx, first)); // the array on the stack is newer
    ps_pop(ctx);
    restore(first);
    EXPECT_EQ(load("x"), ps_value::of_int(1));
}

TEST_F(Vm, partsShareAndDeepNestsGo) {
    ps_string* text = ps_string_from(ctx, "abcdef", 0);
    ps_string* part = ps_string_subrange(ctx, text, 2, 3);
    ps_unref(ctx, text);
    // Offsets count from the start of the given string, which is itself a part: "cde" from 1 for 2
    // characters gives "de". The bytes must outlive both text and part, whose references go first.
    ps_string* smaller = ps_string_subrange(ctx, part, 1, 2);
    ps_unref(ctx, part);
    EXPECT_EQ(smaller->text(), "de");
    ps_unref(ctx, smaller);

    ps_value nest = ps_null;
    for (int i = 0; i < 1000000; ++i) {
        ps_array* array = ps_array_new(ctx, 1, 0);
        ASSERT_NE(array, nullptr);
        // Each array takes over the reference to the one before, so nest holds the only reference
        // to the whole chain.
        array->items[0] = nest;
        nest = array;
    }
    EXPECT_EQ(ps_object_copy_deep(ctx, nest), ps_value(rip_status::limitcheck));
    // This one call sets off a million releases, each caused by the one before. If each ran inside
    // the last, the machine's stack would overflow.
    ps_unref(ctx, nest);

    ps_array* circle = ps_array_new(ctx, 1, 0);
    circle->items[0] = ps_ref(ps_value(circle));
    ps_value copy = ps_object_copy_deep(ctx, circle);
    EXPECT_EQ(copy.as<ps_array>()->items[0], ps_value(circle));
    EXPECT_TRUE(copy.object()->global());
    ps_unref(ctx, copy);
    // One reference remains, in the array's own item. Only the end of the VM in TearDown can clear
    // it, and the count of bytes there must still come to 0.
    ps_unref(ctx, circle);
}

TEST_F(Vm, blocksOfAllSizesKeepTheirBytes) {
    std::mt19937 random(2);
    struct block {
        uint8_t* bytes;
        size_t size;
        uint8_t value;
    };
    std::vector<block> blocks;
    uint64_t before = mem_bytes_in_use(ctx);
    auto whole = [](const block& b) {
        return b.size == 0 ||
               (b.bytes[0] == b.value && b.bytes[b.size / 2] == b.value && b.bytes[b.size - 1] == b.value);
    };
    for (int i = 0; i < 30000; ++i) {
        // The limit is a random power of two from 1 to 524,288, which makes small sizes far more
        // frequent than an even choice would. Size 0 occurs as well, and must still give a pointer
        // that is not null.
        size_t size = random() % (size_t{1} << (random() % 20));
        switch (random() % 4) {
        case 0:
        case 1: {
            size_t alignment = size_t{1} << random() % 13;
            auto* bytes = static_cast<uint8_t*>(mem_alloc_aligned(ctx, alignment, size));
            ASSERT_NE(bytes, nullptr);
            ASSERT_EQ(reinterpret_cast<uintptr_t>(bytes) % alignment, 0);
            blocks.push_back({bytes, size, static_cast<uint8_t>(i)});
            memset(bytes, static_cast<uint8_t>(i), size);
            break;
        }
        case 2:
            if (!blocks.empty()) {
                block& b = blocks[random() % blocks.size()];
                ASSERT_TRUE(whole(b));
                // mem_realloc must keep the bytes that fit both sizes. From 100 to 40 bytes, byte
                // 39 is the last of them and is checked; afterwards the block is filled again,
                // because added bytes have no known content.
                size_t kept = std::min(size, b.size);
                b.bytes = static_cast<uint8_t*>(mem_realloc(ctx, b.bytes, size));
                ASSERT_TRUE(kept == 0 || b.bytes[kept - 1] == b.value);
                b.size = size;
                memset(b.bytes, b.value, size);
            }
            break;
        default:
            if (!blocks.empty()) {
                // Swapping with the last element lets a random block go without moving the rest of
                // the vector, so blocks are freed out of order.
                std::swap(blocks[random() % blocks.size()], blocks.back());
                ASSERT_TRUE(whole(blocks.back()));
                mem_free(ctx, blocks.back().bytes);
                blocks.pop_back();
            }
        }
    }
    for (const block& b : blocks)
        mem_free(ctx, b.bytes);
    EXPECT_EQ(mem_bytes_in_use(ctx), before);
    // 24 is not a power of two, so it is refused as an alignment.
    EXPECT_EQ(mem_alloc_aligned(ctx, 24, 8), nullptr);
    EXPECT_EQ(mem_alloc(ctx, mem_reserved(ctx) + 1), nullptr);
}

TEST_F(Vm, freedBlocksGoBackToTheSystem) {
    constexpr size_t size = 4096, all = 64 << 20;
    std::vector<uint8_t*> blocks;
    for (size_t i = 0; i < all / size; ++i) {
        blocks.push_back(static_cast<uint8_t*>(mem_alloc(ctx, size)));
        ASSERT_TRUE(blocks.back());
        std::fill_n(blocks.back(), size, 7);
    }
    // mincore wants an address at the start of a page, so the middle block's address is rounded
    // down. Its neighbours are freed as well, which matters where a page is larger than a block.
    const auto place = reinterpret_cast<uintptr_t>(blocks[blocks.size() / 2]) & ~(platform::page_size() - 1);
    const auto is_in_memory = [place] {
        unsigned char page = 0;
        EXPECT_EQ(mincore(reinterpret_cast<void*>(place), platform::page_size(), &page), 0);
        return (page & 1) != 0;
    };
    uint8_t* const kept = blocks.back();
    blocks.pop_back();
    for (uint8_t* block : blocks)
        mem_free(ctx, block);
    // Freeing alone leaves the page resident. Only rip_return_freed_memory gives it back, and it
    // must not touch the block that is still in use.
    EXPECT_TRUE(is_in_memory());
    rip_return_freed_memory(ctx);
    EXPECT_FALSE(is_in_memory());
    EXPECT_EQ(std::count(kept, kept + size, 7), std::ptrdiff_t(size));
    mem_free(ctx, kept);
}

TEST(Memory, freeingTwiceEndsTheProcess) {
    rip_config config;
    alignas(rip_context) char storage[sizeof(rip_context)] = {};
    auto* ctx = new (storage) rip_context{};
    ctx->config = &config;
    ASSERT_EQ(mem_init(ctx, 0), rip_status::ok);
    void* block = mem_alloc(ctx, 40);
    mem_free(ctx, block);
    // The statement runs in a child process, so the parent's memory stays as it was and can be
    // shut down normally. The empty pattern accepts whatever message the child prints.
    EXPECT_DEATH(mem_free(ctx, block), "");
    mem_shutdown(ctx);
}

// The addresses are used again, but only by instances of the same size.
TEST(Memory, anInstanceFindsNothingOfTheOneBefore) {
    rip_config config;
    alignas(rip_context) char storage[sizeof(rip_context)] = {};
    auto* ctx = new (storage) rip_context{};
    ctx->config = &config;
    // The order covers an instance after one of the same size, one after a different size, and a
    // return to 256 once 128 has been in use.
    for (const uint64_t megabytes : {256, 256, 128, 128, 256}) {
        ASSERT_EQ(mem_init(ctx, megabytes << 20), rip_status::ok);
        EXPECT_EQ(mem_reserved(ctx), megabytes << 20);
        for (const size_t size : {1000, 10'000, 9'000'000}) {
            auto* block = static_cast<uint8_t*>(mem_alloc(ctx, size));
            ASSERT_TRUE(block);
            EXPECT_EQ(std::count(block, block + size, 0), std::ptrdiff_t(size)) << megabytes;
            // These ones are what the next instance would find if the memory came back uncleared.
            // The blocks are not freed singly; mem_shutdown ends the instance with them still in
            // use.
            std::fill_n(block, size, 1);
        }
        mem_shutdown(ctx);
    }
}

} // namespace
} // namespace rip
