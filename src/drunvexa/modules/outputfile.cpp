#include "drunvexa/outputfile.h"

#include "controller/edlerror.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/text/textencoding.h"
#include "platform/file.h"

#include <cerrno>

using namespace DIZ;

namespace DrunVexa {

namespace {

[[noreturn]] void throwCannotWrite(const CEDLString& path) {
    throwError(errOpenForWrite, repairUtf8(path + " (" + platform::system_error_text(errno) + ")"));
}

} // namespace

COutputFile::COutputFile(const shared_ptr<IDrunVexa>& root, const CEDLString& path)
    : m_tempStore(root->getTempStore()), m_refusedWrites(m_tempStore->countRefusedWrites()), m_path(path) {
    if (isOpenSourceFile(path))
        throwError(errFileInUse, repairUtf8(path));
    if (!platform::is_special_file(path) && !m_pending.create(path))
        throwCannotWrite(path);
    m_stream = IOutputStream::createToFile(root.get(), getTemporaryPath(), false);
}

void COutputFile::commit() {
    if (m_stream->isOpen()) {
        if (!m_stream->flush())
            throwError(errWrite);
        m_stream->close();
    }
    m_tempStore->requireNoRefusalsSince(m_refusedWrites);
    if (!m_pending.path().empty() && !m_pending.publish())
        throwCannotWrite(m_path);
}

} // namespace DrunVexa
