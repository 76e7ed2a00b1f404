// An XPS or OpenXPS package while it is being written.
#pragma once

#include "common/xpspackage/xpspart.h"

#include <functional>
#include <map>
#include <optional>

namespace DIZ {
struct XPSFlavour;
}

namespace DrunVexa {

// It owns its parts. Nothing reaches the output before finish, which writes the parts that can be reached: from the
// package's relationships, through those of the parts, and through the lists of documents and pages. Used by one
// thread at a time.
class CXPSPackage {
public:
    // With an empty document sequence.
    static std::unique_ptr<CXPSPackage> create(const shared_ptr<DIZ::ISession>& session, bool openXPS);
    // With the parts of a package of that flavour, whose stored bytes are handed on as they are. The source must stay
    // readable until finish.
    static std::unique_ptr<CXPSPackage> createFromExisting(const shared_ptr<DIZ::ISession>& session, bool openXPS,
                                                           const shared_ptr<DIZ::IRAInputStream>& source);
    ~CXPSPackage();

    DIZ::ISession& getSession() const { return *m_session; }
    bool isOpenXPS() const { return m_openXPS; }
    const DIZ::XPSFlavour& getFlavour() const;
    CXPSDocumentSequencePart& getDocumentSequence() const { return *m_sequence; }

    // Names begin with "/" (errInvalidURI). One that is taken, in any spelling, is errDuplicateURI.
    CXPSPart& createPart(const CEDLString& name, const CEDLString& contentType, bool compress);
    // Named after its content type, with a running number.
    CXPSPart& createUniquePart(const CEDLString& folder, const CEDLString& contentType, bool compress);
    template<class Part> Part& adopt(std::unique_ptr<Part> part) { return static_cast<Part&>(add(std::move(part))); }
    CXPSPart* findPart(const CEDLString& name) const; // or null
    // A number between two texts: the one that is wished for if that name is free, else the next running one.
    CEDLString findFreeName(const CEDLString& before, const CEDLString& after, std::optional<size_t> wish = {});

    // For the content of a part that is complete, and has to wait for finish. Only a small package waits in memory.
    void putAside(DIZ::IEDLTempStoreObject& content, int64_t size);

    // Opens and closes the stream. Once only.
    void finish(const shared_ptr<DIZ::IOutputStream>& output);

    CXPSRelationships relationships;

private:
    class CCopier;

    CXPSPackage(const shared_ptr<DIZ::ISession>& session, bool openXPS);
    void startWithSequence(const CEDLString& name);
    CXPSPart& add(std::unique_ptr<CXPSPart> part);
    std::vector<CXPSPart*> findReachableParts() const;

    const shared_ptr<DIZ::ISession> m_session;
    const bool m_openXPS;
    std::map<CEDLString, std::unique_ptr<CXPSPart>> m_parts; // by xpsPartKey
    CXPSDocumentSequencePart* m_sequence = nullptr;
    std::vector<CXPSPart*> m_undeclaredResources; // of a source whose pages may use them without saying so
    uint64_t m_nameCounter = 0;
    int64_t m_sizeOfParts = 0;
    bool m_finished = false;
};

// Gives a part the XML that write makes.
void writeXMLPart(CXPSPart& part, const std::function<void(DIZ::CXMLWriter&)>& write);

} // namespace DrunVexa
