// The record of each kind of annotation, filled from its dictionary.
#include "drunvexa/pdfmeta/annotationimport.h"

#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfmeta/annotationkeys.h"

#include "controller/edlclassfactory.h"
#include "controller/hostservices.h"
#include "controller/text/textencoding.h"
#include "dom/annotations/domannotation.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domresources.h"
#include "dom/documents/domtarget.h"

#include <algorithm>

using namespace DrunVexa;

namespace DIZ {

namespace {

using Numbers = std::vector<double>;

// The entries of one dictionary. One that is of another type counts as absent.
class CEntryReader {
public:
    // Holds references only, so the helper and the dictionary must outlive the reader. Code that
    // reads a nested dictionary keeps its shared pointer in a local variable for that reason.
    CEntryReader(const CDOMMetadataHelper& helper, const IPDFDictionary& dictionary)
        : m_storage(helper.getStorage()), m_resolve(helper.getResolver()), m_dictionary(dictionary) {}

    // Without a type argument it takes an object of any type, which serves to ask whether an entry
    // is there at all.
    template<class T = IPDFObject> shared_ptr<T> get(const char* key) const {
        return m_storage.get<T>(m_dictionary, key);
    }
    std::optional<Numbers> getNumbers(const char* key) const { return readNumbers(m_dictionary.get(key), m_resolve); }
    // The fallback also stands in for an entry that is no number, so a caller can't tell the two
    // apart.
    double getNumber(const char* key, double absent = 0) const {
        return readNumber(m_dictionary.get(key), m_resolve).value_or(absent);
    }
    // Zero means absent, of another type, or really zero.
    int32_t getInteger(const char* key) const {
        const auto integer = get<IPDFInteger>(key);
        return integer ? integer->getValue() : 0;
    }
    bool getFlag(const char* key) const {
        const auto flag = get<IPDFBoolean>(key);
        return flag && flag->getValue();
    }
    // These two take a name as well as a string.
    CEDLString getBytes(const char* key) const { return bytesOf(get(key)).value_or(""); }
    // The raw bytes are used only if the entry is no string, which is the case of a name. A string
    // that reads as empty stays empty.
    CEDLWString getText(const char* key) const {
        const CEDLString text = readText(get(key));
        return dizUtf8ToWideString(text.empty() && !get<IPDFString>(key) ? getBytes(key) : text);
    }
    // The place of the entry in a list of names.
    template<class T> T getChoice(const char* key, std::span<const std::string_view> names, T other) const {
        // The position is cast straight to T, so the list must run in the order of T's values: a
        // match with the third name gives T(2). An absent entry reads as "" and so normally ends
        // in the fallback.
        const auto found = std::ranges::find(names, getBytes(key));
        return found == names.end() ? other : T(found - names.begin());
    }
    shared_ptr<IDOMColor> getColor(const char* key) const {
        return readColor(m_storage.getFactory(), m_dictionary.get(key), m_resolve);
    }

protected:
    // Keeps "no text" apart from an empty text, which getBytes merges. The checks for malformed
    // entries below depend on that difference.
    static std::optional<CEDLString> bytesOf(const shared_ptr<IPDFObject>& object) {
        CEDLString bytes;
        return object && object->getString(bytes) ? std::optional(bytes) : std::nullopt;
    }

    const CPDFDocumentStorage& m_storage;
    const PDFResolver& m_resolve;
    const IPDFDictionary& m_dictionary;
};

// Each read is false when the annotation is unusable.
class CAnnotationReader : public CEntryReader {
public:
    // The base is built first, so m_storage can already be asked for the factory.
    CAnnotationReader(CDOMMetadataHelper& helper, const IPDFDictionary& dictionary, const CPDFPageSpace& space)
        : CEntryReader(helper, dictionary), m_helper(helper), m_factory(m_storage.getFactory()), m_space(space) {}

    // Runs in a fixed order: the entries of the kind, the common ones, those of remarks, then the
    // object itself. Overload resolution on the type of data picks the read method, so a kind
    // without its own overload silently falls back to the one for a base type. Null means the
    // annotation is left out.
    template<class Kind, const CClassID& classID> shared_ptr<IDOMAnnotation> create() {
        typename Kind::Data data;
        if (!read(data))
            return nullptr;
        if (!readCommon(data)) {
            dizDebugMessage("DIZ::CDOMMetadataHelper::fillAnnotationCommonPart",
                            "Invalid annotation /Rect dictionary entry");
            dizDebugMessage("DIZ::CDOMMetadataHelper::addDOMPageAnnotations", "Invalid annotation (common part)");
            return nullptr;
        }
        // Must be decided at compile time, because readMarkup doesn't accept the data of other
        // kinds.
        if constexpr (std::is_base_of_v<IDOMAnnotationMarkup, Kind>)
            readMarkup(data);
        const auto annotation = createInstance<IDOMAnnotation>(m_factory, classID, &data);
        if (!annotation)
            dizDebugMessage("DIZ::CDOMMetadataHelper::addDOMPageAnnotations", "Cannot initialize annotation");
        return annotation;
    }

private:
    // ----- values

    CEDLVector<Point> pointsOf(const Numbers& numbers) const {
        // Converts from the coordinates of the file to those of the page. Callers take an empty
        // result as a sign of a malformed entry.
        const std::vector<Point> points = m_space.makePoints(numbers);
        return {points.data(), uint32_t(points.size())};
    }
    // These three leave the value alone when the entry is absent, and are false when it is malformed.
    bool readQuads(CEDLVector<CAnnotationQuad>& quads) const {
        // An absent or empty array is true with no quads; whether that will do is for the caller
        // to decide.
        const auto array = get<IPDFArray>("QuadPoints");
        if (!array || array->getLength() == 0)
            return true;
        const CEDLVector<Point> corners = pointsOf(getNumbers("QuadPoints").value_or(Numbers()));
        // Four points make one quad, in the order of the file. Nine points give two quads and the
        // ninth is dropped; three give none, and the read is false. Writing i + 3 on the left
        // avoids an unsigned underflow for short lists.
        for (uint32_t i = 0; i + 3 < corners.size(); i += 4)
            quads.push_back({corners[i], corners[i + 1], corners[i + 2], corners[i + 3]});
        return !quads.empty();
    }
    // One read method serves several subtypes, so the message is looked up by the annotation's own
    // /Subtype. A subtype that isn't in the table leaves no trace.
    void traceBadQuads() const {
        constexpr std::pair<std::string_view, const char*> messages[] = {
            {"Highlight", "Invalid highlight annotation"}, {"Link", "Invalid link annotation"},
            {"Squiggly", "Invalid squiggly annotation"},   {"StrikeOut", "Invalid StrikeOut annotation"},
            {"Underline", "Invalid underline annotation"},
        };
        const CEDLString own = getBytes("Subtype");
        for (const auto& [subtype, message] : messages)
            if (subtype == own)
                dizDebugMessage(("DIZ::CDOMMetadataHelper::createAnnotation" + own).c_str(), message);
    }
    bool readInsets(IDOMAnnotationMarkup::CInsets& insets) const {
        const Numbers lengths = getNumbers("RD").value_or(Numbers());
        // An array with anything but four numbers is malformed. An /RD that is no array counts as
        // absent, and the insets keep their defaults.
        if (lengths.size() != 4)
            return !get<IPDFArray>("RD");
        insets = {m_space.fromPdfLength(lengths[0]), m_space.fromPdfLength(lengths[1]),
                  m_space.fromPdfLength(lengths[2]), m_space.fromPdfLength(lengths[3])};
        return true;
    }
    bool readLineEndings(CEDLString& start, CEDLString& end) const {
        const auto endings = get<IPDFArray>("LE");
        // True here only when the entry is absent; an array of one or three is malformed.
        if (!endings || endings->getLength() != 2)
            return !endings;
        const auto first = bytesOf(m_resolve(endings->get(0))), second = bytesOf(m_resolve(endings->get(1)));
        start = first.value_or("");
        end = second.value_or("");
        // Both must be a name or a string. Otherwise the result is false, although start and end
        // have been written by then.
        return first && second;
    }
    // For entries that getBytes would quietly turn into "" if they held, say, a number.
    bool isAbsentOrText(const char* key) const { return !get(key) || bytesOf(get(key)); }

    IDOMAnnotationMarkup::BorderEffect getBorderEffect() const {
        const auto dictionary = get<IPDFDictionary>("BE");
        if (!dictionary)
            return {};
        const CEntryReader effect(m_helper, *dictionary);
        // Only the style C sets the first member. The intensity is passed on without limits.
        return {effect.getBytes("S") == "C", effect.getNumber("I")};
    }
    shared_ptr<IDOMAnnotationBorder> getBorder() const {
        const std::optional<CPDFBorder> given = readBorder(m_dictionary, m_resolve);
        // Null tells the annotation's user that no border was given, as opposed to one of width
        // zero.
        if (!given)
            return nullptr;
        IDOMAnnotationBorder::Data data;
        // The cast relies on both style enumerations having the same numbering.
        data.style = IDOMAnnotationBorder::eStyle(given->style);
        // Width, radii and dashes are all distances, so they are scaled to page units and never
        // shifted.
        data.width = m_space.fromPdfLength(given->width);
        data.horizontalCornerRadius = m_space.fromPdfLength(given->horizontalCornerRadius);
        data.verticalCornerRadius = m_space.fromPdfLength(given->verticalCornerRadius);
        for (const double dash : given->dashes)
            data.dashes.push_back(m_space.fromPdfLength(dash));
        const auto border = createInstance<IDOMAnnotationBorder>(m_factory, classid::CDOMAnnotationBorder);
        border->init(&data);
        return border;
    }

    // ----- what all have, and all remarks

    bool readCommon(IDOMAnnotation::Data& data) const {
        // The rectangle is the one entry that every annotation needs; nothing below it can make
        // this method fail.
        const Numbers corners = getNumbers("Rect").value_or(Numbers());
        if (corners.size() != 4)
            return false;
        // Taking the first four is defined only because the size was checked above.
        data.rect = m_space.makeRect(std::span(corners).first<4>());
        data.contents = getText("Contents");
        data.name = getText("NM");
        data.modificationDate = getText("M");
        // The cast keeps the bits as they are, so a negative number in the file becomes a large
        // unsigned one.
        data.flags = uint32_t(getInteger("F"));
        data.structParent = getInteger("StructParent");
        data.color = getColor("C");
        data.appearanceState = getBytes("AS");
        data.border = getBorder();
        return true;
    }
    void readMarkup(IDOMAnnotationMarkup::Data& markup) const {
        markup.title = getText("T");
        // Opaque unless the file says otherwise. Values out of range are pulled in: 1.5 becomes 1
        // and -0.2 becomes 0.
        markup.opacity = std::clamp(getNumber("CA", 1), 0.0, 1.0);
        markup.richContents = getText("RC");
        markup.creationDate = getText("CreationDate");
        markup.subject = getText("Subj");
        markup.intent = getBytes("IT");
        // Asks the raw entry, without resolving it: only an indirect reference counts, so a
        // dictionary written directly into the entry leaves this false.
        markup.hasPopup = bool(dynamicCast<IPDFReference>(m_dictionary.get("Popup")));
    }

    // ----- text and marks

    bool read(IDOMAnnotation::Data&) const { return true; }
    // Keeps the name of a subtype that has no record of its own; it is empty if the file gave
    // none.
    bool read(IDOMAnnotationUnsupported::Data& unsupported) const {
        unsupported.subtypeName = getBytes("Subtype");
        return true;
    }
    bool read(IDOMAnnotationText::Data& note) const {
        note.iconName = getText("Name");
        note.open = getFlag("Open");
        note.state = getBytes("State");
        note.stateModel = getBytes("StateModel");
        // A state means nothing without its model, so such a note is refused. A model without a
        // state is accepted.
        return note.state.empty() || !note.stateModel.empty();
    }
    bool read(IDOMAnnotationFreeText::Data& text) const {
        text.defaultAppearance = getText("DA");
        text.defaultStyle = getText("DS");
        text.borderEffect = getBorderEffect();
        if (const auto callout = get<IPDFArray>("CL");
            callout && (callout->getLength() == 4 || callout->getLength() == 6)) {
            text.calloutPoints = pointsOf(getNumbers("CL").value_or(Numbers()));
            if (text.calloutPoints.empty())
                return false;
        }
        return readInsets(text.rectDifferences);
    }
    bool read(IDOMAnnotationCaret::Data& caret) const {
        caret.symbol = getBytes("Sy") == "P";
        return isAbsentOrText("Sy") && readInsets(caret.rectDifferences);
    }
    bool read(IDOMAnnotationStamp::Data& stamp) const {
        stamp.iconName = getBytes("Name");
        return true;
    }
    bool read(IDOMAnnotationPopup::Data& popup) const {
        popup.open = getFlag("Open");
        return true;
    }
    // Unlike links and redactions, these marks can't do without quads. A missing array is refused
    // silently, while one that is empty or malformed is traced as well.
    bool read(IDOMAnnotationTextMarkup::Data& markup) const {
        if (readQuads(markup.quads) && !markup.quads.empty())
            return true;
        if (get<IPDFArray>("QuadPoints"))
            traceBadQuads();
        return false;
    }
    bool read(IDOMAnnotationRedaction::Data& redaction) const {
        redaction.interiorColor = getColor("IC");
        // Quads are optional here: without them the redaction stays, and only a malformed array
        // makes it unusable.
        return readQuads(redaction.quads);
    }

    // ----- figures

    bool read(IDOMAnnotationLine::Data& line) const {
        const Numbers ends = getNumbers("L").value_or(Numbers()), offset = getNumbers("CO").value_or(Numbers());
        // The line needs exactly its two ends. A caption offset may be missing, but if it is an
        // array it must hold two numbers.
        if (ends.size() != 4 || (get<IPDFArray>("CO") && offset.size() != 2))
            return false;
        line.start = m_space.fromPdfPoint({ends[0], ends[1]});
        line.end = m_space.fromPdfPoint({ends[2], ends[3]});
        line.interiorColor = getColor("IC");
        line.leaderLineLength = m_space.fromPdfLength(getNumber("LL"));
        line.leaderLineExtension = m_space.fromPdfLength(getNumber("LLE"));
        line.leaderLineOffset = m_space.fromPdfLength(getNumber("LLO"));
        line.caption = getFlag("Cap");
        // An absent or unknown position means inline; one that is neither name nor string fails in
        // the return below.
        line.captionPositioning = getBytes("CP") == "Top" ? IDOMAnnotationLine::eTop : IDOMAnnotationLine::eInline;
        // The offset is a displacement, so both numbers are converted as lengths. Converting them
        // as a point would treat them as a place on the page.
        if (offset.size() == 2)
            line.captionOffset = {m_space.fromPdfLength(offset[0]), m_space.fromPdfLength(offset[1])};
        return isAbsentOrText("CP") && readLineEndings(line.lineEndingStart, line.lineEndingEnd);
    }
    // Serves both circles and squares, which differ only in the class that is created from the
    // data.
    bool read(IDOMAnnotationShape::Data& shape) const {
        shape.interiorColor = getColor("IC");
        shape.borderEffect = getBorderEffect();
        return readInsets(shape.rectDifferences);
    }
    // Shared by polygons and polylines. Without a single vertex there is nothing to draw, so the
    // annotation is refused.
    bool readVertices(IDOMAnnotationPoly::Data& poly) const {
        poly.vertices = pointsOf(getNumbers("Vertices").value_or(Numbers()));
        poly.interiorColor = getColor("IC");
        return !poly.vertices.empty();
    }
    bool read(IDOMAnnotationPolygon::Data& polygon) const {
        polygon.borderEffect = getBorderEffect();
        return readVertices(polygon);
    }
    bool read(IDOMAnnotationPolyLine::Data& line) const {
        return readVertices(line) && readLineEndings(line.lineEndingStart, line.lineEndingEnd);
    }
    // A pair that is no point is passed over; a stroke that is no array stays, without points.
    bool read(IDOMAnnotationInk::Data& ink) const {
        const auto strokes = get<IPDFArray>("InkList");
        // Without a list the annotation stays, and its inkList remains null.
        if (!strokes)
            return true;
        ink.inkList = IDOMPathFigure::create(m_factory, {}, false, false);
        for (uint32_t i = 0; i < strokes->getLength(); ++i) {
            const auto numbers = dynamicCast<IPDFArray>(m_resolve(strokes->get(i)));
            const shared_ptr<IDOMPolyLineSegment> stroke = IDOMPolyLineSegment::create(m_factory, true);
            // The test of numbers belongs to the loop condition, so that a stroke that is no array
            // skips the loop but still reaches addSegment. The segments thus keep the positions of
            // the strokes. A list of five numbers gives two points, and the fifth is ignored.
            for (uint32_t j = 0; numbers && j + 1 < numbers->getLength(); j += 2) {
                const auto x = readNumber(numbers->get(j), m_resolve), y = readNumber(numbers->get(j + 1), m_resolve);
                if (x && y)
                    stroke->addPoint(m_space.fromPdfPoint({*x, *y}));
            }
            ink.inkList->addSegment(stroke);
        }
        return true;
    }

    // ----- links and widgets

    bool read(IDOMAnnotationLink::Data& link) const {
        link.highlightMode = getChoice("H", highlightModeNames, eHighlightInvert);
        // A failure here costs the link its target, not its existence. Malformed quads, by
        // contrast, make the whole link unusable.
        if (!m_helper.createIDOMTargetFromDictEntry(link.target, m_dictionary, "A"))
            dizDebugMessage("DIZ::CDOMMetadataHelper::createAnnotationLink",
                            "Cannot create target for link annotation");
        if (readQuads(link.quads))
            return true;
        traceBadQuads();
        return false;
    }
    bool read(IDOMAnnotationWidget::Data& widget) const {
        widget.highlightMode = getChoice("H", highlightModeNames, eHighlightInvert);
        // The result is ignored: a widget without a usable action is still a widget.
        m_helper.createIDOMTargetFromDictEntry(widget.target, m_dictionary, "A");
        const auto triggers = get<IPDFDictionary>("AA");
        // Key and target share the index, so triggerKeys must keep the order of triggerTargets and
        // may not have more entries than it.
        for (size_t i = 0; triggers && i < std::size(triggerKeys); ++i) {
            // Tests for the key first, so that the helper is called only for triggers that are
            // there.
            if (const CEDLString key(triggerKeys[i]); triggers->get(key))
                m_helper.createIDOMTargetFromDictEntry(widget.triggerTargets[i], *triggers, key);
        }
        if (const auto look = get<IPDFDictionary>("MK"))
            widget.appearanceCharacteristics = createWidgetAppearanceCharacteristics(*look);
        return true;
    }
    shared_ptr<IDOMAnnotationWidgetAppearanceCharacteristics>
    createWidgetAppearanceCharacteristics(const IPDFDictionary& dictionary) const {
        // The look comes from a shared reader; only the caption's position and the fitting of the
        // icon are read here, from the same dictionary.
        const CPDFWidgetLook look = readWidgetLook(m_factory, dictionary, m_resolve);
        IDOMAnnotationWidgetAppearanceCharacteristics::Data data;
        data.rotation = look.rotation;
        data.borderColor = look.borderColor;
        data.backgroundColor = look.backgroundColor;
        // The order matters: normal, rollover, alternate.
        data.captions = {dizUtf8ToWideString(look.normalCaption), dizUtf8ToWideString(look.rolloverCaption),
                         dizUtf8ToWideString(look.alternateCaption)};
        const CEntryReader entries(m_helper, dictionary);
        data.textPosition = entries.getInteger("TP");
        if (const auto iconFit = entries.get<IPDFDictionary>("IF")) {
            const CEntryReader fit(m_helper, *iconFit);
            // An absent or unknown name gives 0, the same as the first name in the list.
            data.iconFit.scaleWhen = fit.getChoice("SW", iconScalingNames, 0);
            // Only A gives 0; an absent entry gives 1 like any other value.
            data.iconFit.scaleType = fit.getBytes("S") == "A" ? 0 : 1;
            // The size is checked before the copy, which would otherwise write past the two places
            // or leave one unset. On a mismatch the default alignment stays.
            if (const std::optional<Numbers> shares = fit.getNumbers("A"); shares && shares->size() == 2)
                std::ranges::copy(*shares, data.iconFit.alignment);
            data.iconFit.fitBounds = fit.getFlag("FB");
        }
        const auto characteristics = createInstance<IDOMAnnotationWidgetAppearanceCharacteristics>(
            m_factory, classid::CDOMAnnotationWidgetAppearanceCharacteristics);
        characteristics->init(&data);
        return characteristics;
    }

    // ----- files, media and marks for the printer

    bool read(IDOMAnnotationFileAttachment::Data& attachment) const {
        attachment.iconName = getText("Name");
        auto file = get<IPDFDictionary>("FS");
        // The file may be given as a bare string. It is wrapped in a dictionary under /UF, so that
        // both forms take the same way through createFileSpecFromDict.
        if (const auto name = get<IPDFString>("FS")) {
            file = IPDFDictionary::create(m_factory);
            file->put("UF", name);
        }
        attachment.fileSpec = m_helper.createFileSpecFromDict(file);
        // Decided by whether /FS had a usable form, not by what the helper made of it.
        return bool(file);
    }
    bool read(IDOMAnnotationSound::Data& sound) const {
        sound.iconName = getText("Name");
        const auto dictionary = get<IPDFDictionary>("Sound");
        // Without its sound the annotation still stands, with just the icon's name.
        if (!dictionary)
            return true;
        const CEntryReader entries(m_helper, *dictionary);
        for (const auto& [key, value] :
             {std::pair("R", &sound.samplingRate), {"C", &sound.channels}, {"B", &sound.bitsPerSample}}) {
            // A number out of range leaves the default alone: 0.5 is too small, while 22050.4
            // becomes 22050. The upper limit also guarantees that the casts to int32_t in
            // createAudioFile keep the value.
            if (const double number = entries.getNumber(key); number >= 1 && number <= INT32_MAX)
                *value = uint32_t(std::lround(number));
        }
        // There are three outcomes: no name leaves the default, a known name gives its place in
        // the list, an unknown one gives eUnknown.
        if (entries.get<IPDFName>("E"))
            sound.encoding = entries.getChoice("E", soundEncodingNames, IDOMAnnotationSound::eUnknown);
        // Must come last, since createAudioFile takes rate, channels, bits and encoding from the
        // fields set above.
        if (const auto stream = dynamicCast<IPDFStream>(dictionary))
            sound.sound = createAudioFile(*stream, sound);
        return true;
    }
    // Its stream gives the bare samples. An audio file numbers the two companded encodings the other way round.
    shared_ptr<IDOMAudioFile> createAudioFile(IPDFStream& stream, const IDOMAnnotationSound::Data& sound) const {
        // Indexed by the encoding of the sound annotation, so the order here is that of its
        // enumeration. A value added there needs an entry here, or the lookup runs past the end.
        constexpr IDOMAudioFile::eEncoding encodings[] = {IDOMAudioFile::eEncodingNone, IDOMAudioFile::eEncodingRaw,
                                                          IDOMAudioFile::eEncodingSigned, IDOMAudioFile::eEncodingMuLaw,
                                                          IDOMAudioFile::eEncodingALaw};
        IDOMAudioFile::Data data;
        data.stream = stream.getInputStream();
        data.encoding = encodings[sound.encoding];
        data.sampleRate = int32_t(sound.samplingRate);
        data.channels = int32_t(sound.channels);
        data.bitsPerSample = int32_t(sound.bitsPerSample);
        return createInstance<IDOMAudioFile>(m_factory, classid::CDOMAudioFile, &data);
    }
    bool read(IDOMAnnotationMovie::Data& movie) const {
        const auto dictionary = get<IPDFDictionary>("Movie");
        movie.movie = m_helper.createFileSpecFromDict(dictionary);
        // The dictionary alone decides; a file specification that couldn't be made doesn't make
        // the movie unusable.
        return bool(dictionary);
    }
    // The main file is the first that isn't a program, or else the first that is neither the player nor its skin.
    bool read(IDOMAnnotationRichMedia::Data& media) const {
        const auto content = get<IPDFDictionary>("RichMediaContent");
        const auto assets = content ? m_storage.get<IPDFDictionary>(*content, "Assets") : nullptr;
        const auto pairs = assets ? m_storage.get<IPDFArray>(*assets, "Names") : nullptr;
        // Each pair is one pass over all the names, with the two words a name may not contain.
        // With "Player.swf" and "clip.swf" the first pass finds nothing and the second takes
        // "clip.swf"; with "clip.flv" added, the first pass takes that.
        for (const auto& [word, otherWord] : {std::pair(".swf", ".SWF"), {"Player", "SkinOverAllNoFullNoCaption"}}) {
            // The array alternates between name and file, hence the step of two. A last name
            // without a file is ignored.
            for (uint32_t i = 0; pairs && i + 1 < pairs->getLength(); i += 2) {
                const auto key = dynamicCast<IPDFString>(m_resolve(pairs->get(i)));
                const CEDLString name = readText(key);
                if (key && name.find(word) == name.npos && name.find(otherWord) == name.npos) {
                    media.content =
                        m_helper.createFileSpecFromDict(dynamicCast<IPDFDictionary>(m_resolve(pairs->get(i + 1))));
                    // The first fitting name ends both passes. If none fits, the annotation is
                    // still kept, without content.
                    return true;
                }
            }
        }
        return true;
    }
    bool read(IDOMAnnotationPrinterMark::Data& mark) const {
        mark.markName = getText("MN");
        return true;
    }
    bool read(IDOMAnnotationWatermark::Data& watermark) const {
        const auto dictionary = get<IPDFDictionary>("FixedPrint");
        if (!dictionary)
            return true;
        const CEntryReader entries(m_helper, *dictionary);
        // The dictionary's presence is enough to set this, even if all its entries are missing.
        watermark.fixedPrint = true;
        // Both offsets are passed on as they stand, not converted as lengths like the distances of
        // other kinds.
        watermark.horizontalOffset = entries.getNumber("H");
        watermark.verticalOffset = entries.getNumber("V");
        if (const Numbers m = entries.getNumbers("Matrix").value_or(Numbers()); m.size() == 6) {
            const Matrix matrix{m[0], m[1], m[2], m[3], m[4], m[5]};
            // The file's matrix works in PDF coordinates, while the record needs one for page
            // coordinates. So a point is taken to PDF space, transformed there and brought back;
            // leaving out either outer step would mix the two systems. Without exactly six numbers
            // the default matrix stays.
            watermark.matrix = concat(concat(getMatrixToPdf(m_space), matrix), getMatrixFromPdf(m_space));
        }
        return true;
    }

    // Not const, unlike the base's view of it: targets and file specifications are made through
    // it, even from const methods.
    CDOMMetadataHelper& m_helper;
    IEDLClassFactory* const m_factory;
    // A copy, so the reader doesn't depend on the lifetime of the caller's object.
    const CPDFPageSpace m_space;
};

using Reader = CAnnotationReader;

// Ties a subtype to the data that is read and to the class that is created. Kinds with the same
// entries share a type of data and differ in the class alone, as the four text marks do. Names are
// unique and compared whole, so the order of the lines has no effect.
constexpr struct {
    std::string_view subtype;
    shared_ptr<IDOMAnnotation> (Reader::*create)();
} creators[] = {
    {"Caret", &Reader::create<IDOMAnnotationCaret, classid::CDOMAnnotationCaret>},
    {"Circle", &Reader::create<IDOMAnnotationShape, classid::CDOMAnnotationCircle>},
    {"FileAttachment", &Reader::create<IDOMAnnotationFileAttachment, classid::CDOMAnnotationFileAttachment>},
    {"FreeText", &Reader::create<IDOMAnnotationFreeText, classid::CDOMAnnotationFreeText>},
    {"Highlight", &Reader::create<IDOMAnnotationTextMarkup, classid::CDOMAnnotationHighlight>},
    {"Ink", &Reader::create<IDOMAnnotationInk, classid::CDOMAnnotationInk>},
    {"Line", &Reader::create<IDOMAnnotationLine, classid::CDOMAnnotationLine>},
    {"Link", &Reader::create<IDOMAnnotationLink, classid::CDOMAnnotationLink>},
    {"Movie", &Reader::create<IDOMAnnotationMovie, classid::CDOMAnnotationMovie>},
    {"PolyLine", &Reader::create<IDOMAnnotationPolyLine, classid::CDOMAnnotationPolyLine>},
    {"Polygon", &Reader::create<IDOMAnnotationPolygon, classid::CDOMAnnotationPolygon>},
    {"Popup", &Reader::create<IDOMAnnotationPopup, classid::CDOMAnnotationPopup>},
    {"PrinterMark", &Reader::create<IDOMAnnotationPrinterMark, classid::CDOMAnnotationPrinterMark>},
    {"Redact", &Reader::create<IDOMAnnotationRedaction, classid::CDOMAnnotationRedaction>},
    {"RichMedia", &Reader::create<IDOMAnnotationRichMedia, classid::CDOMAnnotationRichMedia>},
    {"Sound", &Reader::create<IDOMAnnotationSound, classid::CDOMAnnotationSound>},
    {"Square", &Reader::create<IDOMAnnotationShape, classid::CDOMAnnotationSquare>},
    {"Squiggly", &Reader::create<IDOMAnnotationTextMarkup, classid::CDOMAnnotationSquiggly>},
    {"Stamp", &Reader::create<IDOMAnnotationStamp, classid::CDOMAnnotationStamp>},
    {"StrikeOut", &Reader::create<IDOMAnnotationTextMarkup, classid::CDOMAnnotationStrikeOut>},
    {"Text", &Reader::create<IDOMAnnotationText, classid::CDOMAnnotationText>},
    {"TrapNet", &Reader::create<IDOMAnnotation, classid::CDOMAnnotationTrapNet>},
    {"Underline", &Reader::create<IDOMAnnotationTextMarkup, classid::CDOMAnnotationUnderline>},
    {"Watermark", &Reader::create<IDOMAnnotationWatermark, classid::CDOMAnnotationWatermark>},
    {"Widget", &Reader::create<IDOMAnnotationWidget, classid::CDOMAnnotationWidget>},
};

} // namespace

// Picks the creator by the exact, case-sensitive /Subtype and runs it on a reader made for this
// one dictionary. The result is null if the annotation is unusable, so callers must expect that.
shared_ptr<IDOMAnnotation> CDOMMetadataHelper::createAnnotation(const IPDFDictionary& dictionary,
                                                                const CPDFPageSpace& space) {
    Reader reader(*this, dictionary, space);
    const CEDLString subtype = reader.getBytes("Subtype");
    for (const auto& creator : creators) {
        // The result is final even if null: a damaged annotation of a known kind is not tried
        // again as an unsupported one.
        if (creator.subtype == subtype)
            return (reader.*creator.create)();
    }
    // Reached with an unknown or missing subtype. Such an annotation still needs a valid /Rect, as
    // readCommon applies to it too.
    return reader.create<IDOMAnnotationUnsupported, classid::CDOMAnnotationUnsupported>();
}

} // namespace DIZ
