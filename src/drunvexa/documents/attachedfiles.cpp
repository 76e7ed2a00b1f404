#include "drunvexa/attachedfiles.h"

#include "drunvexa/annotation.h"
#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

using namespace DIZ;

namespace DrunVexa {

void reportFilesOf(IDocument& document) {
    for (const shared_ptr<IFileSpecAsEmbeddedData>& file : document.getEmbeddedFiles())
        reportLoss(lossAttachedFile, file->getFileName());
}

void reportFileOf(IAnnotation& annotation) {
    if (annotation.getType() != IAnnotation::eFileAttachment)
        return;
    const shared_ptr<IPDFObjectStore> store = annotation.getObjectStore();
    const PDFResolver resolve = [&](const shared_ptr<IPDFObject>& object) { return resolveIn(*store, object); };
    const shared_ptr<IPDFDictionary> entries = asDictionary(store->getRoot());
    const shared_ptr<IPDFDictionary> file = entries ? asDictionary(resolve(entries->get("FS"))) : nullptr;
    if (file && file->get("EF"))
        reportLoss(lossAttachedFile, readFileName(*file, resolve));
}

} // namespace DrunVexa
