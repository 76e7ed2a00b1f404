/*
 * Pairs the class ID of each stream record with the function that makes its stream, so that a
 * factory can register them all from one constant table.
 */
#include "controller/streams/streamclasses.h"

namespace DIZ {

template<class Params> static constexpr CClassRow row{Params::classID, Params::create};

std::span<const CClassRow> streamClasses() {
    // The table is static, so the returned span stays valid after the call. A new record needs a
    // row here.
    static constexpr CClassRow rows[] = {
        row<CUserStreamWriteParams>,       row<CUserStreamReadParams>,        row<CRAUserStreamReadParams>,
        row<CZipOutputStreamParams>,       row<CFlateInputStreamParams>,      row<CInputMemoryParams>,
        row<CEExecOutputStreamParams>,     row<CIORAMemoryStreamClassParams>, row<CCompositeStreamParams>,
        row<CSubfileInputStreamParams>,    row<CPushbackInputStreamParams>,   row<CPDFSubfileStreamParams>,
        row<CSharedStreamClassParams>,     row<CLz4InputStreamParams>,        row<CLz4OutputStreamParams>,
        row<CUelInputStreamParams>,        row<CPredictInputStreamParams>,    row<CTbcpInputStreamParams>,
        row<CEpsPreviewInputStreamParams>,
    };
    return rows;
}

} // namespace DIZ
