// A document's metadata together with what its XMP packet adds. Drawing needs none of that, so the packet waits until
// somebody asks.
#include "dom/xmp/xmp.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/isession.h"
#include "controller/values/pvalue.h"
#include "controller/text/textencoding.h"
#include "dom/documents/dommetadata.h"

#include <mutex>

namespace DIZ {

namespace {

// Wraps the plain metadata and merges the packet into it on the first call that could notice the
// difference. Afterwards the calls are merely passed on.
class CMetadataWithXmp : public IDOMMetadata {
public:
    CMetadataWithXmp(const shared_ptr<ISession>& owner, const shared_ptr<IDOMMetadata>& metadata,
                     const shared_ptr<IInputStream>& packet)
        : m_owner(owner), m_metadata(metadata), m_packet(packet) {}

    const CClassID& getClassID() const override { return m_metadata->getClassID(); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return complete().clone(copy, factory);
    }
    bool getValue(eCategory category, const CEDLString& key, PValue& value) const override {
        // These are the only values that complete() writes. Whatever else it comes to change must
        // be added here, or readers would get the value from before the merge.
        const bool mayChange = category == ePDFInformation || (category == ePDFVersion && key == "Standard");
        if (mayChange)
            return complete().getValue(category, key, value);
        // Keeps this read from overlapping with a merge on another thread.
        const std::lock_guard lock(m_lock);
        return m_metadata->getValue(category, key, value);
    }
    bool setValue(eCategory category, const CEDLString& key, const PValue& value) override {
        // The merge comes first, since a newer packet merged later would overwrite the value set
        // here.
        return complete().setValue(category, key, value);
    }
    bool removeValue(eCategory category, const CEDLString& key) override {
        return complete().removeValue(category, key);
    }
    shared_ptr<IInputEnumRC<CEDLString>> getKeyEnumerator(eCategory category) const override {
        return complete().getKeyEnumerator(category);
    }

private:
    IDOMMetadata& complete() const {
        // The mutex isn't recursive, so the code below must use m_metadata and not this object's
        // own methods.
        const std::lock_guard lock(m_lock);
        if (!m_packet)
            return *m_metadata;
        const shared_ptr<IXmp> xmp = IXmp::create(m_owner, m_packet, 0, true);
        PValue standard;
        // The packet's claim only fills a gap; a Standard that is already there stays.
        if (const CEDLString claim = xmp->getConformance();
            !claim.empty() && !m_metadata->getValue(ePDFVersion, "Standard", standard))
            m_metadata->setValue(ePDFVersion, "Standard", PValue(dizUtf8ToWideString(claim)));
        xmp->syncToInfo(m_metadata);
        // Comes last, so if anything above throws, the packet is kept and the next call starts the
        // merge again.
        m_packet.reset();
        return *m_metadata;
    }

    const shared_ptr<ISession> m_owner;
    const shared_ptr<IDOMMetadata> m_metadata;
    mutable std::mutex m_lock;
    mutable shared_ptr<IInputStream> m_packet; // null once it has been read
};

} // namespace

shared_ptr<IDOMMetadata> createMetadataWithXmp(const shared_ptr<ISession>& owner,
                                               const shared_ptr<IDOMMetadata>& metadata,
                                               const shared_ptr<IInputStream>& packet) {
    // The packet may be null; complete() then has nothing to merge.
    if (!owner || !metadata)
        throwError(errBadArguments);
    return new CRCObjectSingle<CMetadataWithXmp>(owner, metadata, packet);
}

} // namespace DIZ
