// Merges the fonts that fit together, and leaves out the glyphs that no text shows.
#pragma once

#include "transforms/framework/transform.h"

#include "controller/text/edlstring.h"

#include <vector>

namespace DrunVexa {

// Both font processors have these settings. Changing one makes a processor forget the fonts that it has met.
class IFontProcessorSettings {
public:
    virtual ~IFontProcessorSettings() = default;

    // Subsetting and merging are both on by default.
    virtual void setSubsetFonts(bool subset) = 0;
    virtual bool getSubsetFonts() const = 0;
    virtual void setMergeFonts(bool merge) = 0;
    virtual bool getMergeFonts() const = 0;

    // These choose fonts to leave alone: those that weren't embedded, those whose licence forbids embedding, and those
    // with the given PostScript names.
    virtual void setIgnoreNonEmbeddableFonts(bool ignore) = 0;
    virtual void setIgnoreRestrictedFonts(bool ignore) = 0;
    virtual void setIgnoredFonts(const std::vector<DIZ::CEDLString>& names) = 0;
};

// Gathers the glyphs of many pages in one font. The runs get fonts that have no data until finaliseFonts: before that,
// nothing may measure, hash, draw or write them.
class IFontProcessorDeferredTransform : public ITransform, public IFontProcessorSettings {
public:
    static shared_ptr<IFontProcessorDeferredTransform> create(const shared_ptr<IDrunVexa>& root,
                                                              const shared_ptr<IAbort>& abort = nullptr);

    // Gives the fonts their data. Text that comes later shares these fonts where they have its glyphs, and otherwise
    // gets new ones.
    virtual void finaliseFonts() = 0;
};

// This processor suits ordinary chains, because every call leaves finished fonts behind.
class IFontProcessorTransform : public ITransform, public IFontProcessorSettings {
public:
    static shared_ptr<IFontProcessorTransform> create(const shared_ptr<IDrunVexa>& root,
                                                      const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
