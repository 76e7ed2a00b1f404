// The helpers that the font transforms share.
#pragma once

#include "transforms/framework/transformcommon.h"

#include "common/font/otffont.h"
#include "common/support/glyphsclusters.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/nodes/domglyphs.h"
#include "dom/resources/domsfnt.h"
#include "drunvexa/idrunvexa.h"

#include <map>
#include <mutex>

namespace DrunVexa {

// Names one face of a font file.
struct CFontFace {
    shared_ptr<DIZ::IDOMFontOpenType> font; // null for Type 3 text
    uint32_t index = 0;

    static CFontFace of(const DIZ::IDOMGlyphs& run);
    // Equal fonts have equal keys. A font that has no data yet has no key.
    std::optional<uint64_t> getKey() const;
    // Tells whether the font was a bare font program in a PDF document. The runs of such a font give every glyph by its
    // index.
    bool isOfDocument() const;
    shared_ptr<DIZ::COTFFont> load(const shared_ptr<IDrunVexa>& root) const;
    // Returns the glyph that an entry of a cluster shows: the entry's own index, or else the font's glyph for the
    // character.
    uint16_t findGlyph(DIZ::IFontLibrary& library, const DIZ::CGlyphsCluster& cluster,
                       const DIZ::CIndicesGlyph& entry) const;
};

// Throws errFontProcessing if the face has no such table, or a damaged one.
template<class Table> Table readTable(const shared_ptr<DIZ::IFontOpenTypeTableAccessor>& tables) {
    Table table;
    uint32_t tag = 0;
    table.getTag(tag);
    const auto blob = DIZ::readTableBlob(tables, tag);
    if (!blob || !table.unpack(DIZ::dizBigEndian, blob->getStorage(), uint32_t(blob->getPackedSize())))
        DIZ::throwError(DIZ::errFontProcessing);
    return table;
}
// Makes a font of the tables, which is used as the original is.
shared_ptr<DIZ::IDOMFontOpenType> packFace(const shared_ptr<IDrunVexa>& root, DIZ::COTFPackager& packager,
                                           const DIZ::IDOMFontOpenType& original);

// Remembers what a transform has made of each font that it has met. Any thread may call it; fonts are worked on one at
// a time.
template<class T> class CFontMemo {
public:
    // Returns null when `make` returns null or fails on the font.
    template<class Make> std::shared_ptr<T> get(const CFontFace& face, Make&& make) {
        const std::optional<uint64_t> key = face.getKey();
        if (!key)
            return nullptr;
        std::lock_guard lock(m_lock);
        if (const auto known = m_entries.find(*key); known != m_entries.end())
            return known->second;
        const std::shared_ptr<T> made = DIZ::attempt(make);
        return m_entries[*key] = made;
    }

private:
    std::mutex m_lock;
    std::map<uint64_t, std::shared_ptr<T>> m_entries;
};

// Returns the clusters of a run, with an entry for each glyph that is shown.
shared_ptr<DIZ::IGlyphsClusters> getClustersWithEntries(const DIZ::IDOMGlyphs& run);

void setRunFont(DIZ::IDOMGlyphs& run, const shared_ptr<DIZ::IDOMFont>& font);

// Splits a run wherever the font changes from one cluster to the next, and gives the pieces their fonts.
shared_ptr<DIZ::IDOMNode> splitByFonts(DIZ::IDOMGlyphs& run, const std::vector<shared_ptr<DIZ::IDOMFont>>& fonts);
// The clusters replace those of the run: its old font measures the pieces, and its old glyphs.
shared_ptr<DIZ::IDOMNode> splitByFonts(DIZ::IDOMGlyphs& run, const std::vector<shared_ptr<DIZ::IDOMFont>>& fonts,
                                       DIZ::IGlyphsClusters& clusters);

// A char path group holds nothing but runs: this puts the pieces of split runs in the place of their groups.
void dissolveSplitRuns(DIZ::IDOMCharPathGroup& group);

// This is the base of the transforms that may replace one glyph run by several.
template<class Interface> class CRunSplitter : public CTransform<Interface> {
public:
    using CTransform<Interface>::CTransform;

    shared_ptr<DIZ::IDOMNode> transformCharPathGroup(const shared_ptr<DIZ::IDOMCharPathGroup>& group, bool& changed,
                                                     bool descend, const CTransformState& state) override {
        const shared_ptr<DIZ::IDOMNode> result =
            CTransformCommon::transformCharPathGroup(group, changed, descend, state);
        if (result && changed)
            dissolveSplitRuns(*group);
        return result;
    }
};

// Puts a matrix before the transform of a run. Its brushes and its clip stay where they were on the page.
void prependRunTransform(DIZ::IEDLClassFactory* factory, DIZ::IDOMGlyphs& run, const DIZ::Matrix& matrix);

} // namespace DrunVexa
