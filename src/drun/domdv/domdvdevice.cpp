/*
 * Holds what is costly to make again within a job, such as forms, property lists and parsed
 * layers, along with the transparency that the next marks take on. A mask goes through
 * findSoftMask, which leaves an origin waiting, then takeSoftMaskOrigin and addSoftMask, and from
 * then on setTransparencyState can select it by signature. Forms are looked up by object and a
 * hash of the graphics state they inherit; after a miss, addCachedForm may still swap the new
 * capture for an equal earlier one. resetForPage drops what belongs to one page, while the form
 * cache stays. Engine values are kept in holders for as long as their contents are read.
 */
#include "drun/domdv/domdvdevice.h"

#include "drun/domdv/domdvfont.h"
#include "drun/domdv/formcomparison.h"
#include "drun/domdv/parenttreereader.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/hostservices.h"
#include "controller/losses.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/dommaskedbrush.h"
#include "drun/pdfaccessor.h"
#include "dom/nodes/contentdetails.h"
#include "drunvexa/drunvexa.h"
#include "rip/displaylist/list.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/digest.h"
#include "rip/pdf/document.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/fonts.h"
#include "rip/kernel/objects.h"
#include "rip/pdf/resources.h"

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

// Forms captured in the job, by object, generation and graphics state. The root may clear it from any thread.
class CDomDevice::CCachedFormCache : public IFormCache {
public:
    // Registration comes last, when the limit is set, because from then on the root may call
    // clearForms from another thread.
    explicit CCachedFormCache(CDrunVexa* root) : m_root(root) {
        m_forms.prune(dizGetEnvCount("D3_PDF_FORMCACHE_COUNT", 2, 500));
        if (m_root)
            m_root->registerFormCache(this);
    }
    // Unregistering happens in the body, while the members still exist, so the root can't clear a
    // cache that is half destroyed.
    ~CCachedFormCache() override {
        if (m_root)
            m_root->unregisterFormCache(this);
    }
    // The keys in m_distinctCaptures stay behind. They then lead to no form, and addCachedForm
    // passes over such keys.
    void clearForms() override { m_forms.clear(); }

    CEDLCache<shared_ptr<IDOMForm>> m_forms;
    // By object: the keys of its latest captures that differ from each other.
    CEDLCache<std::vector<uint64_t>> m_distinctCaptures{500};

private:
    // The root isn't owned, and the destructor calls it, so it must outlive the cache.
    CDrunVexa* const m_root;
};

// getHost reads m_context, so m_context must stay declared before m_factory. Without a host record
// the constructor throws before it makes anything.
CDomDevice::CDomDevice(rip::rip_context* ctx) : m_context(ctx), m_factory(getHost().factory) {
    auto* root = dynamic_cast<CDrunVexa*>(m_factory);
    // The store's id goes into the references made by getIdentity and CLayerReader, so a device
    // without one is refused at the start.
    if (!root || !getHost().objectStoreId)
        throwError(errUndefined);
    m_gray = IDOMColorSpaceDeviceGray::create(m_factory);
    m_rgb = IDOMColorSpaceDeviceRGB::create(m_factory);
    m_cmyk = IDOMColorSpaceDeviceCMYK::create(m_factory);
    m_forms = std::make_unique<CCachedFormCache>(root);
}

CDomDevice::~CDomDevice() { rip::ps_unref(m_context, m_lastSpace); }

shared_ptr<CDomDevice> CDomDevice::create(rip::rip_context* ctx) { return new CRCObjectSingle<CDomDevice>(ctx); }

CHostRecord& CDomDevice::getHost() const {
    CHostRecord* host = getHostRecord(m_context);
    if (!host)
        throwError(errUndefined);
    return *host;
}

// The pointer is borrowed from the execution state, so callers must not keep it beyond the content
// that runs.
rip::pdf_document* CDomDevice::getPdfDocument() const {
    const rip::pdf_exec_state* state = rip::pdf_current_exec(m_context);
    return state ? state->document.get() : nullptr;
}

CPdfObjectAccessor& CDomDevice::getPdfObjectAccessor() {
    // The first call needs running PDF content, and binds the accessor to that document and to the
    // host's input stream. Later calls return the same accessor without asking for the document
    // again.
    if (!m_accessor) {
        rip::pdf_document* document = getPdfDocument();
        if (!document)
            throwError(errUndefined);
        m_accessor = new CRCObjectSingle<CPdfObjectAccessor>(m_factory, m_context, document,
                                                             dynamicCast<IRAInputStream>(getHost().inputStream));
    }
    return *m_accessor;
}

const shared_ptr<IDOMBrush>& CDomDevice::getBlack() {
    if (!m_black) {
        const float black[3] = {0, 0, 0};
        m_black = IDOMSolidColorBrush::createFromValues(m_factory, m_rgb, 1, black);
    }
    return m_black;
}

const shared_ptr<IDOMPathGeometry>& CDomDevice::getUnitSquare() {
    if (!m_unitSquare)
        m_unitSquare = IDOMPathGeometry::createFromRect(m_factory, {0, 0, 1, 1});
    return m_unitSquare;
}

float CDomDevice::getPdfVersion() const {
    const rip::pdf_document* document = getPdfDocument();
    return document ? document->version : 0;
}

// ----- transparency

void CDomDevice::resetForPage() {
    // These are the same values that the members have in a new device, so the first page starts
    // like the later ones.
    m_blackPointCompensation = eBPCDefault;
    m_alphaIsShape = false;
    m_textKnockout = true;
    m_blendMode = eBlendNormal;
    m_fillAlpha = m_strokeAlpha = 1;
    m_placedPatterns.clear();
    // Both maps must be emptied together. m_drawnSoftMasks hands out signatures that
    // setTransparencyState looks up in m_softMasks, and a signature left over there would make it
    // throw.
    m_softMasks.clear();
    m_drawnSoftMasks.clear();
    m_nextSoftMask = {};
    m_softMask = {};
    m_layers.clear(); // They tell which layers were visible when they were read.
}

// A mask counts by its brush, since m_softMask is an empty record when none is set. Knockout and
// the meaning of alpha are not taken into account here.
bool CDomDevice::hasTransparency() const {
    return m_blendMode != eBlendNormal || m_fillAlpha != 1 || m_strokeAlpha != 1 || m_softMask.brush;
}

void CDomDevice::setTransparencyState(const rip::tr_params& state) {
    // The position in the table is the engine's mode number, so the order must not change. Number
    // 15 gives eBlendColor, 16 and 17 have no counterpart and throw, and 18 is drawn as
    // eBlendNormal.
    static constexpr std::optional<eBlendMode> modes[] = {
        eBlendNormal,  eBlendMultiply,   eBlendScreen,     eBlendDifference, eBlendDarken,
        eBlendLighten, eBlendColorDodge, eBlendColorBurn,  eBlendExclusion,  eBlendHardLight,
        eBlendOverlay, eBlendSoftLight,  eBlendLuminosity, eBlendHue,        eBlendSaturation,
        eBlendColor,   std::nullopt,     std::nullopt,     eBlendNormal,
    };
    // A negative mode turns into a huge size_t, so the one comparison with the table's size
    // catches it too.
    const auto mode = size_t(state.mode);
    if (mode >= std::size(modes) || !modes[mode])
        throwError(errUndefined);
    // Signature 0 means no mask, and the empty record then replaces the mask that was set before.
    // The members are assigned only after the last check, so a state that is refused leaves the
    // previous one whole.
    CSoftMask mask;
    if (state.soft_mask) {
        const auto known = m_softMasks.find(state.soft_mask);
        if (known == m_softMasks.end())
            throwError(errUndefined);
        mask = known->second;
    }
    m_softMask = mask;
    m_blendMode = *modes[mode];
    // Values out of range are brought to the nearest end: 1.2 becomes 1 and then counts as opaque
    // in hasTransparency, which compares exactly.
    m_fillAlpha = std::clamp(state.fill_alpha, 0.0F, 1.0F);
    m_strokeAlpha = std::clamp(state.stroke_alpha, 0.0F, 1.0F);
    m_textKnockout = state.text_knockout;
    m_alphaIsShape = state.alpha_is_shape;
}

void CDomDevice::addSoftMask(const shared_ptr<IDOMSoftMaskBrush>& mask, const Matrix& toDevice, int32_t signature,
                             const CSoftMaskOrigin& origin) {
    // A signature of 0 can't be registered, because transparency states use it to say that there
    // is no mask.
    if (!mask || !signature)
        throwError(errBadArguments);
    m_softMasks[signature] = {mask, signature, toDevice};
    // Elsewhere the content around it may have other resources to lend. And forms that use a mask which has lost
    // something must be read again for each page, so that all of them tell of it.
    if (origin.key && countLentResources() == origin.lentBefore && countReportedLosses() == origin.lossesBefore)
        m_drawnSoftMasks[origin.key] = {signature, origin.blendingSpace};
}

// Builds a key from what the mask's look depends on: the inherited graphics state, the group's
// object, the contents of three dictionary entries, both matrices, the clip box and the blending
// space. Whatever else comes to influence a mask has to be hashed here too, or a wrong mask would
// be reused.
const CDomDevice::CDrawnSoftMask* CDomDevice::findSoftMask(const rip::drawn_soft_mask& mask, const Matrix& toDevice,
                                                           const shared_ptr<IDOMColorSpace>& blendingSpace) {
    // The old origin goes first, so that after an early return its key is 0. addSoftMask then
    // registers the mask by signature alone and doesn't offer it for reuse.
    m_nextSoftMask = {};
    if (mask.group->number < 0)
        return nullptr;
    uint64_t key = hashGStateForMask();
    hashValue(mask.group->number, key);
    hashValue(mask.group->generation, key);
    // The entries are compared by digest and not by identity, so separate mask dictionaries with
    // the same contents can match. If one entry has no digest, the search is given up, and the
    // mask is drawn anew.
    for (const rip::ps_value name : {"S"_n, "BC"_n, "TR"_n}) {
        const rip::ps_value entry = rip::ps_dict_get(mask.dictionary, name);
        const rip::ps_holder digest(m_context, rip::ps_object_digest(m_context, entry));
        if (!rip::ps_is_string(digest.get()))
            return nullptr;
        hashText(digest.get().as<rip::ps_string>()->text(), key);
    }
    const rip::gstate& gs = *m_context->gs;
    // The raw bytes are hashed, so matrices have to agree to the last bit. A mask that is moved
    // slightly is drawn again.
    hashBytes(&gs.ctm, sizeof gs.ctm, key);
    hashBytes(&toDevice, sizeof toDevice, key);
    const rip::device_box clip = gs.clip ? gs.clip->box : rip::device_box{}; // Marks beside the clip are left out.
    hashBytes(&clip, sizeof clip, key);
    // The space counts by its address. The origin, and later the entry in m_drawnSoftMasks, hold a
    // reference to it, so no other space can take over that address while the entry lasts.
    hashValue(blendingSpace.get(), key);
    // Both counts are taken before the mask is drawn, and addSoftMask compares them with those
    // afterwards. If three losses were reported before and four after, the mask isn't remembered
    // for reuse.
    m_nextSoftMask = {key, blendingSpace, countLentResources(), countReportedLosses()};
    const auto known = m_drawnSoftMasks.find(key);
    // The pointer leads into the map. It survives later insertions, but not resetForPage.
    return known == m_drawnSoftMasks.end() ? nullptr : &known->second;
}

// A name that isn't known leaves the setting as it was, and doesn't stop the page.
void CDomDevice::setBlackPointCompensation(rip::ps_value mode) {
    if (mode == "ON"_n)
        m_blackPointCompensation = eBPCOn;
    else if (mode == "OFF"_n)
        m_blackPointCompensation = eBPCOff;
    else if (mode == "Default"_n)
        m_blackPointCompensation = eBPCDefault;
    else
        dizDebugMessage("DrunVexa::CDomDevice::setBlackPointCompensation",
                        "Ignoring unsupported or bad rendering intent");
}

// ----- layers

namespace {

// Arrays may stand at depths 0 to 32, which makes 33 levels. A layer at depth 33 still passes,
// because it is returned before the depth is checked. This keeps the recursion of readExpression
// within bounds.
constexpr int deepestExpression = 32;

eMembershipPolicy membershipOf(rip::ps_value policy) {
    switch (policy) {
    case "AllOn"_n:
        return eMembershipAllOn;
    case "AnyOff"_n:
        return eMembershipAnyOff;
    case "AllOff"_n:
        return eMembershipAllOff;
    // A policy that is absent or unknown counts as AnyOn, the default in PDF.
    default:
        return eMembershipAnyOn;
    }
}

// Operands may name the same array again and again, so that a few objects stand for an enormous expression. No map has
// so many layers.
constexpr int mostExpressionNodes = 1 << 18;

// Reads one membership. Its node count runs through the whole expression, so a new reader is
// needed for each. It throws on malformed input, and readOptionalContentDetails catches that with
// attempt.
class CLayerReader {
public:
    CLayerReader(const CDomDevice& device, int64_t store) : m_device(device), m_store(store) {}

    // A layer is known by its object number, so it must be given by reference; a dictionary
    // written in place has no identity and throws.
    shared_ptr<IOptionalContentGroupReference> readGroup(rip::ps_value value) const {
        if (!value.is_object(rip::type_pdf_reference))
            throwError(errUndefined);
        spend();
        return IOptionalContentGroupReference::create({m_store, m_store, toPDFReference(value)});
    }

    // The value is resolved first because the array itself may stand behind a reference. Only when
    // no array comes out is the reference taken as one layer. An absent entry gives an empty list.
    IOptionalContentDetails::Groups readGroups(rip::ps_value value) const {
        IOptionalContentDetails::Groups groups;
        const rip::ps_holder list(m_device.getEngineContext(), m_device.resolve(value));
        if (rip::ps_is_array(list.get())) {
            for (rip::ps_value item : *list.get().as<rip::ps_array>()) {
                // Layers that were deleted since don't count among the others.
                const rip::ps_holder layer(m_device.getEngineContext(), m_device.resolve(item));
                if (item.is_object(rip::type_pdf_reference) && !layer.get().is_null())
                    groups.push_back(readGroup(item));
            }
        } else if (value.is_object(rip::type_pdf_reference)) {
            groups.push_back(readGroup(value));
        }
        return groups;
    }

    // The first element of an array is the operator and the others are operands; what isn't an
    // array must be a reference to a layer. In [And A [Not B]], the outer array has depth 0, A and
    // the inner array have 1, and B has 2, which makes four nodes.
    shared_ptr<IOptionalContentVisibilityExpression> readExpression(rip::ps_value value, int depth) {
        // The depth limit alone isn't enough. If each of 20 arrays names the next one twice, 20
        // objects stand for about a million leaves at a permitted depth, and this count stops them
        // at 262144.
        if (++m_expressionNodes > mostExpressionNodes)
            throwError(errUndefined);
        spend();
        // The array's items are read through a plain pointer, so the holder must live until the
        // loop over the operands is done.
        const rip::ps_holder held(m_device.getEngineContext(), m_device.resolve(value));
        if (!rip::ps_is_array(held.get()))
            return IOptionalContentVisibilityExpression::create(readGroup(value));
        const auto* list = held.get().as<rip::ps_array>();
        // An empty array gives null here, which matches no operator and so throws below.
        const rip::ps_value name = list->length ? list->items[0] : rip::ps_null;
        auto type = IOptionalContentVisibilityExpression::eOr;
        // Not takes exactly one operand. With another number it matches none of the branches
        // before the last, and throws there. And and Or take any number of operands.
        if (name == "Not"_n && list->length == 2)
            type = IOptionalContentVisibilityExpression::eNot;
        else if (name == "And"_n)
            type = IOptionalContentVisibilityExpression::eAnd;
        else if (name != "Or"_n)
            throwError(errUndefined);
        if (depth > deepestExpression)
            throwError(errUndefined);
        IOptionalContentVisibilityExpression::Operands operands;
        for (uint32_t i = 1; i < list->length; ++i)
            operands.push_back(readExpression(list->items[i], depth + 1));
        return IOptionalContentVisibilityExpression::create(type, operands);
    }

private:
    // Each mark may name a layer, or thousands of them.
    void spend() const {
        // Charges the work of five marks. A layer inside an expression is charged twice, once as a
        // node and once in readGroup.
        static_cast<void>(rip::rip_spend(m_device.getEngineContext(), 5 * platform::work_budget::per_mark));
    }

    const CDomDevice& m_device;
    const int64_t m_store;
    int m_expressionNodes = 0;
};

} // namespace

// A plan's marks may all name one membership of thousands of layers, which takes long to read and much room.
shared_ptr<IOptionalContentDetails> CDomDevice::makeOptionalContentDetails(rip::ps_value content) {
    // A value written in place has no object number to be kept under, so it is read each time.
    if (!rip::pdf_is_ref(content))
        return readOptionalContentDetails(content);
    const auto number = uint64_t(content.as<rip::pdf_reference>()->number);
    shared_ptr<IOptionalContentDetails> details;
    // A null result is kept as well, so an object that is damaged or no dictionary isn't read
    // again for each mark on the page.
    if (!m_layers.contains(number, details)) {
        details = readOptionalContentDetails(content);
        m_layers.insert(number, details);
    }
    return details;
}

shared_ptr<IOptionalContentDetails> CDomDevice::readOptionalContentDetails(rip::ps_value content) {
    const rip::ps_holder held(m_context, resolve(content));
    if (!rip::ps_is_dict(held.get()))
        return nullptr;
    const auto* dictionary = held.get().as<rip::ps_dict>();
    CLayerReader reader(*this, getHost().objectStoreId);
    // Layers that the document doesn't list hide nothing.
    return attempt([&] {
        // Anything but a membership dictionary is taken for a single layer, which shows when that
        // layer is on.
        if (!(rip::ps_dict_get(dictionary, "Type"_n) == "OCMD"_n))
            return IOptionalContentDetails::create({reader.readGroup(content)}, eMembershipAnyOn, nullptr,
                                                   getHost().optionalContent);
        const rip::ps_holder policy(m_context, getEntry(dictionary, "P"_n));
        const rip::ps_value expression = rip::ps_dict_get(dictionary, "VE"_n);
        // A missing entry and an explicit null both mean that there is no expression. The groups
        // and the policy are handed over in either case.
        const bool hasExpression = !(expression == rip::ps_no_value) && !expression.is_null();
        return IOptionalContentDetails::create(
            reader.readGroups(rip::ps_dict_get(dictionary, "OCGs"_n)), membershipOf(policy.get()),
            hasExpression ? reader.readExpression(expression, 0) : nullptr, getHost().optionalContent);
    });
}

// ----- the document's objects

namespace {

// Decoded, under a dictionary of its own. Null for what is no stream or is damaged: the page does without.
shared_ptr<IPDFStream> copyMetadataStream(CPdfObjectAccessor& accessor, IEDLClassFactory* factory,
                                          rip::ps_value value) {
    const CDrunPtr stream = accessor.resolve(value);
    if (!rip::pdf_is_stream(stream.get()))
        return nullptr;
    return attempt([&] {
        const shared_ptr<IPDFStream> copy =
            IPDFStream::create(factory, accessor.getDecodedStream(stream.get().as<rip::pdf_stream>()));
        // The new dictionary takes over nothing from the source, so the two entries that mark the
        // stream as XML metadata must be set again.
        copy->put("Type", IPDFName::create(factory, "Metadata"));
        copy->put("Subtype", IPDFName::create(factory, "XML"));
        return copy;
    });
}

} // namespace

CPDFFarReference CDomDevice::getIdentity(const CPDFReference& reference) const {
    return {getHost().objectStoreId, getHost().objectStoreId, reference};
}

CParentTreeReader& CDomDevice::getParentTree() {
    // The reader is handed the accessor, so the first call needs running PDF content as well.
    // m_parentTree is declared after m_accessor and is therefore destroyed before it.
    if (!m_parentTree)
        m_parentTree = std::make_unique<CParentTreeReader>(m_context, getPdfObjectAccessor());
    return *m_parentTree;
}

shared_ptr<IPDFObject> CDomDevice::getPropertyList(rip::ps_value properties) {
    if (!rip::pdf_is_ref(properties))
        return rip::ps_is_dict(properties) || rip::ps_is_array(properties)
                   ? getPdfObjectAccessor().readObject(properties, getHost().objectStoreId)
                   : nullptr;
    const auto number = uint64_t(properties.as<rip::pdf_reference>()->number);
    shared_ptr<IPDFObject> list;
    if (!m_propertyLists.contains(number, list)) {
        const CDrunPtr resolved = getPdfObjectAccessor().resolve(properties);
        // The recursion goes one level deep at most, as it is entered only with a value that is no
        // reference. If resolving still gives a reference, the list stays null.
        if (!rip::pdf_is_ref(resolved.get()))
            list = getPropertyList(resolved.get());
        // Null is stored too, so a reference to something unusable is resolved once while its
        // entry lasts.
        m_propertyLists.insert(number, list);
    }
    return list;
}

shared_ptr<IPDFDictionary> CDomDevice::collectExtraKeys(const rip::ps_dict& dictionary,
                                                        std::span<const std::string_view> modelled) {
    shared_ptr<IPDFDictionary> extra;
    CPdfObjectAccessor& accessor = getPdfObjectAccessor();
    for (const rip::dict_entry& entry : dictionary) {
        // Unused slots of the table, keys that aren't names and null values are passed over. The
        // dictionary is made once an entry gets past these checks and the list, so the result is
        // null if none does.
        if (!entry.used() || !entry.key.is_name() || entry.value.is_null())
            continue;
        const CEDLString key(rip::ps_name_chars(m_context, entry.key));
        if (std::ranges::find(modelled, key) != modelled.end())
            continue;
        if (!extra)
            extra = IPDFDictionary::create(m_factory);
        // Metadata goes in as a decoded copy, and is left out if it can't be decoded. Other
        // entries are converted as they stand.
        if (entry.key != "Metadata"_n)
            extra->put(key, accessor.readObject(entry.value, getHost().objectStoreId));
        else if (const shared_ptr<IPDFStream> packet = copyMetadataStream(accessor, m_factory, entry.value))
            extra->put(key, packet);
    }
    return extra;
}

// ----- forms

uint64_t CDomDevice::countLentResources() const {
    const rip::pdf_exec_state* content = rip::pdf_current_exec(m_context);
    return rip::pdf_resources_lent(content ? content->resources : nullptr);
}

bool CDomDevice::dependsOnPlace(const rip::form_record& form) const {
    const rip::pdf_exec_state* content = rip::pdf_current_exec(m_context);
    // A capture reused elsewhere would carry its pattern or mask along with it, although these
    // should stay fixed on the page. A pattern counts whether or not the form paints with it,
    // since that isn't looked into here.
    if (m_softMask.brush ||
        (content && content->gs && (content->gs->fill.colour.is_pattern() || content->gs->stroke.colour.is_pattern())))
        return true;
    return !form_keeps_details(form, m_context->gs->ctm);
}

// Pages that say the same in objects of their own share their forms.
uint64_t CDomDevice::hashDefaultSpaces() const {
    const rip::pdf_exec_state* content = rip::pdf_current_exec(m_context);
    if (!content)
        return 0;
    uint64_t state = 0;
    for (const rip::ps_value space : content->default_spaces) {
        const rip::ps_holder digest(m_context,
                                    rip::ps_is_array(space) ? rip::ps_object_digest(m_context, space) : rip::ps_null);
        const bool isGiven = rip::ps_is_string(digest.get());
        // Whether a space is given is hashed for each slot, so that the same array in the first
        // slot and in the second gives different results.
        hashValue(isGiven, state);
        if (isGiven)
            hashText(digest.get().as<rip::ps_string>()->text(), state);
    }
    return state;
}

// Gathers what content inherits: colours, overprint, text state, default spaces, line settings and
// rendering options. Something left out here would let a capture be reused where it looks
// different. The matrix is left to the callers, as not all of them want it.
uint64_t CDomDevice::hashGStateForMask() {
    const rip::gstate& gs = *m_context->gs;
    uint64_t state = hashColour(gs.colour);
    const rip::pdf_exec_state* content = rip::pdf_current_exec(m_context);
    if (content && content->gs) {
        for (const rip::pdf_colour* paint : {&content->gs->fill, &content->gs->stroke}) {
            if (paint->colour.space)
                hashValue(hashColour(paint->colour), state);
            hashValue(paint->overprint, state);
        }
        hashValue(content->gs->overprint_mode, state);
        hashValue((content->flags & rip::exec_captures_glyph) != 0, state); // There the form's own colours don't count.
        const rip::pdf_text_state& text = content->gs->text;
        const float lengths[] = {text.character_spacing, text.word_spacing, text.scale,
                                 text.leading,           text.size,         text.rise};
        hashBytes(lengths, sizeof lengths, state);
        hashValue(text.render_mode, state);
        // The font counts by the serial number of its record. With no font set nothing is added.
        if (text.font.is_object(rip::type_pdf_font))
            hashValue(text.font.as<rip::pdf_font>()->data->record->serial, state);
        hashValue(hashDefaultSpaces(), state);
    }
    const float lengths[] = {gs.half_line_width, gs.miter_limit, gs.flatness, gs.smoothness};
    hashBytes(lengths, sizeof lengths, state);
    if (gs.dash) {
        hashValue(gs.dash->offset, state);
        // The length is in bytes: a dash of three lengths adds 12.
        hashBytes(gs.dash->lengths, uint32_t(gs.dash->count) * uint32_t(sizeof(float)), state);
    }
    // paint_ctm_conformal is masked out, so states that differ in that bit alone hash alike. The
    // settings are widened to 64 bits each, which leaves no padding of unknown content between the
    // hashed bytes.
    const uint64_t settings[] = {gs.paint_flags & ~uint32_t{rip::paint_ctm_conformal}, gs.rendering_intent.bits,
                                 uint64_t(m_blackPointCompensation), m_alphaIsShape, m_textKnockout};
    hashBytes(settings, sizeof settings, state);
    m_deviceFunctions.hash(*this, state);
    return state;
}

// Adds what matters to forms but not to masks. A mask can therefore be found again when only the
// alphas, the blend mode or the current soft mask have changed, while a form can't.
uint64_t CDomDevice::hashGStateForForm(bool withPlace) {
    uint64_t state = hashGStateForMask();
    if (withPlace)
        hashBytes(&m_context->gs->ctm, sizeof m_context->gs->ctm, state);
    hashValue(m_fillAlpha, state);
    hashValue(m_strokeAlpha, state);
    hashValue(m_blendMode, state);
    hashValue(m_softMask.signature, state);
    return state ? state : 1;
}

namespace {

// The hash is passed by value and serves as the seed, so the caller's copy doesn't change.
// addCachedForm also uses this for keys of m_distinctCaptures, which can't collide with those of
// m_forms because the caches are separate.
uint64_t formKey(int32_t object, int32_t generation, uint64_t hash, uint64_t around) {
    hashValue(object, hash);
    hashValue(generation, hash);
    hashValue(around, hash);
    return hash;
}

} // namespace

// A form that was added before may be gone, pushed out by the limit or cleared by the root, so
// callers must be ready to capture it again.
shared_ptr<IDOMForm> CDomDevice::getCachedForm(int32_t object, int32_t generation, uint64_t hash, uint64_t around) {
    return m_forms->m_forms.get(formKey(object, generation, hash, around));
}

shared_ptr<IDOMForm> CDomDevice::addCachedForm(int32_t object, int32_t generation, uint64_t hash, uint64_t around,
                                               const shared_ptr<IDOMForm>& form, bool shareable) {
    // A form that takes its colour from outside differs every time; comparing with all its captures would be quadratic.
    constexpr size_t mostCompared = 8;
    const uint64_t key = formKey(object, generation, hash, around);
    // The object's key leaves out the full graphics state. If a form that sets its own colours is
    // drawn under black and then under red, it has two keys in m_forms, but both captures meet in
    // one list here and can be found equal.
    if (shareable) {
        // The comparison doesn't look into images and shadings, whose colours depend on these spaces.
        const uint64_t objectKey = formKey(object, generation, hashDefaultSpaces(), around);
        std::vector<uint64_t> captures = m_forms->m_distinctCaptures.get(objectKey);
        for (const uint64_t earlierKey : captures) {
            const shared_ptr<IDOMForm> earlier = m_forms->m_forms.get(earlierKey);
            // Earlier forms may have left the cache while their keys are still listed; these are
            // skipped.
            if (earlier && compareChildren(*earlier, *form)) {
                // The earlier form is filed under the new key too, so that getCachedForm finds it
                // directly the next time. The new capture is not kept.
                m_forms->m_forms.insert(key, earlier);
                return earlier;
            }
        }
        // The oldest key is at the front, so a ninth distinct capture pushes out the first. That
        // form stays in m_forms, but new captures are no longer compared with it.
        if (captures.size() == mostCompared)
            captures.erase(captures.begin());
        captures.push_back(key);
        // The list was changed in a local copy, so it has to be put back to take effect.
        m_forms->m_distinctCaptures.insert(objectKey, captures);
    }
    // Captures that can't be shared come straight here, and are found again only under exactly the
    // same key.
    m_forms->m_forms.insert(key, form);
    return form;
}

} // namespace DrunVexa
