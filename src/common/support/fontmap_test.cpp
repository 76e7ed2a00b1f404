/*
 * Checks CFontMap with real font files and a real map file. Fonts are copied into a scratch
 * folder, update() searches it, save() writes the map, and a second CFontMap on the same file
 * shows what is read back. The fixture makes a new folder for each test and removes it afterwards,
 * so one test's map file can't reach another. The last test writes map files by hand instead, to
 * fix the text format that is accepted.
 */
#include "common/support/fontmap.h"

#include "controller/values/edlbuffer.h"
#include "controller/hostservices.h"
#include "dom/domtest.h"
#include "platform/file.h"

#include <chrono>
#include <filesystem>
#include <sys/stat.h>

namespace DIZ {

class FontMap : public DOMTest {
protected:
    // This also creates `folder` itself, where the map file goes, and puts the fonts two levels
    // below the folder searched.
    FontMap() { std::filesystem::create_directories(folder + "/fonts/deep/down"); }
    ~FontMap() override { std::filesystem::remove_all(folder); }
    void write(const CEDLString& text) { dizWriteWholeFile(mapFile, CEDLBuffer(text.data(), uint32_t(text.size()))); }
    // The copy throws when the font isn't installed or the target exists, so the test fails rather
    // than run without its font.
    void install(const char* name) {
        std::filesystem::copy_file(CEDLString("/usr/share/fonts/opentype/urw-base35/") + name,
                                   folder + "/fonts/deep/down/" + name);
    }
    // `mapFile` is built from `folder` and has to stay behind it.
    CEDLString folder = testing::TempDir() + "fontmap" + std::to_string(dizRandom()), mapFile = folder + "/FontMap";
};

TEST_F(FontMap, findsFontsByBothNames) {
    install("NimbusSans-Bold.otf");
    dizWriteWholeFile(folder + "/fonts/fonts.dir", CEDLBuffer("no font", 7));
    {
        CFontMap map(factory, mapFile);
        map.update({folder + "/fonts"});
        map.save();
    }
    // No update() has run on this map, so both entries of the one font must come from the saved
    // file.
    CFontMap map(factory, mapFile);
    ASSERT_EQ(map.getFonts().size(), 2u);
    const CFontMap::CFont& font = map.getFonts().at("NimbusSans-Bold");
    EXPECT_EQ(font.path, folder + "/fonts/deep/down/NimbusSans-Bold.otf");
    EXPECT_EQ(font.faceIndex, -1);
    EXPECT_EQ(map.getFonts().at("Nimbus Sans Bold").path, font.path);

    CEDLBuffer text;
    dizReadWholeFile(mapFile, text);
    EXPECT_NE(CEDLString(text.begin(), text.end()).find("-No Font-\r\n" + folder + "/fonts/fonts.dir\r\n"),
              CEDLString::npos);

    install("NimbusSans-Italic.otf");
    // `font` refers to an entry of the map and may not be used after the update() that drops it.
    std::filesystem::remove(font.path);
    map.update({folder + "/fonts"});
    EXPECT_FALSE(map.getFonts().contains("NimbusSans-Bold"));
    EXPECT_TRUE(map.getFonts().contains("NimbusSans-Italic"));
}

// Of two files with one font the first is listed, until it is removed.
TEST_F(FontMap, findsTheOtherCopyOfARemovedFont) {
    install("NimbusSans-Bold.otf");
    const CEDLString first = folder + "/fonts/deep/down/NimbusSans-Bold.otf", second = folder + "/fonts/z.otf";
    CFontMap map(factory, mapFile);
    map.update({folder + "/fonts"});
    std::filesystem::copy_file(first, second);
    map.update({folder + "/fonts"});
    EXPECT_EQ(map.getFonts().at("NimbusSans-Bold").path, first);
    std::filesystem::remove(first);
    map.update({folder + "/fonts"});
    // The second file hasn't changed since the last update(), yet its names must appear now that
    // the first is gone.
    ASSERT_TRUE(map.getFonts().contains("NimbusSans-Bold"));
    EXPECT_EQ(map.getFonts().at("NimbusSans-Bold").path, second);
}

// A copy may keep the time of its source, which is older than the map.
TEST_F(FontMap, noticesAFontPutInTheOthersPlace) {
    install("NimbusSans-Bold.otf");
    const CEDLString file = folder + "/fonts/deep/down/NimbusSans-Bold.otf";
    CFontMap map(factory, mapFile);
    map.update({folder + "/fonts"});
    map.save();
    std::filesystem::remove(file);
    install("NimbusSans-Italic.otf");
    std::filesystem::rename(folder + "/fonts/deep/down/NimbusSans-Italic.otf", file);
    // Neither a new path nor a recent time gives the exchange away.
    std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(24));
    map.update({folder + "/fonts"});
    EXPECT_FALSE(map.getFonts().contains("NimbusSans-Bold"));
    EXPECT_TRUE(map.getFonts().contains("NimbusSans-Italic"));
}

TEST_F(FontMap, doesNotWaitForAPipe) {
    install("NimbusSans-Bold.otf");
    const CEDLString pipe = folder + "/fonts/a.ttf";
    // Opening a pipe to read waits for a writer, and there is none here, so an update() that
    // opened it would hang.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    CFontMap map(factory, mapFile);
    map.update({folder + "/fonts"});
    EXPECT_TRUE(map.getFonts().contains("NimbusSans-Bold"));
}

// A path may end like the number of a font in a collection.
TEST_F(FontMap, keepsCommasInPaths) {
    install("NimbusSans-Bold.otf");
    const CEDLString path = folder + "/fonts/Nimbus,2";
    std::filesystem::rename(folder + "/fonts/deep/down/NimbusSans-Bold.otf", path);
    CFontMap map(factory, mapFile);
    map.update({folder + "/fonts"});
    map.save();
    // The font is copied because the map is a temporary, gone at the end of this statement.
    const CFontMap::CFont font = CFontMap(factory, mapFile).getFonts().at("NimbusSans-Bold");
    EXPECT_EQ(font.path, path);
    EXPECT_EQ(font.faceIndex, -1);
}

TEST_F(FontMap, readsItsFile) {
    // Line breaks of four kinds are mixed. The number after the last comma is the face index, a
    // bare comma gives 0, and commas within a path stay part of it.
    write("A\r\n/a.ttf\r\nB\n/b.ttc,0\nC\r/with,commas/c.ttf\rD\n\r/d.ttc,\n\r-No Font-\n/e.txt");
    CFontMap map(factory, mapFile);
    CEDLString all;
    for (const auto& [name, font] : map.getFonts())
        all += name + font.path + ":" + std::to_string(font.faceIndex) + " ";
    EXPECT_EQ(all, "A/a.ttf:-1 B/b.ttc:0 C/with,commas/c.ttf:-1 D/d.ttc:0 ");

    // The name B has no path, which makes the whole file count as no map, so A is lost too.
    write("A\n/a.ttf\nB\n");
    EXPECT_TRUE(CFontMap(factory, mapFile).getFonts().empty());
}

} // namespace DIZ
