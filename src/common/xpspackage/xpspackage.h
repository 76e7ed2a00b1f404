// An XPS or OpenXPS package while it is being written.
#pragma once

#include "common/xpspackage/xpspart.h"

#include <functional>
#include <optional>
#include <set>

namespace DIZ {
struct XPSFlavour;
}

namespace DrunVexa {

// A package owns its parts. Nothing reaches the output before finish, which writes the parts that can be reached: from
// the package's relationships, through those of the parts, and through the lists of documents and pages. One thread at
// a time may call it.
class CXPSPackage {
public:
    // Makes a package with an empty document sequence.
    static std::unique_ptr<CXPSPackage> create(const shared_ptr<DIZ::ISession>& session, bool openXPS);
    // Makes a package with the parts of another of the same flavour, whose stored bytes are handed on as they are. The
    // source must stay readable until finish.
    static std::unique_ptr<CXPSPackage> createFromExisting(const shared_ptr<DIZ::ISession>& session, bool openXPS,
                                                           const shared_ptr<DIZ::IRAInputStream>& source);
    ~CXPSPackage();

    DIZ::ISession& getSession() const { return *m_session; }
    bool isOpenXPS() const { return m_openXPS; }
    const DIZ::XPSFlavour& getFlavour() const;
    CXPSDocumentSequencePart& getDocumentSequence() const { return *m_sequence; }

    // Throws errInvalidURI unless the name begins with "/", and errDuplicateURI if it is taken in any spelling.
    CXPSPart& createPart(const CEDLString& name, const CEDLString& contentType, bool compress);
    // Makes a part that is named after its content type, with a running number.
    CXPSPart& createUniquePart(const CEDLString& folder, const CEDLString& contentType, bool compress);
    template<class Part> Part& adopt(std::unique_ptr<Part> part) { return static_cast<Part&>(add(std::move(part))); }
    // Returns null if there is no such part.
    CXPSPart* findPart(const CEDLString& name) const;
    // Makes a name from a number between two texts. The number is `wish` if that name is free, and else the next
    // running one.
    CEDLString findFreeName(const CEDLString& before, const CEDLString& after, std::optional<size_t> wish = {});

    // Returns a copy that lives as long as the package.
    const CEDLString& keepContentType(const CEDLString& type) { return *m_contentTypes.insert(type).first; }

    // Takes the content of a part that is complete and has to wait for finish. Returns where it begins among the
    // others. Only a small package waits in memory.
    int64_t putAside(DIZ::IEDLTempStoreObject& content);
    shared_ptr<DIZ::IInputStream> openPutAside(int64_t start, int64_t length) const;

    // Writes the package, opening and closing the stream. It may be called only once.
    void finish(const shared_ptr<DIZ::IOutputStream>& output);

    CXPSRelationships relationships;

private:
    class CCopier;

    // There can be a million parts, so their keys (xpsPartKey) aren't kept.
    struct CNameOrder {
        using is_transparent = void;
        template<class A, class B> bool operator()(const A& a, const B& b) const;
        static const CEDLString& getName(const std::unique_ptr<CXPSPart>& part) { return part->getName(); }
        static const CEDLString& getName(const CEDLString& name) { return name; }
    };

    CXPSPackage(const shared_ptr<DIZ::ISession>& session, bool openXPS);
    void startWithSequence(const CEDLString& name);
    CXPSPart& add(std::unique_ptr<CXPSPart> part);
    std::vector<CXPSPart*> findReachableParts() const;

    const shared_ptr<DIZ::ISession> m_session;
    const bool m_openXPS;
    std::set<CEDLString> m_contentTypes; // The parts refer to them.
    std::set<std::unique_ptr<CXPSPart>, CNameOrder> m_parts;
    CXPSDocumentSequencePart* m_sequence = nullptr;
    // The pages of a source may use these parts without having relationships to them.
    std::vector<CXPSPart*> m_undeclaredResources;
    uint64_t m_nameCounter = 0;
    // All parts have one object in the temporary store: with one for each, pages would take too much memory.
    shared_ptr<DIZ::IEDLTempStoreObject> m_putAside;
    shared_ptr<DIZ::IRAOutputStream> m_putAsideWriter;
    bool m_finished = false;
};

// Sets the part's content to the XML that `write` makes.
void writeXMLPart(CXPSPart& part, const std::function<void(DIZ::CXMLWriter&)>& write);

} // namespace DrunVexa
