// The parts that documents and pages have besides their drawing, as the document model handles them. Their own modules
// derive from these.
#pragma once

#include "drunvexa/optionalcontent.h"

#include "controller/filespec.h"
#include "controller/geometry.h"

namespace DIZ {
class IDOMPageRectTarget;
}

namespace DrunVexa {

class IDocument;
class IDrunVexa;
class IPage;

class IAnnotationReference : public DIZ::IRCObject {
public:
    virtual bool equals(const shared_ptr<IAnnotationReference>& other) const = 0;
};

class IAnnotation : public DIZ::IRCObject {
public:
    virtual shared_ptr<IAnnotation> clone() = 0;
    virtual shared_ptr<IAnnotationReference> getReference() = 0;
    // In 1/96 inch from the page's top left corner; false without one.
    virtual bool getRect(DIZ::Rect& rect) = 0;
    virtual void setRect(const DIZ::Rect& rect) = 0;
};

class IStructure : public DIZ::IRCObject {
public:
    virtual shared_ptr<IStructure> clone() = 0;
};

class IForm : public DIZ::IRCObject {
public:
    virtual shared_ptr<IForm> clone() = 0;
};

// Article threads.
class IThreads : public DIZ::IRCObject {
public:
    virtual shared_ptr<IThreads> clone() = 0;
};

class IEmbeddedFiles : public DIZ::IRCObject {
public:
    virtual shared_ptr<IEmbeddedFiles> clone() = 0;
    virtual DIZ::CEDLVector<shared_ptr<DIZ::IFileSpecAsEmbeddedData>> getFiles() = 0;
    virtual void addFile(const shared_ptr<DIZ::IFileSpecAsEmbeddedData>& file) = 0;
};

class INamedDestination : public DIZ::IRCObject {
public:
    virtual shared_ptr<INamedDestination> clone() = 0;
    virtual const CEDLString& getName() const = 0;
    virtual shared_ptr<DIZ::IDOMPageRectTarget> getTarget() const = 0; // or null
};

} // namespace DrunVexa
