/*
 * Keeps a mesh shading of types 4 to 7 as a packed bit stream and converts between that and a list
 * of entries with points and colours. Reading uses MeshFormat for widths and ranges and BitReader
 * for the bits; pack does the reverse with BitWriter. Methods that change colours copy the record,
 * unpack the entries from the live record, convert them, pack them into the copy and assign it
 * last, so an exception leaves the brush as it was. With a function, the mesh holds function
 * inputs, so convertToColorSpace converts the function and leaves the stream alone.
 */
#include "dom/paint/dommeshshading.h"

#include "dom/domregister.h"
#include "dom/paint/domshadingimpl.h"
#include "dom/paint/meshrefinement.h"

#include "common/pdfobjects/pdfobject.h"

#include <tuple>

namespace DIZ {

// Gives a new record a type that countParts accepts; a value outside 4 to 7 makes reading and
// packing entries throw.
IDOMShadingPatternType4567Brush::Data::Data() { shadingType = 4; }
DOM_RECORD_COPIES(IDOMShadingPatternType4567Brush::Data, Data);

namespace {

using Record = IDOMShadingPatternType4567Brush::Data;

[[noreturn]] void throwBadType() { throwError(errBadBrush, "Invalid shading pattern brush type"); }

// Gives the number of points and colours that an entry with this flag holds.
void countParts(uint8_t shadingType, uint32_t flag, uint32_t& points, uint32_t& colors) {
    // Types 4 and 5 store one vertex per entry, whatever the flag. A type 6 patch has 12 points
    // and 4 colours with flag 0, but 8 and 2 with flags 1 to 3; a type 7 patch has 16 and 4, or 12
    // and 2.
    switch (shadingType) {
    case 4:
    case 5:
        points = colors = 1;
        return;
    case 6:
    case 7:
        if (flag > 3)
            throwError(errBadBrush, shadingType == 6 ? "Invalid flag in Type 6 shading brush data source"
                                                     : "Invalid flag in Type 7 shading brush data source");
        // Further patches share an edge with the one before.
        points = (shadingType == 6 ? 12 : 16) - (flag ? 4 : 0);
        colors = flag ? 2 : 4;
        return;
    default:
        throwBadType();
    }
}

// Both limits are inclusive. The lower one matters for the arithmetic too: with 0 bits the largest
// value would be 0, and scaling would divide by it.
void checkBits(uint8_t bits, uint8_t most, const char* complaint) {
    if (bits < 1 || bits > most)
        throwError(errBadBrush, complaint);
}

// Knows how many bits each part has and which range they stand for. Both are checked where they are used.
class MeshFormat {
public:
    // Keeps a reference to the record, so the record must outlive this object, and later changes
    // to its widths or ranges take effect at once.
    MeshFormat(const Record& data, uint32_t colorValues) : m_data(data), m_colorValues(colorValues) {}

    uint8_t flagBits() const {
        checkBits(m_data.bitsPerFlag, 32, "Invalid bits per flag in Type4567 shading brush");
        return m_data.bitsPerFlag;
    }
    uint8_t pointBits() const {
        // The first four decode values are the ranges of x and y, without which no coordinate can
        // be scaled.
        if (m_data.decode.size() < 4)
            throwError(errUndefined);
        checkBits(m_data.bitsPerCoordinate, 32, "Invalid bits per coordinate in Type4567 shading brush");
        return m_data.bitsPerCoordinate;
    }
    uint8_t colorBits() const {
        if (m_colorValues == 0)
            throwError(errBadBrush, "Invalid number of components in Type4567 color space");
        // Each colour value needs a pair after the four numbers for x and y. Three components need
        // 2 * 3 + 4 = 10 values, and a single function input needs 6.
        if (m_data.decode.size() < 2 * m_colorValues + 4)
            throwError(errUndefined);
        checkBits(m_data.bitsPerComponent, 16, "Invalid bits per component in Type4567 shading brush");
        return m_data.bitsPerComponent;
    }
    // The indices count x, y and then the colour values.
    float min(uint32_t index) const { return m_data.decode[2 * index]; }
    // For index 2, the first colour value, the range is decode[4] to decode[5].
    float max(uint32_t index) const { return m_data.decode[2 * index + 1]; }
    // Type 5 arranges its vertices in rows, so its entries carry no flag in the stream.
    bool hasFlags() const { return m_data.shadingType != 5; }
    uint32_t colorValues() const { return m_colorValues; }

private:
    const Record& m_data;
    uint32_t m_colorValues;
};

// The first bit of a byte is the highest.
class BitReader {
public:
    explicit BitReader(const CEDLString& bytes) : m_bytes(bytes) {}
    // The size is widened before the multiplication, so the bit count of a large stream does not
    // overflow 32 bits.
    bool atEnd() const { return m_position >= uint64_t(m_bytes.size()) * 8; }
    uint32_t read(uint8_t bits) {
        // Tested before any byte is touched, so an entry that is cut short throws instead of
        // reading past the end.
        if (m_position + bits > uint64_t(m_bytes.size()) * 8)
            throwError(errBadArguments);
        // Collects the whole bytes that the field touches. A 32-bit field starting at the last bit
        // of a byte touches five of them, which is why 64 bits are needed.
        uint64_t value = 0;
        uint64_t first = m_position / 8, last = (m_position + bits - 1) / 8;
        for (uint64_t i = first; i <= last; ++i)
            value = value << 8 | uint8_t(m_bytes[i]);
        m_position += bits;
        // Shifts out the bits after the field and masks off those before it. Reading 8 bits at
        // position 4 loads two bytes and moves the position to 12; the shift is 7 - 19 % 8 = 4,
        // and the mask is 255.
        return uint32_t(value >> (7 - (m_position + 7) % 8) & ((uint64_t(1) << bits) - 1));
    }
    float read(uint8_t bits, float min, float max) {
        // Raw 0 gives min and the largest raw value gives max. With 8 bits and a range of 0 to 1,
        // raw 51 gives 51 / 255 = 0.2.
        return min + (max - min) * float(read(bits)) / float((uint64_t(1) << bits) - 1);
    }
    // Position 17 moves to 24, while 16 is already on a boundary and stays.
    void toNextByte() { m_position = (m_position + 7) / 8 * 8; }

private:
    const CEDLString& m_bytes;
    uint64_t m_position = 0;
};

class BitWriter {
public:
    void write(uint32_t value, uint8_t bits) {
        // Writes from the highest bit down and starts a zero byte whenever the last is full.
        // Writing 5 in 3 bits to an empty stream gives the byte 0xA0.
        for (int i = bits - 1; i >= 0; --i, ++m_position) {
            if (m_position % 8 == 0)
                m_bytes.push_back(0);
            m_bytes.back() = char(m_bytes.back() | (value >> i & 1) << (7 - m_position % 8));
        }
    }
    // The value is clamped to what the bits can hold.
    void write(double value, uint8_t bits, float min, float max) {
        // Computed in double because a float cannot hold 32-bit values exactly. With 8 bits and a
        // range of 0 to 1, 0.5 becomes 127.5 and is rounded to 128, and 1.5 is limited to 255. The
        // test for part > 0 sends negative values to 0, and also the NaN that arises when value,
        // min and max are all equal.
        double most = double((uint64_t(1) << bits) - 1), part = (value - min) / (double(max) - min) * most;
        write(part > 0 ? uint32_t(std::min(part, most) + 0.5) : 0, bits);
    }
    // The unused bits of the last byte are already 0, because bytes are added as 0.
    void toNextByte() { m_position = uint64_t(m_bytes.size()) * 8; }
    CEDLString m_bytes;

private:
    uint64_t m_position = 0;
};

} // namespace

class CDOMShadingPatternType4567Brush : public CDOMShadingImpl<IDOMShadingPatternType4567Brush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMShadingPatternType4567Brush; }
    eBrushType getBrushType() const override { return eShadingPatternType4567Brush; }

    shared_ptr<IDOMColorSpace> getColorSpace() const override {
        return require(&Data::colorSpace, "Type 4/5/6/7 shading pattern missing color space");
    }
    shared_ptr<IDOMFunction> getFunction() const override { return get(&Data::function); }
    // A function changes the meaning of the stream: each colour then holds one input value instead
    // of one value per component. The data source is not repacked here, so it has to match.
    void setFunction(const shared_ptr<IDOMFunction>& function) override { set(&Data::function, function); }
    void setShadingType(uint8_t type) override {
        if (type < 4 || type > 7)
            throwError(errBadArguments);
        set(&Data::shadingType, type);
    }
    shared_ptr<DrunVexa::IPDFString> getDataSource() const override {
        return require(&Data::dataSource, "Type 4/5/6/7 shading brush has no data source");
    }
    void setDataSource(const shared_ptr<DrunVexa::IPDFString>& data) override { setRequired(&Data::dataSource, data); }
    uint8_t getBitsPerCoordinate() const override { return get(&Data::bitsPerCoordinate); }
    // The setters for bit widths take any value; MeshFormat checks the range when entries are read
    // or packed. They do not repack the data source, so widths and data must be set to fit each
    // other.
    void setBitsPerCoordinate(uint8_t bits) override { set(&Data::bitsPerCoordinate, bits); }
    uint8_t getBitsPerComponent() const override { return get(&Data::bitsPerComponent); }
    void setBitsPerComponent(uint8_t bits) override { set(&Data::bitsPerComponent, bits); }
    uint8_t getBitsPerFlag() const override { return get(&Data::bitsPerFlag); }
    void setBitsPerFlag(uint8_t bits) override { set(&Data::bitsPerFlag, bits); }
    int32_t getVerticesPerRow() const override {
        // At least two vertices are needed in a row to form cells. The setter refuses less, but a
        // record may still hold less, hence the check on reading.
        int32_t count = get(&Data::verticesPerRow);
        if (count < 2)
            throwError(errBadBrush, "Invalid Vertices Per Row in Type 4567 sharing brush");
        return count;
    }
    void setVerticesPerRow(int32_t count) override {
        if (count < 2)
            throwError(errBadArguments);
        set(&Data::verticesPerRow, count);
    }
    CEDLVector<float> getDecode() const override { return get(&Data::decode); }
    void setDecode(const CEDLVector<float>& decode) override { set(&Data::decode, decode); }

    MeshEntries getMeshEntries() override {
        CEDLLock lock(m_lock);
        // The number of values per colour is fixed before the loop, so a missing colour space
        // throws even if the stream is empty.
        MeshFormat format(m_data, countColorValues());
        if (!m_data.dataSource)
            throwError(errBadBrush, "Type 4567 Shading brush has no data source");
        BitReader bits(m_data.dataSource->getValue());
        MeshEntries entries;
        // Each pass reads one entry: the flag first, as it decides how many points and colours
        // follow, then the points, then the colours. An empty stream gives an empty list.
        while (!bits.atEnd()) {
            CMeshEntry& entry = entries.emplace_back();
            uint32_t flag = format.hasFlags() ? bits.read(format.flagBits()) : 0, points, colors;
            countParts(m_data.shadingType, flag, points, colors);
            entry.flag = uint8_t(flag);
            entry.points.setCapacity(points);
            for (uint32_t i = 0; i < points; ++i) {
                float x = bits.read(format.pointBits(), format.min(0), format.max(0));
                entry.points.push_back({x, bits.read(format.pointBits(), format.min(1), format.max(1))});
            }
            for (uint32_t i = 0; i < colors; ++i) {
                CEDLVector<float>& color = entry.colors.emplace_back();
                color.setCapacity(format.colorValues());
                // Asking for the width also checks that decode has a pair for each colour value,
                // so it must come before the inner loop reads those pairs.
                uint8_t width = format.colorBits();
                for (uint32_t k = 0; k < format.colorValues(); ++k)
                    color.push_back(bits.read(width, format.min(2 + k), format.max(2 + k)));
            }
            // Entries start on byte boundaries. A 2-bit flag, two 16-bit coordinates and three
            // 8-bit components make 58 bits, so 6 bits of padding are skipped.
            bits.toNextByte();
        }
        return entries;
    }

    void setMeshEntries(const MeshEntries& entries) override {
        CEDLLock lock(m_lock);
        // Packing works on a copy. It can throw halfway, after the decode ranges have been
        // changed, and the brush must then keep its old record.
        Data data = m_data;
        pack(data, entries);
        m_data = data;
        changed();
    }

    void convertVertices(const shared_ptr<IDOMColorSpace>& space, const ConvertColorValues& convert) override {
        CEDLLock lock(m_lock);
        Data data = m_data;
        // Unpacks m_data, which still has the old layout. getMeshEntries takes the lock a second
        // time, so the lock must be re-entrant.
        MeshEntries entries = getMeshEntries();
        // Has to run before the loop below, while the entries still hold source colours, because
        // it is given the conversion itself.
        refineMesh(data, entries, *space, convert);
        for (CMeshEntry& entry : entries)
            for (CEDLVector<float>& color : entry.colors) {
                // The result goes into a vector of its own, since the number of components can
                // differ: a colour of 3 values may become one of 4.
                CEDLVector<float> converted(space->getNumComponents());
                convert(1, color.data(), converted.data());
                color = std::move(converted);
            }
        data.colorSpace = space;
        // Keeps larger widths and raises smaller ones: 4 bits, with just 16 levels, become 8, and
        // 12 stay 12.
        data.bitsPerComponent = std::max<uint8_t>(data.bitsPerComponent, 8);
        pack(data, entries);
        m_data = data;
        changed();
    }

    void convertToColorSpace(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                             eRenderingIntent intent, eBlackPointCompensation compensation) override {
        checkTarget(factory, space);
        CEDLLock lock(m_lock);
        Data data = m_data;
        shared_ptr<IDOMColorSpace> source = getColorSpace();
        data.background = convertBackground(factory, space, intent, compensation);
        data.colorSpace = space;
        // With a function the vertices hold its inputs, which do not depend on the colour space,
        // so it is enough to convert what the function returns.
        if (data.function) {
            data.function = convertFunction(factory, *this, space, intent, compensation);
        } else {
            MeshEntries entries = getMeshEntries();
            // Palette indices are skipped here because a value between two indices is not a colour
            // between their two colours. Their entries are still converted one by one in repack.
            if (source->getColorSpaceType() != eColorSpaceIndexed)
                refineMesh(data, entries, *space, createColorConversion(factory, source, space, intent, compensation));
            repack(data, entries, factory, source,
                   [&](IDOMColor& color) { color.convertToColorSpace(space, intent, compensation, factory); });
        }
        m_data = data;
        changed();
    }

    void removeIndexedColorSpace(IEDLClassFactory* factory) override {
        requireFactory(factory);
        CEDLLock lock(m_lock);
        shared_ptr<IDOMColorSpace> source = getColorSpace();
        if (source->getColorSpaceType() != eColorSpaceIndexed)
            return;
        // An index is looked up for each vertex, which is impossible when the vertices hold
        // function inputs.
        if (m_data.function)
            throwError(errBadBrush, "Type 4/5/6/7 shading brush uses a function and indexed color space");
        auto& indexed = static_cast<IDOMColorSpaceIndexed&>(*source);
        shared_ptr<IDOMColorSpace> base = indexed.getUnderlyingSpace();
        shared_ptr<IDOMFunction> lookup = indexed.getMappingFunction();
        // Turns an index into the base space's values through the lookup function. The index is
        // read before the space is switched, because afterwards the colour's components belong to
        // the base space.
        auto resolve = [&](IDOMColor& color) {
            CEDLVector<float> values(base->getNumComponents());
            lookup->evaluate({color.getComponentValue(0)}, values);
            color.setColorSpace(base, true);
            for (uint32_t i = 0; i < values.size(); ++i)
                color.setComponentValue(i, values[i]);
        };
        Data data = m_data;
        if (data.background && data.background->getColorSpace()->getColorSpaceType() == eColorSpaceIndexed) {
            // The copied record still refers to the same background object as the live one, so it
            // is cloned before resolve changes it in place.
            data.background = cloneObject(*data.background, factory);
            resolve(*data.background);
        }
        data.colorSpace = base;
        MeshEntries entries = getMeshEntries();
        // Reads the entries in the indexed space and stores them in the base space, which
        // data.colorSpace already names.
        repack(data, entries, factory, source, resolve);
        m_data = data;
        changed();
    }

protected:
    // The widths and ranges count as content along with the bytes, since the same stream means
    // another mesh under a different layout. A missing data source is hashed as 0.
    bool hashContent(uint64_t& state) override {
        hashFields(state, m_data.bitsPerCoordinate, m_data.bitsPerFlag, m_data.bitsPerComponent, m_data.verticesPerRow);
        hashBytes(m_data.decode.data(), m_data.decode.size() * uint32_t(sizeof(float)), state);
        hashValue(m_data.dataSource ? m_data.dataSource->hash() : 0, state);
        return hashCommon("ShadingPatternType4567", state);
    }

private:
    // If there is a function, a colour consists of the function's input.
    uint32_t countColorValues() const {
        // The colour space is asked for even if a function makes the count 1, so a brush without
        // one throws here.
        uint32_t components = getColorSpace()->getNumComponents();
        return m_data.function ? 1 : components;
    }

    // Changes the colours of all entries from the source space to the record's space.
    template<class F>
    static void repack(Data& data, MeshEntries& entries, IEDLClassFactory* factory,
                       const shared_ptr<IDOMColorSpace>& source, F change) {
        // The change must leave each colour in data.colorSpace, because this many components are
        // read back from it. The caller therefore sets the new space in the record first.
        uint32_t count = data.colorSpace->getNumComponents();
        for (CMeshEntry& entry : entries) {
            for (CEDLVector<float>& values : entry.colors) {
                shared_ptr<IDOMColor> color = IDOMColor::createFromVector(factory, source, 1, values);
                change(*color);
                // The source values are already in the colour object, so their vector can be
                // resized and reused.
                values.resize(count);
                for (uint32_t i = 0; i < count; ++i)
                    values[i] = color->getComponentValue(i);
            }
        }
        data.bitsPerComponent = std::max<uint8_t>(data.bitsPerComponent, 8);
        pack(data, entries);
    }

    // Rewrites the colour ranges, then the stream, so that both fit the record's current space or
    // function. The caller passes a copy of its record and has to assign it afterwards.
    static void pack(Data& data, const MeshEntries& entries) {
        if (!data.colorSpace)
            throwError(errBadBrush, "Type 4/5/6/7 shading pattern missing color space");
        // The ranges of x and y are kept, not worked out from the points. They must be set
        // beforehand, and points outside them are clamped to their edges.
        if (data.decode.size() < 4)
            throwError(errBadBrush);
        uint32_t count = data.function ? 1 : data.colorSpace->getNumComponents();
        // Drops or adds pairs at the end. Going from 3 to 4 components lengthens the vector from
        // 10 to 12 values, and the loop overwrites the pairs from position 4 on.
        data.decode.resize(2 * count + 4);
        for (uint32_t i = 0; i < count; ++i) {
            float min, max;
            // The function is tested first because its input, not the colour space, then decides
            // the range, even if the space is indexed.
            if (data.function) {
                data.function->getDomain(0, min, max);
            } else if (data.colorSpace->getColorSpaceType() == eColorSpaceIndexed) {
                // With 8 bits and a range of 0 to 255 one step equals one index, so index 17 is
                // stored as the byte 17 and comes back unchanged.
                data.bitsPerComponent = 8;
                min = 0;
                max = 255;
            } else {
                std::tie(min, max) = componentRangeOf(*data.colorSpace, i);
                // An empty range cannot be scaled, because writing a value divides by max - min.
                if (min == max)
                    throwError(errBadColorSpace, "Color space has invalid empty component range");
            }
            data.decode[4 + 2 * i] = min;
            data.decode[5 + 2 * i] = max;
        }

        MeshFormat format(data, count);
        BitWriter bits;
        for (const CMeshEntry& entry : entries) {
            uint32_t points, colors;
            countParts(data.shadingType, entry.flag, points, colors);
            if (format.hasFlags())
                bits.write(entry.flag, format.flagBits());
            // Counts are checked against the flag because the stream does not store them. One
            // point too many would shift what a reader takes for the following values.
            if (entry.points.size() != points)
                throwError(errBadBrush, "Invalid number of points in Type 7 shading brush data source");
            if (entry.colors.size() != colors)
                throwError(errBadBrush, "Invalid number of colors in Type 7 shading brush data source");
            for (const Point& point : entry.points) {
                bits.write(point.x, format.pointBits(), format.min(0), format.max(0));
                bits.write(point.y, format.pointBits(), format.min(1), format.max(1));
            }
            // This call also checks the number of components and the size of decode, before the
            // loop uses the colour ranges.
            uint8_t width = format.colorBits();
            for (const CEDLVector<float>& color : entry.colors) {
                if (color.size() != count)
                    throwError(errBadBrush);
                for (uint32_t k = 0; k < count; ++k)
                    bits.write(color[k], width, format.min(2 + k), format.max(2 + k));
            }
            // Matches getMeshEntries, which skips to the next byte after each entry.
            bits.toNextByte();
        }
        // Makes a new string instead of changing the old one, which the live record still refers
        // to.
        data.dataSource = DrunVexa::IPDFString::create(bits.m_bytes);
    }
};

CDOMClasses meshShadingClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMShadingPatternType4567Brush, createClass<CDOMShadingPatternType4567Brush>}};
    return rows;
}

} // namespace DIZ
