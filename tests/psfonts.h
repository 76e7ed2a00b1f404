// What the tests of PostScript's fonts have in common.
#pragma once

#include "pscases.h"

// A page of 16 x 4 pixels, and procedures that tell what text does.
inline const std::string fontTools = R"(
    << /OutputDevice (filepage;dpi=72;width=16p;height=4p;bits=8;format=tiff;filename=%%ram%%page) /PageSize [ 16 4 ] >>
    setpagedevice false setstrokeadjust
    /picture { % ends the page and prints its rows
        showpage (%ram%page) (r) file 9999 string readstring pop dup length 64 sub 64 getinterval
        0 16 48 {
            1 index exch 16 getinterval { dup 0 eq { pop (#) } { 255 eq { (.) } { (+) } ifelse } ifelse print } forall () =
        } for pop
    } def
    /fails { mark exch stopped { $error /errorname get = } { (fine) = } ifelse cleartomark } def
    /tell { round cvi = } def
    /width { stringwidth pop tell } def
    /box { newpath 0 0 moveto false charpath pathbbox 4 array astore { tell } forall } def
    /copyof { findfont dup length dict copy dup /FID undef } def
    /use { /Test 3 -1 roll definefont exch scalefont setfont } def % font size use -
    /times { /Times-Roman copyof dup 4 2 roll put 1000 use } def % key value times -
    /base { << /PaintType 0 /FontMatrix matrix /FontBBox [ 0 0 1 1 ] /Encoding StandardEncoding >> } def
)";
