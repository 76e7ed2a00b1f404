// A PPML package and the bytes of what its document names. No name ever leads out of the package.
#pragma once

#include "drunvexa/ppmlin/ppmlplan.h"

#include "drunvexa/idrunvexa.h"

#include "common/zip/zip.h"
#include "platform/workbudget.h"

namespace DrunVexa::ppml {

// One thread at a time may call it. Its streams own what they read, and may outlive it.
class CPackage {
public:
    CPackage(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IRAInputStream>& stream);

    // Returns the text of the one entry whose name contains ".ppml", in UTF-8 or Latin-1.
    shared_ptr<DIZ::IRAInputStream> openDocument();
    uint64_t getSize() const { return m_size; }
    // Returns how many bytes the text takes in the package.
    uint64_t getStoredSize() { return m_zip->openPart(m_documentName).value().storedSize; }
    // Returns a stream of the file's resources, followed by its own items.
    shared_ptr<DIZ::IRAInputStream> openFile(const ContentFile& file);

private:
    std::string findEntry(const std::string& source);
    shared_ptr<DIZ::IInputStream> openItem(const DataItem& item, platform::work_budget& budget);
    shared_ptr<DIZ::IInputStream> openItems(std::span<const DataItem> items, platform::work_budget& budget);
    shared_ptr<DIZ::IInputStream> openBytes(std::string_view bytes);
    shared_ptr<DIZ::IInputStream> join(const DIZ::CEDLVector<shared_ptr<DIZ::IInputStream>>& streams);

    const shared_ptr<IDrunVexa> m_root;
    shared_ptr<DIZ::IZip> m_zip;
    std::string m_documentName;
    uint64_t m_size = 0; // in bytes
};

} // namespace DrunVexa::ppml
