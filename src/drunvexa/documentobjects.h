// These are the parts that a document has besides its pages, as the document model sees them. The folder pdfdoc
// implements them.
#pragma once

#include "drunvexa/form.h"
#include "drunvexa/optionalcontent.h"
#include "drunvexa/structure.h"

#include "controller/values/filespec.h"

namespace DIZ {
class IDOMPageRectTarget;
}

namespace DrunVexa {

class IDocument;
class IDrunVexa;
class IPage;

// Article threads are kept as they were read.
class IThreads : public DIZ::IRCObject {
public:
    static shared_ptr<IThreads> create(const shared_ptr<IPDFObjectStore>& store);
    virtual shared_ptr<IThreads> clone() = 0;
    virtual const shared_ptr<IPDFObjectStore>& getObjectStore() const = 0;
};

class IEmbeddedFiles : public DIZ::IRCObject {
public:
    // The store's root is the top of a name tree. Without a store, the list starts empty.
    static shared_ptr<IEmbeddedFiles> create(DIZ::IEDLClassFactory* factory,
                                             const shared_ptr<IPDFObjectStore>& store = nullptr);

    virtual shared_ptr<IEmbeddedFiles> clone() = 0;
    virtual DIZ::CEDLVector<shared_ptr<DIZ::IFileSpecAsEmbeddedData>> getEmbeddedFiles() = 0;
    virtual void addEmbeddedFile(const shared_ptr<DIZ::IFileSpecAsEmbeddedData>& file) = 0;
    virtual shared_ptr<IPDFObjectStore> getUpdatedObjectStore() = 0; // It returns a copy.
    // Fills in names, types and relationships that are missing.
    virtual void normalizeFileSpecifications() = 0;
};

// A named destination never changes.
class INamedDestination : public DIZ::IRCObject {
public:
    // The raw name is as it stands in the file: either a text string, which may begin with the byte order mark of
    // UTF-8, or a name. The store's root is the destination. createFromText needs no store when there is a target.
    static shared_ptr<INamedDestination> createFromText(DIZ::IEDLClassFactory* factory, const CEDLString& rawName,
                                                        const shared_ptr<IPDFObjectStore>& store,
                                                        const shared_ptr<DIZ::IDOMPageRectTarget>& target,
                                                        bool allowUtf8Mark);
    static shared_ptr<INamedDestination> createFromName(DIZ::IEDLClassFactory* factory, const CEDLString& rawName,
                                                        const shared_ptr<IPDFObjectStore>& store,
                                                        const shared_ptr<DIZ::IDOMPageRectTarget>& target);

    virtual shared_ptr<INamedDestination> clone() = 0;
    virtual const CEDLString& getName() const = 0;
    virtual shared_ptr<DIZ::IDOMPageRectTarget> getTarget() const = 0; // It may be null.
    virtual bool isNameText() const = 0;
    virtual const CEDLString& getRawName() const = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStoreCopy() const = 0;
};

} // namespace DrunVexa
