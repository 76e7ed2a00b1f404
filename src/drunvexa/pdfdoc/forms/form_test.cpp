// Forms: taken out of files, what fields and widgets say, and what becomes of them when pages move.
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/document.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/packing/documentunpacker.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/packing/pageunpacker.h"
#include "drunvexa/pdfdoc/testobjects.h"

#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domoutline.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

using Texts = IFieldEntries::Texts;

// Each test writes a small file as text, unpacks it with open and then compares the form's tree,
// as treeOf spells it, before and after changes to fields, widgets or pages.
class Forms : public PDFObjectTest {
protected:
    // A document as if read from the file.
    struct File {
        shared_ptr<CDocumentLevelMetadata> metadata;
        shared_ptr<CDoc> document{new CRCObjectSingle<CDoc>};
        // These are in the order of the file. With twoPages, the first is object 3 and the second
        // is object 4.
        std::vector<shared_ptr<IPage>> pages;
    };
    // Far references pair an object's number with the identity of its file. A test that opens two
    // files gives the second another identity, since both use numbers such as 1 and 5 or 20
    // freely.
    File open(std::string_view text, int64_t identity = 77) {
        const shared_ptr<TestObjectSource> source(new CRCObjectSingle<TestObjectSource>(factory, text));
        File file;
        file.metadata = CDocumentLevelMetadata::create(root);
        CDocumentObjectUnpacker unpacker(root, nullptr, createInstance<IDOMCatalog>(factory, classid::CDOMCatalog),
                                         identity);
        // The document comes before its pages, because each page unpacker below is handed this
        // metadata.
        unpacker.unpackForDrawing(*file.metadata, source);
        unpacker.unpackRest(*file.metadata, source);
        for (uint32_t i = 0; i < source->getPageCount(); ++i) {
            const shared_ptr<CPageLevelMetadata> metadata = CPageLevelMetadata::create(root);
            // The pages in the texts name no size. The height of 792 matters, as rectangles are
            // measured from the top of the page once they are read.
            metadata->boxes.mediaBox = {0, 0, 612, 792};
            CPageObjectUnpacker(root, nullptr, source, file.metadata, identity).unpack(i, *metadata);
            const shared_ptr<IPage> page = IPage::create(root);
            // Annotations keep the order of the page's list, so that widget can find them by their
            // index there.
            for (const shared_ptr<IAnnotation>& annotation : metadata->annotations)
                page->addAnnotation(annotation);
            file.pages.push_back(page);
        }
        file.document->initFromPages(root, nullptr, file.metadata, file.pages);
        return file;
    }
    // An index that the page lacks throws, while an annotation of another kind gives null.
    static shared_ptr<IWidgetAnnotation> widget(const File& file, uint32_t page, uint32_t index = 0) {
        return dynamicCast<IWidgetAnnotation>(file.pages[page]->getAnnotations().at(index));
    }
    // "name(widgets; kids)"
    static CEDLString treeOf(IFieldHolder& holder) {
        // The count has only the holder's own widgets, not those of the fields below. "1 a(1
        // b(1))" is a form with one widget of its own and a field a, which has one widget and a
        // field b with another one.
        CEDLString tree = std::to_string(holder.getWidgets().size());
        for (const shared_ptr<IFormField>& field : holder.getFields())
            tree += " " + field->getPartialName() + "(" + treeOf(*field) + ")";
        return tree;
    }
};

// Fields 20 (a) and 21 (b) name each other as kids, and the form's list has 20 twice and a 7 that
// doesn't exist. Widget 30 belongs to a and 32 to b, 31 is field and widget in one, and no field
// has 33. The 7 that 32 gives as its quadding is out of range. Several tests count on these
// oddities, so a change here alters the trees they expect.
constexpr std::string_view twoPages =
    "1 0 obj << /AcroForm << /Fields 9 0 R /DA (/F 9 Tf) /CO [21 0 R] >> >> endobj "
    "3 0 obj << /Type /Page /Annots [30 0 R 31 0 R 33 0 R] >> endobj 4 0 obj << /Type /Page /Annots [32 0 R] >> endobj "
    "9 0 obj [20 0 R 31 0 R 7 0 R 20 0 R] endobj "
    "20 0 obj << /T (a) /FT /Btn /Q 2 /Kids [30 0 R 21 0 R] >> endobj "
    "21 0 obj << /T (b) /Parent 20 0 R /V /On /Kids [32 0 R 20 0 R] >> endobj "
    "30 0 obj << /Subtype /Widget /Parent 20 0 R /Rect [9 18 27 48] /A << /S /ResetForm /Fields [21 0 R] >> >> endobj "
    "31 0 obj << /Subtype /Widget /T (c) /FT /Tx /V (text) /Rect [0 0 1 1] >> endobj "
    "32 0 obj << /Subtype /Widget /Parent 21 0 R /Rect [0 0 1 1] /Q 7 >> endobj "
    "33 0 obj << /Subtype /Widget /Rect [0 0 1 1] >> endobj "
    "trailer << /Root 1 0 R >>";

} // namespace

TEST_F(Forms, widgetsInheritFromTheirFields) {
    const File file = open(twoPages);
    IForm& form = *file.metadata->form;
    // Fields that lie below themselves or in two places are read once.
    EXPECT_EQ(treeOf(form), "1 a(1 b(1))");
    // Points become 96ths of an inch, and the top is measured downwards: 9 * 4/3 = 12, (792 - 48)
    // * 4/3 = 992, and the size of 18 by 30 becomes 24 by 40.
    EXPECT_EQ(file.pages[0]->getAnnotations()[0]->getRect(), (Rect{12, 992, 24, 40}));

    // Widget 32 has none of these entries in a usable form. Its value comes from b, its type and
    // quadding from a, two levels up, and its default appearance from the form itself.
    const auto below = widget(file, 1);
    EXPECT_EQ(form.getFieldType(below), IFieldEntries::eButton);
    EXPECT_EQ(form.getValue(below), Texts{"On"});
    EXPECT_EQ(form.getQuadding(below), IFieldEntries::eRight);
    EXPECT_EQ(form.getDefaultAppearance(below), "/F 9 Tf");
    EXPECT_EQ(form.getValue(widget(file, 0, 1)), Texts{"text"});
    // What a field of the middle says holds for those below, too.
    const shared_ptr<IFormField> outer = form.getFields()[0], inner = outer->getFields()[0];
    outer->setDefaultValue("Off");
    EXPECT_EQ(form.getValue(inner), Texts{"On"});
    EXPECT_EQ(form.getDefaultValue(inner), Texts{"Off"});
    EXPECT_EQ(form.getDefaultValue(below), Texts{"Off"});
    // Widget 33 is on the page, but neither the form nor a field lists it, which is an error here
    // and not an empty answer.
    EXPECT_EQ(errorOf([&] { form.getFieldType(widget(file, 0, 2)); }), errWidgetNotFound);
    // The path runs from the outermost field inwards: first a, then b. That is why the parents of
    // path[1] are just path[0].
    const IForm::Fields path = form.getParentFields(below->getReference());
    ASSERT_EQ(path.size(), 2u);
    EXPECT_EQ(form.getParentFields(path[1]), IForm::Fields{path[0]});
    // A loop can't be made later, either.
    EXPECT_EQ(errorOf([&] { path[1]->addField(path[0]); }), errBadArguments);

    // Fields stay with the document: a page's widget names them.
    const auto parent = [&](uint32_t page) {
        // This reads the raw dictionary, since the getters of the form would hide how the parent
        // is stored.
        return dynamic_cast<CObjectStoreDictImplementation&>(*widget(file, page)).getDictionary()->get("Parent");
    };
    const auto reference = dynamicCast<IPDFFarReference>(parent(1));
    ASSERT_TRUE(reference);
    EXPECT_EQ(reference->getValue().reference, ref(21));
}

TEST_F(Forms, fieldsSayWhatTheyWereTold) {
    const File file = open(twoPages);
    // One is a field without a widget's entries, the other a widget that is a field itself. Both
    // have to behave alike through the same interface.
    IFieldEntries& button = *file.metadata->form->getFields()[0];
    IFieldEntries& text = *widget(file, 0, 1);
    const auto entry = [](IFieldEntries& field, const char* key) {
        return dynamic_cast<CObjectStoreDictImplementation&>(field).getObject(key);
    };
    for (IFieldEntries* field : {&button, &text}) {
        // The second value has several texts and a letter beyond ASCII, so it tests lists and the
        // conversion from and to UTF-8.
        for (const Texts& value : {Texts{"Off"}, Texts{"one", "\xc3\xa9"}}) {
            field->setValue(value);
            EXPECT_EQ(field->getValue(), value);
        }
        field->setValue("Off");
        // The field type decides how the same text is stored: the state of a button is a name, the
        // content of a text field a string.
        EXPECT_EQ(entry(*field, "V")->getType(), field == &button ? ePDFName : ePDFString);
        // This takes the value away altogether, which differs from having an empty text.
        field->setValue({});
        EXPECT_FALSE(field->getValue());
        // The euro sign and the accented letters have to survive, and so does the empty half of
        // the second pair.
        const IFieldEntries::Options options{{"\xe2\x82\xac 5", "five"}, {"r\xc3\xa9sum\xc3\xa9", ""}};
        field->setOptions(options);
        EXPECT_EQ(field->getOptions(), options);
        // Field a came with a quadding of 2 in the file, so this shows that the field's own entry
        // goes away.
        field->setQuadding(std::nullopt);
        EXPECT_FALSE(field->getQuadding());
        field->setQuadding(IFieldEntries::eCentred);
        EXPECT_EQ(field->getQuadding(), IFieldEntries::eCentred);
        // With its top bit set, this is -2147483647 as a signed 32-bit number. It must still come
        // back as the unsigned value that was set.
        field->setFieldFlags(0x80000001);
        EXPECT_EQ(field->getFieldFlags(), 0x80000001);
        field->setPartialName("r\xc3\xa9sum\xc3\xa9");
        field->setAlternateName("spoken");
        field->setDefaultValue("Off");
        field->setDefaultAppearance("/F 12 Tf");
        EXPECT_EQ(field->getPartialName() + field->getAlternateName(), "r\xc3\xa9sum\xc3\xa9spoken");
        EXPECT_EQ(field->getDefaultValue(), Texts{"Off"});
        EXPECT_EQ(field->getDefaultAppearance(), "/F 12 Tf");
        field->removeActions();
        EXPECT_FALSE(entry(*field, "A"));
    }
}

// Viewers that draw a field anew may go by its rich text, and by the places and the very bytes of the chosen options.
TEST_F(Forms, aNewValueIsToldInEachWay) {
    // The SDK itself writes such text in bytes.
    const std::string b("(\xfe\xff\0b)", 6), c("(\xfe\xff\0c)", 6);
    // The length of 6 given for b and c keeps the zero byte within their UTF-16 text, where a
    // plain C string would end. The second option is a pair, whose first text is the value and
    // whose second is only shown.
    const File file =
        open("1 0 obj << /AcroForm << /Fields [2 0 R 3 0 R] >> >> endobj "
             "2 0 obj << /FT /Ch /T (list) /V (a) /I [0] /Opt [(a) [" +
             b + " (Shown)] " + c +
             "] >> endobj "
             "3 0 obj << /FT /Tx /T (rich) /V (old) /RV (<p>old</p>) >> endobj trailer << /Root 1 0 R >>");
    const IForm::Fields fields = file.metadata->form->getFields();
    const auto entry = [&](size_t field, const char* key) {
        return dynamic_cast<CObjectStoreDictImplementation&>(*fields[field]).getObject(key);
    };
    // Equal hashes stand for equal objects here, so a string doesn't pass for an array of one
    // string, nor "c" in plain bytes for "c" in UTF-16.
    const auto isStored = [&](const char* key, const std::string& text) {
        const shared_ptr<IPDFObject> value = entry(0, key);
        return value && value->hash() == PDFText(factory, text).read()->hash();
    };
    // The values keep the order they were given in, while their places are sorted: c is at 2 and a
    // at 0, which gives [0 2]. The bytes of c are those of the option.
    fields[0]->setValue(Texts{"c", "a"});
    EXPECT_TRUE(isStored("V", "[" + c + " (a)]") && isStored("I", "[0 2]"));
    // A single value is stored as a string without an array around it.
    fields[0]->setValue("b");
    EXPECT_TRUE(isStored("V", b) && isStored("I", "[1]"));
    // No option has this text, so the old place has to go, or it would still point to b.
    fields[0]->setValue("typed");
    EXPECT_TRUE(isStored("V", "(typed)") && !entry(0, "I"));

    // Setting the value that is already there keeps the rich text, as the two still agree. Only
    // another value drops it.
    fields[1]->setValue("old");
    EXPECT_TRUE(entry(1, "RV"));
    fields[1]->setValue("new");
    EXPECT_FALSE(entry(1, "RV"));
}

TEST_F(Forms, searchesFollowChangesOfTheTree) {
    const File file = open(twoPages);
    IForm& form = *file.metadata->form;
    const shared_ptr<IAnnotationReference> below = widget(file, 1)->getReference();
    const shared_ptr<IFormField> outer = form.getFields()[0], inner = outer->getFields()[0];
    ASSERT_TRUE(form.hasWidget(below));
    IForm::Fields path;
    // The path has just the fields between the holder and the widget, so outer itself isn't in it.
    EXPECT_TRUE(outer->hasWidget(below, &path));
    EXPECT_EQ(path, IForm::Fields{inner});

    // The form was searched before this, so an answer remembered from then would show up as a
    // failure below.
    outer->removeField(inner);
    EXPECT_FALSE(form.hasWidget(below));
    form.addField(inner);
    EXPECT_EQ(form.getParentFields(below), IForm::Fields{inner});
    EXPECT_TRUE(form.hasFieldNamed("b"));
    inner->setPartialName("d");
    EXPECT_FALSE(form.hasFieldNamed("b"));
    // The form already has this field, and a copy counts as a duplicate. The refusal must leave
    // the field in place, as the next check shows.
    EXPECT_EQ(errorOf([&] { form.addField(inner->clone()); }), errDuplicateField);

    EXPECT_TRUE(form.hasField(inner));

    const shared_ptr<IWidgetAnnotation> shown = widget(file, 1);
    inner->removeWidget(shown);
    EXPECT_FALSE(form.hasWidget(shown));
    outer->addWidget(shown);
    EXPECT_EQ(form.getParentFields(shown), IForm::Fields{outer});
    // The types of these nulls pick the overload, and the error depends on it: a null widget is
    // refused differently when added and when searched for.
    EXPECT_EQ(errorOf([&] { outer->addWidget(shared_ptr<IWidgetAnnotation>()); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { form.hasWidget(shared_ptr<IWidgetAnnotation>()); }), errUndefined);
    EXPECT_EQ(errorOf([&] { form.hasWidget(shared_ptr<IAnnotationReference>()); }), errBadArguments);

    outer->clearWidgets();
    EXPECT_FALSE(form.hasWidget(shown));
    // The copy lies below a while the field itself stays at the top of the form. Clearing a's
    // fields drops only the copy, so d is still in the tree.
    outer->addField(inner->clone());
    outer->clearFields();
    form.clearWidgets();
    EXPECT_EQ(treeOf(form), "0 a(0) d(0)");
    form.clearFields();
    EXPECT_FALSE(form.hasField(inner));
    EXPECT_FALSE(form.hasFieldNamed("a"));
}

TEST_F(Forms, fieldsFollowTheirPages) {
    const File source = open(twoPages);
    const File other = open("1 0 obj << /AcroForm << /Fields [5 0 R] >> >> endobj 5 0 obj << /T (a) >> endobj "
                            "trailer << /Root 1 0 R >>",
                            78);
    CDoc& document = *other.document;
    const auto tree = [&] { return treeOf(*document.getForm()); };
    // The other form has a field a already, so the one that comes along gets a new name. It brings
    // only the widgets of the appended page, hence the 0 for its own.
    document.appendPage(source.pages[1], source.document);
    const CEDLString newName = document.getForm()->getFields()[1]->getPartialName();
    EXPECT_EQ(newName.size(), 36u);
    EXPECT_EQ(tree(), "0 a(0) " + newName + "(0 b(1))");
    // Widget 30 joins the field that came with the first page instead of bringing that field
    // again. Widgets 31 and 33 stand directly in the form, which makes 2.
    document.appendPage(source.pages[0], source.document);
    EXPECT_EQ(tree(), "2 a(0) " + newName + "(1 b(1))");
    EXPECT_EQ(treeOf(*source.metadata->form), "1 a(1 b(1))");
    EXPECT_EQ(errorOf([&] { document.appendPage(source.pages[0], source.document); }), errDuplicateWidget);

    CObjectStoreList stores;
    const shared_ptr<IPDFObjectStore> written = document.getForm()->prepareStoreForWriting(stores);
    // Each of the three fields has a store, and outer ones come before those below them: a, the
    // renamed field, then b. The list of the form has four entries, two fields and two widgets.
    ASSERT_EQ(stores.size(), 3u);
    EXPECT_EQ(asDictionary(stores[2]->getRoot())->get("Parent")->hash(), stores[1]->getRootReference()->hash());
    EXPECT_EQ(dynamicCast<IPDFArray>(asDictionary(written->getRoot())->get("Fields"))->getLength(), 4u);

    // The widgets leave with their page, but the fields stay, even those left without widgets of
    // their own.
    document.removePage(source.pages[0]);
    EXPECT_EQ(tree(), "0 a(0) " + newName + "(0 b(1))");

    const shared_ptr<IDocument> plain = IDocument::create(root);
    plain->appendPage(IPage::create(root));
    EXPECT_FALSE(plain->getForm());
    // Without the source document the fields above widget 32 don't come along. The widget stands
    // directly in a form that is made only now, as the empty page needed none.
    plain->appendPage(source.pages[1]);
    EXPECT_EQ(treeOf(*plain->getForm()), "1");
}
