// Encoded polylines: coordinates as numbers in base 64 or 32, with flags for the pen between them.
#include "drunvexa/pcl5in/hpgl2/painting.h"
#include "drunvexa/pcl5in/hpgl2/vectors.h"

#include "controller/losses.h"

#include <bit>

namespace DrunVexa::pcl5::hpgl2 {

namespace {

constexpr DIZ::CLossKind lossOfPolyline{"line of a plot is damaged and was drawn in part",
                                        "lines of plots are damaged and were drawn in part"};

class HPGL2PEDecoder {
public:
    explicit HPGL2PEDecoder(CPlotter& plotter) : m_plotter(plotter), m_input(plotter.scanner.getInput()) {}

    // What can't be decoded is passed over, so that its letters aren't taken for commands.
    void run() {
        while (!atEnd()) {
            const int64_t start = m_input.tell();
            if (decodeItem())
                continue;
            if (isCommandAt(start))
                break;
            DIZ::reportLoss(lossOfPolyline);
            while (!atEnd())
                m_input.get();
        }
        m_plotter.state.carriageReturnPoint = m_plotter.getPen();
    }

private:
    enum : int { base32 = '7', selectPen = ':', terminator = ';', penUp = '<', absolute = '=', fractionBits = '>' };

    // The next byte that means something, with line ends and the like passed over.
    int peek() {
        while (true) {
            const int byte = m_input.peek();
            if (byte == CJobReader::endOfData || byte == escape || ((byte & 0x7F) > ' ' && (byte & 0x7F) != 0x7F))
                return byte;
            m_input.get();
        }
    }
    bool atEnd() { return peek() == CJobReader::endOfData || peek() == escape || (peek() & 0x7F) == terminator; }

    // Plots of some CAD programs lack the terminator. The letters of the next command then look like digits, up to its
    // numbers. The input is left at the position.
    bool isCommandAt(int64_t position) {
        m_input.seek(position);
        const int first = m_input.get(), second = m_input.peek();
        m_input.seek(position);
        return first <= 'Z' && second <= 'Z' && findCommand(first, second);
    }

    // The digits come least significant first, and the last is from a range of its own. The lowest bit is the sign.
    std::optional<double> readNumber() {
        constexpr int firstDigit = 63, firstLastDigit64 = 191;
        const int base = 1 << m_bitsPerDigit;
        uint32_t bits = 0;
        for (int shift = 0; !atEnd(); shift += m_bitsPerDigit) {
            const int byte = base == 32 ? m_input.get() & 0x7F : m_input.get();
            const int firstLastDigit = base == 32 ? firstDigit + base : firstLastDigit64;
            const bool isLast = byte >= firstLastDigit;
            const int digit = byte - (isLast ? firstLastDigit : firstDigit);
            if (digit < 0 || digit >= base)
                break;
            if (int(std::bit_width(uint32_t(digit))) > 32 - shift)
                break;
            bits |= uint32_t(digit) << shift;
            if (isLast)
                return bits & 1 ? -double(bits >> 1) : double(bits >> 1);
        }
        return std::nullopt;
    }

    // Returns false for data that makes no sense.
    bool decodeItem() {
        constexpr double mostFractionBits = 26;
        const int flag = peek() & 0x7F;
        if (flag > fractionBits)
            return decodePoint();
        m_input.get();
        switch (flag) {
        case base32:
            m_bitsPerDigit = 5;
            return true;
        case penUp:
            m_plotter.env.penDown = m_nextPenDown = false;
            return true;
        case absolute:
            m_plotter.state.isLost = m_nextRelative = false;
            return true;
        case fractionBits: {
            const std::optional<double> count = readNumber();
            if (!count || std::abs(*count) > mostFractionBits)
                return false;
            m_unit = std::exp2(-*count);
            return true;
        }
        case selectPen:
            return decodePen();
        default:
            return false;
        }
    }

    bool decodePen() {
        const std::optional<double> pen = readNumber();
        if (pen >= 0 && !m_plotter.state.polygon.isRecording) {
            m_plotter.finishLine();
            m_plotter.env.pen = int32_t(wrapPen(m_plotter.getPalette(), int32_t(*pen)));
        }
        return pen.has_value();
    }

    bool decodePoint() {
        const std::optional<double> x = readNumber(), y = x ? readNumber() : std::nullopt;
        if (!y)
            return false;
        m_plotter.env.penDown = std::exchange(m_nextPenDown, true);
        const Point point = m_plotter.locate({*x * m_unit, *y * m_unit}, std::exchange(m_nextRelative, true));
        if (!m_plotter.state.isLost)
            plotVertex(m_plotter, point);
        return true;
    }

    CPlotter& m_plotter;
    CJobReader& m_input;
    int m_bitsPerDigit = 6;
    double m_unit = 1;
    bool m_nextPenDown = true;
    bool m_nextRelative = true;
};

void polylineEncoded(CPlotter& plotter) { HPGL2PEDecoder(plotter).run(); }

} // namespace

HPGL2Commands getEncodedCommands() {
    static constexpr HPGL2OpEntry rows[] = {{"PE", inPolygon | whenLost | dropsDot | continuesLine, polylineEncoded}};
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
