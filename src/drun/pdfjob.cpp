#include "drun/pdfjob.h"

#include "drun/domdv/hostrecord.h"
#include "drun/pdfaccessor.h"
#include "drun/pdfscan.h"
#include "drun/engineterms.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/losses.h"
#include "controller/text/textencoding.h"
#include "dom/domclassid.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompage.h"
#include "dom/documents/domsecurity.h"
#include "drunvexa/pagelevelmetadata.h"
#include "controller/messages/progressmonitor.h"
#include "rip/fonts/installed.h"
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/numbers.h"
#include "rip/pdf/document.h"

#include <algorithm>
#include <numeric>

namespace DIZ {

namespace {

using DrunVexa::absentBox;

constexpr const char* jobSetUp = R"(<<
   /OutputDevice
   (domdv)
>> setpagedevice
0 setcachelimit
<< /UseFauxFonts false >> setuserparams
<<
   /EnableDownsampling false
   /PreserveImageSamples true
   /MaxImageMergeItem 0
   /DisablePDFFormCache false
   /disable1BitImagetoImageMaskOptimization true
   /PDFClipBoxName /MediaBox
   /VexaOCMode true
   /FloatingPointPDFBBoxes true
   /DisablePSXObjects true
   /PDFValidateCachedData true
>> setuserparams
<<
   /BeginPage { pop 1 setflat false setstrokeadjust }
>> setpagedevice
<< /Password () /FontResourceDir (%tscfont%) >> setsystemparams
$error /SubstituteFont /tscsubstitutefont cvx put
)";

// The file lies on the operand stack; the origin becomes the lower left corner of its media box.
constexpr const char* pageProcedure = R"(
  /MediaBox [ File PageNum PDFpagebbox ] def
  MediaBox 0 get MediaBox 2 get gt
  { MediaBox 0 get MediaBox 0 MediaBox 2 get put MediaBox exch 2 exch put } if
  MediaBox 1 get MediaBox 3 get gt
  { MediaBox 1 get MediaBox 1 MediaBox 3 get put MediaBox exch 3 exch put } if
  <<
     /PageSize [ MediaBox 2 get MediaBox 0 get sub
                 MediaBox 3 get MediaBox 1 get sub]
  >> setpagedevice
  gsave
  MediaBox 0 get neg MediaBox 1 get neg translate
  mark
  File PageNum PDFpage
  cleartomark
  grestore
  showpage
end
)";

// Appearance streams have spaces of their own: the page only lends them room.
constexpr const char* annotationProcedure = R"(
  << /PageSize [ 2048 2048 ] >> setpagedevice
  gsave
  mark
  File << /PageNumber PageNum /WantAllAnnotations true /SkipPageContent true >> PDFpage
  cleartomark
  grestore
  showpage
end
)";

// Shows Text in a font, on a page that has no other content and may lend its resources. The font and those resources
// lie on the operand stack, below a copy of the file.
constexpr const char* fontProcedure = R"(
  pop dup length 1 add dict copy /Resources exch def
  Resources exch /Font exch << exch /F exch >> put
  mark
  File << /PageNumber PageNum /Contents Text /Resources Resources >> PDFpage
  cleartomark
  showpage
end
)";

constexpr uint32_t defaultResourceLimit = 100000;

// Nothing is drawn outside the media box. Absent when the two have nothing in common.
Rect cutToMedia(const Rect& box, const Rect& media) {
    const double left = std::max(box.x, media.x), right = std::min(box.x + box.width, media.x + media.width);
    const double bottom = std::max(box.y, media.y), top = std::min(box.y + box.height, media.y + media.height);
    return left < right && bottom < top ? Rect{left, bottom, right - left, top - bottom} : absentBox;
}

// Whatever corners it names, times the user unit; absent when it is no box.
Rect readBox(rip::rip_context* ctx, rip::pdf_document* document, rip::ps_value value, float unit) {
    float corners[4];
    if (!rip::ps_is_array(value) || value.as<rip::ps_array>()->length != 4)
        return absentBox;
    for (uint32_t i = 0; i < 4; ++i) {
        const rip::ps_holder item(ctx, rip::pdf_resolve(ctx, document, value.as<rip::ps_array>()->items[i]));
        if (!rip::ps_get_float(item.get(), &corners[i]))
            return absentBox;
        corners[i] *= unit;
    }
    return {std::min(corners[0], corners[2]), std::min(corners[1], corners[3]), std::abs(corners[2] - corners[0]),
            std::abs(corners[3] - corners[1])};
}

} // namespace

CPDFInputJob::CPDFInputJob(const shared_ptr<ISession>& session)
    : m_factory(session->getFactory()), m_hostRecord(std::make_unique<DrunVexa::CHostRecord>()), m_engine(session),
      m_context(m_engine.getContext()) {}

CPDFInputJob::~CPDFInputJob() = default;

void CPDFInputJob::close() {
    m_objectAccessor.reset();
    m_engine.endJob();
    // Nothing of the document stays.
    *m_hostRecord = DrunVexa::CHostRecord();
    m_fonts.reset();
    m_engine.setProgressMonitor(nullptr);
    rip::forget_job_fonts(m_context);
}

uint64_t CPDFInputJob::getEngineMemory() const { return rip::rip_instance_memory(m_context); }

void CPDFInputJob::open(const shared_ptr<DrunVexa::IProgressMonitor>& monitor, const CPDFJobSettings& settings) {
    if (!settings.stream || !settings.objectStoreId || settings.renderingIntent < 0 || settings.renderingIntent > 3)
        throwError(errBadArguments);
    m_engine.setProgressMonitor(monitor);
    m_hostRecord->factory = m_factory;
    m_hostRecord->inputStream = settings.stream;
    m_hostRecord->objectStoreId = settings.objectStoreId;
    m_hostRecord->onlyDraws = settings.onlyDraws;
    m_hostRecord->isDistilled = settings.isDistilled;
    m_hostRecord->remap_identity_fonts =
        settings.remapIdentityFonts && dizGetEnv("VEXA_DONT_REMAP_IDENTITY_TYPE11").empty();
    m_hostRecord->fonts = &m_fonts.emplace(m_factory, settings.getFontMapPath, settings.base35Fonts);
    m_engine.startDrun({.hostRecord = m_hostRecord.get()});

    m_context->original_size = settings.originalSize;
    m_resourceLimit = dizGetEnvCount("D_PDF_RESOURCE_LIMIT", 0, defaultResourceLimit);
    m_password = settings.password;
    m_engine.getFiles().setStreamForFile(settings.stream, "in.pdf");
    CEDLString source = "(%diz%in.pdf) ";
    if (settings.certificate) {
        m_engine.getFiles().setStreamForFile(settings.certificate, "certificate.pfx");
        source += "(%diz%certificate.pfx) cvn\n";
    }
    const auto openWith = [&](const CEDLString& password) {
        return source + "<" + hexEncode(password) + "> cvn PDFfile\n";
    };
    CEDLString open = openWith(settings.password);
    // Only the longest keys are made from UTF-8. Those of other files come from the encoding of PDF's texts.
    CEDLWString wide;
    CEDLString encoded;
    if (dizUtf8ToWide(settings.password, wide) && encodePDFTextString(wide, encoded) && encoded != settings.password)
        open = "mark {" + open + "} stopped { cleartomark " + openWith(encoded) + "} { exch pop } ifelse\n";

    m_engine.runPostScript(jobSetUp);
    if (settings.blockFontFallback)
        m_engine.runPostScript("<< /BlockFontFallback true >> setuserparams\n");
    const rip::ps_value intent = engineIntents[size_t(settings.renderingIntent)];
    m_engine.runPostScript("<< /DefaultRenderingIntent /" +
                           CEDLString(rip::ps_name_chars(m_engine.getContext(), intent)) + " >> setuserparams\n");
    if (!std::exchange(m_hasFontStubs, true))
        m_engine.runPostScript("copyfontstubs\n");
    try {
        m_engine.runPostScript(open);
    } catch (const IEDLError& error) {
        if (error.getErrorCode() != errRIP)
            throw;
        m_engine.getFiles().rethrowReadFailure();
        throwError(m_hostRecord->openFailedForSecurity ? errEncryptedPDF : errOpenPDF);
    }
    m_engine.runPostScript("dup PDFpagecount\n");
    int32_t count;
    if (!rip::ps_get_int(*m_context->op, &count) || count < 0)
        throwError(errOpenPDF);
    rip::ps_pop(m_context);
    m_objectAccessor =
        new CRCObjectSingle<DrunVexa::CPdfObjectAccessor>(m_factory, m_context, getDocument(), settings.stream);
    // No file has more pages than objects, unless its tree names some again and again.
    if (count > m_objectAccessor->getXRefSize())
        count = int32_t(m_objectAccessor->countPages());
    m_pageCount = uint32_t(count);
}

// The open file is the top operand for the whole job.
rip::pdf_document* CPDFInputJob::getDocument() const {
    if (!m_context->op->is_object(rip::type_pdf_file))
        throwError(errUndefined);
    return m_context->op->as<rip::pdf_document>();
}

DrunVexa::CPageBoxes CPDFInputJob::getPageInfo(uint32_t page) {
    using namespace rip;
    pdf_document* document = getDocument();
    const ps_holder object(m_context, pdf_page_lookup(m_context, document, int32_t(page) + 1));
    if (!ps_is_dict(object.get())) {
        m_engine.throwIfCutShort();
        throwError(errPageNotFound);
    }
    ps_dict* dictionary = object.get().as<ps_dict>();
    const auto inherited = [&](ps_value key) {
        return ps_holder(m_context, pdf_page_inherited(m_context, document, dictionary, key));
    };
    DrunVexa::CPageBoxes boxes;
    boxes.userUnit = pdf_page_user_unit(m_context, document, dictionary);
    float rotate;
    if (ps_get_float(inherited("Rotate"_n).get(), &rotate) && std::abs(rotate) < float(INT32_MAX))
        boxes.rotate = int32_t(rotate);
    const auto box = [&](ps_value key) { return readBox(m_context, document, inherited(key).get(), boxes.userUnit); };
    boxes.mediaBox = box("MediaBox"_n);
    if (!(boxes.mediaBox.width > 0 && boxes.mediaBox.height > 0))
        boxes.mediaBox = {0, 0, 612 * boxes.userUnit, 792 * boxes.userUnit};
    boxes.cropBox = cutToMedia(box("CropBox"_n), boxes.mediaBox);
    boxes.bleedBox = box("BleedBox"_n);
    boxes.trimBox = box("TrimBox"_n);
    boxes.artBox = box("ArtBox"_n);
    m_engine.throwIfCutShort(); // An entry that memory was too short for isn't absent.
    return boxes;
}

DrunVexa::CPdfObjectAccessor& CPDFInputJob::getObjectAccessor() {
    if (!m_objectAccessor)
        throwError(errUndefined);
    return *m_objectAccessor;
}

void CPDFInputJob::setOptionalContent(DrunVexa::IOptionalContent* content) { m_hostRecord->optionalContent = content; }

shared_ptr<IDOMPDFSecurityInfo> CPDFInputJob::getSecurityInfo() {
    if (!m_hostRecord->encrypted)
        return nullptr;
    const rip::pdf_encryption_details& details = m_hostRecord->security;
    const auto make = [&](auto& data, const CClassID& classID) {
        data.permissions = uint32_t(details.permissions);
        data.parameterA = uint32_t(details.version);
        data.parameterB = uint32_t(details.revision);
        data.keyLength = uint32_t(details.key_bits);
        data.encryptMetadata = details.encrypts_metadata;
        const auto information = createInstance<IDOMPDFSecurityInfo>(m_factory, classID);
        if (!information || !information->init(&data))
            throwError(errUndefined);
        return information;
    };
    if (details.flags & 1) {
        IDOMPublicKeyPDFSecurityInfo::Data data;
        if (details.filter.is_name())
            data.handlerName = m_objectAccessor->getText(details.filter);
        return make(data, classid::CDOMPublicKeyPDFSecurityInfo);
    }
    IDOMStandardPDFSecurityInfo::Data data;
    data.password = m_password;
    data.ownerAccess = details.flags & 2;
    return make(data, classid::CDOMStandardPDFSecurityInfo);
}

shared_ptr<IDOMFixedPage> CPDFInputJob::getPage(uint32_t page) { return runPage(page, pageProcedure); }

std::vector<shared_ptr<IDOMForm>>
CPDFInputJob::getPageAnnotationForms(uint32_t page, const std::set<DrunVexa::CPDFReference>& streams) {
    std::vector<shared_ptr<IDOMForm>> forms;
    if (streams.empty())
        return forms;
    m_hostRecord->wantedAppearances = streams;
    const shared_ptr<IDOMFixedPage> holder = runPage(page, annotationProcedure);
    while (holder->hasChildren())
        if (const auto form = dynamicCast<IDOMForm>(holder->extractChild(nullptr)))
            forms.push_back(form);
    return forms;
}

std::vector<DrunVexa::CPdfFontInfo> CPDFInputJob::scanFonts(bool makeDOMFonts, DrunVexa::IProgressMonitor* monitor) {
    std::vector<DrunVexa::CPdfFontInfo> records;
    for (const DrunVexa::CScannedFont& font : DrunVexa::scanFonts(getObjectAccessor(), m_pageCount, monitor)) {
        records.push_back(font.info);
        if (makeDOMFonts)
            records.back().domFont = makeDOMFont(font);
    }
    return records;
}

// The DOM device makes a font when text is shown in it, and of a Type 3 font the glyphs that are shown.
shared_ptr<IDOMFont> CPDFInputJob::makeDOMFont(const DrunVexa::CScannedFont& font) {
    const uint32_t page = font.info.pages.front();
    CEDLString codes("\0 ", 2);
    DrunVexa::CDrunPtr resources;
    if (font.info.type == "Type3") {
        codes.resize(256);
        std::iota(codes.begin(), codes.end(), 0);
        const DrunVexa::CDrunPtr dictionary = m_objectAccessor->getObject(m_objectAccessor->getPageReference(page));
        resources = m_objectAccessor->resolve(m_objectAccessor->findPageResources(dictionary).get());
    }
    if (!rip::ps_is_dict(resources.get()))
        resources = {m_context, rip::ps_dict_new(m_context, 1, m_context->vm_mode)};
    for (const rip::ps_value operand : {font.value.get(), resources.get(), rip::ps_value(getDocument())})
        if (!operand || failed(rip::ps_push(m_context, rip::ps_ref(operand))))
            throwError(errOutOfMemory);
    const CLossScope unwatched(nullptr); // no page loses anything
    m_hostRecord->firstFont.emplace();
    runPage(page, " /Text (BT /F 10 Tf <" + hexEncode(codes) + "> Tj ET) def" + fontProcedure);
    return *std::exchange(m_hostRecord->firstFont, std::nullopt);
}

shared_ptr<IDOMFont> CPDFInputJob::getFont(const DrunVexa::CPDFReference& reference) {
    DrunVexa::CScannedFont font;
    font.info.pages = {0};
    font.value = {m_context, rip::pdf_ref_new(m_context, rip::ps_value::of_int(reference.objectNumber),
                                              rip::ps_value::of_int(reference.generation))};
    return makeDOMFont(font);
}

std::vector<DrunVexa::CPdfScannedInk> CPDFInputJob::scanInks(DrunVexa::IProgressMonitor* monitor, uint32_t firstPage,
                                                             uint32_t endPage) {
    return DrunVexa::scanInks(getObjectAccessor(), firstPage, endPage ? std::min(endPage, m_pageCount) : m_pageCount,
                              monitor);
}

bool CPDFInputJob::hasExceededResourceLimit() {
    return m_resourceLimit &&
           rip::pdf_count_loaded(getDocument()) + m_objectAccessor->countKeptStreams() > m_resourceLimit;
}

shared_ptr<IDOMFixedPage> CPDFInputJob::runPage(uint32_t page, const CEDLString& procedure) {
    m_engine.forgetMessages();
    m_hostRecord->page.reset();
    DrunVexa::CPDFReference reference;
    try {
        reference = m_objectAccessor->getPageReference(page);
    } catch (const IEDLError& error) {
        if (error.getErrorCode() != errPageNotFound) // the engine finds pages in damaged trees, too
            throw;
    }
    m_hostRecord->pageObjectNumber = int32_t(reference.objectNumber);
    m_hostRecord->pageGeneration = int32_t(reference.generation);
    m_hostRecord->failure = nullptr;
    m_engine.runPostScript("3 dict begin\n  dup /File exch def\n  /PageNum " + std::to_string(page + 1) + " def" +
                           procedure);
    rip::rip_return_freed_memory(m_context); // The page is drawn now, by other instances.
    if (!m_hostRecord->page)
        throwError(errUndefined);
    return std::exchange(m_hostRecord->page, nullptr);
}

shared_ptr<CPDFInputJob> CPDFInputJobs::begin(const shared_ptr<DrunVexa::IProgressMonitor>& monitor,
                                              const CPDFJobSettings& settings) {
    shared_ptr<CPDFInputJob> job = m_idle.take([](const auto&) { return true; });
    if (!job)
        job = new CRCObjectSingle<CPDFInputJob>(m_session);
    job->open(monitor, settings);
    return job;
}

void CPDFInputJobs::end(shared_ptr<CPDFInputJob> job) {
    try {
        job->close();
    } catch (const std::exception&) {
        return;
    }
    m_idle.keep(std::move(job));
}

std::vector<int64_t> getIncrementalOffsets(const shared_ptr<ISession>& session,
                                           const shared_ptr<IRAInputStream>& stream) {
    if (!stream)
        throwError(errBadArguments);
    CDrunInstance engine(session);
    engine.startDrun();
    engine.getFiles().setStreamForFile(stream, "in.pdf");
    engine.runPostScript("(%diz%in.pdf) PDFincrementaloffsets\n");
    const rip::ps_value array = *engine.getContext()->op;
    if (!rip::ps_is_array(array))
        throwError(errUndefined);
    std::vector<int64_t> offsets;
    for (const rip::ps_value item : *array.as<rip::ps_array>()) {
        int64_t offset;
        if (!rip::ps_get_integer(item, &offset) || offset < 0)
            throwError(errUndefined);
        offsets.push_back(offset);
    }
    std::sort(offsets.begin(), offsets.end());
    rip::ps_pop(engine.getContext());
    engine.endJob();
    return offsets;
}

} // namespace DIZ
