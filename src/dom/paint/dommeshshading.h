// Mesh shadings: triangles and curved patches, kept packed as in a PDF stream.
#pragma once

#include "dom/paint/domshading.h"

namespace DIZ {

class IDOMShadingPatternType4567Brush : public IDOMShadingPatternBrush {
public:
    // A vertex (types 4 and 5) or a patch (6 and 7).
    struct CMeshEntry {
        uint8_t flag = 0;
        CEDLVector<Point> points;
        CEDLVector<CEDLVector<float>> colors;
    };
    using MeshEntries = CEDLVector<CMeshEntry>;

    struct Data : CDOMShadingData {
        DOM_RECORD(Data); // the shading type is 4
        uint8_t bitsPerCoordinate = 0;
        uint8_t bitsPerFlag = 0;
        uint8_t bitsPerComponent = 0;
        int32_t verticesPerRow = 0; // type 5
        shared_ptr<DrunVexa::IPDFString> dataSource;
        CEDLVector<float> decode;          // x, y, then each colour value: min and max
        shared_ptr<IDOMFunction> function; // with one, a vertex colour is its input
    };

    virtual void setShadingType(uint8_t type) = 0;
    virtual shared_ptr<DrunVexa::IPDFString> getDataSource() const = 0;
    virtual void setDataSource(const shared_ptr<DrunVexa::IPDFString>& data) = 0;
    virtual uint8_t getBitsPerCoordinate() const = 0;
    virtual void setBitsPerCoordinate(uint8_t bits) = 0;
    virtual uint8_t getBitsPerComponent() const = 0;
    virtual void setBitsPerComponent(uint8_t bits) = 0;
    virtual uint8_t getBitsPerFlag() const = 0;
    virtual void setBitsPerFlag(uint8_t bits) = 0;
    virtual int32_t getVerticesPerRow() const = 0;
    virtual void setVerticesPerRow(int32_t count) = 0;
    virtual CEDLVector<float> getDecode() const = 0;
    virtual void setDecode(const CEDLVector<float>& decode) = 0;
    virtual MeshEntries getMeshEntries() = 0;
    virtual void setMeshEntries(const MeshEntries& entries) = 0;
};

} // namespace DIZ
