#include "drunvexa/output.h"

#include "drunvexa/pdfin/pdftest.h"

#include "controller/losses.h"
#include "controller/streams/tempstore.h"
#include "controller/testerrors.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"
#include "platform/file.h"

#include <filesystem>
#include <unistd.h>

using namespace DIZ;
using namespace DrunVexa;
using namespace DrunVexa::pdftest;

TEST(Output, permissionsOfSecuredDocuments) {
    struct {
        uint32_t requested, granted, revision;
        bool permitted;
    } cases[] = {
        {ePermissionPrint, ePermissionPrint, 3, true},
        {ePermissionPrint, ePermissionCopy, 3, false},
        {ePermissionPrintWell, ePermissionPrint, 2, true}, // had no bit of its own
        {ePermissionPrintWell, ePermissionPrint, 3, false},
        {ePermissionFillForms, ePermissionAnnotate, 4, true},
        {ePermissionExtract, ePermissionExtract, 2, false},
        {ePermissionExtract, ePermissionExtract, 3, true},
        {ePermissionAssemble | ePermissionCopy, ePermissionCopy, 3, true}, // one is enough
        {0, ~0u, 3, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(isPermitted(c.requested, c.granted, c.revision), c.permitted) << c.requested << ' ' << c.revision;
}

using OutputOfPDF = PDFFileTest;

TEST_F(OutputOfPDF, aPageBeyondAllMeasureBecomesABlankSheet) {
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript}) {
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        open(with(onePage, {{2, "<< /Type /Pages /Kids [3 0 R 9 0 R] /Count 2 >>"},
                            {9, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 1000000000 9] >>"}}));
        IOutput::create(root, format)->writeAssembly(m_assembly, file->createWriter());
        const auto written = IInput::create(root, format)->open(file->createReader(false));
        EXPECT_NEAR(written->getDocument(0)->getPage(1)->getWidth(), 210 / 25.4 * 96, 1) << format;
    }
}

TEST_F(OutputOfPDF, aPageThatTheFileLacksCostsOnlyItself) {
    const Objects lacking =
        with(onePage, {{1, "<< /Type /Catalog /Pages 2 0 R /Outlines 6 0 R >>"},
                       {2, "<< /Type /Pages /Kids [3 0 R 9 0 R 5 0 R] /Count 3 /MediaBox [0 0 72 144] >>"},
                       {5, "<< /Type /Page /Parent 2 0 R >>"},
                       {6, "<< /First 7 0 R /Last 7 0 R >>"},
                       {7, "<< /Title (Here) /Parent 6 0 R /Dest [5 0 R /Fit] >>"}});
    const Objects empty = with(onePage, {{3, "null"}});
    for (const eFormat format : {eFormatPDF, eFormatXPS}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const shared_ptr<IOutput> output = IOutput::create(root, format);
        if (format == eFormatXPS)
            output->setParameter("usepagelinksforoutlines", "true");
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        open(lacking);
        output->writeAssembly(m_assembly, file->createWriter());
        EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 page is missing or damaged and was left out (2)"});

        const auto written = IInput::create(root, format)->open(file->createReader(false))->getDocument(0);
        ASSERT_EQ(written->getNumPages(), 2U);
        const auto target = written->getOutline()->getTree()->getRoot()->getChild(0)->getValue()->getTarget();
        if (const auto place = dynamicCast<IDOMPageRectTarget>(target))
            EXPECT_EQ(place->getPageID(), written->getPage(1)->getDOMid());
        else
            EXPECT_EQ(dynamicCast<IDOMPageTarget>(target)->getPageIndex(), 2U);

        open(empty);
        EXPECT_EQ(errorOf([&] {
                      output->writeAssembly(m_assembly, root->getTempStore()->createTempObject()->createWriter());
                  }),
                  errPageNotFound);
    }
}

TEST_F(OutputOfPDF, anAbortDoesNotWaitForTheRestOfAnImage) {
    struct CLateAbort : IAbort {
        bool isAborted() override { return ++questions > 1000; }
        std::atomic<int> questions = 0;
    };
    const char* const image = "/Subtype /Image /Width 1 /Height 2000 /BitsPerComponent 8 /ColorSpace /DeviceGray";
    open(with(onePage, {{3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /XObject << /I 9 0 R >> >> >>"},
                        {4, stream("72 0 0 72 0 0 cm /I Do")},
                        {9, stream(std::string(2000, 'x'), image)}}));
    for (const eFormat format : {eFormatXPS, eFormatPostScript}) {
        const shared_ptr<IAbort> abort = new CRCObjectSingle<CLateAbort>;
        const shared_ptr<IOutput> output = IOutput::create(root, format, IProgressMonitor::create(abort));
        const shared_ptr<IOutputStream> file = root->getTempStore()->createTempObject()->createWriter();
        EXPECT_EQ(errorOf([&] { output->writeAssembly(m_assembly, file); }), errAborted) << format;
    }
}

TEST_F(OutputOfPDF, aTargetThatCannotBeOpenedTellsWhy) {
    open(onePage);
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript}) {
        const shared_ptr<IOutputStream> target = IOutputStream::createToFile(root.get(), CEDLString("/"), false);
        EXPECT_EQ(errorOf([&] { IOutput::create(root, format)->writeAssembly(m_assembly, target); }), errOpenForWrite)
            << format;
    }
}

// The file gives way to one that no program can read, also where it is open, as if its disk had failed.
static void makeUnreadable(const std::filesystem::path& path) {
    constexpr const char* unreadable = "/proc/self/mem";
    std::vector<int> open;
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code closed;
        if (std::filesystem::read_symlink(descriptor.path(), closed) == path)
            open.push_back(std::stoi(descriptor.path().filename()));
    }
    platform::file replacement;
    ASSERT_TRUE(replacement.open(unreadable, platform::open_read));
    for (const int descriptor : open)
        ASSERT_EQ(dup2(replacement.handle(), descriptor), descriptor);
    std::filesystem::remove(path);
    std::filesystem::create_symlink(unreadable, path);
}

TEST_F(OutputOfPDF, aFileThatCannotBeReadIsNoDamagedFile) {
    open(onePage);
    const std::string folder = testing::TempDir(), process = std::to_string(getpid());
    const std::filesystem::path path = folder + "vexa_unreadable_" + process;
    const std::filesystem::path copy = folder + "vexa_incomplete_" + process;
    for (const eFormat format : {eFormatPDF, eFormatXPS})
        for (const auto& monitor : {shared_ptr<IProgressMonitor>(), IProgressMonitor::create(nullptr)}) {
            IOutput::create(root, format)->writeAssembly(m_assembly, path.string());
            const shared_ptr<IRAInputStream> file = IInputStream::createFromFile(root.get(), path.string());
            const auto assembly = IInput::create(root, format, monitor)->open(file);
            EXPECT_NO_THROW(assembly->throwInputError());

            makeUnreadable(path);
            const shared_ptr<IRAInputStream> reader = cloneRAInputStream(file, root.get());
            reader->open();
            char byte;
            EXPECT_EQ(reader->read(&byte, 1), -1);
            EXPECT_EQ(errorOf([&] { assembly->throwInputError(); }), errRead);
            for (const eFormat target : {eFormatPDF, eFormatXPS, eFormatPostScript}) {
                const shared_ptr<IOutput> output = IOutput::create(root, target);
                EXPECT_EQ(errorOf([&] { output->writeAssembly(assembly, copy.string()); }), errRead);
                EXPECT_FALSE(std::filesystem::exists(copy)) << format << ' ' << target;
            }
            reader->close();
            EXPECT_EQ(errorOf([&] { IInput::create(root, format, monitor)->open(reader); }), errRead);
            std::filesystem::remove(path);
        }
}
