/*
 * Draws the appearances of a widget as DOM forms and adds them to the widget, choosing the drawing
 * by the type of the field. A painter serves one request: paint() picks a branch, and that branch
 * sets the brushes and, for texts, the font size before it builds a form, since the drawing
 * helpers read them from members. Captions, texts and choices share a canvas that is turned with
 * the widget and counts y downwards, while check boxes and radio buttons draw straight into an
 * unturned form. Parts that callers may want to move are gathered in m_parts on the way.
 */
#include "drunvexa/pdfdoc/forms/fieldappearances.h"

#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdoc/forms/fieldtext.h"
#include "drunvexa/pdfdoc/annotations/markupappearances.h"
#include "drunvexa/page.h"
#include "drunvexa/stringconversion.h"

#include "common/libfont/fontlibrary.h"
#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "dom/annotations/appearanceshapes.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"

#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

using eType = IAnnotationAppearance::eAppearanceType;

// These are in units of the page, as the sizes of the text are.
constexpr double checkBoxFrame = 2.25, buttonLine = 1.125, gapAroundRadioDot = 3.375;
constexpr double textMargin = 2, choiceMargin = 8.0 / 3;
// Stands in for a size of 0, which means an automatic size in PDF. The text isn't fitted to the
// box.
constexpr float automaticFontSize = 12;
constexpr float lineSpacing = 1.2F; // in ems
constexpr std::array selectionColor{0.6, 0.75, 0.85};

// Holds a form in the page's units whose box fills the widget's rectangle.
struct CFieldCanvas {
    shared_ptr<IDOMForm> form;
    shared_ptr<IDOMGroup> content; // in which y grows downwards
    Rect box;
};

class CFieldPainter {
public:
    // The initialisers read m_widget, so it must stay declared before m_pixelsPerUnit and m_look.
    // The request is held by reference and must outlive the painter.
    explicit CFieldPainter(const CFieldAppearanceRequest& request)
        : m_request(request), m_factory(request.factory), m_widget(request.widget),
          m_pixelsPerUnit(pointsToPageUnits * m_widget->getUserUnit()),
          m_look(m_widget->getAppearanceCharacteristics()) {
        // From here on m_look is not null, so the drawing code can ask it for rotation, colour and
        // captions without a check.
        if (!m_look)
            m_look = IWidgetAppearanceCharacteristics::create(m_factory);
    }

    CFieldAppearanceParts paint() {
        // The widget's own type comes first. The form is only needed to look up an inherited one.
        const std::optional<IFieldEntries::eFieldType> ownType = m_widget->getFieldType();
        if (!ownType && !m_request.form)
            throwError(errBadArguments);
        switch (ownType ? *ownType : m_request.form->getFieldType(m_widget)) {
        case IFieldEntries::eButton:
            paintButton();
            break;
        case IFieldEntries::eSignature:
            throwError(errUnsupported);
        case IFieldEntries::eText:
            paintVariableText(&CFieldPainter::paintText);
            break;
        case IFieldEntries::eChoice:
            paintVariableText(&CFieldPainter::paintChoice);
            break;
        }
        return m_parts;
    }

private:
    // ----- what all fields share

    void makeBrushes() {
        // Even a button with its own type and flags needs the form here, because its colour comes
        // from the default appearance.
        if (!m_request.form)
            throwError(errBadArguments);
        // The number of components tells the colour space: one is grey, three are RGB and four are
        // CMYK. Without a colour operator the text is black.
        std::vector<double> color = parseDefaultAppearanceColor(m_request.form->getDefaultAppearance(m_widget));
        if (color.empty())
            color = {0};
        m_textBrush = createAppearanceBrush(m_factory, createDeviceColor(m_factory, color));
        m_background = createAppearanceBrush(m_factory, m_look->getBackgroundColor());
    }

    // The content is turned counter-clockwise.
    shared_ptr<IDOMForm> createForm(int32_t degrees) const {
        const double k = m_pixelsPerUnit;
        // The rectangle is in pixels, and dividing by k gives the form's units. Its position is
        // left out, so the matrices below map to the widget's own corner. With k = 4/3, 200 by 100
        // pixels become a box of 150 by 75 units.
        const Rect rect = m_widget->getRect();
        const Rect upright{0, 0, rect.width / k, rect.height / k}, lying{0, 0, upright.height, upright.width};
        switch (countQuarterTurns(degrees)) {
        case 1:
            // Here x runs up the page and y to the left. For 200 by 100 pixels, lying is 75 by 150
            // units, and its corner (75, 0) lands on (200, 0), the top right of the widget.
            return IDOMForm::create(m_factory, {0, -k, -k, 0, rect.width, rect.height}, lying);
        case 2:
            return IDOMForm::create(m_factory, {-k, 0, 0, k, rect.width, 0}, upright);
        case 3:
            // Here x runs down the page and y to the right, from the top left corner.
            return IDOMForm::create(m_factory, {0, k, k, 0, 0, 0}, lying);
        default:
            // The negative k turns y over, because the form counts upwards and the page downwards:
            // y = 0 lands on the bottom edge, at rect.height.
            return IDOMForm::create(m_factory, {k, 0, 0, -k, 0, rect.height}, upright);
        }
    }

    CFieldCanvas createCanvas() const {
        CFieldCanvas canvas;
        canvas.form = createForm(m_look->getRotation());
        canvas.box = canvas.form->getBounds(false, false);
        // This turns y over once more, to box.height - y, so that lines of text can be placed from
        // the top.
        canvas.content = IDOMGroup::create(m_factory, {1, 0, 0, -1, 0, canvas.box.height});
        canvas.form->appendChild(canvas.content);
        // The background has to be the first child, or it would cover what is drawn later.
        fill(*canvas.content, IDOMPathGeometry::createFromRect(m_factory, canvas.box), m_background);
        return canvas;
    }

    void fill(IDOMNode& parent, const shared_ptr<IDOMPathGeometry>& shape, const shared_ptr<IDOMBrush>& brush) const {
        // No brush means no background colour, and then nothing is added.
        if (brush)
            parent.appendChild(createAppearanceFill(m_factory, shape, brush));
    }
    void stroke(IDOMNode& parent, const shared_ptr<IDOMPathGeometry>& shape, double thickness) const {
        parent.appendChild(createAppearanceStroke(m_factory, shape, m_textBrush, thickness));
    }
    // Returns null for an empty text.
    shared_ptr<IDOMGlyphs> write(IDOMNode& parent, const CEDLWString& text, const Point& origin) const {
        if (text.empty())
            return nullptr;
        // The size and brush come from members, so makeBrushes must have run and m_fontSize must
        // be set. The origin lies on the baseline, not at the top of the text.
        const shared_ptr<IDOMGlyphs> run =
            IDOMGlyphs::create(m_factory, text, m_fontSize, origin, m_textBrush, m_request.font, m_request.faceIndex);
        run->setRenderingIntent(eIntentRelativeColorimetric);
        parent.appendChild(run);
        return run;
    }

    // ----- buttons

    void paintButton() {
        const std::optional<uint32_t> ownFlags = m_widget->getFieldFlags();
        if (!ownFlags && !m_request.form)
            throwError(errGeneral, "Attempting to created button appearance, but form not provided and the field flags "
                                   "are inherited");
        const uint32_t flags = ownFlags ? *ownFlags : m_request.form->getFieldFlags(m_widget);
        makeBrushes();
        if (flags & IFieldEntries::eFieldPushButton) {
            // Each state has its own form. The normal one is made even without a caption, to show
            // the background; the other two are left out if they have none.
            paintCaption(IAnnotationAppearance::eAppearanceNormal, m_look->getNormalCaption());
            paintCaption(IAnnotationAppearance::eAppearanceRollover, m_look->getRolloverCaption());
            paintCaption(IAnnotationAppearance::eAppearanceDown, m_look->getAlternateCaption());
            return;
        }
        // The ticked appearance is stored under this name, beside the one called Off.
        if (m_request.onState.empty())
            throwError(errBadArguments);
        for (const bool on : {true, false}) {
            const shared_ptr<IDOMForm> form = createForm(0);
            if (flags & IFieldEntries::eFieldRadio)
                paintRadioButton(*form, on);
            else
                paintCheckBox(*form, on);
            if (on) {
                m_parts.form = form;
                // This relies on paintCheckBox and paintRadioButton drawing the mark last.
                // Anything added after it there would be returned as the mark.
                m_parts.mark = dynamicCast<IDOMPathNode>(form->getLastChild());
            }
            m_widget->addAppearance(IAnnotationAppearance::create(
                m_factory, form, IAnnotationAppearance::eAppearanceNormal, on ? m_request.onState : "Off"));
        }
    }

    void paintCaption(eType type, const CEDLString& caption) {
        if (caption.empty() && type != IAnnotationAppearance::eAppearanceNormal)
            return;
        // Font and size matter only if there is something to write. The negated comparison also
        // turns away a size that is not a number.
        if (!caption.empty() && (!m_request.font || !(m_request.captionSize > 0)))
            throwError(errBadArguments);
        const CFieldCanvas canvas = createCanvas();
        // The caption's size is given in pixels: 16 pixels at 4/3 pixels per unit make 12 units.
        m_fontSize = float(m_request.captionSize / m_pixelsPerUnit);
        if (const shared_ptr<IDOMGlyphs> run = write(*canvas.content, U8StringToU16String(caption), {})) {
            // The text is first written at the origin and then measured, because its ink rarely
            // starts there. In a box 100 wide, ink from x = 2 with a width of 40 gives an origin
            // of 30 - 2 = 28, and so ink from 30 to 70.
            const Rect ink = run->getBounds(false, false);
            run->setOriginX((canvas.box.width - ink.width) / 2 - ink.x);
            run->setOriginY((canvas.box.height - ink.height) / 2 - ink.y);
        }
        if (type == IAnnotationAppearance::eAppearanceNormal)
            m_parts.form = canvas.form;
        m_widget->addAppearance(IAnnotationAppearance::create(m_factory, canvas.form, type));
    }

    void paintCheckBox(IDOMForm& form, bool on) const {
        const Rect box = form.getBounds(false, false);
        const shared_ptr<IDOMPathGeometry> frame = IDOMPathGeometry::createFromRect(m_factory, box);
        fill(form, frame, m_background);
        // The line is centred on the edge of the box, so half of its thickness falls outside.
        stroke(form, frame, checkBoxFrame);
        const std::vector<Point> cross[] = {{{0, 0}, {box.width, box.height}}, {{box.width, 0}, {0, box.height}}};
        if (on)
            stroke(form, createPolylines(m_factory, cross, false), buttonLine);
    }

    void paintRadioButton(IDOMForm& form, bool on) const {
        const Rect box = form.getBounds(false, false);
        const auto ellipse = [&](double inset) {
            return IDOMPathGeometry::createEllipse(m_factory, insetRect(box, inset, inset));
        };
        fill(form, ellipse(0), m_background);
        // Moving the ellipse in by half the line's thickness keeps the whole ring inside the box.
        stroke(form, ellipse(buttonLine / 2), buttonLine);
        // The gap counts from the middle of the ring's line. The inset is 0.5625 + 3.375 = 3.9375
        // on each side, so a box 20 wide gets a dot 12.125 wide.
        if (on)
            fill(form, ellipse(buttonLine / 2 + gapAroundRadioDot), m_textBrush);
    }

    // ----- text and choices

    void paintVariableText(void (CFieldPainter::*paintContent)(IDOMGroup& text, const Rect& box)) {
        if (!m_request.form || !m_request.font)
            throwError(errUndefined);
        // Only the size is taken from here. The glyphs come from the request's font, whatever font
        // the default appearance names.
        const auto font = parseDefaultAppearanceFont(m_request.form->getDefaultAppearance(m_widget));
        if (!font)
            throwError(errGeneral,
                       "Could not determine the font details from the Text object Default Appearance Stream");
        m_fontSize = font->size > 0 ? font->size : automaticFontSize;
        // The brushes must be ready before createCanvas, which paints the background at once.
        makeBrushes();
        const CFieldCanvas canvas = createCanvas();
        const shared_ptr<IDOMGroup> text = IDOMGroup::create(m_factory);
        // PDF marks the variable text of a field with Tx, so that a viewer can replace it when the
        // value changes. The background stays outside the group and survives that.
        text->setMarkedContentDetails(IMarkedContentDetails::create(m_factory, "Tx", nullptr, false));
        canvas.content->appendChild(text);
        (this->*paintContent)(*text, canvas.box);
        canvas.form->setProperty("VexaAppearanceAsIs", PValue(true));
        m_parts.form = canvas.form;
        m_parts.text = text;
        m_widget->addAppearance(IAnnotationAppearance::create(m_factory, canvas.form));
    }

    CEDLString getFirstValue() const {
        const IFieldEntries::Texts values = m_request.form->getValue(m_widget);
        return values.empty() ? CEDLString() : values.front();
    }
    double getCentredBaseline(const Rect& inner) const {
        // Centres a line of 1.2 em and puts the baseline one em below its top. With y = 2, a
        // height of 20 and a size of 12, that is 2 + (20 - 14.4) / 2 + 12 = 16.8.
        return inner.y + (inner.height - lineSpacing * m_fontSize) / 2 + m_fontSize;
    }

    void paintText(IDOMGroup& text, const Rect& box) {
        const uint32_t flags = m_request.form->getFieldFlags(m_widget);
        CEDLU32String value = U8StringToU32String(getFirstValue());
        // The value is in UTF-32 by now, so each code point gives one asterisk, not each byte of
        // UTF-8.
        if (flags & IFieldEntries::eFieldPassword)
            std::ranges::fill(value, U'*');
        if (value.empty())
            return;
        const shared_ptr<IFontLibrary> fonts = IFontLibrary::create(m_factory);
        // Advances are in ems, as is lineWidth below. They are multiplied by the font size only
        // when a line is placed.
        const GlyphAdvances getAdvance = [&](char32_t character) {
            const uint16_t glyph = fonts->getGlyphForUnicode(m_request.font, m_request.faceIndex, character);
            return float(fonts->getGlyphMetrics(m_request.font, m_request.faceIndex, glyph).advance);
        };
        const Rect inner = insetRect(box, textMargin, textMargin);
        const auto lineWidth = float((inner.x + inner.width) / m_fontSize);
        const bool multiline = flags & IFieldEntries::eFieldMultiline;
        const IFieldEntries::eQuadding quadding = m_request.form->getQuadding(m_widget);
        double baseline = multiline ? inner.y + m_fontSize : getCentredBaseline(inner);
        for (const CFieldLine& line :
             multiline ? layOutLines(value, getAdvance, lineWidth) : std::vector{layOutSingleLine(value, getAdvance)}) {
            // A single line that is too long starts at the left margin whatever its alignment, as
            // the free space would be negative and push its beginning out of the box.
            const bool overflows = !multiline && line.width >= lineWidth;
            // Trailing spaces don't count as part of the line when it is aligned. With a line
            // width of 10, a line of 6 with 1 of trailing space and a size of 12, 60 units are
            // free, and centring shifts by 30.
            const double free = overflows ? 0 : (lineWidth - line.width + line.trailingSpace) * m_fontSize;
            const double shift = free * int32_t(quadding) / int32_t(IFieldEntries::eRight);
            const auto run = write(text, U32StringToU16String(line.text), {inner.x + shift, baseline});
            // A blank line writes nothing and gives null, so this becomes the first line that has
            // characters.
            if (!m_parts.firstLine)
                m_parts.firstLine = run;
            baseline += lineSpacing * m_fontSize;
        }
    }

    void paintChoice(IDOMGroup& text, const Rect& box) {
        const Rect inner = insetRect(box, choiceMargin, choiceMargin);
        if (m_request.form->getFieldFlags(m_widget) & IFieldEntries::eFieldCombo)
            write(text, U8StringToU16String(getFirstValue()), {inner.x, getCentredBaseline(inner)});
        else
            paintList(text, inner);
    }

    void paintList(IDOMGroup& text, const Rect& inner) const {
        const IFieldEntries::Options options = m_request.form->getOptions(m_widget);
        const double rowHeight = lineSpacing * m_fontSize;
        const int32_t topIndex = std::max(m_widget->getTopIndex(), 0);
        // This is the top of row 0, which lies above the box in a scrolled list. With a top index
        // of 3 and rows 12 high, it is inner.y - 36, and row 3 starts at inner.y.
        const double top = inner.y - topIndex * rowHeight;
        if (topIndex > 0) {
            // The descenders of the row above would show. They reach a little into the first row.
            const double reach = 0.03 * m_fontSize;
            // The clip spans the full width of the box and goes down to its bottom edge, so it
            // cuts only at the top.
            text.setClip(IDOMPathGeometry::createFromRect(
                m_factory, {0, inner.y + reach, inner.width + 2 * choiceMargin, inner.height + choiceMargin - reach}));
        }
        const auto selection = createAppearanceBrush(m_factory, createDeviceColor(m_factory, selectionColor));
        // The bars come before the texts, so that they lie behind them.
        for (const uint32_t row : findSelectedRows(options)) {
            const Rect bar{0, top + row * rowHeight, inner.width, rowHeight};
            fill(text, IDOMPathGeometry::createFromRect(m_factory, bar), selection);
        }
        for (uint32_t row = 0; row < options.size(); ++row) {
            const Point origin{inner.x, top + row * rowHeight + m_fontSize};
            if (const shared_ptr<IDOMGlyphs> run = write(text, U8StringToU16String(options[row].text), origin))
                run->setProperty("ForceEndTextObject", PValue(true));
        }
    }

    // Finds them by their indices where the widget has any, and otherwise by their values.
    std::vector<uint32_t> findSelectedRows(const IFieldEntries::Options& options) const {
        const std::vector<uint32_t> indexList = m_widget->getSelectedIndices();
        const IFieldEntries::Texts valueList = m_request.form->getValue(m_widget);
        const std::set indices(indexList.begin(), indexList.end());
        const std::set values(valueList.begin(), valueList.end());
        std::vector<uint32_t> rows;
        for (uint32_t row = 0; row < options.size(); ++row) {
            // An option without an export value is known by its text. If there are no indices, a
            // field value of 2 selects the option that exports 2, whatever text it shows.
            const CEDLString& value = options[row].exportValue.empty() ? options[row].text : options[row].exportValue;
            if (indices.empty() ? values.contains(value) : indices.contains(row))
                rows.push_back(row);
        }
        return rows;
    }

    const CFieldAppearanceRequest& m_request;
    IEDLClassFactory* const m_factory;
    const shared_ptr<IWidgetAnnotation> m_widget;
    const double m_pixelsPerUnit; // A pixel is 1/96 inch.
    shared_ptr<IWidgetAppearanceCharacteristics> m_look;
    shared_ptr<IDOMBrush> m_textBrush;  // of borders, too
    shared_ptr<IDOMBrush> m_background; // or null
    // In the form's units, not in pixels. It must be set before anything is written.
    float m_fontSize = 0;
    CFieldAppearanceParts m_parts;
};

} // namespace

CFieldAppearanceParts addFieldAppearances(const CFieldAppearanceRequest& request) {
    return CFieldPainter(request).paint();
}

} // namespace DrunVexa
