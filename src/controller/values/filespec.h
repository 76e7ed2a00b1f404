// Files that documents refer to or carry: by name, by URL, or embedded with their data.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

namespace DIZ {

class IFileSpec : public IEDLObject {
public:
    enum Kind { fileReference = 0, embeddedData = 1, url = 2 };
    virtual Kind getKind() const = 0;
};

class IFileSpecAsFileReference : public IFileSpec {
public:
    static constexpr CClassID classID{"aa32f8a5-ad44-5538-195b-87ae254e2023"};
    struct Data : CClassParams {
        CEDLString fileName;
    };

    const CClassID& getClassID() const override { return classID; }
    bool init(CClassParams* params) override;
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override;
    Kind getKind() const override { return fileReference; }

    const CEDLString& getFileName() const { return m_data.fileName; }
    void setFileName(const CEDLString& name) { m_data.fileName = name; }

    // Makes the URI of a file name as PDF writes it (filespecpath.h). Relative names count from the base directory, or
    // from the working directory when that is empty. `resolved` is set when the file exists or the name was a URI.
    // Nothing is opened.
    static bool resolveToURI(CEDLString& uri, const CEDLString& spec, bool& resolved, const CEDLWString& baseDirectory);

private:
    Data m_data;
};

class IFileSpecAsUrl : public IFileSpec {
public:
    static constexpr CClassID classID{"73e4f500-5b4a-1c57-5a30-78ae414e71db"};
    struct Data : CClassParams {
        CEDLString url;
    };

    const CClassID& getClassID() const override { return classID; }
    bool init(CClassParams* params) override;
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override;
    Kind getKind() const override { return url; }

    const CEDLString& getUrl() const { return m_data.url; }
    void setUrl(const CEDLString& address) { m_data.url = address; }

private:
    Data m_data;
};

class IFileSpecAsEmbeddedData : public IFileSpec {
public:
    static constexpr CClassID classID{"a4a33c36-e148-b5a2-676b-24b4dcb7a5f7"};

    // These values tell how the file relates to the document, as PDF's AFRelationship does.
    enum Relationship : int32_t {
        relationshipNone,
        relationshipSource,
        relationshipData,
        relationshipAlternative,
        relationshipSupplement,
        relationshipEncryptedPayload,
        relationshipFormData,
        relationshipSchema,
        relationshipUnspecified,
    };
    // Returns null for relationshipNone.
    static const char* getRelationshipName(Relationship relationship);
    // Throws errGeneral for an unknown name.
    static Relationship getRelationshipByName(std::string_view name);

    // Dates and the checksum are kept as they were read.
    struct Data : CClassParams {
        CEDLString fileName, description;
        CEDLString subtype; // media type
        CEDLString checkSum;
        CEDLString creationDate, modDate;
        int64_t size = 0;
        shared_ptr<IEDLObject> stream;
        Relationship relationship = relationshipNone;
    };

    const CClassID& getClassID() const override { return classID; }
    bool init(CClassParams* params) override;
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override;
    Kind getKind() const override { return embeddedData; }

    const CEDLString& getFileName() const { return m_data.fileName; }
    void setFileName(const CEDLString& name) { m_data.fileName = name; }
    const CEDLString& getDescription() const { return m_data.description; }
    void setDescription(const CEDLString& text) { m_data.description = text; }
    const CEDLString& getSubtype() const { return m_data.subtype; }
    void setSubtype(const CEDLString& type) { m_data.subtype = type; }
    const CEDLString& getCreationDate() const { return m_data.creationDate; }
    void setCreationDate(const CEDLString& date) { m_data.creationDate = date; }
    const CEDLString& getModDate() const { return m_data.modDate; }
    void setModDate(const CEDLString& date) { m_data.modDate = date; }
    int64_t getSize() const { return m_data.size; }
    void setSize(int64_t size) { m_data.size = size; }
    const CEDLString& getCheckSum() const { return m_data.checkSum; }
    void setCheckSum(const CEDLString& sum) { m_data.checkSum = sum; }
    const shared_ptr<IEDLObject>& getStream() const { return m_data.stream; }
    void setStream(const shared_ptr<IEDLObject>& stream) { m_data.stream = stream; }
    Relationship getRelationship() const { return m_data.relationship; }
    // Throws errBadArguments for a value outside the enumeration.
    void setRelationship(Relationship relationship);

private:
    Data m_data;
};

} // namespace DIZ
