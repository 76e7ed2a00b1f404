// The rows of a progressive JPEG file are known only after its last scan, so each frame holds the coefficients of the
// whole image. That takes gigabytes when several threads read a large one, so its frames share a sequential copy
// instead.
#pragma once

#include "common/libpack/imagecodec.h"
#include "controller/streams/tempstore.h"

namespace DIZ {

// Any thread may use this object, which belongs to an image.
class ISequentialJPEG : public IRCObject {
public:
    // The first call makes the copy. Returns null when the file is damaged, and has to be read as it is. Only of huge
    // images there is a copy even then.
    virtual shared_ptr<IInputStream> createReader(const shared_ptr<IInputStream>& file) = 0;
    // Tells, once there is a copy, whether parts of it are wrong or less sharp.
    virtual bool isDamaged() = 0;
};
// The copy is made in memory, which is several times as fast, unless the coefficients take more bytes than given.
shared_ptr<ISequentialJPEG> createSequentialJPEG(const shared_ptr<IEDLTempStore>& store,
                                                 uint64_t mostInMemory = 768 << 20);

// Files that take little memory, or whose copy is null, are read as they are.
shared_ptr<IImageDecoder> createJPEGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties,
                                                 const shared_ptr<ISequentialJPEG>& copy);

} // namespace DIZ
