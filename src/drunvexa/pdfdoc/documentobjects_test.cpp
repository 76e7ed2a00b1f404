// Embedded files and page labels, read and written.
#include "drunvexa/documentobjects.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/pagelabels.h"
#include "drunvexa/pdfdoc/testobjects.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

class DocumentObjects : public PDFObjectTest {
protected:
    // The content of each file is its own name, so a test can check the data without keeping it.
    // The relationship is a plain number to let a test pass one that doesn't exist.
    shared_ptr<IFileSpecAsEmbeddedData> file(const CEDLString& name,
                                             int32_t relationship = IFileSpecAsEmbeddedData::relationshipSource) {
        IFileSpecAsEmbeddedData::Data data;
        data.fileName = name;
        data.subtype = "text/plain";
        data.relationship = IFileSpecAsEmbeddedData::Relationship(relationship);
        data.stream = IInputStream::createFromMemory(factory, name.data(), int64_t(name.size()), true, false);
        return createInstance<IFileSpecAsEmbeddedData>(factory, IFileSpecAsEmbeddedData::classID, &data);
    }
    // A space follows each name, the last one too, so the expected strings end in a space.
    static CEDLString namesOf(IEmbeddedFiles& files) {
        CEDLString names;
        for (const auto& embedded : files.getEmbeddedFiles())
            names += embedded->getFileName() + ' ';
        return names;
    }
    // The store's root.
    shared_ptr<IPDFObjectStore> storeOf(std::string_view text) {
        const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::create(factory, 5);
        static_cast<CObjectStore&>(*store).setRoot(parse(text), store->newReference());
        return store;
    }
};

} // namespace

TEST_F(DocumentObjects, embeddedFilesStaySorted) {
    const shared_ptr<IEmbeddedFiles> files = IEmbeddedFiles::create(factory);
    // There are seven names, but "m" comes twice and is listed once. The accented name tests the
    // order beyond ASCII: it belongs between "n" and "z".
    for (const char* name : {"m", "b", "z", "a", "n", "m", "r\xc3\xa9sum\xc3\xa9"})
        files->addEmbeddedFile(file(name));
    // The relationship 9 has no name. The failed attempt must leave no entry, so "odd" is missing
    // from the list below.
    EXPECT_EQ(errorOf([&] { files->addEmbeddedFile(file("odd", 9)); }), errGeneral);
    // The names are read from a clone, which shows that the copied store holds the added files as
    // well.
    EXPECT_EQ(namesOf(*files->clone()), "a b m n r\xc3\xa9sum\xc3\xa9 z ");
    // Index 4 is the accented name, after a, b, m and n.
    const auto read = files->getEmbeddedFiles()[4];
    EXPECT_EQ(read->getSubtype(), "text/plain");
    EXPECT_EQ(read->getRelationship(), IFileSpecAsEmbeddedData::relationshipSource);
    EXPECT_EQ(IFileSpecAsEmbeddedData::getRelationshipByName("Source"), IFileSpecAsEmbeddedData::relationshipSource);
    EXPECT_EQ(errorOf([] { IFileSpecAsEmbeddedData::getRelationshipByName("None"); }), errGeneral);
    CEDLString data;
    IInputStream::readAllToString(dynamicCast<IInputStream>(read->getStream()), data);
    EXPECT_EQ(data, read->getFileName());
}

TEST_F(DocumentObjects, damagedDataHideNoFile) {
    const auto damaged = file("damaged");
    // The plain bytes of the name are passed off as deflated data. They don't decode, but that
    // shows only when somebody reads them.
    damaged->setStream(
        IInputStream::createFlateDecoder(factory, dynamicCast<IInputStream>(damaged->getStream()), false));
    const shared_ptr<IEmbeddedFiles> files = IEmbeddedFiles::create(factory);
    files->addEmbeddedFile(damaged);
    files->addEmbeddedFile(file("whole"));
    // Listing must not read the data, or the damaged file would hide itself or the one after it.
    EXPECT_EQ(namesOf(*files), "damaged whole ");
    const auto data = dynamicCast<IInputStream>(files->getEmbeddedFiles()[0]->getStream());
    CEDLString text;
    // The error reaches whoever reads the stream, and isn't turned into an empty file.
    EXPECT_EQ(errorOf([&] { IInputStream::readAllToString(data, text); }), errDeflate);
}

TEST_F(DocumentObjects, fileSpecificationsAreCompleted) {
    // The five entries differ in what they lack: "x" has an unknown relationship, "y" has no
    // embedded stream, "z" has a stream but no name, the fourth has a name outside ASCII, and the
    // last has only the DOS keys.
    const shared_ptr<IEmbeddedFiles> files = IEmbeddedFiles::create(
        factory, storeOf("<< /Names [(x) << /UF (notes) /EF << /F << >> stream(1) >> /AFRelationship /Odd >> "
                         "(y) << /F (plain) >> (z) << /EF << /UF << >> stream(2) >> >> "
                         "(\xc3\xa9) << /F (\xc3\xa9) /EF << /F << >> stream(3) >> >> "
                         "(\xc3\xb6) << /DOS (OLD.TXT) /EF << /DOS << >> stream(4) >> >>] >>"));
    // "y" is missing because it embeds nothing, and "z" because files without a name aren't
    // listed.
    EXPECT_EQ(namesOf(*files), "notes \u00e9 OLD.TXT ");
    files->normalizeFileSpecifications();
    // Completing gives "z" a name, so it appears in its place in the tree. "y" still has no data
    // and stays out.
    EXPECT_EQ(namesOf(*files), "notes embeddedfile \u00e9 OLD.TXT ");
    const auto completed = files->getEmbeddedFiles()[0];
    // The first file had no subtype and a relationship that isn't known. Both now read as the
    // defaults.
    EXPECT_EQ(completed->getSubtype(), "application/octet-stream");
    EXPECT_EQ(completed->getRelationship(), IFileSpecAsEmbeddedData::relationshipUnspecified);
}

TEST_F(DocumentObjects, labelsOfAFileCanBeChanged) {
    const auto labels = IPageLabels::create(factory, storeOf("<< /Nums [0 << /S /r >> 4 << /S /D >>] >>"));
    const shared_ptr<IPageLabel> label = IPageLabel::create();
    label->setPrefix("A");
    // Page 9 lies after the last range and gets one of its own. The label has only a prefix, so
    // neither a style nor a start value is written.
    labels->setPageLabel(9, label);
    EXPECT_EQ(labels->getPageLabelsDictionary()->hash(),
              parse("<< /Nums [0 << /S /r >> 4 << /S /D >> 9 << /P (A) >>] >>")->hash());
}

TEST_F(DocumentObjects, labelsAreWrittenInAsFewRangesAsTheyNeed) {
    // In the first case page 10 is to be 11, which counting from 1 on page 0 gives anyway, so
    // nothing is written. In the second the count restarts, which takes a range. In the third the
    // labels have no number, so the start value 7 changes nothing. In the fourth page 6 continues
    // from 4 to 5, and the pages before page 5 need a decimal range of their own.
    struct {
        struct {
            uint32_t page, style;
            const char* prefix;
            int32_t start;
        } labels[2];
        const char* written; // null: nothing
    } cases[] = {
        {{{0, 1, "", 1}, {10, 1, "", 11}}, nullptr},
        {{{0, 1, "", 1}, {10, 1, "", 1}}, "<< /Nums [0 << /S /D >> 10 << /S /D >>] >>"},
        {{{0, 0, "A-", 1}, {3, 0, "A-", 7}}, "<< /Nums [0 << /P (A-) >>] >>"},
        {{{5, 3, "", 4}, {6, 3, "", 5}}, "<< /Nums [0 << /S /D >> 5 << /S /r /St 4 >>] >>"},
    };
    for (const auto& c : cases) {
        // There is no store to begin with, so what is written comes from the labels set here
        // alone.
        const shared_ptr<IPageLabels> labels = IPageLabels::create(factory, nullptr);
        for (const auto& given : c.labels) {
            const shared_ptr<IPageLabel> label = IPageLabel::create();
            label->setStyle(ePageLabelStyle(given.style));
            label->setPrefix(given.prefix);
            label->setStartValue(given.start);
            labels->setPageLabel(given.page, label);
        }
        const shared_ptr<IPDFDictionary> written = labels->getPageLabelsDictionary();
        // The hashes are compared only if both sides exist. Otherwise both have to be null, so a
        // dictionary that is missing or not wanted fails the test.
        if (c.written && written)
            EXPECT_EQ(written->hash(), parse(c.written)->hash()) << c.written;
        else
            EXPECT_FALSE(c.written || written);
    }
}
