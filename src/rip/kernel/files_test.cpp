// Files of the devices, called directly. What programs do with them is tested in tests/ps.
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/romfs.h"

#include "platform/file.h"
#include "platform/paths.h"
#include "platform/testhost.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <mutex>

namespace rip {
namespace {

namespace fs = std::filesystem;

// Runs the file functions and volumes straight from C++ on a real folder of the host, with an
// instance of its own for each test. The folder has an "inside", which the devices are given, and
// an "outside", which they must not reach. The helpers go through the devices by name, while the
// checks look at the host's files directly, so the two views can be compared. The tests of
// emulated folders mount their volume by hand on "inside", beside the mounted devices. The
// wildcard test needs no instance and stands apart.
class Files : public testing::Test {
protected:
    // The pointers from inside.c_str() go into the device table, so "inside" must not be changed
    // once the devices are mounted.
    void SetUp() override {
        static std::once_flag once;
        // The library is set up once for the process, however many tests run; the instances are
        // made per test.
        std::call_once(once, [] { (void)rip_init(); });
        std::string name = platform::temp_folder() + "/vexa_files_XXXXXX";
        // mkdtemp writes the final letters over the X's, so it needs the string's own writable
        // buffer.
        top = mkdtemp(name.data());
        fs::create_directories(top + "/inside/sub");
        fs::create_directories(top + "/outside");
        put(top + "/outside/secret", "secret");
        // An empty file that serves by its name alone: if it turns up in a listing, the listing
        // has left the folder.
        put(top + "/outside/mark", "");
        put(top + "/inside/own", "own");
        inside = top + "/inside";
        // "%os%" and "%read%" share one folder, so a file made through the first can be tried
        // through the second. The empty entry at the end is needed: mounting goes on until it
        // meets a device without a name.
        const fs_device devices[] = {rom_device("%lib%"),
                                     rom_device("%resource%"),
                                     {.name = "%os%", .mount = os_mount, .parameter = inside.c_str()},
                                     {.name = "%read%", .mount = os_mount_readonly, .parameter = inside.c_str()},
                                     {.name = "%ram%", .mount = ram_mount, .searchable = false},
                                     {}};
        ctx = rip_instance_new(
            [](rip_config& config, void*) {
                // Messages and errors are swallowed, as many tests provoke failures on purpose.
                config.message = config.error_output = [](rip_context*, const char*, size_t) {};
            },
            nullptr);
        ASSERT_TRUE(ctx);
        ASSERT_EQ(rip_start(ctx, devices), 0);
    }
    void TearDown() override {
        // The instance goes first, while the folder that its devices work on is still there.
        rip_instance_destroy(&ctx);
        fs::remove_all(top);
    }

    static void put(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
    // The file's text, or the error's number in brackets.
    std::string read(std::string_view name) {
        // Takes up to 100 bytes from one call, enough for the short texts used here. A failed open
        // shows as its number, so one string comparison covers both outcomes: a folder gives
        // "[90]".
        ps_value file = ps_file_open(ctx, name, mode_read);
        if (!ps_is_file(file))
            return '[' + std::to_string(static_cast<int>(file.status())) + ']';
        std::string text(100, '\0');
        text.resize(static_cast<size_t>(ps_file_read_some(ctx, ps_as_file(file), text.data(), 100)));
        ps_unref(ctx, file);
        return text;
    }
    // Gives the error of the open or else that of the write. The file is let go before returning,
    // so the caller can look for the text on the host at once.
    rip_status write(std::string_view name, std::string_view text,
                     uint32_t mode = mode_write | mode_create | mode_truncate) {
        ps_value file = ps_file_open(ctx, name, mode);
        if (!ps_is_file(file))
            return file.status();
        rip_status status = ps_file_write(ctx, ps_as_file(file), text);
        ps_unref(ctx, file);
        return status;
    }

    std::string top, inside;
    rip_context* ctx = nullptr;
};

TEST_F(Files, nothingLeadsOutOfTheHostsFolder) {
    // A link's target counts from the folder that holds the link, which is why the one in "sub"
    // needs one more ".." than the others to reach "outside".
    fs::create_symlink("../outside/secret", inside + "/link");
    fs::create_symlink("../outside", inside + "/folder");
    // Nothing is there yet, so reading finds no file, but creating through this link would make
    // "new" outside.
    fs::create_symlink("../outside/new", inside + "/dangling");
    fs::create_symlink("../../outside", inside + "/sub/up");
    // Plain climbing, climbing behind a folder that exists, links to a file and to a folder,
    // absolute paths, and a zero byte in the middle. The last one gives its length because a
    // string made from the bare literal would end at the zero.
    const std::string names[] = {
        "%os%../outside/secret",
        "%os%sub/../../outside/secret",
        "%os%link",
        "%os%folder/secret",
        "%os%sub/up/secret",
        "%os%./sub/./../../outside/secret",
        top + "/outside/secret",
        "%os%" + top + "/outside/secret",
        "%os%" + inside + "/../outside/secret",
        "../outside/secret",
        "%os%dangling",
        "%read%../outside/secret",
        "%os%folder/../outside/secret",
        "%read%link",
        std::string("%os%own\0/../../outside/secret", 30),
    };
    // Some of the names mean a place inside: that is fine.
    for (const std::string& name : names) {
        EXPECT_NE(read(name), "secret") << name;
        (void)write(name, "changed", mode_write | mode_truncate);
        (void)write(name, "changed");
        (void)ps_file_rename(ctx, name, "%os%taken");
        // Had the rename followed the name outside, the secret's text would now be readable under
        // an inside name.
        EXPECT_NE(read("%os%taken"), "secret") << name;
        (void)ps_file_rename(ctx, "%os%own", name);
        // The rename above may have moved "own" away, and the next name needs it again.
        put(inside + "/own", "own");
        std::vector<fs_entry> entries;
        (void)fs_device_find(ctx, "%os%")->list(ctx, name.substr(0, name.rfind('/')), entries);
        // The listing may fail or be empty; it just must not show what lies outside.
        for (const fs_entry& entry : entries)
            EXPECT_NE(entry.name, "mark") << name;
        (void)ps_file_delete(ctx, name);
    }
    // Checked once for all names together: a file created outside, such as "new", would lengthen
    // the list, and a removed or renamed one would be missing from it.
    std::vector<std::string> left;
    ASSERT_TRUE(platform::list_directory(top + "/outside", left));
    EXPECT_EQ(left, (std::vector<std::string>{"mark", "secret"}));
    EXPECT_EQ(platform::read_bytes(top + "/outside/secret"), "secret");
}

TEST_F(Files, hostFilesAreMadeReadAndRemoved) {
    EXPECT_EQ(read("%os%own"), "own");
    // An absolute name goes to "%os%" without a search, and is accepted there because it lies in
    // the device's folder.
    EXPECT_EQ(read(inside + "/own"), "own");
    EXPECT_EQ(read("own"), "own"); // looked for on the searchable devices
    // Neither "a" nor "a/b" exists yet: creating a file makes the folders above it.
    EXPECT_EQ(write("%os%a/b/c", "deep"), rip_status::ok);
    EXPECT_EQ(platform::read_bytes(inside + "/a/b/c"), "deep");
    // Without mode_truncate the old text stays, and "er" goes behind "deep".
    EXPECT_EQ(write("%os%a/b/c", "er", mode_append | mode_create), rip_status::ok);
    EXPECT_EQ(read("%os%a/b/c"), "deeper");
    // The read-only device answers as if there were no such file, though the same file can be read
    // through it. In a search this answer lets the next device have its turn, where another error
    // would end it.
    EXPECT_EQ(write("%read%a/b/c", "x"), rip_status::undefinedfilename);
    EXPECT_EQ(ps_file_delete(ctx, "%read%a/b/c"), rip_status::undefinedfilename);
    // Two volumes can't rename between them, so the file is copied and the old one deleted; both
    // halves are checked below.
    EXPECT_EQ(ps_file_rename(ctx, "%os%a/b/c", "%ram%moved"), rip_status::ok);
    EXPECT_FALSE(fs::exists(inside + "/a/b/c"));
    EXPECT_EQ(read("%ram%moved"), "deeper");
    EXPECT_EQ(read("%os%sub"), "[90]"); // a folder: invalidfileaccess

    // A temporary file lives as long as its last reference: it is there while open and gone after
    // the unref.
    ps_value file = ps_file_open_temp(ctx, "%os%temporary");
    ASSERT_TRUE(ps_is_file(file));
    EXPECT_TRUE(fs::exists(inside + "/temporary"));
    ps_unref(ctx, file);
    EXPECT_FALSE(fs::exists(inside + "/temporary"));
    // With this variable set the file stays behind, for looking at. The setting ends with the
    // scope, so later tests don't see it.
    const platform::scoped_environment setting("DEBUGTEMPFILES", "1");
    ps_unref(ctx, ps_file_open_temp(ctx, "%os%temporary"));
    EXPECT_TRUE(fs::exists(inside + "/temporary"));
}

TEST_F(Files, outputsOfDevicesGetTheirNameWhenTheyAreWhole) {
    // The abandoned output comes first, because the completed one replaces the old text that the
    // first round must still find.
    for (const bool abandon : {true, false}) {
        const ps_holder file(ctx, ps_file_open(ctx, "%os%own", mode_output));
        ASSERT_TRUE(ps_is_file(file.get()));
        EXPECT_EQ(ps_file_write(ctx, ps_as_file(file.get()), "new"), rip_status::ok);
        EXPECT_EQ(ps_file_flush(ctx, ps_as_file(file.get())), rip_status::ok);
        // Even after a flush the name still shows the old text; only the close decides what it
        // will hold.
        EXPECT_EQ(platform::read_bytes(inside + "/own"), "own");
        // Closed by hand while the holder still has its reference, so the next check sees the work
        // of the close and not of the release.
        EXPECT_EQ(ps_file_close(ctx, ps_as_file(file.get()), abandon), rip_status::ok);
        EXPECT_EQ(platform::read_bytes(inside + "/own"), abandon ? "own" : "new");
    }
    // Neither round may leave the file behind in which the output was gathered.
    std::vector<std::string> left;
    ASSERT_TRUE(platform::list_directory(inside, left));
    EXPECT_EQ(left, (std::vector<std::string>{"own", "sub"}));
}

// Reads, writes, seeks and truncations at random, beside a plain string.
TEST_F(Files, buffersAgreeWithThePlainBytes) {
    // The same steps run on memory and on a host file. "plain" is what the file should hold and
    // "at" where its position should be.
    for (std::string_view name : {"%ram%x", "%os%x"}) {
        ps_value value = ps_file_open(ctx, name, mode_read | mode_write | mode_create | mode_truncate);
        ASSERT_TRUE(ps_is_file(value));
        ps_file* file = ps_as_file(value);
        std::string plain;
        size_t at = 0;
        uint32_t seed = 7;
        // A fixed seed makes a failure repeatable. The sum wraps at 32 bits and the division keeps
        // the upper 16: the seed 7 first gives 52332, which is 12 for n = 20. As n must not be 0,
        // the callers with a size add 100 to it.
        auto random = [&](uint32_t n) { return (seed = seed * 1103515245 + 12345) / 65536 % n; };
        for (int i = 0; i < 4000; ++i) {
            // About one step in twenty may be up to 39999 bytes long, the others at most 299. A
            // length of 0 can happen too.
            size_t n = random(20) ? random(300) : random(40000);
            switch (random(6)) {
            case 0: {
                // The fill byte changes with the step, so bytes left over from another write are
                // noticed.
                std::string text(n, static_cast<char>(i));
                ASSERT_EQ(ps_file_write(ctx, file, text), rip_status::ok);
                // A write behind the end fills the gap with zero bytes: with 10 bytes, a position
                // of 15 and 3 to write, the string grows to 18 and bytes 10 to 14 are zero.
                if (plain.size() < at + n)
                    plain.resize(at + n);
                plain.replace(at, n, text);
                at += n;
                break;
            }
            case 1:
            case 2: {
                std::string got(n, '?');
                int64_t count = ps_file_read_some(ctx, file, got.data(), static_cast<int64_t>(n));
                ASSERT_GE(count, 0);
                got.resize(static_cast<size_t>(count));
                // The position can lie behind the end, where substr would throw; with min it gives
                // an empty string, as the read should.
                ASSERT_EQ(got, plain.substr(std::min(at, plain.size()), n)) << i;
                at += got.size();
                break;
            }
            case 3:
                // Truncating is made rarer so that the file has time to grow. The continue belongs
                // to the for loop, so a skipped step isn't checked either.
                if (i % 4)
                    continue;
                // The new size can be up to 99 above the old one, so this lengthens the file as
                // well as cutting it.
                plain.resize(random(static_cast<uint32_t>(plain.size()) + 100));
                // Cutting below the position pulls it back to the new end; lengthening leaves it
                // alone.
                at = std::min(at, plain.size());
                ASSERT_EQ(ps_file_truncate(ctx, file, static_cast<int64_t>(plain.size())), rip_status::ok);
                break;
            default:
                // Up to 99 bytes behind the end is allowed, which sets up the gaps that later
                // writes have to fill.
                at = random(static_cast<uint32_t>(plain.size()) + 100);
                ASSERT_EQ(ps_file_seek(ctx, file, static_cast<int64_t>(at)), rip_status::ok);
            }
            ASSERT_EQ(ps_file_tell(file), static_cast<int64_t>(at));
        }
        ps_unref(ctx, value);
    }
}

TEST_F(Files, packedTreesAreReadOnlyAndShared) {
    ps_value first = ps_file_open(ctx, "%lib%init.ps", mode_read),
             second = ps_file_open(ctx, "%lib%init.ps", mode_read);
    ASSERT_TRUE(ps_is_file(first) && ps_is_file(second));
    // Both files read from the same memory: opening a packed file makes no copy of its bytes.
    EXPECT_EQ(ps_as_file(first)->body->base, ps_as_file(second)->body->base);
    EXPECT_EQ(*ps_as_file(first)->body->ptr, '%');
    ps_unref(ctx, first);
    ps_unref(ctx, second);
    // Packed trees refuse with invalidfileaccess, unlike "%read%" above, so here a search stops at
    // the refusal.
    EXPECT_EQ(write("%lib%init.ps", "x"), rip_status::invalidfileaccess);
    EXPECT_EQ(ps_file_delete(ctx, "%lib%init.ps"), rip_status::invalidfileaccess);
    EXPECT_EQ(read("%resource%CMap"), "[90]");
    std::vector<fs_entry> entries;
    ASSERT_EQ(fs_device_find(ctx, "%resource%")->list(ctx, "Encoding", entries), rip_status::ok);
    // The number of encodings packed into the program; adding or removing one changes it.
    EXPECT_EQ(entries.size(), 9U);
}

// Any name works, the next instance finds it again, and what the folder lacks comes from the tree below it.
TEST_F(Files, emulatedNamesLastOnTheHost) {
    // The emulated device refers to this one by pointer, so it has to outlive the volumes mounted
    // below.
    const fs_device library = rom_device("%lib%");
    const fs_device device{
        .name = "%emu%", .mount = emulated_mount, .parameter = inside.c_str(), .data = &library, .searchable = false};
    // Names a host might refuse or mix up: two that differ only in case, several dots, brackets
    // and a line break, the index's own name, an empty component, and one of 500 letters.
    const std::string names[] = {"Times New Roman.pfb", "Courier.afm",     "courier.afm", "LongFontName",
                                 "data.tar.gz",         "README.markdown", "a(b\n\\",     "_edir_",
                                 "sub dir/x/y",         "sub dir//z",      "%",           std::string(500, 'n')};
    // The first round writes, the second mounts a new volume and only reads. What it knows of the
    // names can come from nowhere but the folder.
    for (int round = 0; round < 2; ++round) {
        rip_status error = rip_status::ok;
        std::unique_ptr<fs_volume> volume = device.mount(ctx, device, &error);
        ASSERT_TRUE(volume);
        for (const std::string& name : names) {
            ps_value file = volume->open(ctx, name, name, round ? mode_read : mode_write | mode_create);
            ASSERT_TRUE(ps_is_file(file)) << name;
            // Each file holds its own name, so two names that landed on one host file would show.
            std::string text = name;
            if (round)
                ASSERT_EQ(ps_file_read(ctx, ps_as_file(file), text.data(), static_cast<int64_t>(text.size())),
                          rip_status::ok);
            else
                ASSERT_EQ(ps_file_write(ctx, ps_as_file(file), text), rip_status::ok);
            EXPECT_EQ(text, name);
            ps_unref(ctx, file);
        }
        std::vector<fs_entry> entries;
        ASSERT_EQ(volume->list(ctx, "", entries), rip_status::ok);
        // The 12 names and their folders can't make up more than 17 entries, so names of the tree
        // below must be among them.
        EXPECT_GT(entries.size(), std::size(names) + 5);
        fs_status status;
        // Never written here: it comes from the library's tree.
        EXPECT_EQ(volume->status(ctx, "init.ps", status), rip_status::ok);
        EXPECT_EQ(volume->status(ctx, "nothing", status), rip_status::undefinedfilename);
        // Only in the last round, as the first must leave every name for the second to find.
        if (round) {
            EXPECT_EQ(volume->rename(ctx, "Courier.afm", "sub dir/new name"), rip_status::ok);
            EXPECT_EQ(volume->status(ctx, "sub dir/new name", status), rip_status::ok);
            EXPECT_EQ(volume->remove(ctx, "sub dir/new name"), rip_status::ok);
            EXPECT_EQ(volume->status(ctx, "sub dir/new name", status), rip_status::undefinedfilename);
        }
    }
    std::string index = platform::read_bytes(inside + "/_edir_");
    // Names with a space stand in brackets, plain ones behind a slash. The host's names have at
    // most eight letters, a dot and three more: "LongFontName" loses its vowels to fit, and
    // "README.markdown" has its ending cut.
    EXPECT_NE(index.find("(Times New Roman.pfb)\t\t(j0000000.emu)\r\n"), std::string::npos) << index;
    EXPECT_NE(index.find("/LongFontName\t\t(lngfntnm)\r\n"), std::string::npos);
    EXPECT_NE(index.find("/README.markdown\t\t(readme.mar)\r\n"), std::string::npos);
}

TEST_F(Files, emulatedFoldersAreReadAgainOnRequest) {
    const fs_device device{.name = "%emu%", .mount = emulated_mount, .parameter = inside.c_str()};
    rip_status error = rip_status::ok;
    const std::unique_ptr<fs_volume> volume = device.mount(ctx, device, &error);
    ASSERT_TRUE(volume);
    fs_status status;
    // The file is on the host but has no entry in the index, and the index alone says which names
    // exist.
    EXPECT_EQ(volume->status(ctx, "own", status), rip_status::undefinedfilename);
    // Written in several PostScript spellings: a bare name, a hexadecimal string, and an octal
    // escape for the space in "folder one". "lost" has an entry but no file.
    put(inside + "/_edir_", "%!\nown <6f776e> (folder\\040one) (folder1) /lost (lost)\n");
    // The volume still goes by what it read before; a changed index counts only after a Resync.
    EXPECT_EQ(volume->status(ctx, "own", status), rip_status::undefinedfilename);
    // Hands the volume a dictionary with just this one entry and returns its answer.
    const auto set = [&](ps_value key, ps_value value) {
        const ps_holder dict(ctx, ps_dict_new(ctx, 1, 0));
        EXPECT_EQ(ps_dict_put(ctx, dict.get().as<ps_dict>(), key, value), rip_status::ok);
        return volume->set_params(ctx, dict.get());
    };
    EXPECT_EQ(set("Resync"_n, ps_true), rip_status::ok);
    EXPECT_EQ(volume->status(ctx, "own", status), rip_status::ok);
    // A damaged index isn't taken for a short one, which the next new name would put in its place.
    {
        const std::string index = platform::read_bytes(inside + "/_edir_");
        const auto operands = ps_operand_count(ctx);
        put(inside + "/_edir_", index + ")");
        EXPECT_EQ(set("Resync"_n, ps_true), rip_status::ok);
        // The Resync itself succeeds; the damage shows when a name is next looked for.
        EXPECT_EQ(volume->status(ctx, "own", status), rip_status::ioerror);
        // Reading the broken index must leave nothing on the operand stack.
        EXPECT_EQ(ps_operand_count(ctx), operands);
        // The good index goes back, since the steps below need its entries.
        put(inside + "/_edir_", index);
        EXPECT_EQ(set("Resync"_n, ps_true), rip_status::ok);
    }
    // A name whose file has gone is free again, and a folder keeps its name as long as it is there.
    EXPECT_EQ(volume->status(ctx, "lost", status), rip_status::undefinedfilename);
    EXPECT_EQ(volume->rename(ctx, "own", "lost"), rip_status::ok);
    EXPECT_EQ(volume->status(ctx, "lost", status), rip_status::ok);
    // Made only now, so that the entry for "folder one" has a folder behind it when the remove is
    // tried.
    fs::create_directory(inside + "/folder1");
    EXPECT_NE(volume->remove(ctx, "folder one"), rip_status::ok);
    EXPECT_EQ(volume->status(ctx, "folder one", status), rip_status::ok);
    // A boolean is the wrong type for this key, although "Resync" takes one.
    EXPECT_EQ(set("InitializeAction"_n, ps_true), rip_status::typecheck);
}

TEST_F(Files, escapedNamesStayReadableOnTheHost) {
    const fs_device device{
        .name = "%emu%", .mount = emulated_mount, .parameter = inside.c_str(), .escaped_names = true};
    rip_status error = rip_status::ok;
    std::unique_ptr<fs_volume> volume = device.mount(ctx, device, &error);
    ASSERT_TRUE(volume);
    // All cases share one volume and their order counts. In lower case the first two would both be
    // "times new roman", so the second keeps its capitals and has x20 for each space. The index's
    // own name is escaped in the same way, and ".." gets a numbered name.
    const struct {
        const char *name, *host;
    } cases[] = {{"Times New Roman", "times new roman"},
                 {"TIMES new Roman", "TIMESx20newx20Roman"},
                 {"data.tar.gz", "data.tar.gz"},
                 {"_EDIR_", "x5FEDIRx5F"},
                 {"..", "j0000000.emu"},
                 {"DATA.tar.gz", "DATA.tar.gz"}};
    for (const auto& c : cases) {
        ps_value file = volume->open(ctx, c.name, c.name, mode_write | mode_create);
        ASSERT_TRUE(ps_is_file(file)) << c.name;
        ps_unref(ctx, file);
        EXPECT_TRUE(fs::exists(inside + "/" + c.host)) << c.name;
    }
}

TEST(MatchName, wildcards) {
    // A slash is a letter like any other to '*', and a lone backslash at the end of a pattern
    // matches nothing, not even a backslash.
    const struct {
        const char *pattern, *name;
        bool matches;
    } cases[] = {{"", "", true},         {"", "a", false},        {"*", "", true},     {"a*c", "abbc", true},
                 {"a*c", "abcb", false}, {"a?", "ab", true},      {"?", "", false},    {"*?x", "aax", true},
                 {"a\\*b", "a*b", true}, {"a\\*b", "axb", false}, {"**a", "ba", true}, {"*a*b*c", "xxaxbxbxc", true},
                 {"a*", "a/b", true},    {"a\\", "a\\", false}};
    for (const auto& c : cases)
        EXPECT_EQ(fs_match_name(c.pattern, c.name), c.matches) << c.pattern << ' ' << c.name;
    // The last letter takes two bytes in UTF-8. As '?' takes both, '*' is left with nothing, which
    // is fine, but a second '?' fails.
    EXPECT_TRUE(fs_match_name("caf?*", "caf\u00e9", true));
    EXPECT_FALSE(fs_match_name("caf??", "caf\u00e9", true));
    // Patterns made to try every way must not take for ever.
    EXPECT_FALSE(fs_match_name("*a*a*a*a*a*a*a*a*a*a*b", std::string(5000, 'a')));
}

// The binary protocol quotes the bytes that it uses itself.
TEST_F(Files, hostsThatTakeNoMessagesHaveThemOnTheConsole) {
    // Only its default functions are used; the instance itself was given silent ones.
    rip_config usual;
    const auto shown = [&](bool binary) {
        ctx->files->binary_protocol = binary;
        testing::internal::CaptureStdout();
        // The 7 counts each escape as one byte.
        usual.message(ctx, "a\3b\nc\r\n", 7);
        return testing::internal::GetCapturedStdout();
    };
    // A lone line feed gets a carriage return before it; one that already has it isn't doubled.
    EXPECT_EQ(shown(false), "a\3b\r\nc\r\n");
    // Byte 3 becomes byte 1 and the letter 64 higher, 'C'. The line ends are treated as before.
    EXPECT_EQ(shown(true), "a\1Cb\r\nc\r\n");
    testing::internal::CaptureStderr();
    usual.error_output(ctx, "lost", 4);
    // Errors go to the other stream, with no line end added.
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "lost");
}

} // namespace
} // namespace rip
