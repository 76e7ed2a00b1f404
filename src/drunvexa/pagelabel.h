// A page label is what viewers show as the number of a page.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

namespace DrunVexa {

using DIZ::CEDLString;
using DIZ::shared_ptr;

enum ePageLabelStyle : uint32_t {
    ePageLabelNone, // The label is the prefix alone.
    ePageLabelDecimal,
    ePageLabelUpperRoman,
    ePageLabelLowerRoman,
    ePageLabelUpperLetters,
    ePageLabelLowerLetters,
};

// Any thread may use a label. For a bad value, the setters throw errBadArguments and change nothing.
class IPageLabel : public DIZ::IRCObject {
public:
    static shared_ptr<IPageLabel> create();

    virtual ePageLabelStyle getStyle() const = 0;
    virtual void setStyle(ePageLabelStyle style) = 0;
    virtual CEDLString getPrefix() const = 0;
    virtual void setPrefix(const CEDLString& prefix) = 0;
    // The start value is the number of the page that the label belongs to, or of the first one of a range. It is at
    // least 1.
    virtual int32_t getStartValue() const = 0;
    virtual void setStartValue(int32_t value) = 0;
    virtual shared_ptr<IPageLabel> clone() const = 0;
};

} // namespace DrunVexa
