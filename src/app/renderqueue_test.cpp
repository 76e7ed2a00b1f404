/*
 * Tests the stages between a page and its output: band height, the preview of a spot ink, the
 * telling of losses and failures, and the threads that render and encode. In the thread test a job
 * carries its page and its encoder to CRenderThreads, and a failure comes back through the
 * encoder's finish(). The encoder test instead destroys encoders that have just been given work.
 * The other tests need no threads and compare numbers or text.
 */
#include "app/renderqueue.h"

#include "app/encoder.h"
#include "app/messages.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/dompage.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <thread>

TEST(BandHeight, isLoweredOnlyForEnormouslyWidePages) {
    // The second number is the width. At 30,000 the height stays whole, at 60,000 it is half of
    // 512, and at 750,000 a 64th.
    EXPECT_EQ(limitBandHeight(2048, 30'000), 2048u);
    EXPECT_EQ(limitBandHeight(512, 60'000), 256u);
    EXPECT_EQ(limitBandHeight(512, 750'000), 8u);
}

TEST(OverprintPreview, eachInkLetsThroughWhatItDoesNotCover) {
    CRenderedBuffer buffer;
    buffer.resize(4, 1, 4, 1);
    std::fill_n(buffer.plane(0), 4 * 4, 0);
    // Plane 4 is the spot ink, which counts in full for plane 1 and by half for plane 3. Where
    // both inks are 128 the uncovered parts multiply: 255 - 127 * 127 / 255 is about 192. In plane
    // 3, half of 128 gives 64.
    const uint8_t magenta[] = {0, 0, 128, 255}, spot[] = {0, 255, 128, 255};
    std::copy(std::begin(magenta), std::end(magenta), buffer.plane(1));
    std::copy(std::begin(spot), std::end(spot), buffer.plane(4));
    overprintSpot(buffer, 4, {0, 1, 0, 0.5f});
    const uint8_t expected[4][4] = {{0, 0, 0, 0}, {0, 255, 192, 255}, {0, 0, 0, 0}, {0, 128, 64, 128}};
    for (int plane = 0; plane < 4; ++plane) {
        for (int x = 0; x < 4; ++x)
            EXPECT_EQ(buffer.plane(plane)[x], expected[plane][x]) << plane << ' ' << x;
    }
}

TEST(Losses, areToldInOneOrderWhicheverThreadMeetsThemFirst) {
    const auto tell = [](const DIZ::CLossKind& first, const DIZ::CLossKind& second) {
        DIZ::CLossReport losses;
        losses.add(first);
        losses.add(second);
        testing::internal::CaptureStderr();
        printLosses("Page 1: ", losses);
        return testing::internal::GetCapturedStderr();
    };
    // The two texts are compared with each other, so this holds whatever the wording is.
    EXPECT_EQ(tell(DIZ::lossImageInPart, DIZ::lossOfProfile), tell(DIZ::lossOfProfile, DIZ::lossImageInPart));
}

// A file of which a part couldn't be read.
class CFailedFile : public DIZ::IFileReadState {
    void throwIfReadFailed() const override { DIZ::throwError(DIZ::errRead); }
};

TEST(RenderThreads, aBandThatFailsTellsItsThreadAndCostsItsPageAlone) {
    const auto root = DrunVexa::IDrunVexa::create();
    const auto blank = DIZ::IDOMFixedPage::create(root.get(), 1, 1);
    // One set of threads serves all four jobs. The last job succeeds, which shows that the
    // failures before it did not stop them.
    CRenderThreads threads(root, 1);
    const auto originOfFailure = [&](const DIZ::shared_ptr<DIZ::IDOMFixedPage>& page, uint32_t bandSide,
                                     const DIZ::shared_ptr<DIZ::IFileReadState>& file = nullptr) {
        CPageImage image;
        image.width = image.height = image.bandHeight = 1;
        image.colorSpace = DIZ::IDOMColorSpaceDeviceGray::create(root.get());
        CBandJob job;
        job.page = page;
        job.readState = file;
        job.encoder = CEncoder::create(root, OutputType::none, image);
        job.parameters.colorSpace = image.colorSpace;
        job.parameters.width = job.parameters.height = job.parameters.bandRows = bandSide;
        threads.push(job);
        // Nothing else here waits for the band, so finish() must do so before it tells the
        // failure.
        const std::optional<CPageFailure> failure = job.encoder->finish();
        return failure ? failure->origin : "none";
    };
    EXPECT_EQ(originOfFailure(nullptr, 1), "Exception IError in thread");
    EXPECT_EQ(originOfFailure(blank, UINT32_MAX), "Exception std::exception in thread");
    EXPECT_EQ(originOfFailure(blank, 1, new DIZ::CRCObjectSingle<CFailedFile>), "Exception IError in thread");
    EXPECT_EQ(originOfFailure(blank, 1), "none");
}

TEST(Encoder, mayBeLeftWhileItsThreadIsBusy) {
    const auto root = DrunVexa::IDrunVexa::create();
    CPageImage image;
    image.width = image.height = image.bandHeight = 1000;
    image.xres = image.yres = 72;
    image.colorSpace = DIZ::IDOMColorSpaceDeviceGray::create(root.get());
    std::vector<uint8_t> noise(image.width * image.height);
    std::ranges::generate(noise, std::minstd_rand());
    // Sleeps of 0 to 35 ms let the encoder be destroyed at different moments of its work. The
    // noise is declared outside the loop and so outlives each encoder.
    for (int milliseconds = 0; milliseconds < 40; milliseconds += 5) {
        const auto encoder = CEncoder::create(root, OutputType::pdf, image);
        encoder->pushBuffer(0, {noise.data(), image.width, image.height, 1});
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    }
}

TEST(PageFailure, isExplained) {
    const auto root = DrunVexa::IDrunVexa::create();
    const struct {
        DIZ::EDLErrorCode code;
        const char* text;
    } cases[] = {
        {DIZ::errMissingResource,
         "The page needs something that the package lacks, or has in an unknown format: /a.png ("},
        {DIZ::errZipEntryNotFound,
         "The page needs something that the package lacks, or has in an unknown format: /a.png ("},
        {DIZ::errOutOfMemory, "There is not enough memory for the page ("},
    };
    for (const auto& c : cases) {
        try {
            DIZ::throwError(c.code, "/a.png");
        } catch (...) {
            // This must stay inside the handler: it is passed no exception and has to look at the
            // one being handled.
            const std::string told = describePageFailure(*root->getTempStore());
            EXPECT_TRUE(told.starts_with(c.text)) << told;
        }
    }
}
