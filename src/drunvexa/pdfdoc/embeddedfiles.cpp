// Files that a document carries, and its article threads.
#include "drunvexa/documentobjects.h"

#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/text/unicode.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Keeps embedded files in a name tree whose root is the store's dictionary. Files are read from
// the tree at each call and not cached. The public methods take `m_lock` before they touch the
// store, and the private `normalize` relies on its caller for that.
class CEmbeddedFiles : public IEmbeddedFiles, public CObjectStoreDictImplementation {
public:
    // The lock is taken inside `getUpdatedObjectStore`. The clone works on a copied store, so
    // later additions to one don't show in the other.
    shared_ptr<IEmbeddedFiles> clone() override { return create(getFactory(), getUpdatedObjectStore()); }
    shared_ptr<IPDFObjectStore> getUpdatedObjectStore() override {
        CEDLLock lock(m_lock);
        return copyStore();
    }

    CEDLVector<shared_ptr<IFileSpecAsEmbeddedData>> getEmbeddedFiles() override {
        CEDLLock lock(m_lock);
        CEDLVector<shared_ptr<IFileSpecAsEmbeddedData>> files;
        walkNameTree(getDictionary(), [&](const CEDLString&, const shared_ptr<IPDFObject>& value) {
            const shared_ptr<IFileSpecAsEmbeddedData> file = readEmbeddedFile(
                getFactory(), value, [this](const shared_ptr<IPDFObject>& object) { return resolve(object); });
            // Entries that embed no file or have no name are passed over, so an index in the
            // result isn't an index in the tree.
            if (file && !file->getFileName().empty())
                files.push_back(file);
        });
        return files;
    }

    void addEmbeddedFile(const shared_ptr<IFileSpecAsEmbeddedData>& file) override {
        if (!file || file->getFileName().empty())
            throwError(errBadArguments);
        // Both checks come before the first change, so a file that is refused leaves the store as
        // it was.
        const auto data = dynamicCast<IInputStream>(file->getStream());
        if (!data)
            throwError(errUndefined);
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFDictionary> root = getDictionary();
        // An empty root has neither of the keys that make it a tree. It gets an empty list of kids
        // before the entry is inserted below.
        if (!root->get("Kids") && !root->get("Names")) {
            root->put("Kids", getStore()->addObject(IPDFArray::create(0)));
            markDirty(nullptr);
        }

        IEDLClassFactory* const factory = getFactory();
        const shared_ptr<IPDFStream> stream = IPDFStream::create(factory, data);
        stream->put("Type", IPDFName::create(factory, "EmbeddedFile"));
        if (!file->getSubtype().empty())
            stream->put("Subtype", IPDFName::create(factory, file->getSubtype()));
        const shared_ptr<IPDFDictionary> parameters = IPDFDictionary::create(factory);
        const auto putBytes = [](IPDFDictionary& dictionary, const char* key, const CEDLString& bytes) {
            // An empty value leaves its key out, so that no empty date or checksum is written.
            if (!bytes.empty())
                dictionary.put(key, IPDFString::create(bytes));
        };
        putBytes(*parameters, "CreationDate", file->getCreationDate());
        putBytes(*parameters, "ModDate", file->getModDate());
        putBytes(*parameters, "CheckSum", file->getCheckSum());
        // The integer object takes 32 bits. A size of 3,000,000,000 would turn negative in the
        // cast, so it is left out, as is a size of zero.
        if (file->getSize() > 0 && file->getSize() <= INT32_MAX)
            parameters->put("Size", IPDFInteger::create(int32_t(file->getSize())));
        stream->put("Params", parameters);
        // A stream in a PDF file has to be an object of its own. "F" and "UF" below share its
        // reference, so the data are stored once.
        const shared_ptr<IPDFReference> reference = getStore()->addObject(stream);

        const shared_ptr<IPDFDictionary> files = IPDFDictionary::create(factory);
        files->put("F", reference);
        files->put("UF", reference);
        const shared_ptr<IPDFDictionary> specification = IPDFDictionary::create(factory);
        specification->put("Type", IPDFName::create(factory, "Filespec"));
        CEDLString plainName = file->getFileName();
        // The plain name keeps only ASCII: a UTF-8 "résumé" becomes "rsum". The cast is needed
        // because `char` may be signed, and then no byte would reach 128. "UF" carries the full
        // name.
        std::erase_if(plainName, [](char c) { return uint8_t(c) >= 128; });
        specification->put("F", IPDFString::create(plainName));
        specification->put("UF", IPDFString::createTextString(file->getFileName()));
        specification->put("EF", files);
        // A relationship whose value is zero is left out.
        if (const auto relationship = file->getRelationship())
            specification->put("AFRelationship",
                               IPDFName::create(factory, IFileSpecAsEmbeddedData::getRelationshipName(relationship)));
        if (!file->getDescription().empty())
            specification->put("Desc", IPDFString::createTextString(file->getDescription()));
        // The entry goes into the tree last. An error while the specification is built therefore
        // leaves no half-made file in the list.
        insertNameTreeEntry(root, file->getFileName(), specification);
    }

    void normalizeFileSpecifications() override {
        CEDLLock lock(m_lock);
        // This has to come before the walk, so that the values collected are those that the tree
        // holds afterwards.
        numberNameTreeValues(getDictionary());
        std::vector<shared_ptr<IPDFDictionary>> specifications;
        // The specifications are collected first and changed after the walk, so the tree isn't
        // altered while it is being walked. Values that aren't dictionaries are left alone.
        walkNameTree(getDictionary(), [&](const CEDLString&, const shared_ptr<IPDFObject>& value) {
            if (const shared_ptr<IPDFDictionary> specification = asDictionary(value))
                specifications.push_back(specification);
        });
        for (const shared_ptr<IPDFDictionary>& specification : specifications)
            normalize(specification);
    }

private:
    void normalize(const shared_ptr<IPDFDictionary>& specification) {
        const PDFResolver resolve = [this](const shared_ptr<IPDFObject>& object) {
            return resolveIn(*getStore(), object);
        };
        // A specification that needed no completion isn't marked, and so doesn't count as changed.
        if (!completeFileSpecification(getFactory(), *specification, resolve))
            return;
        markDirty(specification);
        const shared_ptr<IPDFDictionary> files = getDictionaryEntry("EF", specification);
        // Completing may also change the embedded streams, for instance their subtype, so these
        // are marked besides the specification. Several keys may lead to the same stream, which is
        // then marked more than once.
        for (const char* key : fileNameKeys) {
            if (files->get(key))
                markDirty(getDictionaryEntry(key, files));
        }
    }
};

// Only holds the store of the article threads and hands it out. The pointer never changes, so it
// is read without a lock, but the store itself is shared with whoever asks for it.
class CThreads : public IThreads {
public:
    explicit CThreads(const shared_ptr<IPDFObjectStore>& store) : m_store(store) {}
    shared_ptr<IThreads> clone() override { return create(m_store->clone()); }
    const shared_ptr<IPDFObjectStore>& getObjectStore() const override { return m_store; }

private:
    const shared_ptr<IPDFObjectStore> m_store;
};

} // namespace

shared_ptr<IEmbeddedFiles> IEmbeddedFiles::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store) {
    shared_ptr<CEmbeddedFiles> files(new CRCObjectSingle<CEmbeddedFiles>);
    // The store may be null, and the collection then starts empty. This call has to come before
    // any other use of the object.
    files->setFactoryAndOptionalStore(factory, store);
    return files;
}

shared_ptr<IThreads> IThreads::create(const shared_ptr<IPDFObjectStore>& store) {
    // Unlike embedded files, threads can't start without a store, since `clone` uses it unchecked.
    if (!store)
        throwError(errUndefined);
    return new CRCObjectSingle<CThreads>(store);
}

} // namespace DrunVexa
