// Fields that come from another document's form bring along what that form says for all of its fields.
#pragma once

#include "drunvexa/form.h"
#include "drunvexa/pdfdoc/filespecreader.h"

#include <map>

namespace DrunVexa {

class IPage;

// The fonts that fields choose by their names in a form's resources (/DR), and a way to what the fonts refer to.
struct CFieldFonts {
    shared_ptr<IPDFDictionary> byName; // It may be null.
    PDFResolver resolve;
};

// One name may mean different fonts in two forms that become one. Returns the names that such fonts of the second form
// get in the first.
std::map<CEDLString, CEDLString> renameClashingFonts(const CFieldFonts& first, const CFieldFonts& second);

// Gives the form the resources of the source that it lacks, by whose names fields choose their fonts. The source gets
// the new names of those whose names the form has for others, since the page may belong to both documents. The page's
// widgets, which are in the form already, get the source's default appearance and alignment where these have counted
// for them.
void takeFormDefaults(DIZ::IEDLClassFactory* factory, IForm& form, IForm& source, IPage& page);

// Aligns the widget's text as the form says, unless the widget or a field above it does.
void completeQuadding(const shared_ptr<IWidgetAnnotation>& widget, IForm& form);

// Returns the given form, which may be null, if it lists the widget. Viewers show widgets that no form lists, too. For
// one of those the result is a form that lists it and says what the given one says for all fields, and the widget
// itself gets what the fields above it say. If these don't tell what kind of field it is, the result is null.
shared_ptr<IForm> findFormOf(DIZ::IEDLClassFactory* factory, const shared_ptr<IWidgetAnnotation>& widget, IPage& page,
                             const shared_ptr<IForm>& form);

} // namespace DrunVexa
