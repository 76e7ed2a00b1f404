/*
 * Puts a fresh random prefix on the PostScript name of each OpenType font handed to the transform.
 * The old name is read, a subset prefix that it already has is cut off, and makeUniqueName adds a
 * new one. The names given out are kept in one set under a lock, so calls on several threads can't
 * hand out a name twice. A font that can't be renamed passes unchanged.
 */
#include "transforms/fonts/fontrenamer.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

#include "controller/attempt.h"
#include "controller/hostservices.h"

#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The prefix and its plus sign take 7 of the 63 characters, which leaves 56 for the name itself.
constexpr size_t prefixLetters = 6, longestName = 63;

// "ABCDEF+Foo" becomes "Foo", but "ABCDEF+" stays whole, so that nothing is cut down to an empty
// name.
CEDLString withoutSubsetPrefix(const CEDLString& name) {
    const bool hasPrefix = name.size() > prefixLetters + 1 && name[prefixLetters] == '+' &&
                           std::all_of(name.begin(), name.begin() + prefixLetters,
                                       [](char letter) { return letter >= 'A' && letter <= 'Z'; });
    return hasPrefix ? name.substr(prefixLetters + 1) : name;
}

class CFontRenamerTransform : public CTransform<IFontRenamerTransform> {
public:
    CFontRenamerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort) : CTransform(root, abort, {.openTypeFonts = true}) {}

    Font transformOpenTypeFont(Ref<IDOMFontOpenType> font, uint32_t& faceIndex, const State&) override {
        CEDLString name = font->getPostScriptName(getFactory(), faceIndex);
        if (name.empty())
            name = font->getFontName();
        name = makeUniqueName(name.empty() ? "Font" : withoutSubsetPrefix(name));
        const Font renamed = attempt([&] { return font->createRenamed(getFactory(), name, faceIndex); });
        if (!renamed)
            return font;
        faceIndex = 0;
        return renamed;
    }

private:
    CEDLString makeUniqueName(const CEDLString& name) {
        std::lock_guard lock(m_lock);
        for (int attempt = 0; attempt < 1000; ++attempt) {
            CEDLString candidate;
            while (candidate.size() < prefixLetters)
                candidate += char('A' + dizRandom() % 26);
            // The cut takes the end of a long name, so the random letters survive and still tell
            // two such names apart.
            candidate = (candidate + "+" + name).substr(0, longestName);
            if (m_usedNames.insert(candidate).second)
                return candidate;
        }
        throwError(errGeneral, "Failed to create a unique font name for a font in IFontRenamerTransform");
    }

    std::mutex m_lock;
    std::set<CEDLString> m_usedNames;
};

} // namespace

shared_ptr<IFontRenamerTransform> IFontRenamerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CFontRenamerTransform>(root, abort);
}

} // namespace DrunVexa
