/*
 * Turns PDF objects of the storage into the distiller's values and answers the engine's calls
 * about layers, marked content and replaced forms. Values go through convert, which recurses into
 * arrays and dictionaries. In a whole file, most containers reached by reference are entered in a
 * table and queued, and copyReferredObjects fills and writes them at the end, so shared and
 * circular references lead to one object. A target the storage doesn't have yet gets a placeholder
 * while pages follow. In an update, references keep their old numbers instead. Conversions the
 * engine asks for run inside guarded, which turns failures into a status.
 */
#include "drun/distillerhost/host.h"

#include "common/pdfobjects/pdfobjecttraits.h"
#include "drun/domadapter/painttask.h"
#include "drun/domadapter/sdkobject.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/streams/flateinputstream.h"
#include "controller/losses.h"
#include "dom/nodes/contentdetails.h"
#include "rip/distiller/writer/objects.h"
#include "rip/distiller/writer/security.h"

namespace DIZ {

using namespace DrunVexa;
using domadapter::check;
using rip::dist_array;
using rip::dist_dict;
using rip::dist_name;
using rip::dist_object;
using rip::dist_value;
using rip::rip_status;

namespace {

constexpr int deepestObject = 500;
constexpr CLossKind lossStreamCutShort{"stream of the document is damaged and was written in part",
                                       "streams of the document are damaged and were written in part"};

// The count starts at -1, so a source that can't be opened is reported like one whose read fails
// midway. What was read before the failure stays in the target.
void copyData(IInputStream& source, rip::dist_spool& target) {
    int32_t count = -1;
    if (source.tryOpen()) {
        std::vector<char> block(1 << 16);
        while ((count = source.read(block.data(), int32_t(block.size()))) > 0)
            target.write(block.data(), size_t(count));
        source.close();
    }
    if (count < 0)
        reportLoss(lossStreamCutShort);
}

// Many objects may share such a text, which then is an object of its own. Others stand where they are needed.
bool isLongText(const IPDFObject& object) {
    constexpr size_t mostBytes = 1000;
    return object.getType() == ePDFString && static_cast<const IPDFString&>(object).getValue().size() > mostBytes;
}

// The array has a number tree's keys and values. Readers stumble over an entry for what has not been written.
void dropEmptyPairs(dist_array& pairs) {
    dist_array kept;
    // The pairs 0 A, 1 null, 2 B become 0 A, 2 B. A last key without a value is dropped too.
    for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
        if (!pairs[i + 1].is_null())
            kept.insert(kept.end(), {std::move(pairs[i]), std::move(pairs[i + 1])});
    }
    pairs = std::move(kept);
}

} // namespace

CDistillerHost::CDistillerHost(rip::dist_state& state, const shared_ptr<CPDFDocumentStorage>& storage)
    : m_state(state), m_storage(storage) {}
CDistillerHost::~CDistillerHost() = default;

// ----- objects

dist_value CDistillerHost::convert(const Object& object, std::string_view key, int depth) {
    // Nested arrays and dictionaries recurse on the stack, so an object nested deeper than the
    // limit fails with limitcheck instead of exhausting it.
    if (depth > deepestObject)
        check(rip_status::limitcheck);
    switch (object ? object->getType() : ePDFNull) {
    case ePDFInteger:
        return static_cast<const IPDFInteger&>(*object).getValue();
    case ePDFBoolean:
        return static_cast<const IPDFBoolean&>(*object).getValue();
    case ePDFReal:
        return static_cast<const IPDFReal&>(*object).getValue();
    case ePDFString:
        return rip::dist_string{static_cast<const IPDFString&>(*object).getValue()};
    case ePDFName:
        return dist_name{static_cast<const IPDFName&>(*object).getValue()};
    case ePDFArray: {
        const auto& source = static_cast<const IPDFArray&>(*object);
        dist_array elements;
        // A null element keeps its place, as an element's position can carry meaning. Only Nums
        // loses its null values, together with their keys.
        for (uint32_t i = 0; i < source.getLength(); ++i)
            elements.push_back(convert(source.get(i), {}, depth + 1));
        if (key == "Nums")
            dropEmptyPairs(elements);
        return elements;
    }
    case ePDFDictionary:
        return convertEntries(static_cast<const IPDFDictionary&>(*object), depth);
    case ePDFStream:
        return writeStream(object, key == "Metadata", depth);
    case ePDFReference:
        return convertReference(static_cast<const IPDFReference&>(*object).getValue(), key, depth);
    case ePDFFarReference:
        return convertFarReference(static_cast<const IPDFFarReference&>(*object).getValue(), key, depth);
    default:
        return {};
    }
}

dist_dict CDistillerHost::convertEntries(const IPDFDictionary& dictionary, int depth) {
    dist_dict entries;
    for (uint32_t i = 0; i < dictionary.getLength(); ++i) {
        const shared_ptr<IPDFName> key = dictionary.getKeyAt(i);
        if (!key)
            continue;
        // PDF treats an entry with a null value as absent, so entries whose references lead
        // nowhere are left out.
        if (dist_value value = convert(dictionary.getValueAt(i), key->getValue(), depth + 1); !value.is_null())
            entries.append(key->getValue(), std::move(value));
    }
    return entries;
}

dist_object* CDistillerHost::find(const CPDFReference& reference) const {
    const auto found = m_objects.find(reference);
    return found == m_objects.end() ? nullptr : found->second;
}

dist_value CDistillerHost::convertReference(const CPDFReference& reference, std::string_view key, int depth) {
    // The old file keeps its objects, so the reference stays valid by its number. finishUpdate
    // writes changed objects under that same number.
    if (m_state.update)
        return rip::dist_old_reference{int32_t(reference.objectNumber), int32_t(reference.generation)};
    if (dist_object* known = find(reference))
        return known;
    const Object target = m_storage->lookupReference(reference);
    if (!target && m_pagesFollow) {
        // The target may come with a later page, as for a link that points forward. The map gives
        // further references the same placeholder until bindPage or takeExpected claims it.
        dist_object*& expected = m_expected[reference];
        if (!expected)
            expected = &rip::dist_obj_new(m_state);
        return expected;
    }
    if (!target || target->getType() == ePDFReference || target->getType() == ePDFFarReference)
        return {};
    // A reference to the number 12 becomes 12 itself. Containers and long texts stay objects, so
    // that several references can share them.
    if (!isPDFContainer(target->getType()) && !isLongText(*target))
        return convert(target);
    // Each picture and page of a document may have a copy of the same packet.
    if (key == "Metadata" && target->getType() == ePDFStream && !target->hasReferences())
        return m_objects[reference] = &writeStream(target, true, depth);
    // The object enters the table before it has any content, so a circle such as that of Parent
    // and Kids ends at find. Queuing instead of recursing keeps long chains, such as outline items
    // linked by Next, off the stack.
    m_unfilled.emplace_back(reference, &takeExpected(reference));
    return m_objects[reference] = m_unfilled.back().second;
}

dist_object& CDistillerHost::takeExpected(const CPDFReference& reference) {
    const auto expected = m_expected.extract(reference);
    return expected ? *expected.mapped() : rip::dist_obj_new(m_state);
}

void CDistillerHost::bindPage(const CPDFReference& reference) {
    m_layers.clear(); // The application may change the details of later pages.
    const int32_t number = m_state.current_page();
    // If page 1 has a link to page 5, converting the link made a placeholder, and that becomes
    // page 5's object when the page begins. Without one, the distiller's own object for the page
    // is taken.
    const auto expected = m_expected.extract(reference);
    bind(reference, expected ? rip::dist_page_obj_settle(m_state, number, *expected.mapped())
                             : rip::dist_page_obj(m_state, number));
}

dist_value CDistillerHost::convertFarReference(const CPDFFarReference& reference, std::string_view key, int depth) {
    // What is found may itself be a far reference, so the depth grows here too and a circle ends
    // with limitcheck. An identity that is in neither table gives null.
    if (const auto found = m_storage->structureObjects.find(reference); found != m_storage->structureObjects.end())
        return convert(found->second, key, depth + 1);
    const auto group = m_storage->optionalContentGroups.find(reference);
    return group == m_storage->optionalContentGroups.end() ? dist_value() : convertReference(group->second, key, depth);
}

void CDistillerHost::fill(dist_object& target, const Object& source, bool isMetadata, int depth) {
    if (source->getType() != ePDFStream) {
        target.value = convert(source);
        return;
    }
    // The SDK's streams give their data decoded.
    const auto entries = dynamicCast<IPDFStream>(source->clone());
    // These entries describe the data as stored, not as they are given here. They are removed from
    // a clone, so the storage's own stream keeps them.
    for (const char* key : {"Filter", "DecodeParms", "DP", "Length"})
        entries->remove(key);
    target.value = convertEntries(*entries, depth);

    shared_ptr<IInputStream> data = entries->getInputStream();
    // Metadata doesn't reach the branch for deflated data. Other streams with a zlib source are
    // passed on still deflated if compression is on, which spares inflating and deflating them
    // again. Filter is set after the entries are converted, as these replace the whole value.
    if (isMetadata) {
        dist_keep_metadata_plain(m_state, target);
    } else if (const shared_ptr<IInputStream> deflated = getZlibSource(data, m_storage->getFactory());
               deflated && m_state.latched().compress_pages) {
        data = deflated;
        target.dict()["Filter"] = dist_name{"FlateDecode"};
    }
    copyData(*data, rip::dist_obj_begin_stream(m_state, target));
}

dist_object& CDistillerHost::writeStream(const Object& stream, bool isMetadata, int depth) {
    // This is a pointer because dist_obj_write_shared may exchange it for an equal object, so the
    // result is taken from it only after that call.
    dist_object* object = &rip::dist_obj_new(m_state);
    fill(*object, stream, isMetadata, depth + 1);
    check(rip::dist_obj_write_shared(m_state, object));
    return *object;
}

void CDistillerHost::copyReferredObjects() {
    // Placeholders that nothing has claimed are queued now, to be looked up once more in the
    // complete storage.
    for (const auto& [reference, object] : std::exchange(m_expected, {})) {
        if (m_objects.try_emplace(reference, object).second)
            m_unfilled.emplace_back(reference, object);
    }
    // fill can queue further objects, so the loop runs until the queue is empty rather than over a
    // fixed count. An object whose target is still missing is written as it stands, so that
    // references to it don't point at nothing.
    for (; !m_unfilled.empty(); m_unfilled.pop_front()) {
        const auto [reference, object] = m_unfilled.front();
        if (const Object source = m_storage->lookupReference(reference))
            fill(*object, source, false);
        check(rip::dist_obj_write(m_state, *object));
    }
}

// The entries are returned in place even where the object is a reference, and anything that
// doesn't resolve to a dictionary gives null. Far references are looked up among the structure
// objects only.
dist_value CDistillerHost::convertDirectly(const Object& object) {
    Object direct = object;
    if (const auto far = dynamicCast<IPDFFarReference>(object)) {
        const auto found = m_storage->structureObjects.find(far->getValue());
        direct = found == m_storage->structureObjects.end() ? nullptr : found->second;
    }
    const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->resolve(direct));
    return dictionary ? convertEntries(*dictionary, 0) : dist_value();
}

// ----- layers

dist_value CDistillerHost::convertGroup(const IOptionalContentGroupReference& group) {
    return convertFarReference(group.getIdentity(), {}, 0);
}

dist_value CDistillerHost::convertExpression(const IOptionalContentVisibilityExpression& expression) {
    if (expression.getType() == IOptionalContentVisibilityExpression::eGroup)
        return convertGroup(*expression.getGroup());
    constexpr const char* operators[] = {"", "Not", "And", "Or"};
    dist_array list{dist_name{operators[expression.getType()]}};
    for (const shared_ptr<IOptionalContentVisibilityExpression>& operand : expression.getOperands()) {
        if (dist_value value = convertExpression(*operand); !value.is_null())
            list.push_back(std::move(value));
    }
    // Operands that convert to null are left out, and an operator left without operands is null
    // itself, so emptiness passes up the tree.
    return list.size() > 1 ? dist_value(std::move(list)) : dist_value();
}

dist_value CDistillerHost::convertLayers(const IOptionalContentDetails& details) {
    dist_array groups;
    for (const shared_ptr<IOptionalContentGroupReference>& group : details.getGroups()) {
        if (dist_value value = convertGroup(*group); !value.is_null())
            groups.push_back(std::move(value));
    }
    const shared_ptr<IOptionalContentVisibilityExpression> given = details.getVisibilityExpression();
    dist_value expression = given ? convertExpression(*given) : dist_value();
    const eMembershipPolicy policy = details.getPolicy();
    if (expression.is_null() && groups.empty())
        return {};
    // A single group that must be on needs no membership dictionary. AnyOff and AllOff reverse the
    // meaning, so there the group alone wouldn't do.
    if (expression.is_null() && groups.size() == 1 && (policy == eMembershipAllOn || policy == eMembershipAnyOn))
        return groups[0];

    dist_dict membership{{"Type", dist_name{"OCMD"}}};
    if (!groups.empty())
        membership["OCGs"] = std::move(groups);
    constexpr const char* policies[] = {"AllOn", "AnyOn", "AnyOff", "AllOff"};
    if (policy != eMembershipAnyOn)
        membership["P"] = dist_name{policies[policy]};
    // VE has to be an array, so an expression that is just a group G becomes [/And G].
    if (!expression.is_null())
        membership["VE"] = expression.as<dist_array>() ? expression : dist_array{dist_name{"And"}, expression};
    dist_object* object = nullptr;
    check(rip::dist_obj_shared(m_state, std::move(membership), object));
    return object;
}

dist_value CDistillerHost::findLayers(IOptionalContentDetails& details) {
    const auto address = reinterpret_cast<uintptr_t>(&details);
    CConvertedLayers known;
    // Details are recognised by their address until bindPage clears the table, so a change made to
    // them within a page can go unnoticed.
    if (!m_layers.contains(address, known)) {
        known = {&details, convertLayers(details)};
        m_layers.insert(address, known);
    }
    return known.value;
}

// ----- the engine's questions

template<class F> rip_status CDistillerHost::guarded(F&& action) {
    // A CEngineFailure becomes the status it carries. Another SDK error is kept in m_failure while
    // the engine gets undefined, and rethrowFailure later throws the original once. A fatal error
    // passes straight through.
    try {
        action();
        return rip_status::ok;
    } catch (const domadapter::CEngineFailure& failure) {
        return failure.status;
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        m_failure = std::current_exception();
        return rip_status::undefined;
    }
}

void CDistillerHost::rethrowFailure() {
    if (m_failure)
        std::rethrow_exception(std::exchange(m_failure, nullptr));
}

rip_status CDistillerHost::object_value(rip::dist_state&, rip::sdk_object& object, dist_value& result) {
    IRCObject* given = fromEngine(&object);
    return guarded([&] {
        if (auto* layers = dynamic_cast<IOptionalContentDetails*>(given))
            result = findLayers(*layers);
        else
            result = convertDirectly(Object(dynamic_cast<IPDFObject*>(given)));
    });
}

rip_status CDistillerHost::operand_value(rip::dist_state& state, rip::ps_value operand, dist_value& result) {
    IRCObject* object = getSDKObject(operand);
    return object ? object_value(state, *toEngine(object), result) : rip_status::typecheck;
}

rip_status CDistillerHost::marked_content(rip::sdk_object& details, rip::dist_marked_content& result) {
    IRCObject* given = fromEngine(&details);
    return guarded([&] {
        if (const auto* marks = dynamic_cast<const IMarkedContentDetails*>(given)) {
            result = {marks->getTag(), convert(marks->getProperties()), marks->isPoint()};
        } else if (auto* layers = dynamic_cast<IOptionalContentDetails*>(given)) {
            result.properties = findLayers(*layers);
            // The tag depends on the converted properties, so they come first. Layers of which no
            // group is left get an empty tag.
            result.tag = result.properties.is_null() ? "" : "OC";
        }
    });
}

void CDistillerHost::object_replaced(const rip::dist_host_reference& identity, dist_object& form) {
    const auto found =
        m_storage->structureReferences.find({int64_t(identity.document),
                                             int64_t(identity.allocator),
                                             {uint32_t(identity.number), uint32_t(identity.generation)}});
    if (found == m_storage->structureReferences.end() || !m_objects.try_emplace(found->second, &form).second)
        return;
    // An appearance has its number already, by which its annotation names it.
    if (!m_state.update || form.number != 0)
        return;
    // The form takes the number set aside for this reference, so structure elements that name it
    // find the form. In a whole file the number is left to the distiller.
    form.number = int32_t(found->second.objectNumber);
    // An object of the old file stays what it is: pages that aren't written may show it.
    if (form.number < m_state.update->size) {
        form.number = new_object_number();
        m_storage->redrawnForms[found->second] = {uint32_t(form.number), 0};
    }
}

// New numbers come from the storage's own allocation, so objects made by the distiller and by the
// storage don't get the same one.
int32_t CDistillerHost::new_object_number() { return int32_t(m_storage->allocateReference()->getValue().objectNumber); }

} // namespace DIZ
