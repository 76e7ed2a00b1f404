// The rules and the transforms that PDF/A and PDF/X share.
#pragma once

#include "drunvexa/pdfout/standards.h"
#include "drunvexa/pdfout/standardscontent.h"

#include "transforms/framework/customtransform.h"

namespace DrunVexa {

class CStandardFiles;
class IOptionalContentFixerTransform;

// Throws errPDFA or errPDFX, whichever belongs to the version.
[[noreturn]] void throwIncompatible(ePDFVersion version, const CEDLString& what);

class CStandardRules : public IStandardRules {
public:
    CStandardRules(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                   const CPDFOutputOptions& options);
    ~CStandardRules() override;

    void extendChain(ITransformChain& chain) override;
    shared_ptr<DIZ::IDOMColorSpace> getGraySubstitute() const override { return m_graySubstitute; }
    void prepareForDocument(IDocument& document) override;
    void applyFormRules(IForm& form) override;
    void scanPage(const shared_ptr<IPage>& page) override;
    void applyTransforms(const shared_ptr<IPage>& page) override;
    void endPage(IPage&) override {}
    void endPages(CMetadataPacker& packer) override;
    bool settleClaims(DIZ::CPDFDocumentStorage&, DIZ::IXmp&) override { return false; }

protected:
    // These remove scripts and actions that run by themselves, and keep files and layers as far as the options and the
    // version allow.
    void applyCommonDocumentRules(CDocumentLevelMetadata& metadata, IPDFDictionary& catalog);
    void applyCommonPageRules(const shared_ptr<CPage>& page);
    // Takes away the catalog's own version, the form's fields for removed widgets, and whatever lies in other files.
    // Embedded files stay only if the options keep them.
    void applyCommonStorageRules(DIZ::CPDFDocumentStorage& storage) const;

    // Returns where the first jump leads among the action and those that follow it, or null. Jumps to pages that aren't
    // in the output don't count.
    static shared_ptr<IPDFObject> findDestination(const DIZ::CPDFDocumentStorage& storage,
                                                  const shared_ptr<IPDFObject>& action);
    // Links and bookmarks can still lead to the place of a jump, as they can name it without an action.
    static void removeAction(const DIZ::CPDFDocumentStorage& storage, IPDFDictionary& holder);

    static std::vector<shared_ptr<IPDFDictionary>> listAnnotations(const DIZ::CPDFDocumentStorage& storage);
    static std::vector<shared_ptr<IPDFDictionary>> listOutlineItems(DIZ::CPDFDocumentStorage& storage);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IAbort> m_abort;
    const CPDFOutputOptions& m_options;
    const ePDFVersion m_version;

private:
    void createStandardsTransforms();

    std::unique_ptr<CStandardFiles> m_files;
    // PDF/X-1a has no use for the rest.
    CContentStores m_stores;
    shared_ptr<ITransform> m_inkScanner;
    shared_ptr<IOptionalContentFixerTransform> m_alternateChooser;
    std::vector<shared_ptr<ITransform>> m_transforms; // They run in this order.
    shared_ptr<DIZ::IDOMColorSpace> m_graySubstitute;
};

std::unique_ptr<IStandardRules> createPDFARules(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                                const CPDFOutputOptions& options);
std::unique_ptr<IStandardRules> createPDFXRules(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                                const CPDFOutputOptions& options);

} // namespace DrunVexa
