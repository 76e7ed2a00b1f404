#include "drunvexa/outputfile.h"

#include "controller/edlerror.h"
#include "controller/streams/opensourcefiles.h"
#include "platform/file.h"

#include <cerrno>

using namespace DIZ;

namespace DrunVexa {

namespace {

[[noreturn]] void throwCannotWrite(const CEDLString& path) {
    throwError(errOpenForWrite, path + " (" + platform::system_error_text(errno) + ")");
}

} // namespace

COutputFile::COutputFile(IEDLClassFactory* factory, const CEDLString& path) : m_path(path) {
    if (isOpenSourceFile(path))
        throwError(errFileInUse, path);
    if (!platform::is_special_file(path)) {
        const size_t slash = path.rfind('/');
        m_temporary =
            platform::make_unique_file(slash == path.npos ? "." : path.substr(0, slash + 1), ".vexa", ".part", true);
        if (m_temporary.empty())
            throwCannotWrite(path);
    }
    m_stream = IOutputStream::createToFile(factory, getTemporaryPath(), false);
}

COutputFile::~COutputFile() {
    if (!m_temporary.empty())
        platform::remove_file(m_temporary);
}

void COutputFile::commit() {
    if (m_stream->isOpen()) {
        if (!m_stream->flush())
            throwError(errWrite);
        m_stream->close();
    }
    if (!m_temporary.empty() && !platform::rename_file(m_temporary, m_path))
        throwCannotWrite(m_path);
    m_temporary.clear();
}

} // namespace DrunVexa
