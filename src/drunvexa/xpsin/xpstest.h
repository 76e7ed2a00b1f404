// For the tests of XPS: packages made from markup strings, opened and drawn through the SDK.
#pragma once

#include "drunvexa/drunrender.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/xpsin/xpsinput.h"

#include "common/xpspackage/packageparts.h"
#include "common/xpspackage/xpsnames.h"
#include "common/zip/zip.h"
#include "controller/streams/teststreams.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/dompage.h"

#include <map>

namespace DrunVexa {

// The parts of a package by their names. The documents are /1/doc.fdoc and so on, with pages /1/1.fpage and so on.
class TestPackage {
public:
    using Pages = std::vector<CEDLString>; // Each string is the content of a page.

    // Two documents with two pages and one page give /1/1.fpage, /1/2.fpage, /1/doc.fdoc,
    // /2/1.fpage, /2/doc.fdoc and /seq.fdseq, besides the content types and the relationships of
    // the package.
    explicit TestPackage(const std::vector<Pages>& documents, bool openXps = false)
        : flavour(DIZ::xpsFlavour(openXps)), xmlns(" xmlns='" + flavour.documentNamespace->text + "'") {
        addContentTypes();
        relate("/", flavour.startPart->text, "seq.fdseq");
        CEDLString references;
        for (size_t d = 0; d < documents.size(); ++d) {
            const CEDLString folder = "/" + std::to_string(d + 1) + "/";
            CEDLString pages;
            for (size_t p = 0; p < documents[d].size(); ++p) {
                const CEDLString name = std::to_string(p + 1) + ".fpage";
                parts[folder + name] = page(documents[d][p]);
                // The source is relative, so 1.fpage in /1/doc.fdoc leads to /1/1.fpage.
                pages += "<PageContent Source='" + name + "'/>";
            }
            parts[folder + "doc.fdoc"] = "<FixedDocument" + xmlns + ">" + pages + "</FixedDocument>";
            // The part is stored as doc.fdoc. Names of parts are compared without regard to case,
            // so each package made here also checks that the input does so.
            references += "<DocumentReference Source='" + folder + "DOC.fdoc'/>";
        }
        parts["/seq.fdseq"] = "<FixedDocumentSequence" + xmlns + ">" + references + "</FixedDocumentSequence>";
    }
    static TestPackage ofPage(const CEDLString& content) { return TestPackage({Pages{content}}); }

    // Declares the prefixes x for keys, mc for Markup Compatibility, k for the known namespace and u for an unknown
    // one.
    CEDLString namespaces() const {
        // The prefix k stands for the same namespace as the default one, so a test can write an
        // element either way and expect the same result.
        return xmlns + " xmlns:k='" + flavour.documentNamespace->text + "' xmlns:u='urn:unknown' xmlns:x='" +
               flavour.resourceKeyNamespace->text + "' xmlns:mc='" + DIZ::xpsnamespace::markupCompatibility + "'";
    }
    // `attributes` replaces the default size instead of adding to it, so a test that passes its
    // own must repeat Width and Height if the page is to have them.
    CEDLString page(const CEDLString& content, const CEDLString& attributes = "Width='40' Height='40'") const {
        return "<FixedPage" + namespaces() + " xml:lang='en' " + attributes + ">" + content + "</FixedPage>";
    }
    // `more` goes into the element unescaped, as further attributes.
    void relate(const CEDLString& source, const CEDLString& type, const CEDLString& target, const char* more = "") {
        const CEDLString end = "</Relationships>";
        CEDLString& rels = parts[DIZ::xpsRelsPartName(source)];
        // Looking the part up has created it empty, so the first relationship of a source writes
        // the frame and later ones find it there.
        if (rels.empty())
            rels = CEDLString("<Relationships xmlns='") + DIZ::xpsnamespace::relationships + "'>" + end;
        // Inserts just before the closing tag, which keeps the relationships in the order of the
        // calls.
        rels.insert(rels.size() - end.size(),
                    "<Relationship Id='r' Type='" + type + "' Target='" + target + "' " + more + "/>");
    }

    // Must stay declared before `xmlns`, whose initializer reads it.
    const DIZ::XPSFlavour& flavour;
    const CEDLString xmlns;
    // Open to tests, which may change, add or remove parts before packing. The map sorts them by
    // name, and they are packed in that order.
    std::map<CEDLString, CEDLString> parts;

private:
    void addContentTypes() {
        using namespace DIZ::xpscontenttype;
        // A part gets its type from its extension alone. One with an extension that isn't listed
        // has no content type unless the test adds it to the content types itself.
        const char* const types[][2] = {{"rels", relationships},
                                        {"fdseq", fixedDocumentSequence},
                                        {"fdoc", fixedDocument},
                                        {"fpage", fixedPage},
                                        {"dict", resourceDictionary},
                                        {"struct", documentStructure},
                                        {"core", coreProperties},
                                        {"ticket", printTicket},
                                        {"icc", colorProfile},
                                        {"png", png},
                                        {"otf", font}};
        CEDLString& text = parts[DIZ::xpsContentTypesPartName];
        text = CEDLString("<Types xmlns='") + DIZ::xpsnamespace::contentTypes + "'>";
        for (const auto& [extension, type] : types)
            text += CEDLString("<Default Extension='") + extension + "' ContentType='" + type + "'/>";
        text += "</Types>";
    }
};

// The helpers build on each other: `pack` makes the bytes of an archive, `open` reads them through
// the input, `firstPage` fetches the content of a page and `draw` turns it into pixels.
class XPSTest : public testing::Test {
protected:
    using Members = std::vector<std::pair<CEDLString, CEDLString>>;

    shared_ptr<DIZ::IRAInputStream> memory(const CEDLString& bytes) {
        return DIZ::IInputStream::createFromMemory(root.get(), bytes.data(), int64_t(bytes.size()), true, false);
    }
    // Taking a list rather than a map lets a test choose the order of the members or repeat a
    // name.
    CEDLString pack(const Members& members, bool compress = true) {
        DIZ::CIORAMemoryStreamClassParams params;
        const auto file = DIZ::makeStream<DIZ::IRAInputOutputStream>(root.get(), params);
        file->open();
        const auto zip = DIZ::IZip::create(root, file);
        zip->setIncremental(true); // the file stays open
        for (const auto& [name, content] : members)
            zip->addStream(name, memory(content), false, compress);
        // The archive has to be complete before it is read back, and writing has left the position
        // behind its start.
        zip->commit();
        file->seek(0);
        return DIZ::readOn(*file, 65536);
    }
    CEDLString pack(const TestPackage& package) { return pack(Members(package.parts.begin(), package.parts.end())); }

    shared_ptr<IXPSInput> input(eFormat format = eFormatXPS) {
        return DIZ::dynamicCast<IXPSInput>(IInput::create(root, format));
    }
    shared_ptr<IDocumentAssembly> open(const TestPackage& package) {
        return input()->open(shared_ptr<DIZ::IInputStream>(memory(pack(package))));
    }
    // Needs a package with at least one document that has a page.
    shared_ptr<DIZ::IDOMFixedPage> firstPage(const TestPackage& package) {
        return open(package)->getDocument(0)->getPage(0)->getContent();
    }

    struct Picture {
        uint32_t width;
        std::vector<uint8_t> samples;
        // Returns the pixel as 0xRRGGBB.
        uint32_t at(uint32_t x, uint32_t y) const {
            // The samples lie row by row, three bytes to a pixel. In a picture 40 wide, the pixel
            // at (2, 1) starts at 3 * (1 * 40 + 2) = 126. Nothing checks the range, so x and y
            // must lie inside the picture.
            const uint8_t* pixel = &samples[3 * (y * width + x)];
            return uint32_t(pixel[0] << 16 | pixel[1] << 8 | pixel[2]);
        }
    };
    // Draws the page with one pixel for each unit.
    Picture draw(const shared_ptr<DIZ::IDOMFixedPage>& page) {
        DIZ::CRenderParameters parameters;
        parameters.colorSpace = DIZ::IDOMColorSpaceDeviceRGB::create(root.get());
        parameters.rectangle = {0, 0, page->getWidth(), page->getHeight()};
        // A fraction of a unit is cut off, so a page 40.5 wide gives 40 pixels to a row.
        parameters.width = uint32_t(page->getWidth());
        parameters.height = uint32_t(page->getHeight());
        Picture picture{parameters.width, std::vector<uint8_t>(3 * parameters.width * parameters.height)};
        std::vector<DIZ::CFrameBufferInfo> planes;
        // The three planes share one buffer: each starts at its own channel, steps 3 bytes to the
        // next pixel and, at a width of 40, 120 bytes to the next row.
        for (int channel = 0; channel < 3; ++channel)
            planes.push_back({picture.samples.data() + channel, 0, int32_t(3 * picture.width), 3});
        // Made at the first drawing and kept for the later ones of the same test.
        if (!renderer)
            renderer = IDrunRenderer::create(root);
        renderer->renderToFrameBuffers(page, parameters, planes);
        return picture;
    }

    // Declared before the renderer, so it is destroyed after it.
    shared_ptr<CDrunVexa> root = getRoot(IDrunVexa::create());
    shared_ptr<IDrunRenderer> renderer;
};

} // namespace DrunVexa
