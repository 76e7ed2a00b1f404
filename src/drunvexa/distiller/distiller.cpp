/*
 * Converts a PostScript or EPS job to PDF by handing it, with a set of options, to the root's
 * distiller jobs. The setters and setParameter gather the options under one lock. A call of
 * distill copies them, puts the filters they ask for around the input, and converts without the
 * lock. Fonts are kept in a map among the options, and are also written to the font and resource
 * folders when one is set. The other calls need the root, which create supplies through init.
 */
#include "drunvexa/distiller/distiller.h"

#include "drunvexa/configutils.h"
#include "drunvexa/distiller/distillerfonts.h"
#include "drunvexa/distiller/distilleroptions.h"
#include "drunvexa/distiller/thumbnails.h"
#include "drunvexa/drunvexa.h"

#include "controller/edlerror.h"
#include "controller/streams/filestream.h"
#include "controller/streams/tempstore.h"
#include "controller/text/numbertext.h"
#include "drun/distillerjob.h"
#include "drun/distillertext.h"

#include <cmath>
#include <mutex>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The test is a negated one because NaN fails both comparisons and must be refused too. Infinity
// needs a check of its own: callers without an upper limit pass HUGE_VALF, and infinity <=
// infinity holds.
float checkRange(float value, float most) {
    if (!(value >= 0 && value <= most) || std::isinf(value))
        throwError(errBadArguments);
    return value;
}

// Expects lines of a name, a tab and a Panose style; one bad line throws for the whole stream. A
// stream with only empty lines and # comments gives false, which setPanoseStream treats as no
// stream.
bool hasPanoseEntries(const shared_ptr<IInputStream>& stream) {
    CEDLString all;
    if (!IInputStream::readAllToString(stream, all))
        throwError(errIO);
    bool found = false;
    for (std::string_view rest = all; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find_first_of("\r\n"));
        // The last line may lack a terminator, hence the limit. After "\r\n" the "\n" remains and
        // makes an empty line, which is skipped.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        if (line.empty() || line[0] == '#')
            continue;
        const size_t tab = line.find('\t');
        if (tab == 0 || tab == line.npos || !isPanoseStyle(line.substr(tab + 1)))
            throwError(errGeneral, "Invalid Panose stream");
        found = true;
    }
    return found;
}

// An EPS file may tell its bounding box in its last comments, which is too late for the page. Returns the job with the
// box in front as well, or as it is.
shared_ptr<IInputStream> bringBoxForward(IEDLClassFactory* factory, const shared_ptr<IInputStream>& job) {
    constexpr std::string_view comments[] = {"%%BoundingBox:", "%%HiResBoundingBox:"};
    constexpr int64_t searched = 1 << 14;
    const auto text = dynamicCast<IRAInputStream>(job);
    if (!text)
        return job;
    const auto readFrom = [&text](int64_t position) {
        CEDLString part(size_t(searched), '\0');
        part.resize(text->seek(position) ? IInputStream::readFully(text, part.data(), uint32_t(part.size())) : 0);
        return part;
    };
    text->open();
    CEDLString head = readFrom(0);
    head.resize(std::min(head.find("%%EndComments"), head.size())); // Files within this one have boxes of their own.
    // The box is late if the first such comment in the header has the value (atend), blanks aside.
    // The position is npos when the comment or its value is missing, and compare would throw for
    // that.
    const bool isLate = std::ranges::any_of(comments, [&head](std::string_view comment) {
        const size_t first = head.find(comment);
        const size_t value = first == head.npos ? first : head.find_first_not_of(" \t", first + comment.size());
        return value != head.npos && head.compare(value, 7, "(atend)") == 0;
    });
    // With 20000 bytes the tail starts at 3616; a file of up to 16384 bytes is read from 0.
    const CEDLString tail = isLate ? readFrom(std::max<int64_t>(text->getLength() - searched, 0)) : CEDLString();
    text->close();
    // Some programs write the box between the page and the trailer. Embedded files end before it.
    const size_t embedded = tail.rfind("%%EndDocument"), trailer = std::min(tail.rfind("%%Trailer"), tail.size());
    CEDLString boxes;
    for (const std::string_view comment : comments) {
        // The first box after the trailer mark is preferred. Without a mark, trailer equals the
        // tail's length, so this search finds nothing and the last box in the tail is tried.
        size_t line = tail.find(comment, trailer);
        if (line == tail.npos)
            line = tail.rfind(comment);
        // A box before the last %%EndDocument may be that of an embedded file, so it isn't used.
        if (line != tail.npos && (embedded == tail.npos || line > embedded))
            boxes += tail.substr(line, tail.find_first_of("\r\n", line) - line) + "\n";
    }
    if (boxes.empty())
        return job;
    // This gives a short header, such as the version line and "%%BoundingBox: 0 0 200 100". The
    // whole job follows unchanged, so the real box is met before the (atend) one.
    boxes = "%!PS-Adobe-3.0 EPSF-3.0\n" + boxes;
    return IInputStream::createComposite(
        factory, {IInputStream::createFromMemory(factory, boxes.data(), int64_t(boxes.size()), true, false), job});
}

class CDistiller : public IDistiller {
public:
    // A second call replaces the root, empties the font map and clears both input switches, but
    // leaves the other settings alone.
    void init(const shared_ptr<IDrunVexa>& root) override {
        if (!root)
            throwError(errUndefined);
        const std::lock_guard lock(m_lock);
        m_root = getRoot(root);
        m_stopAtUEL = m_skipEpsPreview = false;
        m_settings.fontMap = {};
    }

    // Closes the output when done, and after an IEDLError too if it is open by then. The monitor
    // goes only into this call's copy of the settings, so calls don't share it.
    void distill(const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output,
                 const shared_ptr<IProgressMonitor>& monitor) override {
        if (!input || !output)
            throwError(errUndefined);
        std::unique_lock lock(m_lock);
        DistillerSettings settings = m_settings;
        settings.progressMonitor = monitor;
        const shared_ptr<CDrunVexa> root = m_root;
        shared_ptr<IInputStream> job = input;
        if (!m_skipEpsPreview)
            job = IInputStream::createEpsPreviewStream(root.get(), job, !m_stopAtUEL);
        // The UEL filter is put on further down. If one is wanted, a search here would look at the
        // end of the whole input instead of the job's.
        if (!m_skipEpsPreview && !m_stopAtUEL && (settings.trimToBBox || settings.cropToBBox))
            job = bringBoxForward(root.get(), job);
        if (m_stopAtUEL && !m_skipEpsPreview)
            job->open(); // The next filter expects that of its source.
        if (m_stopAtUEL)
            job = IInputStream::createUelFilter(root.get(), job);
        // No member is used after this point. Conversions can take long, and the setters would
        // have to wait for them.
        lock.unlock();

        // The job may ask for thumbnails itself, and is read again for them.
        if (dynamicCast<IRAInputStream>(job)) {
            settings.thumbnailSource = makeThumbnailSource(root, job, settings);
        } else {
            // A stream without random access can't be read again for the thumbnails. They get a
            // reader of a temporary object, whose writer goes along in the settings.
            const shared_ptr<IEDLTempStoreObject> copy = root->getTempStore()->createTempObject();
            settings.thumbnailSource = makeThumbnailSource(root, copy->createReader(false), settings);
            settings.inputCopy = copy->createWriter();
        }
        const shared_ptr<IFileReadState> file = getReadState(input);
        try {
            root->getDistillerJobs().convert(job, output, settings);
            throwIfReadFailed(file); // The job may have ended there as if it were complete.
        } catch (const IEDLError&) {
            if (output->isOpen())
                output->close();
            // If the input couldn't be read, that error takes the place of the conversion's own,
            // which may just follow from it.
            throwIfReadFailed(file);
            throw;
        }
        // Being outside the try block, a failure to close goes straight to the caller, with no
        // second attempt to close.
        output->close();
    }

    // The key's case doesn't matter. Permissions are read as 64 bits and cut to 32, so
    // "4294967292" and "-4" both give -4. Keys other than the three here go to setDistillerOption.
    void setParameter(const CEDLString& key, const CEDLString& value) override {
        const std::lock_guard lock(m_lock);
        CEDLString lower;
        dizStringToLower(key, lower);
        if (lower == "ownerpassword")
            m_settings.ownerPassword = value;
        else if (lower == "userpassword")
            m_settings.userPassword = value;
        else if (lower == "permissions")
            m_settings.permissions = int32_t(configStringToInt64(value));
        else
            setDistillerOption(*this, m_root.get(), lower, value);
    }

    // The setters down to setResourceDevice change one field under the lock, through store. A
    // distill that is already converting has its own copy and doesn't see the change.
    void setSkipEpsPreview(bool on) override { store(m_skipEpsPreview, on); }
    void setStopAtUEL(bool on) override { store(m_stopAtUEL, on); }
    void setPDFVersion(int32_t version) override { store(m_settings.pdfVersion, version); }
    void setCompressPages(bool on) override { store(m_settings.compressPages, on); }
    void setCompressObjects(bool on) override { store(m_settings.compressObjects, on); }
    void setASCII85EncodePages(bool on) override { store(m_settings.ascii85EncodePages, on); }
    void setOptimize(bool on) override { store(m_settings.optimize, on); }
    void setCreateJobTicket(bool on) override { store(m_settings.createJobTicket, on); }
    void setEmitViewerPreferences(bool on) override { store(m_settings.emitViewerPreferences, on); }
    void setKeepPDFTransparency(bool on) override { store(m_settings.keepPDFTransparency, on); }
    void setForReading(bool on) override { store(m_settings.forReading, on); }
    void setCompressesQuickly(bool on) override { store(m_settings.compressesQuickly, on); }
    void setThumbnails(eThumbnails thumbnails) override { store(m_settings.thumbnails, thumbnails); }
    void setTrimToBBox(bool on) override { store(m_settings.trimToBBox, on); }
    void setCropToBBox(bool on) override { store(m_settings.cropToBBox, on); }
    void setHiResBBox(bool on) override { store(m_settings.hiResBBox, on); }
    void setAutoRotatePages(bool on) override { store(m_settings.autoRotatePages, on); }
    void setPageFilterLow(uint64_t page) override { store(m_settings.pageFilterLow, page); }
    void setPageFilterHigh(uint64_t page) override { store(m_settings.pageFilterHigh, page); }
    // The check comes before the assignment, so a refused value leaves the old one. Zero is
    // accepted.
    void setResolution(float resolution) override { store(m_settings.resolution, checkRange(resolution, HUGE_VALF)); }
    void setPreserveOverprintSettings(bool on) override { store(m_settings.preserveOverprintSettings, on); }
    void setOverprintMode(bool on) override { store(m_settings.overprintMode, on); }
    void setPreserveHalftoneInfo(bool on) override { store(m_settings.preserveHalftoneInfo, on); }
    void setPreserveUCRandBGInfo(bool on) override { store(m_settings.preserveUCRandBGInfo, on); }
    void setUseDeviceDependentColor(bool on) override { store(m_settings.useDeviceDependentColor, on); }
    void setTransferFunctionInfo(eTransferFunctionInfo transfers) override {
        store(m_settings.transferFunctionInfo, transfers);
    }
    void setConvertCMYKImagesToRGB(bool on) override { store(m_settings.convertCMYKImagesToRGB, on); }
    void setColorImageCompression(eImageCompression compression) override {
        store(m_settings.colorImages.compression, compression);
    }
    void setColorImageDownsampling(eDownsampling method) override {
        store(m_settings.colorImages.downsampling, method);
    }
    void setColorImageResolution(float resolution) override {
        store(m_settings.colorImages.resolution, checkRange(resolution, HUGE_VALF));
    }
    void setColorJPEGQuality(eJPEGQuality quality) override { store(m_settings.colorImages.jpegQuality, quality); }
    void setColorQFactor(float factor) override { store(m_settings.colorImages.qFactor, checkRange(factor, 1e6F)); }
    void setGrayImageCompression(eImageCompression compression) override {
        store(m_settings.grayImages.compression, compression);
    }
    void setGrayImageDownsampling(eDownsampling method) override { store(m_settings.grayImages.downsampling, method); }
    void setGrayImageResolution(float resolution) override {
        store(m_settings.grayImages.resolution, checkRange(resolution, HUGE_VALF));
    }
    void setGrayJPEGQuality(eJPEGQuality quality) override { store(m_settings.grayImages.jpegQuality, quality); }
    void setGrayQFactor(float factor) override { store(m_settings.grayImages.qFactor, checkRange(factor, 1e6F)); }
    void setMonoImageCompression(eImageCompression compression) override {
        store(m_settings.monoImages.compression, compression);
    }
    void setMonoImageDownsampling(eDownsampling method) override { store(m_settings.monoImages.downsampling, method); }
    void setMonoImageResolution(float resolution) override {
        store(m_settings.monoImages.resolution, checkRange(resolution, HUGE_VALF));
    }
    void setPrologue(const shared_ptr<IInputStream>& stream) override { store(m_settings.prologue, stream); }
    void setEpilogue(const shared_ptr<IInputStream>& stream) override { store(m_settings.epilogue, stream); }
    void setOPI(bool on) override { store(m_settings.opi, on); }
    void setEngineOptimizations(bool on) override { store(m_settings.engineOptimizations, on); }
    void setRunPJLProcset(bool on) override { store(m_settings.runPJLProcset, on); }
    void setRunPrologueProcset(bool on) override { store(m_settings.runPrologueProcset, on); }
    void setCommentHandler(IDistillerCommentHandler* handler) override { store(m_settings.commentHandler, handler); }
    void setSubsetFonts(bool on) override { store(m_settings.subsetFonts, on); }
    void setEmbedFonts(bool on) override { store(m_settings.embedFonts, on); }
    void setEmbedBase14Fonts(bool on) override { store(m_settings.embedBase14Fonts, on); }
    void setEmbedDiskBasedCIDFonts(bool on) override { store(m_settings.embedDiskBasedCIDFonts, on); }
    void setFontDevice(const CEDLString& folder) override { store(m_settings.fontDevice, folder); }
    void setResourceDevice(const CEDLString& folder) override { store(m_settings.resourceDevice, folder); }

    void setDocumentInfo(eDocumentInfo which, const CEDLString& text) override {
        // A negative value turns into a huge size_t, so one comparison covers both ends.
        if (size_t(which) >= m_settings.documentInfo.size())
            throwError(errBadArguments);
        store(m_settings.documentInfo[which], text);
    }

    // All three change under one lock. With separate calls of store, a distill could start in
    // between and combine new passwords with old permissions.
    void setSecurity(const CEDLString& ownerPassword, const CEDLString& userPassword, int32_t permissions) override {
        const std::lock_guard lock(m_lock);
        m_settings.ownerPassword = ownerPassword;
        m_settings.userPassword = userPassword;
        m_settings.permissions = permissions;
    }

    void setDefaultPanoseStyle(const CEDLString& digits) override {
        if (!digits.empty() && !isPanoseStyle(digits))
            throwError(errBadArguments);
        store(m_settings.defaultPanoseStyle, digits);
    }

    // The stream is read and checked before anything is stored, so one that throws leaves the
    // former stream in place. Null, or a stream without entries, removes it.
    void setPanoseStream(const shared_ptr<IInputStream>& stream) override {
        store(m_settings.panoseStream, stream && hasPanoseEntries(stream) ? stream : nullptr);
    }

    // An empty path lists this object's own map. Otherwise the file's fonts go into a temporary
    // map and aren't added. Names are appended to the vector.
    void getFontNames(const CEDLString& path, std::vector<CEDLString>& names) override {
        const std::lock_guard lock(m_lock);
        CDistillerFontMap ofFile;
        if (!path.empty())
            addFontFile(m_root.get(), path, ofFile);
        for (const auto& [name, font] : (path.empty() ? m_settings.fontMap : ofFile).entries())
            names.push_back(name);
    }

    void addFonts(const std::vector<CEDLString>& paths) override {
        const std::lock_guard lock(m_lock);
        CDistillerFontMap added;
        for (const CEDLString& path : paths) {
            addFontFile(m_root.get(), path, added);
            // Merging after every file keeps the fonts of the earlier ones in the map if a later
            // file throws.
            for (const auto& [name, font] : added.entries())
                m_settings.fontMap.addEntry(name, font);
        }
        if (hasFoldersLocked())
            writeDistillerStubs(m_root, added, m_settings.fontDevice, m_settings.resourceDevice);
    }

    // The map loses the entry first, whatever follows. Without folders that is all there is to do;
    // with them, a built-in name throws before the folders are touched.
    void removeFont(const CEDLString& name) override {
        const std::lock_guard lock(m_lock);
        m_settings.fontMap.removeEntry(name);
        if (!hasFoldersLocked())
            return;
        if (isBuiltInFont(name))
            throwError(errGeneral, "Cannot remove built-in font " + name);
        removeDistillerFont(m_root, name, m_settings.fontDevice, m_settings.resourceDevice);
    }

private:
    // T is deduced from the field alone and the value converts to it. If both took part, a call
    // with two different types wouldn't compile.
    template<class T> void store(T& field, const std::type_identity_t<T>& value) {
        const std::lock_guard lock(m_lock);
        field = value;
    }
    // The caller holds the lock. One folder is enough, so functions that are passed both may get
    // an empty one.
    bool hasFoldersLocked() const { return !m_settings.fontDevice.empty() || !m_settings.resourceDevice.empty(); }

    std::recursive_mutex m_lock; // It guards all members. setParameter calls the setters while it holds it.
    shared_ptr<CDrunVexa> m_root;
    DistillerSettings m_settings;
    bool m_stopAtUEL = false, m_skipEpsPreview = false;
};

} // namespace

// The shared_ptr holds the object before init runs, so it is released if init throws.
shared_ptr<IDistiller> IDistiller::create(const shared_ptr<IDrunVexa>& root) {
    const shared_ptr<IDistiller> distiller(new CRCObjectSingle<CDistiller>);
    distiller->init(getRoot(root));
    return distiller;
}

} // namespace DrunVexa
