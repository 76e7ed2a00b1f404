// The text that a document gives to marked content (/ActualText), in place of what its letters say one by one.
#pragma once

#include "common/support/glyphsclusters.h"
#include "dom/nodes/domglyphs.h"

#include <string_view>
#include <utility>
#include <vector>

namespace DrunVexa {

using DIZ::shared_ptr;

// Browsers write joined letters so: their glyphs stand in visual order, in several strings, and the font knows some of
// them. Documents without such marks, such as XPS, find the text in the runs alone. So these have to say it once, each
// part as near to its letters as it can be.
class CActualText {
public:
    explicit CActualText(DIZ::CEDLU32String text) : m_text(std::move(text)) {}

    void addRun(const shared_ptr<DIZ::IDOMGlyphs>& node, const shared_ptr<DIZ::IGlyphsClusters>& clusters) {
        m_runs.push_back({node, clusters});
    }
    // Divides the text among the runs, once all are known. They keep what they say if that is as good.
    void settle();

private:
    struct CRun {
        shared_ptr<DIZ::IDOMGlyphs> node;
        shared_ptr<DIZ::IGlyphsClusters> clusters;
    };
    struct CLetter {
        size_t run;
        const DIZ::CGlyphsCluster* cluster;
        DIZ::CEDLU32String text;
        DIZ::CEDLU32String says; // This is the font's text, spelled out.
    };
    using CLetters = std::vector<CLetter>;

    using CText = std::u32string_view;

    CLetters listLetters() const;
    bool isNeeded(const CLetters& letters) const;
    static std::pair<size_t, size_t> findAgreement(const CLetters& letters, size_t first, size_t end, CText text);
    void divide(CLetters& letters) const;
    void rewrite(const CLetters& letters) const;

    DIZ::CEDLU32String m_text;
    std::vector<CRun> m_runs;
};

} // namespace DrunVexa
