// The base classes of all brushes, whose state is their record. Only the brushes' source files include this.
#pragma once

#include "dom/paint/dombrush.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/domhashing.h"
#include "dom/domrecord.h"

#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"

namespace DIZ {

inline void requireFactory(IEDLClassFactory* factory) {
    if (!factory)
        throwError(errBadArguments);
}

// T is the brush's interface.
template<class T> class CDOMBrushImpl : public T {
public:
    using Data = typename T::Data;

    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record || !accepts(*record))
            return false;
        std::lock_guard lock(m_lock);
        m_data = *record;
        changed();
        return true;
    }
    // A clone shares the objects that the brush refers to.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        Data data = getData();
        return cloneFromRecord(this->getClassID(), data, copy, factory);
    }
    float getOpacity() const override { return get(&Data::opacity); }
    void setOpacity(float opacity) override {
        if (!(opacity >= 0 && opacity <= 1))
            throwError(errBadArguments);
        set(&Data::opacity, opacity);
    }

protected:
    // Tells init whether a record is valid.
    virtual bool accepts(const Data&) const { return true; }
    // This is called after every change, with the lock held, so that a class can drop what it has cached.
    virtual void changed() {}

    Data getData() const {
        std::lock_guard lock(m_lock);
        return m_data;
    }
    template<class V, class Record> V get(V Record::*field) const {
        std::lock_guard lock(m_lock);
        return m_data.*field;
    }
    template<class V, class Record> void set(V Record::*field, const std::type_identity_t<V>& value) {
        std::lock_guard lock(m_lock);
        m_data.*field = value;
        changed();
    }
    // These two access a field that must not be null.
    template<class V, class Record> shared_ptr<V> require(shared_ptr<V> Record::*field, const char* complaint) const {
        shared_ptr<V> value = get(field);
        if (!value)
            throwError(errBadBrush, complaint);
        return value;
    }
    template<class V, class Record> void setRequired(shared_ptr<V> Record::*field, const shared_ptr<V>& value) {
        if (!value)
            throwError(errBadArguments);
        set(field, value);
    }

    mutable CEDLCriticalSection m_lock;
    Data m_data;
};

template<class T> class CDOMTransformableBrushImpl : public CDOMBrushImpl<T> {
public:
    using Data = typename T::Data;
    Matrix getTransform() const override { return this->get(&Data::transform); }
    void setTransform(const Matrix& transform) override { this->set(&Data::transform, transform); }
};

// This base adds a content hash, which is cached until the brush changes.
template<class T> class CDOMHashedBrushImpl : public CDOMTransformableBrushImpl<T> {
public:
    bool hash(uint64_t& state) override {
        std::lock_guard lock(this->m_lock);
        if (!m_hash) {
            uint64_t content = 0;
            if (!hashContent(content))
                return false;
            m_hash = content ? content : 1;
        }
        hashValue(m_hash, state);
        return true;
    }

protected:
    virtual bool hashContent(uint64_t& state) = 0;
    void changed() override { m_hash = 0; }

private:
    uint64_t m_hash = 0; // It is 0 until it has been computed.
};

// Hashes plain values one by one, so that no padding of their record gets into the hash.
template<class... V> void hashFields(uint64_t& state, const V&... values) {
    double fields[] = {double(values)...};
    hashBytes(fields, sizeof fields, state);
}

// The layout of one repeating cell of a tiled brush. A tile is the unit square, and the cell starts at the origin. It
// holds the tile once, plus the mirror images that the tile mode asks for:
//
//     Tile: b     FlipX: b d     FlipY: b     FlipXY: b d
//                                       p             p q
struct CDOMTileCopies {
    explicit CDOMTileCopies(eTileMode tileMode) {
        bool flipX = tileMode == eTileFlipX || tileMode == eTileFlipXY;
        bool flipY = tileMode == eTileFlipY || tileMode == eTileFlipXY;
        width = flipX ? 2 : 1;
        height = flipY ? 2 : 1;
        transforms.push_back({});
        if (flipX)
            transforms.push_back({-1, 0, 0, 1, 2, 0});
        if (flipY)
            transforms.push_back({1, 0, 0, -1, 0, 2});
        if (flipX && flipY)
            transforms.push_back({-1, 0, 0, -1, 2, 2});
    }
    // Makes the tiling pattern that repeats the cell. The transform maps the cell into the painted space.
    shared_ptr<IDOMTilingPatternBrush> createPattern(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& cell,
                                                     const Matrix& transform, float opacity) const;
    // Makes a cell in which the brush fills each tile.
    shared_ptr<IDOMNode> createFilledCell(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) const;

    float width, height;
    CEDLVector<Matrix, 4> transforms;
};

} // namespace DIZ
