// Keeps the lists of associated files (/AF) in step with what becomes of a document's embedded files.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

#include "transforms/framework/customtransform.h"

namespace DrunVexa {

// It does nothing until one of the two first calls finds a document that has embedded files.
class CStandardFiles : private ICustomTransform::IImplementation {
public:
    CStandardFiles(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort);
    ~CStandardFiles() override;

    // The files leave the document, and the lists lose them.
    void stripEmbeddedFiles(CDocumentLevelMetadata& metadata);
    // The files that any list names are gathered: the others will have to be associated with the document.
    void collectAssociatedFiles(CDocumentLevelMetadata& metadata);
    // Treats the lists of the page, and those of its annotations, forms, images and marked content.
    void applyToPage(const shared_ptr<IPage>& page);

    // Returns the files that were gathered, or null.
    const shared_ptr<IPDFObjectStore>& getAssociatedFiles() const { return m_associatedFiles; }

private:
    void applyToDocument(CDocumentLevelMetadata& metadata);
    void applyToRoot(IPDFObjectStore& store);
    // Both return a changed copy, or null when there is nothing to change.
    shared_ptr<IPDFArray> applyToList(IPDFObjectStore& store, const shared_ptr<IPDFObject>& list);
    shared_ptr<IPDFObject> applyToDictionary(const shared_ptr<IPDFObject>& dictionary);

    void transformAnnotation(IImplementation* generic, Ref<IAnnotation> annotation) override;
    Node transformGroup(IImplementation* generic, Ref<DIZ::IDOMGroup> group, bool& changed, bool descend,
                        const State& state) override;
    Node transformForm(IImplementation* generic, Ref<DIZ::IDOMForm> form, bool& changed, bool descend,
                       const State& state) override;
    Brush transformImageBrush(IImplementation* generic, Ref<DIZ::IDOMImageBrush> brush, const State& state) override;

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<ITransform> m_transform;
    shared_ptr<IPDFObjectStore> m_embeddedFiles;
    shared_ptr<IPDFObjectStore> m_associatedFiles; // This is null when the files are stripped.
    shared_ptr<IPDFObjectStore> m_pageStore;
};

} // namespace DrunVexa
