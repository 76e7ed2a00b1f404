// The SDK's PDF objects, layers and marked content as values of the file that the distiller writes.
#pragma once

#include "controller/values/edlcache.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "rip/distiller/state.h"

#include <exception>

namespace DrunVexa {
class IOptionalContentDetails;
class IOptionalContentGroupReference;
class IOptionalContentVisibilityExpression;
} // namespace DrunVexa

namespace DIZ {

// A reference becomes an empty object of the file at once, and copyReferredObjects fills it at the end. So the storage
// may change until then, loops end by themselves, and nothing recurses along references. In an incremental update
// references stay as they are: the storage's numbers are the file's.
//
// The engine's failures are thrown as domadapter::CEngineFailure, except from the calls that the engine makes.
class CDistillerHost final : public rip::dist_host {
public:
    using Object = shared_ptr<DrunVexa::IPDFObject>;
    using CPDFReference = DrunVexa::CPDFReference;

    CDistillerHost(rip::dist_state& state, const shared_ptr<CPDFDocumentStorage>& storage);
    ~CDistillerHost();

    rip::dist_state& getState() const { return m_state; }
    CPDFDocumentStorage& getStorage() const { return *m_storage; }

    // Converts an object that stands under this key of a dictionary. A stream becomes an indirect object of its own.
    rip::dist_value convert(const Object& object, std::string_view key = {}, int depth = 0);
    // Gives the object of the file that value, and that data if it is a stream.
    void fill(rip::dist_object& target, const Object& source, bool isMetadata, int depth = 0);

    // From now on the reference leads to this object. What has referred to it before isn't changed.
    void bind(const CPDFReference& reference, rip::dist_object& object) { m_objects[reference] = &object; }
    rip::dist_object* find(const CPDFReference& reference) const; // It answers null for an unknown reference.
    // Binds the reference to the page that begins. What has referred to it before leads to that page, too.
    void bindPage(const CPDFReference& reference);
    // From now on, what the storage lacks is missing from the document.
    void endPages() { m_pagesFollow = false; }
    void copyReferredObjects();

    // Throws what the SDK threw while the engine was asking, if it did.
    void rethrowFailure();

    rip::rip_status object_value(rip::dist_state& state, rip::sdk_object& object, rip::dist_value& result) override;
    rip::rip_status operand_value(rip::dist_state& state, rip::ps_value operand, rip::dist_value& result) override;
    rip::rip_status marked_content(rip::sdk_object& details, rip::dist_marked_content& result) override;
    void object_replaced(const rip::dist_host_reference& reference, rip::dist_object& form) override;
    int32_t new_object_number() override;

private:
    template<class F> rip::rip_status guarded(F&& action);

    rip::dist_value convertReference(const CPDFReference& reference, std::string_view key, int depth);
    rip::dist_object& takeExpected(const CPDFReference& reference); // It makes a new one if nothing has referred to it.
    rip::dist_value convertFarReference(const DrunVexa::CPDFFarReference& reference, std::string_view key, int depth);
    rip::dist_dict convertEntries(const DrunVexa::IPDFDictionary& dictionary, int depth);
    rip::dist_object& writeStream(const Object& stream, bool isMetadata, int depth);
    // Converts the dictionary itself if the object is a reference to one.
    rip::dist_value convertDirectly(const Object& object);

    // These three answer null for layers that the file doesn't know.
    rip::dist_value convertGroup(const DrunVexa::IOptionalContentGroupReference& group);
    rip::dist_value convertExpression(const DrunVexa::IOptionalContentVisibilityExpression& expression);
    rip::dist_value convertLayers(const DrunVexa::IOptionalContentDetails& details);
    // Asks convertLayers once for all marks of a page that share these details.
    rip::dist_value findLayers(DrunVexa::IOptionalContentDetails& details);

    struct CConvertedLayers {
        shared_ptr<DrunVexa::IOptionalContentDetails> details; // They are held, so that no others get their address.
        rip::dist_value value;
    };

    rip::dist_state& m_state;
    const shared_ptr<CPDFDocumentStorage> m_storage;
    std::map<CPDFReference, rip::dist_object*> m_objects;
    std::deque<std::pair<CPDFReference, rip::dist_object*>> m_unfilled;
    // Marked content may refer to later pages. These empty objects stand for what the storage lacks so far.
    std::map<CPDFReference, rip::dist_object*> m_expected;
    bool m_pagesFollow = true;
    CEDLCache<CConvertedLayers> m_layers{0, 1000}; // Those of this page, by address.
    std::exception_ptr m_failure;
};

} // namespace DIZ
