#include "drunvexa/pcl5in/hpgl2/labels.h"

#include "drunvexa/pcl5in/hpgl2/labelfont.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

constexpr uint16_t shiftOut = 14, shiftIn = 15;
constexpr size_t longestChunk = 1024; // a longer line is placed in parts
constexpr double columnsPerTab = 8;

// A pen that is farther out than this is lost.
bool penIsUsable(CPlotter& plotter) {
    constexpr double farthest = 1e10;
    HPGL2PrintState& state = plotter.state;
    state.isLost = state.isLost || !(std::max(std::abs(state.pen.x), std::abs(state.pen.y)) <= farthest);
    return !state.isLost && !state.polygon.isRecording;
}

bool isVertical(eLabelPath path) { return path == eLabelPath::down || path == eLabelPath::up; }

// A distance along the text path, in the label frame.
Point along(eLabelPath path, double distance) {
    constexpr Point directions[] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};
    return {directions[size_t(path)].x * distance, directions[size_t(path)].y * distance};
}

double getStep(const CLabelFont& font, eLabelPath path, uint16_t code) {
    return isVertical(path) ? font.getVerticalAdvance() : font.getAdvance(code);
}

// Lines follow each other to the right of the path, or else to its left.
void lineFeed(CPlotter& plotter, const CLabelFont& font, double lines) {
    const HPGL2CharInfo& info = plotter.env.characters;
    const Point forward = along(info.path, lines * font.getLineSpacing() * (info.lineFeedsUp ? -1 : 1));
    const Point move = font.toPlotter({forward.y, -forward.x});
    plotter.state.carriageReturnPoint = plotter.state.carriageReturnPoint + move;
    plotter.plotTo(plotter.state.pen + move, false);
}

// The label origins 1 to 9 name the corners and middles of the label's box, column by column from its lower left. 11 to
// 19 are the same with a gap; 21 is the start of the baseline.
struct LabelOrigin {
    explicit LabelOrigin(int32_t number)
        : column((number % 10 - 1) / 3), row((number % 10 - 1) % 3), hasGap(number / 10 == 1),
          isBaseline(number == 21) {}

    // Only from such an origin does the pen move on, so that a further label continues the line.
    bool isAtStartOf(eLabelPath path) const {
        const bool starts[] = {column == 0, row == 2, column == 2, row == 0};
        return starts[size_t(path)];
    }

    int32_t column, row; // 0 to 2, from the left and from below
    bool hasGap, isBaseline;
};

// Lays out one line of a label. Its characters are placed along the text path first, and the whole by the origin
// afterwards.
class CLabelLine {
public:
    explicit CLabelLine(CPlotter& plotter) : m_plotter(plotter), m_info(plotter.env.characters) {
        m_fonts.emplace_back(plotter);
    }

    const CLabelFont& getFont() const { return m_fonts.back(); }
    bool isFull() const { return m_characters.size() + m_fonts.size() > longestChunk; }

    void add(uint16_t code) {
        if (const std::optional<uint16_t> printed = getFont().translate(code); printed && !getFont().isDegenerate()) {
            const double step = getStep(getFont(), m_info.path, *printed);
            m_characters.push_back({*printed, m_fonts.size() - 1, m_end, step});
            m_end = m_end + getFont().toPlotter(along(m_info.path, step));
        }
    }

    void switchFont(eFont which) {
        m_plotter.context.mpe().label_font_info.active = which;
        m_fonts.emplace_back(m_plotter);
    }

    void backspace() {
        if (const double step = getStep(getFont(), m_info.path, ' '); getDistance() > step - tolerance)
            moveAlongPath(-step);
    }

    void tab() {
        const double distance = getDistance(), width = columnsPerTab * getStep(getFont(), m_info.path, ' ');
        if (width > 0)
            moveAlongPath((std::floor(distance / width + tolerance) + 1) * width - distance);
    }

    // Draws it, moves the pen and starts the next line.
    void finish() {
        const LabelOrigin origin(m_info.origin);
        const Point pen = m_plotter.state.pen;
        if (!m_characters.empty()) {
            const Point start = pen + getFirstFont().toPlotter(getStartOffset(origin));
            CPcl5Path strokes;
            for (size_t i = 0; i < m_characters.size(); ++i) {
                const CPlaced& placed = m_characters[i];
                const CLabelFont& font = m_fonts[placed.font];
                font.draw(placed.code, start + placed.position + getOffsetInCell(placed), strokes);
                if (i + 1 == m_characters.size() || m_characters[i + 1].font != placed.font)
                    font.drawStrokes(std::exchange(strokes, {}));
            }
        }
        if (origin.isAtStartOf(m_info.path))
            m_plotter.plotTo(pen + m_end, false);
        m_characters.clear();
        m_fonts.erase(m_fonts.begin(), m_fonts.end() - 1);
        m_end = {};
    }

private:
    struct CPlaced {
        uint16_t code;
        size_t font;
        Point position; // from the line's start, in plotter units
        double step;
    };

    const CLabelFont& getFirstFont() const { return m_fonts[m_characters.front().font]; }
    Rect getBox(const CPlaced& placed) const { return m_fonts[placed.font].getBox(placed.code); }
    // The line is measured in the label frame of its first font. Other fonts may have another scale.
    Point toFirstFrame(const CPlaced& placed, const Point& move) const {
        return getFirstFont().toLabelFrame(m_fonts[placed.font].toPlotter(move));
    }
    double getCapHeight(const CPlaced& placed) const {
        return toFirstFrame(placed, {0, m_fonts[placed.font].getCapHeight()}).y;
    }
    // Returns a character of the font with the tallest letters.
    const CPlaced& getTallest() const {
        if (m_characters.front().font == m_characters.back().font)
            return m_characters.front();
        return *std::ranges::max_element(m_characters, {},
                                         [this](const CPlaced& placed) { return getCapHeight(placed); });
    }
    void moveAlongPath(double distance) { m_end = m_end + getFont().toPlotter(along(m_info.path, distance)); }
    double getDistance() const {
        const Point end = getFont().toLabelFrame(m_end), direction = along(m_info.path, 1);
        return end.x * direction.x + end.y * direction.y;
    }

    // Characters are centred on a vertical path, and lie before their place on one that runs to the left.
    Point getOffsetInCell(const CPlaced& placed) const {
        if (m_info.path == eLabelPath::right)
            return {};
        const double back = isVertical(m_info.path) ? getBox(placed).width / 2 : placed.step;
        return m_fonts[placed.font].toPlotterAlongGlyphs({-back, 0});
    }

    // The line's box in the label frame, and where the text path starts in it.
    struct CExtent {
        double inkStart, inkEnd; // from the box's left side
        double height;
        Point pathStart;
    };

    CExtent measureRow() const {
        const bool leftwards = m_info.path == eLabelPath::left;
        const CPlaced& leftmost = leftwards ? m_characters.back() : m_characters.front();
        const CPlaced& rightmost = leftwards ? m_characters.front() : m_characters.back();
        const double width = getFirstFont().toLabelFrame(m_end).x * (leftwards ? -1 : 1);
        const Rect first = getBox(leftmost), last = getBox(rightmost);
        const double leftBearing = leftmost.code == ' ' ? 0 : first.x;
        const double rightBearing = rightmost.code == ' ' ? 0 : rightmost.step - (last.x + last.width);
        return {toFirstFrame(leftmost, {leftBearing, 0}).x, width - toFirstFrame(rightmost, {rightBearing, 0}).x,
                getCapHeight(getTallest()), Point{leftwards ? width : 0, 0}};
    }

    CExtent measureColumn(const LabelOrigin& origin) const {
        const bool downwards = m_info.path == eLabelPath::down;
        double width = getBox(m_characters.front()).width;
        if (downwards != (origin.row == 2)) {
            for (const CPlaced& placed : m_characters)
                width = std::max(width, toFirstFrame(placed, {getBox(placed).width, 0}).x);
        }
        const CPlaced& top = downwards ? m_characters.front() : m_characters.back();
        const double span = std::abs(getFirstFont().toLabelFrame(m_characters.back().position).y);
        return {0, width, span + getCapHeight(top), Point{width / 2, downwards ? span : 0}};
    }

    // Returns the distance from the pen to the start of the text path, in the label frame.
    Point getStartOffset(const LabelOrigin& origin) const {
        const CExtent extent = isVertical(m_info.path) ? measureColumn(origin) : measureRow();
        if (origin.isBaseline)
            return extent.pathStart;
        const CPlaced& tallest = getTallest();
        const double gap = origin.hasGap ? toFirstFrame(tallest, {0, m_fonts[tallest.font].getOriginOffset()}).y : 0;
        const double x[] = {extent.inkStart - gap, extent.inkEnd / 2, extent.inkEnd + gap};
        const double y[] = {-gap, extent.height / 2, extent.height + gap};
        return extent.pathStart - Point{x[origin.column], y[origin.row]};
    }

    CPlotter& m_plotter;
    const HPGL2CharInfo& m_info;
    std::vector<CLabelFont> m_fonts; // the active one is last
    std::vector<CPlaced> m_characters;
    Point m_end; // from the line's start, in plotter units
};

// Returns nothing at the end of the data.
std::optional<uint16_t> readLabelCode(CJobReader& input, const HPGL2CharInfo& info) {
    const int first = info.twoByteCodes ? input.get() : 0, last = input.get();
    return last == CJobReader::endOfData ? std::nullopt : std::optional(uint16_t(first << 8 | last));
}

void addToLabel(CPlotter& plotter, CLabelLine& line, uint16_t code) {
    const HPGL2CharInfo& info = plotter.env.characters;
    if (line.isFull())
        line.finish();
    switch (info.transparentData ? ' ' : code) {
    case '\r':
        line.finish();
        return plotter.plotTo(plotter.state.carriageReturnPoint, false);
    case '\n':
        line.finish();
        return lineFeed(plotter, line.getFont(), 1);
    case '\b':
        return line.backspace();
    case '\t':
        return line.tab();
    case shiftOut:
        return line.switchFont(eFont::secondary);
    case shiftIn:
        return line.switchFont(eFont::primary);
    default:
        return line.add(info.twoByteCodes ? code : uint16_t(info.row | code));
    }
}

// The text is read even where it can't be drawn, so that it isn't taken for commands.
void label(CPlotter& plotter) {
    const HPGL2CharInfo& info = plotter.env.characters;
    CLabelLine line(plotter);
    const bool draws = penIsUsable(plotter) && !line.getFont().isDegenerate();
    while (const std::optional<uint16_t> code = readLabelCode(plotter.scanner.getInput(), info)) {
        if (draws && (*code != info.terminator || info.printsTerminator))
            addToLabel(plotter, line, *code);
        if (*code == info.terminator)
            break;
    }
    if (draws)
        line.finish();
}

void characterPlot(CPlotter& plotter) {
    const CLabelFont font(plotter);
    if (!penIsUsable(plotter) || font.isDegenerate())
        return;
    if (plotter.scanner.atEnd()) {
        plotter.plotTo(plotter.state.carriageReturnPoint, false);
        lineFeed(plotter, font, 1);
    } else if (const std::optional<Point> spacesAndLines = plotter.scanner.readPoint16()) {
        const eLabelPath path = plotter.env.characters.path;
        lineFeed(plotter, font, -spacesAndLines->y);
        plotter.plotTo(plotter.state.pen + font.toPlotter(along(path, spacesAndLines->x * getStep(font, path, ' '))),
                       false);
    }
}

} // namespace

void drawSymbol(CPlotter& plotter, uint16_t code) {
    if (const CLabelFont font(plotter); penIsUsable(plotter) && !font.isDegenerate())
        font.drawCentred(code, plotter.state.pen);
}

HPGL2Commands getLabelCommands() {
    static constexpr HPGL2OpEntry rows[] = {
        {"CP", 0, characterPlot},
        {"LB", inPolygon | whenLost, label},
    };
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
