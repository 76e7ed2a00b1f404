// What HP-GL/2 commands work on during one visit: the coordinate systems, the pen and what it is drawing.
#pragma once

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/hpgl2/scanner.h"
#include "controller/values/points.h"

namespace DrunVexa::pcl5::hpgl2 {

inline Point mapVector(const Matrix& m, const Point& vector) { return Matrix{m.a, m.b, m.c, m.d}.map(vector); }
inline Matrix scaling(const Point& factors) { return {factors.x, 0, 0, factors.y}; }
// The rotation is counterclockwise with y up.
Matrix rotation(double degrees);

// Returns the picture frame's width and height in the rotated coordinate system.
Point getFrameSize(const PCL5PrintEnvironment& environment);

// Points are in plotter units unless they are called user points.
class CPlotter {
public:
    explicit CPlotter(PCL5Context& context);

    // Call this when the scaling points, the scaling, the rotation or the window have changed.
    void updateCoordinates();
    const Matrix& getToDevice() const { return m_toDevice; }
    // Paths are built with this matrix, which includes the device's half pixel.
    const Matrix& getCTM() const { return m_ctm; }
    const Pcl5ClipStack& getClips() const { return m_clips; }
    Point fromUser(const Point& userPoint) const { return m_fromUser.map(userPoint); }
    Point vectorFromUser(const Point& userVector) const { return mapVector(m_fromUser, userVector); }
    Point toUser(const Point& point) const { return inverse(m_fromUser).map(point); }
    // Converts a coordinate pair of a command. A relative pair counts from the pen.
    Point locate(const Point& userPoint, bool relative) const {
        return relative ? getPen() + vectorFromUser(userPoint) : fromUser(userPoint);
    }
    // Returns the factors that fit a plot of the size that PCL has stated into the frame.
    Point getPlotSizeFactors() const;
    // Returns the same factors, or 1 while user units are tied to P1 and P2.
    Point getUnitFactors() const;
    // Returns the distance from P1 to P2.
    double getDiagonal() const;

    // In polygon mode these record into the polygon buffer. Otherwise they add to a line, which is stroked when
    // finishLine is called: the vectors of successive commands thus get joins and one run of dashes.
    const Point& getPen() const { return state.polygon.isRecording ? state.polygon.pen : state.pen; }
    void plotTo(const Point& point, bool penDown);
    void curveTo(const Point& control1, const Point& control2, const Point& end, bool penDown);
    // The closing edge of a polygon is stroked only with the pen down.
    void closeFigure(bool penDown);
    void finishLine();

    // Empties the buffer and starts it at the pen.
    void beginPolygon();
    // Afterwards the pen is back where the polygon began.
    void endPolygon(bool penDown);

    ColorPalette& getPalette() { return context.state.color_state.getActive(); }

    PCL5Context& context;
    HPGL2Environment& env;
    HPGL2PrintState& state;
    CScanner scanner;
    bool endsPage = false; // The interpreter ends the page behind the running command.

private:
    void plotInPolygon(const Point& point, bool penDown);
    CPcl5Path& continueFigure();
    void endFigureOfLine();

    Matrix m_fromUser, m_toDevice, m_ctm;
    Pcl5ClipStack m_clips; // These are the frame and, if there is one, the window.
    CPcl5Path m_line;
    bool m_figureOpen = false; // The line goes on at the pen.
};

// These flags say how the interpreter treats a command.
enum eCommandFlags {
    inPolygon = 1,      // The command runs in polygon mode.
    whenLost = 2,       // It runs while the pen is lost.
    dropsDot = 4,       // The dot of a pen that was only lowered isn't drawn.
    keepsDot = 8,       // That dot waits for the next command.
    continuesLine = 16, // The line isn't stroked before the command.
};

struct HPGL2OpEntry {
    const char* mnemonic;
    int flags;
    void (*run)(CPlotter& plotter);
};
using HPGL2Commands = std::span<const HPGL2OpEntry>;

// Takes the two letters of a command. Returns null for a command that isn't known here.
const HPGL2OpEntry* findCommand(int first, int second);

// Each source file contributes its own rows to the table of commands.
HPGL2Commands getConfigCommands();
HPGL2Commands getLineCommands();
HPGL2Commands getFillCommands();
HPGL2Commands getVectorCommands();
HPGL2Commands getEncodedCommands();
HPGL2Commands getPolygonCommands();
HPGL2Commands getCharacterCommands();
HPGL2Commands getLabelCommands();

} // namespace DrunVexa::pcl5::hpgl2
