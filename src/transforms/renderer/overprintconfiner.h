// Keeps the marks of an isolated group from overprinting the page once the group is gone.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The marks of an isolated group overprint only each other, and in a knockout group not even that. Those that have no
// other mark of the group beneath them stop it, and those that have one beneath a part of them get a copy without it at
// the bottom of the group. Forms, patterns and Type 3 fonts are shared with what lies outside such groups, so the group
// gets changed copies, which are kept for later ones.
class IOverprintConfiner : public ITransform {
public:
    static shared_ptr<IOverprintConfiner> create(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort);

    // Edits the children of a group that holds no transparency any more.
    virtual void confine(DIZ::IDOMNode& group, bool knockout) = 0;
    // Forgets the copies of forms that the last pages haven't used.
    virtual void pageDone() = 0;
};

} // namespace DrunVexa
