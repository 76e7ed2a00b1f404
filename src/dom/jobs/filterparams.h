// Reads the parameters of a filter from a job ticket: from the filter's own namespace, then from the pipeline's.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

class PValue;

// Each getter returns the default if there is no such parameter, or if it is of a kind that the getter can't convert.
class CFilterParams : public IEDLObject {
public:
    static constexpr CClassID classID{0x727063a0, 0x5a844a08, 0x9d3b276e, 0x514e6b51};

    CFilterParams();
    ~CFilterParams() override;
    const CClassID& getClassID() const override { return classID; }

    void setSource(const CEDLString& namespaceURI, const shared_ptr<IDOMJobTkContent>& content);
    // Reads from the ticket of the page model's content root. If there is none, the previous source is kept.
    void setSourceFromDOM(const CEDLString& namespaceURI, const shared_ptr<IDOM>& dom);

    bool hasParameter(const CEDLString& name) const;
    int32_t getInt(const CEDLString& name, int32_t defaultValue) const;
    double getDouble(const CEDLString& name, double defaultValue) const;
    bool getBool(const CEDLString& name, bool defaultValue) const;
    CEDLString getString(const CEDLString& name, const CEDLString& defaultValue) const;
    CEDLWString getWideString(const CEDLString& name, const CEDLWString& defaultValue) const;
    void* getPointer(const CEDLString& name, void* defaultValue) const;
    shared_ptr<IEDLObject> getObject(const CEDLString& name, const shared_ptr<IEDLObject>& defaultValue) const;

private:
    PValue find(const CEDLString& name) const; // Returns an empty value if there is no such parameter.

    CEDLString m_namespaceURI;
    shared_ptr<IDOMJobTkContent> m_content;
};

} // namespace DIZ
