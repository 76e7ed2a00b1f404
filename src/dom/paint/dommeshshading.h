// Mesh shadings: triangles and curved patches, kept packed as in a PDF stream.
#pragma once

#include "dom/paint/domshading.h"
#include "dom/paint/functiontable.h"

namespace DIZ {

class IDOMShadingPatternType4567Brush : public IDOMShadingPatternBrush {
public:
    // An entry is a vertex (shading types 4 and 5) or a patch (types 6 and 7).
    struct CMeshEntry {
        uint8_t flag = 0;
        CEDLVector<Point> points;
        CEDLVector<CEDLVector<float>> colors;
    };
    using MeshEntries = CEDLVector<CMeshEntry>;

    struct Data : CDOMShadingData {
        DOM_RECORD(Data); // The shading type defaults to 4.
        uint8_t bitsPerCoordinate = 0;
        uint8_t bitsPerFlag = 0;
        uint8_t bitsPerComponent = 0;
        int32_t verticesPerRow = 0; // Only type 5 uses this.
        shared_ptr<DrunVexa::IPDFString> dataSource;
        CEDLVector<float> decode; // It holds the minimum and maximum of x, of y and of each colour value.
        // If there is a function, each vertex has one value, which is its input.
        shared_ptr<IDOMFunction> function;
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
    // These unpack and pack the data source.
    virtual MeshEntries getMeshEntries() = 0;
    virtual void setMeshEntries(const MeshEntries& entries) = 0;
    // Takes the colours of the vertices, which are no inputs of a function, to the space. The mesh gets more of them
    // where it would otherwise show other colours in between. The background stays as it is.
    virtual void convertVertices(const shared_ptr<IDOMColorSpace>& space, const ConvertColorValues& convert) = 0;
};

} // namespace DIZ
