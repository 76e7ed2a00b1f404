/*
 * Holds the numbering style, prefix and start value of a page label behind one lock, and hands out
 * instances through IPageLabel::create(). Setters check their argument before they lock, so a
 * refused value leaves the label as it was. Each getter locks for itself, so two calls in a row
 * may see different states, while clone() reads all three values together.
 */
#include "drunvexa/pagelabel.h"

#include "controller/edlerror.h"
#include "controller/edllock.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPageLabel : public IPageLabel {
public:
    ePageLabelStyle getStyle() const override {
        std::lock_guard lock(m_lock);
        return m_style;
    }
    void setStyle(ePageLabelStyle style) override {
        // Styles are compared by their enumerator values, so this refuses all that come after the
        // lower letters.
        if (style > ePageLabelLowerLetters)
            throwError(errBadArguments);
        std::lock_guard lock(m_lock);
        m_style = style;
    }
    CEDLString getPrefix() const override {
        std::lock_guard lock(m_lock);
        return m_prefix;
    }
    void setPrefix(const CEDLString& prefix) override {
        std::lock_guard lock(m_lock);
        m_prefix = prefix;
    }
    int32_t getStartValue() const override {
        std::lock_guard lock(m_lock);
        return m_startValue;
    }
    void setStartValue(int32_t value) override {
        if (value < 1)
            throwError(errBadArguments);
        std::lock_guard lock(m_lock);
        m_startValue = value;
    }
    shared_ptr<IPageLabel> clone() const override {
        shared_ptr<CPageLabel> copy(new CRCObjectSingle<CPageLabel>);
        // Only this label is locked. Nobody else can reach the copy yet.
        std::lock_guard lock(m_lock);
        copy->m_style = m_style;
        copy->m_prefix = m_prefix;
        copy->m_startValue = m_startValue;
        return copy;
    }

private:
    mutable CEDLSmallLock m_lock;
    ePageLabelStyle m_style = ePageLabelNone;
    int32_t m_startValue = 1;
    CEDLString m_prefix;
};

} // namespace

shared_ptr<IPageLabel> IPageLabel::create() { return new CRCObjectSingle<CPageLabel>; }

} // namespace DrunVexa
