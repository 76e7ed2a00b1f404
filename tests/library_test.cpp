// The procedures of the start-up library and the resources behind them, under the start-up that the program uses.
#include "pscases.h"

#include <filesystem>
#include <fstream>

namespace {

// A page of 8 x 8 pixels, and a procedure that ends it and prints the samples of its last pixel.
const std::string smallPage = R"(
    /device { % (bits and format) device -
        (filepage;dpi=72;width=8p;height=8p;filename=%%ram%%page;) exch .join
        << /OutputDevice 3 -1 roll /PageSize [ 8 8 ] >> setpagedevice
    } def
    /lastbytes { % count lastbytes string
        showpage (%ram%page) (r) file 9999 string readstring pop dup length 2 index sub 3 -1 roll getinterval
    } def
    /pixel { lastbytes { = } forall } def
    /dark { 1 lastbytes 0 get 9 lt = } def
    /ramp << /FunctionType 2 /N 1 /Domain [ 0 1 ] /C0 [ 0.2 ] /C1 [ 0.2 ] >> def
    (bits=8;format=tiff) device
)";

// ramp gives 0.2 whatever its input, so a shading that worked leaves 0.2 * 255 = 51 in the last
// pixel, while bare paper leaves 255, as the job with the empty rectclip shows. pixel and dark
// both read the page through lastbytes, which calls showpage first, so what is painted after them
// falls on a new page.
TEST(Library, paintingProcedures) {
    // The first string of a pair is the job, the second what it has to print, with a space where
    // the job ends a line. An Indexed colour of 0.9 is rounded to entry 1 of <0033>, which is 33
    // hex and so prints 51.
    check(
        {{"<< /ShadingType 2 /ColorSpace /DeviceGray /Coords [ 0 0 8 0 ] /Function ramp >> shfill 1 pixel", "51"},
         {"0 0 0 0 rectclip << /ShadingType 2 /ColorSpace /DeviceGray /Coords [ 0 0 8 0 ] /Function ramp >> shfill "
          "1 pixel",
          "255"},
         // A mesh blends its colours in the base of an Indexed space, whose components need not lie between 0 and 1.
         {"<< /ShadingType 4 /DataSource [ 0 -9 -9 0 0 40 -9 0 0 -9 40 0 ] /ColorSpace [ /Indexed [ /CIEBasedA "
          "<< /RangeA [ 0 100 ] /DecodeA { 100 div } /MatrixA [ 1 1 1 ] /WhitePoint [ 1 1 1 ] >> ] 0 { pop 100 } ] >> "
          "shfill dark",
          "false"},
         {"{ << /ShadingType 9 >> shfill } stopped { pop $error /command get = } if", "shfill"},
         {"0 0 0 1 (Ink) findcmykcustomcolor 1 setcustomcolor clippath fill 1 pixel", "0"},
         {"0 0 0 1 (Ink) findcmykcustomcolor setcustomcolorspace currentcolorspace 1 get =", "Ink"},
         {"1 1 8 [ .1 0 0 .1 0 0 ] { <00> } 0 0 0 1 (Ink) findcmykcustomcolor customcolorimage dark", "true"},
         // This colour has more red light than white, and less green.
         {"[ /CIEBasedABC << /WhitePoint [ 0.9505 1 1.089 ] /RangeLMN [ 0 2 0 2 0 2 ] "
          "/MatrixABC [ 1.3 0 0 0 1 0 0 0 1 ] >> ] setcolorspace 1 1 1 setcolor clippath fill 1 pixel",
          "229"},
         {"0 setseparationgray clippath fill 1 pixel", "0"},
         {"[ /Indexed /DeviceGray 1 <0033> ] setcolorspace 0.9 setcolor clippath fill 1 pixel", "51"},
         {"/FreeHandDict 0 def [ 0 0 0 1 ] setcolor clippath fill 1 pixel", "0"},
         {"/FreeHandDict 0 def /setspotcolor { == } def [ 0.5 3 true ] setcolor currentoverprint =", "[ 0.5 3 ]  true"},
         {"1 0 [ (Hexachrome Black) (Cyan) ] { pop 0 0 0 4 -1 roll } sethificolor currentcolorspace 0 get =",
          "DeviceN"},
         {"1 0 [ (Black) (Orange) ] { pop 0 0 0 4 -1 roll } sethificolor currentcolorspace 0 get = "
          "clippath fill 1 pixel",
          "DeviceCMYK 0"},
         {"<< /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [ 0 1 0 1 ] /ImageMatrix [ .1 0 0 .1 0 0 ] "
          "/DataSource <ff00> >> [ (Black) (Orange) ] { pop 0 0 0 4 -1 roll } hificolorimage dark",
          "true"}},
        smallPage);
}

// What a procedure makes for itself may refer to operands in local VM, whatever mode its caller is in.
TEST(Library, proceduresTakeLocalOperandsInGlobalMode) {
    // An object in global VM can't refer to one in local VM. A procedure that builds a dictionary
    // around its caller's operand would therefore fail with invalidaccess if it allocated in the
    // caller's global mode. Where currentglobal is printed, it shows that the procedure has put
    // the caller's mode back after switching.
    check(
        {{"/ramp2 << /ShadingType 2 /ColorSpace /DeviceGray /Coords [ 0 0 8 0 ] /Function ramp >> def "
          "true setglobal ramp2 shfill 1 pixel currentglobal =",
          "51 true"},
         {"[ /CIEBasedA << /WhitePoint [ 0.9505 1 1.089 ] >> ] setcolorspace /cell << /PatternType 1 /PaintType 1 "
          "/TilingType 1 /BBox [ 0 0 8 8 ] /XStep 8 /YStep 8 /PaintProc { pop 0.2 setgray 0 0 8 8 rectfill } >> matrix "
          "makepattern def true setglobal cell setpattern clippath fill 1 pixel",
          "51"},
         {"0 0 0 1 (Ink) findcmykcustomcolor true setglobal 1 setcustomcolor clippath fill 1 pixel", "0"},
         {"/list { (Def*1*) { = } 30 string /Halftone resourceforall (Helvetica) { = } 30 string /Font resourceforall "
          "} "
          "def true setglobal list currentglobal =",
          "DefaultType1Halftone Helvetica true"}},
        smallPage);
}

TEST(Library, sizesOfResourceFilesMayBeMisstated) {
    // The job leaves the former GenericResourceDir at the bottom of the stack, and the closing 3
    // -1 roll fetches it from below the dictionary's mark to restore it. The ProcSet category is
    // looked up while the usual directory is still set. head is pasted into a PostScript string,
    // so its parentheses have to balance.
    const auto size = [](const std::string& head) {
        return "currentsystemparams /GenericResourceDir get /ProcSet /Category findresource pop "
               "<< /GenericResourceDir (%ram%res/) >> setsystemparams (%ram%res/ProcSet/Odd) (w) file dup (%!\n" +
               head +
               ") writestring closefile /Odd /ProcSet resourcestatus pop = = "
               "<< /GenericResourceDir 3 -1 roll >> setsystemparams";
    };
    // resourcestatus gives status, size and true; the job drops the last and prints the size
    // before the status. Status 2 stands for a resource that isn't loaded yet, and -1 for a size
    // that isn't known, which is what an incomplete or malformed comment has to give instead of an
    // error.
    check({{size("%%VMusage: 10 20\n/a"), "20 2"},
           {size("%%VMusage: 10\n/a"), "-1 2"},
           {size("%%VMusage:"), "-1 2"},
           {size("%%VMusage: (a) (b)"), "-1 2"}});
}

// A mesh needs its data more than once, but a procedure gives them once.
TEST(Library, meshesReadProceduresThroughFilters) {
    // The procedure hands out its twelve bytes at the first call and an empty string afterwards,
    // so a second pass over the source itself would find nothing. Each vertex takes four bytes:
    // flag, x, y and colour. Colour 33 hex is 51 of 255, which Decode turns into 0.2 and the page
    // back into 51.
    check({{"/done false def << /ShadingType 4 /ColorSpace /DeviceGray /BitsPerCoordinate 8 /BitsPerComponent 8 "
            "/BitsPerFlag 8 /Decode [ 0 255 0 255 0 1 ] /DataSource { done { () } { /done true def "
            "<00 00 00 33  00 ff 00 33  00 00 ff 33> } ifelse } 0 () /SubFileDecode filter >> shfill 1 pixel",
            "51"}},
          smallPage);
}

TEST(Library, rasterDevices) {
    // With 64 bits a pixel has four samples of two bytes, so full yellow fills bytes five and six.
    // JPEG loses precision, hence the comparison with 128 there. At one bit a row is one byte, and
    // a sum strictly between 0 and 8 * 255 = 2040 means that set and unset pixels are mixed. At
    // four bits 0.4 is 6 of 15, and two such pixels make the byte 6 * 16 + 6 = 102.
    check({{"(bits=32;format=tiff) device 0 1 0 0 setcmykcolor clippath fill 4 pixel", "0 255 0 0"},
           {"(bits=64;format=tiff) device 0 0 1 0 setcmykcolor clippath fill 8 pixel", "0 0 0 0 255 255 0 0"},
           {"(bits=24;format=tiff) device 1 0 1 setrgbcolor clippath fill 3 pixel", "255 0 255"},
           {"(bits=32;format=jfif) device 0 1 0 0 setcmykcolor clippath fill showpage "
            "(%ram%page) (r) file /DCTDecode filter 4 string readstring pop { 128 gt = } forall",
            "false true false false"},
           // The default halftone screens a grey: some pixels of the eight rows are set, some are not.
           {"(bits=1;format=tiff) device 0.5 setgray clippath fill 0 8 lastbytes { add } forall "
            "dup 0 gt exch 2040 lt and =",
            "true"},
           // Even where its cells have no more than a pixel or two, it tells grays apart.
           {"(bits=1;format=tiff) device 0.3 setgray clippath fill 8 lastbytes "
            "0.7 setgray clippath fill 8 lastbytes eq =",
            "false"},
           {"(bits=4;format=tiff) device 0.4 setgray clippath fill 1 pixel", "102"}},
          smallPage);
}

TEST(Library, accurateScreensFollowTheirParameters) {
    // screened leaves the frequency that was reached and the eight bytes of the page.
    // ActualFrequency goes in as 0 because sethalftone overwrites the entry if it is there. The
    // rolls by 4 and 7 fetch operands from below the dictionary's mark, so entries added before
    // them change these counts.
    const std::string screen = R"(
        /screened { % params angle screened bytes
            << /AccurateScreensDetails 4 -1 roll >> setuserparams (bits=1;format=tiff) device
            << /HalftoneType 1 /Frequency 9 /Angle 7 -1 roll /AccurateScreens true /ActualFrequency 0
               /SpotFunction { dup mul exch dup mul add 1 exch sub } >> dup sethalftone /ActualFrequency get
            0.5 setgray clippath fill 8 lastbytes
        } def)";
    // The jobs ask for frequency 9. Multiply90 doubles it to 18 at angle 0. The two Offset45
    // values have to give different bitmaps, so comparing them prints false. With the frequencies
    // locked to 5 and 18, the nearer one to 9 is 5, at a distance of 4 against 9.
    check({{"<< /Multiply90 2 >> 0 screened pop round =", "18"},
           {"<< /Offset45 0 >> 45 screened exch pop << /Offset45 0.5 >> 45 screened exch pop eq =", "false"},
           // Locked screens take the nearest of the values that are left to them.
           {"<< /LockScreens true /LockScreensDetails << /Frequencies [5 18] /Angles [0 90] >> >> setuserparams "
            "<< >> 60 screened pop round =",
            "5"}},
          smallPage + screen);
}

// Upright lines have eight equal rows. Each quarter turn moves the dark side on: right, top, left, bottom.
TEST(Library, screensTurnWithTheirAngle) {
    // At 72 dpi and frequency 9 a cell is 72 / 9 = 8 pixels wide, so a single cell fills the page.
    // The spot function drops y and returns x, which makes the lines upright at angle 0.
    const std::string lines = R"(
        /lines { (bits=1;format=tiff) device 9 exch { pop } setscreen 0.5 setgray clippath fill 8 lastbytes
            dup 0 get 1 index 7 get 3 -1 roll 4 get pstack clear } def)";
    // pstack shows the top of the stack first, so each three numbers are rows 4, 7 and 0. At angle
    // 0 they are 15, the right four pixels set; at 90 rows 4 and 7 are empty and row 0 is 255, so
    // the upper side is set.
    check({{"0 lines 90 lines 180 lines 270 lines", "15  15  15  0  0  255  240  240  240  255  255  0"}},
          smallPage + lines);
}

// Old drawing programs paint their patterns by spot functions that read a bitmap.
TEST(Library, bitmapsAsSpotFunctions) {
    // Spot coordinates lie between -1 and 1, so (v + 1) * 4 cut to an integer runs from 0 to 7. In
    // small, y picks the byte that way, and x less 7 gives a right shift of 7 to 0 that picks the
    // bit. large takes its bitmap from the names that the job defines and counts the dots it has
    // seen, from which ratio works out the gray.
    const std::string bitmaps = R"(
        /bits <8040201008040201> def
        /small { 1 add 4 mul cvi bits exch get exch 1 add 4 mul cvi 7 sub bitshift 1 and } bind def
        /large { /y exch def /x exch def /xindex x 1 add 2 div bpside mul cvi def
            /yindex y 1 add 2 div bpside mul cvi def
            bstring yindex bwidth mul xindex 8 idiv add get 1 7 xindex 8 mod sub bitshift and 0 ne
            { /onbits onbits 1 add def 1 } { /offbits offbits 1 add def 0 } ifelse } bind def
        /ratio { /onbits 0 def /offbits 0 def 18 0 /large load setscreen onbits offbits add onbits div = } def)";
    // The first byte of bits tells which string is in use after setcolorscreen: 255 comes from the
    // one on the stack, 128 from the prologue. ratio prints all dots over set ones: 72 / 18 = 4
    // pixels a side make 16 dots, 4 of them set, so 16 / 4 = 4. If the second call were served
    // from a cache without running the spot function, onbits would stay 0 and the division would
    // fail.
    check(
        {// The bitmap shows in the same way under every gray.
         {"(bits=1;format=tiff) device 9 0 /small load setscreen "
          "0.2 setgray clippath fill 8 lastbytes 0.9 setgray clippath fill 8 lastbytes 1 index eq = 0 get =",
          "true 1"},
         // A gray page takes its bitmap from the string further down the stack.
         {"(bits=1;format=tiff) device <ff00ff00ff00ff00> 1 2 3 4 4 { 9 0 /small load } repeat setcolorscreen "
          "clear bits 0 get = currenthalftone /HalftoneType get =",
          "255 1"},
         {"(bits=32;format=tiff) device <ff00ff00ff00ff00> 1 2 3 4 4 { 9 0 /small load } repeat setcolorscreen "
          "clear bits 0 get = currenthalftone /HalftoneType get =",
          "128 2"},
         // Such programs find the gray by counting dots, on a page without screens, too, and each time anew.
         {"/bstring <c0c00000> def /bwidth 1 def /bpside 4 def ratio ratio", "4 4"}},
        smallPage + bitmaps);
}

// A program that catches the error of a spot function loses neither its screen nor its page.
TEST(Library, screensThatFailLeaveTheFormerOne) {
    // The spot function returns no value, so setscreen fails in the middle of its work.
    // currentscreen must then still give the former frequency, 60 and not 33, and the page that
    // follows must come out with its eight rows of one byte.
    check({{"(bits=1;format=tiff) device { 33 0 { pop pop } setscreen } stopped clear currentscreen pop pop = "
            "0.5 setgray clippath fill 8 lastbytes length =",
            "60 8"}},
          smallPage);
}

TEST(Library, screensShareProceduresAndTheDefaultSpotFollowsTheResolution) {
    // The same point gives 0.5 or 0.125, depending on the user parameter. currentcolorscreen
    // leaves twelve objects, with a procedure at every third place: index 9 is the first
    // colorant's and index 0 the last one's. They have to be one object, that object has to be
    // global, and it can't be the local /spot itself, hence true true false.
    check({{"0.5 0.5 defaultspot = << /IgnoreCriticalDpiForDefaultSpot true >> setuserparams 0.5 0.5 defaultspot =",
            "0.5 0.125"},
           // A local procedure is copied for a global screen, once for all colorants.
           {"/spot { pop } def true setglobal 4 { 60 45 /spot load } repeat setcolorscreen false setglobal "
            "currentcolorscreen 9 index 1 index eq = dup gcheck = /spot load eq = clear",
            "true true false"}},
          smallPage);
}

TEST(Library, thinShadingsStayVisible) {
    // With one byte to a pixel the last 64 bytes are the whole page of 8 x 8, and whatever differs
    // from 255 has been painted. The rolls by 3 and 5 bring type and coordinates into the
    // dictionary from below its mark.
    const std::string shading = R"(
        /painted { % coordinates type painted: prints how many of the 64 pixels the shading reaches
            << /ShadingType 3 -1 roll /Coords 5 -1 roll /ColorSpace /DeviceGray /Function ramp >> shfill
            0 64 lastbytes { 255 ne { 1 add } if } forall =
        } def)";
    // Without Extend a shading covers just the strip between its ends. From x = 3.6 to 3.7 that
    // strip is a tenth of a pixel wide and misses the pixel centres at 3.5, yet it has to paint
    // its column of 8 pixels. MaxBlendSteps 2 cuts the blend from 0 to 1 into two flat halves of
    // four pixels.
    check({{"[ 4 4 3 4 4 3.1 ] 3 painted", "20"},
           {"[ 3.6 0 3.7 0 ] 2 painted", "8"},
           {"<< /MaxBlendSteps 2 >> setuserparams << /ShadingType 2 /ColorSpace /DeviceGray /Coords [ 0 0 8 0 ] "
            "/Function << /FunctionType 2 /N 1 /Domain [ 0 1 ] >> >> shfill 8 pixel",
            "0 0 0 0 255 255 255 255"}},
          smallPage + shading);
}

// fails prints the name of the error that its procedure raises and prints nothing if there is
// none, so a job that wrongly succeeds shows up as a missing word. It clears the operand stack in
// both cases.
TEST(Library, cornersOfTheKernel) {
    // The for loop ends at the largest 64-bit integer: it has to run for ...806 and ...807 and
    // then stop, though adding the step once more would overflow, so the count is 2. restore
    // refuses an array of one element made after the save but lets empty ones through. The sampled
    // function needs two samples of 8 bits while its source has a single byte, hence ioerror.
    check(
        {{"(%ram%) << /SearchOrder 7 >> setdevparams (%ram%) currentdevparams /SearchOrder get = (%ram%) devmount =",
          "7 true"},
         {"(%stdio%) << /Protocol /Binary >> setdevparams (%stdio%) currentdevparams /Protocol get = "
          "{ (%stdio%) << /Protocol /Odd >> setdevparams } fails (%stdin%) status = { (%stdin%) deletefile } fails",
          "Binary rangecheck false invalidfileaccess"},
         {"<< /PSLL3IntegerCompatibility false >> setuserparams << 9000000000000000000 (a) >> 9000000000000000000 get "
          "= 0 9223372036854775806 1 9223372036854775807 { pop 1 add } for =",
          "a 2"},
         // An operator that fails after it has waited for a procedure gives its operands back too.
         {"{ { (z) } /ASCIIHexDecode filter (abc) readstring } stopped = = type =", "true abc filetype"},
         {"{ save /s exch def { s restore (41>) } /ASCIIHexDecode filter 1 string readstring } fails",
          "invalidrestore"},
         {"{ save 1 array exch restore } fails clear save [] exch () exch restore = length =", "invalidrestore  0"},
         {"{ << /ShadingType 2 /ColorSpace /DeviceGray /Coords [ 0 0 8 0 ] /Function 5 >> shfill } fails "
          "$error /errorinfo get 0 get =",
          "typecheck Function"},
         {"{ << /ShadingType 2 /ColorSpace /DeviceGray /Coords [ 0 0 8 0 ] /Function << /FunctionType 0 /Size [2] "
          "/Domain [0 1] /Range [0 1] /BitsPerSample 8 /DataSource (a) >> >> shfill } fails",
          "ioerror"}},
        "/fails { stopped { $error /errorname get = } if clear } def");
}

TEST(Library, bindLeavesBoundProceduresAlone) {
    // M isn't defined when p is bound, so its name stays. Later M is an operator, and binding a
    // procedure that contains p would replace the name if bind went into p again. The second job
    // shows the mark that tells them apart: bind makes inner procedures read-only, while the
    // outermost one stays writable.
    check({{"/p { { M } } bind def /M /pop load def { //p } bind pop /p load ==", "{ { M } }"},
           {"{ { 1 } } bind dup wcheck = 0 get wcheck =", "true false"}});
}

// s fetches a procedure from statusdict and runs it without putting that dictionary on the
// dictionary stack. A procedure that relied on finding its helpers or variables there by name
// would fail here with undefined.
TEST(Library, statusdictWorksWithoutBeingCurrent) {
    // size prints the top of the stack first, so a page of 300 by 400 appears as 400 300, and the
    // seven trays give seven such pairs. Where a result is only popped or asked for its type, its
    // value isn't checked. In the last job the size has to stay 612 by 792, which needs the page
    // procedures to look up setpagedevice by name when they run; bound to the operator, they would
    // ignore the new definition.
    check({{"true /setduplexmode s /duplexmode s type = true /settumble s /tumble s type =", "booleantype booleantype"},
           {"false /setduplexmode s currentpagedevice /Duplex known =", "false"},
           {"300 400 0 1 /setpageparams s /pageparams s 4 { = } repeat", "1 0 400 300"},
           {"300 400 0 setpage size", "400 300"},
           {"[ /lettertray /legaltray /ledgertray /11x17tray /a3tray /a4tray /b5tray ] { s size } forall",
            "792 612 1008 612 792 1224 1224 792 1191 842 842 595 709 499"},
           {"3 4 /setmargins s 5 /setpagemargin s /pagemargin s =", "5"},
           {"true /setmirrorprint s /mirrorprint s = true /setpagestackorder s /pagestackorder s pop", "true"},
           {"true /setaccuratescreens s /accuratescreens s = 60 45 {} /checkscreen s = = =", "true 0 45 60"},
           {"20 /setresolution s /resolution s 0 gt = /processcolors s = /pagecount s =", "true 1 0"},
           {"(Ours) /setprintername s 40 string /printername s =", "Ours"},
           {"[ /realformat /byteorder /buildtime /firstside ] { s pop } forall /newsheet s /measure s "
            "9 /setjobtimeout s 9 /setuserdiskpercent s () /checkpassword s =",
            "true"},
           {"0 /setpapertray s false /setdostartpage s 0 60 30 /setdefaulttimeouts s /papertray s =", "0"},
           {"(%disk12%) /is_disk_device s = (%diskette%) /is_disk_device s = /diskonline s = /diskstatus s = = "
            "0 0 /initializedisk s",
            "true false false 0 0"},
           {"[ /A3 /A4 /A5 /B4 /B5 /Legal /Letter /Note /c5 /com10 /dl /execu /monarch /11x17 /ledger /a4small "
            "/lettersmall ] "
            "{ load exec } forall size",
            "792 612"},
           // Imposition programs redefine setpagedevice to keep their sheet.
           {"/setpagedevice { pop } def 300 400 0 1 /setpageparams s /a4tray s a4 a4small size", "792 612"}},
          "/s { statusdict exch get exec } def /size { currentpagedevice /PageSize get aload pop = = } def");
}

// Messages between %%[ and ]%% are part of what is compared, so these jobs check that a
// substitution is told as well as which font it takes. Where nothing is expected, the job must
// neither fail nor report a substitution.
TEST(Library, resources) {
    // The key 5 is no name, so it matches the template (*) but not (Standard*). <82a0> is one
    // character of two bytes and full width, which makes 10 at size 10. The job with /Own copies
    // $error, the key and the former SubstituteFont before it puts in its own, and they wait on
    // the stack for the closing put. PDF spot functions print their result if it leaves the range
    // from -1 to 1.
    check({{"(Times-Bold*) { = } 200 string /Font resourceforall", "Times-Bold Times-BoldItalic"},
           {"(NimbusSansFallback-Japan1-90ms-RKSJ-H) { = } 200 string /Font resourceforall",
            "NimbusSansFallback-Japan1-90ms-RKSJ-H"},
           // Loading both resources of every pair would take minutes.
           {"0 (*) { dup (Courier) eq exch (NimbusSansFallback-GB1-GBK-EUC-H) eq or { 1 add } if } 200 string /Font "
            "resourceforall = (NimbusSansFallback-GB1-90ms*) { = } 200 string /Font resourceforall",
            "2"},
           {"0 (*) { pop 1 add exit } 200 string /CMap resourceforall =", "1"},
           // The directory of the files names no device.
           {"currentsystemparams /GenericResourceDir get << /GenericResourceDir (own/) >> setsystemparams "
            "(own/Encoding/Odd) (w) file closefile (O*) { = } 9 string /Encoding resourceforall "
            "(own/Encoding/Odd) deletefile << /GenericResourceDir 3 -1 roll >> setsystemparams",
            "Odd"},
           {"5 [ /a ] /Encoding defineresource pop (Standard*) { = } 40 string /Encoding resourceforall "
            "(*) { dup 5 eq { = } { pop } ifelse } 40 string /Encoding resourceforall",
            "StandardEncoding 5"},
           {"(*-Korea1) { cvn /CIDFont findresource /CIDSystemInfo get /Ordering get = } 200 string /CIDFont "
            "resourceforall",
            "Korea1"},
           {"/X /90ms-RKSJ-H [ /Ryumin-Light ] composefont 10 scalefont setfont <82a0> stringwidth pop =",
            "%%[ Ryumin-Light CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% 10"},
           {"/X /90ms-RKSJ-H [ /Times-Roman ] composefont 10 scalefont setfont <82a0> stringwidth pop =",
            "%%[ Times-Roman CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% 10"},
           {"/NimbusSansFallback-GB1--GBK-EUC-H findfont /FMapType get =", "9"},
           // Drivers ask for such fonts by name. Other names that end like a CMap's are those of Latin fonts.
           {"/Ryumin-Light-90ms-RKSJ-V findfont dup /FontName get = /CMap get /CMapName get =",
            "%%[ Ryumin-Light CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% "
            "Ryumin-Light-90ms-RKSJ-V 90ms-RKSJ-V"},
           {"/GothicBBB-Medium--90ms-RKSJ-H findfont /CMap get /CMapName get =",
            "%%[ GothicBBB-Medium CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% 90ms-RKSJ-H"},
           {"/Jun101-Light-Identity-V findfont /CMap get /CMapName get =",
            "%%[ Jun101-Light CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% Identity-V"},
           {"true setglobal /FutoMinA101-Bold-Identity-H findfont /CMap get /CMapName get = currentglobal =",
            "%%[ FutoMinA101-Bold CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% Identity-H true"},
           {"/MicrosoftYaHei /CIDFont findresource pop",
            "%%[ MicrosoftYaHei CIDFont resource not found, using NimbusSansFallback-GB1 ]%%"},
           // The job's own font in local VM can't be the substitute there.
           {"/IPAPGothic /NimbusSansFallback-Japan1 /CIDFont findresource dup length dict copy dup /FID undef "
            "dup /CIDFontName /IPAPGothic put /CIDFont defineresource pop "
            "true setglobal /HeiseiMaruGo-W4 /CIDFont findresource pop",
            "%%[ HeiseiMaruGo-W4 CIDFont resource not found, using NimbusSansFallback-Japan1 ]%%"},
           // A CIDFont can't show text without a CMap, so another font stands for its name alone.
           {"/GothicBBB-Medium-H findfont pop /GothicBBB-Medium 10 selectfont (i) stringwidth pop = "
            "/NimbusSansFallback /CIDFont findresource pop (NimbusSansFallback) { = } 99 string /Font resourceforall",
            "%%[ GothicBBB-Medium CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% 2.22"},
           {"[ /Nobodys-Roman /Nobodys-H /No-Body-Identity-H /Nobodys-- ] { findfont /FontType get = } forall",
            "2 2 2 2"},
           {"true setglobal 1 dict /F /NobodysFont findfont put false setglobal", ""},
           {"/Own /Times-Roman findfont dup length dict copy dup /FID undef definefont pop "
            "$error /SubstituteFont 2 copy get 3 copy pop { pop /Own } put "
            "true setglobal /NobodysOther findfont /FontName get = false setglobal put",
            "NobodysOther"},
           {"/NimbusSansFallback dup /CIDFont findresource pop /CIDFont undefineresource", ""},
           // Programs write both fonts that they made of one under its name.
           {"/Both /Times-Roman findfont definefont pop /Both << /CIDFontType 1 /FontMatrix matrix /FontBBox "
            "[ 0 0 1 1 ] /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> /BuildGlyph { } >> "
            "/CIDFont defineresource pop /Both findfont /FontName get = /Both /CIDFont findresource /CIDFontName get = "
            "/Both /CIDFont undefineresource /Both findfont /FontName get =",
            "Times-Roman Both Times-Roman"},
           {"/Both /Times-Roman findfont definefont pop /X /90ms-RKSJ-H [ /Both ] composefont pop "
            "/Both findfont /FontName get =",
            "%%[ Both CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% Times-Roman"},
           {"/Perceptual findcolorrendering = =", "false DefaultColorRendering"},
           {"/ColorRendering /ProcSet findresource /GetHalftoneName get exec =", "DefaultType5Halftone"},
           {"MacOSRomanCharSet dup /Euro get = /currency known =", "219 false"},
           {"/Mine /Times-Roman << /Index 1 >> SubstituteResource /Mine findfont /FontName get =", "Mine"},
           {"/Mine /Times-Roman << /a 1 >> SubstituteResourceMetrics /Mine findfont /VexaMetrics get /a get =", "1"},
           {"/S 1 dict /CharStrings defineresource pop /S findcharstrings length = /S /CharStrings undefineresource",
            "0"},
           {"/PDFSpotFunctions /ProcSet findresource { 0.3 -0.6 3 -1 roll exec abs 1 gt { = } { pop } ifelse } forall",
            ""},
           {"(*) { cvn /Category findresource pop } 99 string /Category resourceforall "
            "[ /Encoding /CharSet /ProcSet /Halftone /ColorSpace /ColorRendering ] "
            "{ /c exch def (*) { cvn c findresource pop } 99 string c resourceforall } forall",
            ""}});
}

// Drivers ask these categories before they choose a road, so all that is listed must be there.
TEST(Library, everyListedTypeCanBeMade) {
    // each runs the procedure once for every instance in a category, catches the error and prints
    // kind and error name; mark and cleartomark remove whatever was left behind. Names arrive as
    // strings in a scratch string that is used again, so cvn turns them into names first. A
    // CIEBasedDEF table of 2 x 2 x 2 has two strings of 2 * 2 * 3 = 12 bytes, and the DEFG one
    // nests two of those sets.
    const std::string tools = R"(
        /each { % category procedure each -: prints the instances that the procedure fails to make
            /make exch def /category exch def
            (*) {
                dup type /stringtype eq { cvn } if /kind exch def
                mark /make load stopped { kind =print (:) print $error /errorname get = } if cleartomark
            } 99 string category resourceforall
        } def
        /font { % key kind font -: one dictionary has the entries of all kinds
            << 3 1 roll /FontMatrix matrix /FontBBox [ 0 0 1 1 ] /PaintType 0 /Encoding 256 array /Private 1 dict
               /CharStrings << /.notdef <f8880e> >> /BuildGlyph {} /sfnts [ <00> ] /CIDMap 0 /CIDCount 1 /GDBytes 1
               /FDBytes 0 /CIDMapOffset 0 /GlyphData <02020e> /SubsVector <0080> /FMapType 2
               /FDArray [ << /FontType 1 /FontMatrix matrix /Private 1 dict >> ] /FDepVector [ /Courier findfont ]
               /CMap /Identity-H /CMap findresource >>
            dup /FontType known not { dup /FontType 0 put } if
            dup /FontType get 0 eq { dup /Encoding [ 0 ] put } if /F exch definefont
        } def
        /line << /FunctionType 2 /Domain [ 0 1 ] /N 1 >> def
        /screen << /HalftoneType 1 /Frequency 9 /Angle 0 /SpotFunction { pop } >> def
        /samples { << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 1 /Decode [ 0 1 ] /ImageMatrix matrix
                      /DataSource <00> >> } def
        /shading {
            << /ShadingType 3 -1 roll /ColorSpace /DeviceGray /VerticesPerRow 2 /DataSource [] >>
            dup /ShadingType get 1 eq {
                dup /Function << /FunctionType 0 /Domain [ 0 1 0 1 ] /Range [ 0 1 ] /Size [ 1 1 ] /BitsPerSample 8
                                 /DataSource <00> >> put
            } { dup /Function line put } ifelse
            dup /Coords [ 0 0 1 1 1 2 ] 0 4 index /ShadingType get 2 eq { 4 } { 6 } ifelse getinterval put
        } def
        /table [ 2 2 2 [ 2 { 12 string } repeat ] ] def
        /spaces <<
            /CIEBasedA [ /CIEBasedA << /WhitePoint [ 1 1 1 ] >> ] /CIEBasedABC [ /CIEBasedABC << /WhitePoint [ 1 1 1 ] >> ]
            /CIEBasedDEF [ /CIEBasedDEF << /WhitePoint [ 1 1 1 ] /Table table >> ]
            /CIEBasedDEFG [ /CIEBasedDEFG << /WhitePoint [ 1 1 1 ] /Table [ 2 2 2 2 [ table 3 get dup ] ] >> ]
            /DeviceN [ /DeviceN [ /Ink ] /DeviceGray {} ] /Separation [ /Separation /Ink /DeviceGray {} ]
            /Indexed [ /Indexed /DeviceGray 0 <00> ]
        >> def)";
    // Silence means success. The dictionaries hold the entries of several kinds at once, so a new
    // kind may need further entries here. The halftone loop runs over an empty prefix and four
    // colour names and builds keys such as RedFrequency by joining; type 6 takes its thresholds
    // from a stream. Encoding filters get a procedure as their target, decoding ones a string as
    // their source, and RunLengthEncode one more operand for its record size.
    check({{"/FontType { /FontType kind font } each", ""},
           {"/FMapType { /FMapType kind font } each", ""},
           {"/ShadingType { kind shading shfill } each", ""},
           {"/FunctionType { 2 shading dup /Function << /FunctionType kind /Domain [ 0 1 ] /Range [ 0 1 ] /N 1 "
            "/Size [ 2 ] /BitsPerSample 8 /DataSource <00ff> /Functions [ line ] /Bounds [] /Encode [ 0 1 ] >> put "
            "shfill } each",
            ""},
           {"/PatternType { << /PatternType kind /Shading 2 shading /PaintType 1 /TilingType 1 /BBox [ 0 0 1 1 ] "
            "/XStep 1 /YStep 1 /PaintProc { pop } >> matrix makepattern } each",
            ""},
           {"/FormType { << /FormType kind /BBox [ 0 0 1 1 ] /Matrix matrix /PaintProc { pop } >> execform } each", ""},
           {"/ImageType { samples dup begin /ImageType kind def /MaskColor [ 0 ] def /InterleaveType 3 def "
            "/DataDict samples def /MaskDict samples def end image } each",
            ""},
           {"/ColorSpaceFamily { spaces kind known { spaces kind get } { kind } ifelse setcolorspace } each", ""},
           {"/HalftoneType { << /HalftoneType kind /Default screen /DotSize 1 /Xsquare 1 /Ysquare 1 "
            "[ () (Red) (Green) (Blue) (Gray) ] { /c exch def "
            "<< /Frequency 9 /Angle 0 /SpotFunction { pop } /Width 2 /Height 1 "
            "/Thresholds <4080> kind 6 eq { /ReusableStreamDecode filter } if >> "
            "{ exch c exch .join cvn exch } forall } forall >> sethalftone } each",
            ""},
           // TIFFDecode needs a whole file, and has tests of its own.
           {"/Filter { kind 99 string cvs (Encode) search { pop pop pop { pop 9 string } } { pop (abc) } ifelse "
            "<< /EODCount 0 /EODString () /Columns 1 /Rows 1 /Colors 1 /HSamples [ 1 ] /VSamples [ 1 ] >> "
            "kind /RunLengthEncode eq { 0 } if kind /TIFFDecode ne { kind filter } if } each",
            ""}},
          tools);
}

TEST(Library, aCMapScalesItsFontsAndNamesMissingGlyphs) {
    // The CMap has no ordinary mapping for code 05, just a notdef one to CID 843. The width
    // therefore shows both that this glyph was taken and what the matrices did to it.
    const auto job = [](const std::string& matrices) {
        return "/CIDInit /ProcSet findresource begin 12 dict begin begincmap /CMapName /Own def /CMapType 1 def "
               "/CIDSystemInfo [ null ] def " +
               matrices +
               " 1 begincodespacerange <00> <ff> endcodespacerange 1 beginnotdefchar <05> 843 endnotdefchar "
               "endcmap /Own currentdict /CMap defineresource pop end end "
               "/X /Own [ /NimbusSansFallback-Japan1 ] composefont 10 scalefont setfont <05> stringwidth pop =";
    };
    // Unscaled, the glyph is 10 wide at size 10. A matrix of 2 makes it 20, whether it comes from
    // beginusematrix or from the FontMatrices array. A null entry and an array too short for font
    // 0 both mean no scaling.
    check({{job("0 beginusematrix [ 2 0 0 2 0 0 ] endusematrix"), "20"},
           {job("/FontMatrices [ [ 2 0 0 2 0 0 ] ] def"), "20"},
           {job("/FontMatrices [ null ] def"), "10"},
           {job("/FontMatrices [] def"), "10"}});
}

TEST(Library, objectsWithoutATextArePrintedByKind) {
    // The string prints as its kind because noaccess forbids reading it, while the empty
    // dictionary is still written out in full. The save object is duplicated before it is printed,
    // since restore needs it afterwards.
    check({{"[ null currentfile gstate 1 dict (a) noaccess ] == mark == save dup == restore "
            "/Courier findfont /FID get ==",
            "[ -null- -file- -gstate- << >> -string- ]  -mark-  -save-  -font-"}});
}

// Each procedure of these dictionaries is tried with all sorts of operands. The job prints what it finds out of order.
TEST(Library, proceduresThatFailLeaveTheStacksAlone) {
    // try compares the state before and after a call. It prints the name if the dictionary stack
    // has another depth, if global mode was left on, or if a procedure that failed hasn't left its
    // operands as they were. It then drops extra dictionaries, global mode and leftovers so that
    // the next case starts afresh. Names beginning with a dot, character 46, are passed over. The
    // procedures are gathered in an array first, because running them may change the dictionary
    // being walked.
    check({{R"(
        /skip << [ /quit /start /executive /exitserver /startjob % these end jobs
                   /prompt /$fbf /== /= /=print /stack /pstack % these print
                   /writedistillerstub /copyfile /concat_strings /fontnametostring ] % only the host calls these
                 { null } forall >> def
        /tried { % name procedure tried bool
            dup xcheck exch type dup /arraytype eq exch /packedarraytype eq or and
            exch dup skip exch known exch 100 string cvs 0 get 46 eq or not and
        } def
        /cases { [
            [] [ 1 ] [ null ] [ (a) ] [ /a ] [ << >> ] [ {} ] [ true ] [ [ 1 2 ] ]
            [ 1 2 ] [ (a) 1 ] [ 1 (a) ] [ /a << >> ] [ << >> /a ] [ null null ] [ /a /b ] [ [] [] ]
            [ 1 2 3 ] [ null null null ] [ (a) (b) (c) ] [ /a << >> /Font ] [ 1 2 3 4 ] [ /a /b /c /d ] [ 1 2 3 4 5 ]
        ] } def
        /equal { % array array equal bool
            2 copy length exch length eq {
                true 0 1 3 index length 1 sub { 3 index 1 index get 3 index 3 -1 roll get eq and } for
            } { false } ifelse 3 1 roll pop pop
        } def
        /try { % operands try -
            /operands exch def
            /depth countdictstack def count /below exch def
            operands aload pop /procedure load stopped
            userdict /dictionaries countdictstack put
            { countdictstack userdict /depth get le { exit } if end } loop
            currentglobal false setglobal { name = (global) = } if
            dictionaries depth ne { name = (dictionaries) = } if
            {
                $error /newerror false put
                count below sub dup 0 lt { pop name = } { array astore operands equal not { name = operands == } if } ifelse
            } if
            count below sub dup 0 gt { { pop } repeat } { pop } ifelse
        } def
        [ systemdict statusdict ] {
            [ exch { 2 copy tried { 2 array astore } { pop pop } ifelse } forall ]
            { aload pop /procedure exch def /name exch def cases { try } forall } forall
        } forall)",
            ""}});
}

// A copy of stored data is read by itself, from where the first one stood. Large data lies in a file.
TEST(Library, copiesOfStoredDataKeepTheirPlace) {
    // The source gives strings of 60 bytes with the values 0 to 59, so the byte at position p is p
    // modulo 60; both sizes are multiples of 60. The copy is made while the original stands at 59
    // and reads 59 first. Moving the copy to 7 gives 7, and the original, untouched by that, still
    // gives 59.
    for (const char* size : {"60", "4999980"})
        check(
            {{"/n " + std::string(size) +
                  " def /data { n 0 le { () } { 60 string 0 1 59 { 1 index exch dup put } for /n n 60 sub def } ifelse "
                  "} << >> /ReusableStreamDecode filter def data 59 setfileposition "
                  "<< /CommentDict << /data data >> >> setuserparams "
                  "true setglobal currentuserparams /CommentDict get /data get false setglobal "
                  "dup read pop = dup 7 setfileposition read pop = data read pop =",
              "59 7 59"}});
}

TEST(Library, filesAreListedByTheirFullPaths) {
    // The path is absolute, since the first two jobs expect the names to come back with the folder
    // they were asked for with.
    const std::string folder = std::filesystem::current_path().string() + "/listed";
    std::filesystem::create_directory(folder);
    for (const char* name : {"/a1", "/a2", "/b1"})
        std::ofstream(folder + name) << name;
    // a* has to leave out b1. The second job hands the name to status, so it proves that the file
    // can be reached by the string it was given; clear then removes the other results of status.
    check({{"(" + folder + "/a*) { = } 999 string filenameforall", folder + "/a1 " + folder + "/a2"},
           {"(" + folder + "/b1) { status = clear } 999 string filenameforall", "true"},
           {"(/list*) { = } 999 string filenameforall", "/listed"}});
    // This is the only clean-up, and it is skipped if something above throws.
    std::filesystem::remove_all(folder);
}

TEST(Library, theExecutiveGoesOnAfterAnError) {
    PsInstance instance("");
    // nothing is an undefined name, so the first statement fails. The second one has to run all
    // the same and print 42.
    instance.runJob("executive\nnothing\n6 7 mul =\n");
    const std::string output = instance.takeOutput();
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "undefined", output);
    // The prompt after 42 shows that the executive waited for a further statement, and the message
    // that it ended in order when the job's text ran out.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "42\nDRUN> %%[ End of interactive mode ]%%", output);

    // Control-C gives up a statement that is still open.
    instance.runJob("executive\n{ (nothing\n\0036 7 mul =\n");
    // An octal escape ends after three digits, so \0036 in the job above is Control-C followed by
    // the 6 of 6 7 mul. Without giving up the open brace and string, the executive would take the
    // multiplication for text of that string and never print 42.
    const std::string second = instance.takeOutput();
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "^C", second);
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "42\n", second);
}

// The file has no cross-reference table, so the reader has to look for its objects.
TEST(Library, onePageOfAPDFFile) {
    // EndPage drops the page count and looks at the reason: 2 means that the device is being
    // replaced, so nothing is printed then, and the false that is left keeps that page back.
    // Otherwise it prints the page size. Page 2 has a box of 6 x 4 turned by 90 degrees, hence 4
    // 6, and since no other size follows, page 1 hasn't been shown.
    check({{R"((%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 8 8]>> endobj
4 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 6 4]/Rotate 90>> endobj
trailer <</Root 1 0 R>>
) << >> /ReusableStreamDecode filter
<< /EndPage { exch pop 2 ne dup { currentpagedevice /PageSize get { cvi = } forall } if } >> setpagedevice
2 PDFrunmultipage)",
            "%%[ Damaged/invalid PDF file detected ]%% %%[ Attempting repair... ]%% 4 6"}},
          smallPage);
}

TEST(Library, commentsOfProxyImages) {
    // After printing, told empties the dictionary of values, so the next comment shows nothing but
    // its own. The keys are collected in an array before they are removed, because the dictionary
    // shouldn't change while forall walks through it.
    const std::string reader = R"(
        (%lib%opi.ps) run
        /told { % text comment version told -: prints the value that the comment gives
            /version exch def OPIdict version 2 lt { /Comments1.3 } { /Comments2.0 } ifelse get exch get exec
            OPIdict /Values get version get dup { exch =print == } forall
            [ 1 index { pop } forall ] { 1 index exch undef } forall pop
        } def)";
    // The text begins with the colon that follows a comment's keyword. The results show what each
    // comment turns it into: a string, a name, a boolean or an array, where even the single number
    // 3 becomes [ 3 ].
    check({{"[ /ALDImageID /ALDObjectComments ] { (: a b) exch 1.3 told } forall", "ID(a b)  Comments(a b)"},
           {"[ /ALDImageCropRect /ALDImageCropFixed /ALDImagePosition /ALDImageResolution /ALDImageColor /ALDImageType "
            "/ALDImageGrayMap ] { (: 1 2) exch 1.3 told } forall",
            "CropRect[ 1 2 ]  CropFixed[ 1 2 ]  Position[ 1 2 ]  Resolution[ 1 2 ]  Color[ 1 2 ]  ImageType[ 1 2 ]  "
            "GrayMap[ 1 2 ]"},
           {"(: Spot) /ALDImageColorType 1.3 told (: true) /ALDImageOverprint 1.3 told "
            "(: false) /ALDImageTransparency 1.3 told",
            "ColorType/Spot  Overprinttrue  Transparencyfalse"},
           {"(: (a)) /MainImage 2.0 told (: 1 2) /ImageDimensions 2.0 told (: 3) /ImageCropRect 2.0 told "
            "(: true) /ImageOverprint 2.0 told",
            "MainImage(a)  Size[ 1 2 ]  CropRect[ 3 ]  Overprinttrue"}},
          reader);
}

TEST(Library, selfContainedProcedures) {
    // The job gives the name systemdict to a new dictionary of its own, so the definitions of the
    // file go there and the real one stays closed.
    PsInstance instance("");
    // The file belongs to the translator's start-up, where systemdict can still be written.
    instance.runJob("/systemdict 9 dict def (%lib%fnutil.ps) run systemdict begin "
                    "[ { 1 add { dup } bind } { 2 mul } bind { mine } { { moveto } } bind [ save ] ] "
                    "{ fn_check_for_self_contained_function = } forall");
    // The lines follow the order of the five candidates. Arithmetic and stack operators pass as
    // names and as bound operators, also in an inner procedure. An unknown name, moveto one level
    // down and an array that holds a save object don't. The output is compared as it is, with its
    // line ends.
    EXPECT_EQ(instance.takeOutput(), "true\ntrue\nfalse\nfalse\nfalse\n");
}

// light compares with 200 instead of asking for 255, since a white that has gone through a
// CIE-based space may be rounded. white supplies six numbers, a white point and a black point, as
// the last operands of the procedures.
TEST(Library, colourSpacesForTheDocumentSide) {
    // The lookup procedure takes row 1, [ 3 4 ], and the top is printed first, so 4 3. Clearing
    // the cached spaces has to remove the entry with an ICCIndex, here below an Indexed space, and
    // keep /DeviceRGB under key 2.
    check({{"2.2 white dommakecalgraycsa setcolorspace 1 setcolor light", "true"},
           {"1 1 1 .4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505 white dommakecalrgbcsa setcolorspace "
            "1 1 1 setcolor light",
            "true"},
           {"-100 100 -100 100 white dommakelabcsa setcolorspace 100 0 0 setcolor light", "true"},
           {"sGrayCSA setcolorspace 0 setcolor light", "false"},
           {"1 [ [ 1 2 ] [ 3 4 ] ] dommakelookupproc exec = =", "4 3"},
           {"/icc [ /Indexed [ /DeviceRGB << /ICCIndex 7 >> ] 0 <000000> ] def icc getDOMICCIndexParam = = "
            "/CSAHashMap << 1 icc 2 /DeviceRGB >> def domclearcachediccspaces CSAHashMap { pop = } forall",
            "7 ICCBased 2"},
           {"true true setoverprintandmode currentoverprint =", "true"}},
          smallPage + "/white { .9505 1 1.089 0 0 0 } def /light { clippath fill 1 lastbytes 0 get 200 gt = } def");
}

TEST(Library, paintForTheDocumentSide) {
    // A node stands for a grey square here.
    const std::string operands = R"(
        /VexaDOMPaintNode { dup 0 ge { setgray } { pop } ifelse 0 0 8 8 rectfill } def
        /unit { 1 0 0 1 0 0 } def /cell { unit 0 0 8 8 8 8 } def
        /common { false unit 0 false /DeviceGray } def
        clippath)";
    // Key 5 is used twice with different nodes, 0.2 and 0. The 51 that follows proves that the
    // second call took the pattern from the cache, as 0 would have printed 0. Shadings are tested
    // likewise: setDOMShading answers true while its key is cached and false once the cache is
    // cleared. For the soft mask execform is redefined, so that the job can print entries of the
    // dictionary instead of painting it.
    check({{"cell 0.2 setdomvisualbrushpattern fill 1 pixel", "51"},
           {"1 cell 0.2 null 5 setDOMColoredTilingPatternBrush 1 cell 0 null 5 setDOMColoredTilingPatternBrush "
            "fill 1 pixel domcleartilingbrushcache 5 lookupDOMTilingBrushCache =",
            "51 false"},
           {"0.2 setgray 1 cell -1 null 5 setDOMUncoloredTilingPatternBrush fill 1 pixel", "51"},
           {"1 common 0 8 0 8 unit << /FunctionType 0 /Domain [ 0 8 0 8 ] /Range [ 0 1 ] /Size [ 2 2 ] "
            "/BitsPerSample 8 >> <33333333> domfinishtype0function null setDOMType1ShadingPatternBrush 1 pixel",
            "51"},
           {"2 common 0 0 8 0 0 1 true true ramp 5 setDOMType2ShadingPatternBrush 1 pixel "
            "clippath unit 5 setDOMShading = 1 pixel domclearshadingbrushcache unit 5 setDOMShading =",
            "51 true 51 false"},
           {"3 0 0 8 8 true unit 1 1 false /DeviceGray 4 4 0 4 4 9 0 1 true true ramp null "
            "setDOMType3ShadingPatternBrush 1 pixel",
            "51"},
           {"5 common false [ 0 0 .2 9 0 .2 0 9 .2 9 9 .2 ] false 2 true null null setDOMType4567ShadingPatternBrush "
            "1 pixel",
            "51"},
           {"4 common 8 8 8 0 255 0 255 0 1 6 true <00000033 00630033 00006333> false 0 false null null "
            "setDOMType4567ShadingPatternBrush 1 pixel",
            "51"},
           {"/DeviceGray 0 0 8 8 true false 0.2 dompainttransparencygroup 1 pixel", "51"},
           {"/execform { begin SMask = BC == TR type = end } def /distmakeTTfunctionfordict { pop pop } def "
            "/Alpha 0 0 8 8 0.5 1 true false 0.2 ramp null 9 domsetsoftmask",
            "2 [ 0.5 ]  integertype"},
           {"<< /FormType 1 /BBox [ 0 0 1 1 ] /Matrix matrix /PaintProc { pop 0.2 VexaDOMPaintNode } >> 8 0 0 8 0 0 "
            "domexectransformedform 1 pixel",
            "51"},
           {"newpath 0 4 moveto 8 4 lineto 2 4 0 0 4 0 0 domCharPathStroke 1 pixel", "0"}},
          smallPage + operands);
}

TEST(Library, textForTheDocumentSide) {
    // inked is true if one or more of the page's 64 pixels are darker than 128, which is enough to
    // tell that text was drawn, wherever its strokes fall.
    const std::string operands = R"(
        /program { (%ttfont%n019002g_V8_1.ttf) (r) file } def
        /inked { false 64 lastbytes { 128 lt or } forall = } def
        /Helvetica 8 selectfont 0 0 moveto)";
    // An entry of FontPtrMap is an array with a number first and the font second. The number is 1
    // after the definition and becomes the last operand of domsetfont, 2. In a CIDFont two bytes
    // make a character, so <00010002> splits into two. With glyph 7 in UnencodedRanges the
    // composite font needs two descendants. strippdftag removes a prefix of six capitals, so the
    // one with a small letter stays.
    check({{"false [ 1 2 ] false 0 1 program (k) domdefinesimplefont 0 FontPtrMap (k) get 10 2 domsetfont "
            "domcurrentfontiscid = FontPtrMap (k) get 0 get =",
            "false 2"},
           {"/Resident [ 1 2 ] false 0 1 program (k) domdefineresidentfont FontPtrMap (k) get 1 get /Embedded get =",
            "false"},
           {"null -1 null false false false true [ 1 2 ] false 0 1 program (k) domdefinecidfont "
            "1 FontPtrMap (k) get 10 2 domsetfont currentfont /WMode get = <00010002> domsplitshowstring length =",
            "1 2"},
           {"<< /Registry (Adobe) /Ordering (Japan1) /Supplement 2 /InvCIDMap << 5 34 >> /UnencodedRanges [ 6 9 ] >> "
            "4 (0123456789ab) true /Resident true false false [ [ 1 2 ] [ 1 3 ] ] false 0 1 "
            "program << >> /ReusableStreamDecode filter (k) "
            "domdefinecidfont 0 FontPtrMap (k) get 10 2 domsetfont currentfont /FDepVector get length = "
            "<00050007> stringwidth pop 0 gt =",
            "2 true"},
           {"/VexaDOMLookupGlyph { pop } def /VexaDOMGetGlyphMetrics { pop 1 0 0 0 1 1 } def "
            "/VexaDOMGetGlyphColoredFlag { pop false } def /VexaDOMPaintNode { pop 0 0 1 1 rectfill } def "
            "null false 0 1 (<< /FontType 3 /FontMatrix matrix /OrigFontMatrix matrix /FontBBox [ 0 0 1 1 ] "
            "/InternalFont 1 /BuildGlyph { dombuildglyph } >>) (k) domdefinetype3font "
            "0 FontPtrMap (k) get 8 2 domsetfont 0 8 moveto (a) show 1 pixel",
            "0"},
           {"(ab) 8 true true false domfauxshow inked", "true"},
           {"(ab) [ 4 0 4 0 ] 8 true true true domfauxxyshow inked", "true"},
           {"/dist_settextrendermode { = } def (a) 8 domdistdvfauxboldshow = (a) [ 1 0 ] 8 domdistdvfauxboldxyshow =",
            "2 0 true 2 0 true"},
           {"/ABCDEF+Name strippdftag = /ABCDeF+Name strippdftag =", "Name ABCDeF+Name"}},
          smallPage + operands);
}

TEST(Library, filesForTheDocumentSide) {
    // fontnametostring has to give text that makes the same name when it is run. /A can be written
    // plainly, but a name with a blank or a parenthesis needs a string and cvn, with the
    // parenthesis escaped. The job runs the text and compares the result with the name.
    check({{"(%font%Courier) (%ram%copy) copyfile (%ram%copy) run /Courier findfont /FontName get =", "Courier"},
           {"/A fontnametostring = (a\\) run) fontnametostring dup = cvx exec (a\\) run) cvn eq =",
            "/A (a\\) run) cvn true"}},
          smallPage);
}

TEST(Library, fontsForTheDocumentSide) {
    // A name without a hint gets the regular sans face, while Serif in a name leads to the Roman
    // one and Black to its bold. The name with numbers behind underscores must itself work with
    // findfont, so the job asks for that font and prints its type.
    check(
        {{"/Arial,Bold tscsubstitutefont =", "Helsinki-Bold"},
         {"/Unknown tscsubstitutefont =", "NimbusSans-Regular"},
         {"/OtherSerif-Black tscsubstitutefont dup = findfont /FontType get =", "NimbusRoman-Bold_60_0_0_0_100_100 2"},
         {"/TVSerif-Italic findfont /FontInfo get /FullName get =", "Nimbus Roman Italic"}},
        smallPage);
}

// The document side's nodes, for these procedures: arrays that hold a procedure.
const std::string nodes = R"(
    /VexaDOMPaintNode { 0 get exec } def
    /id { 1 0 0 1 0 0 } def /box { 0 0 8 8 } def /node [ { 0.4 setgray 0 0 8 8 rectfill } ] def
    /square { newpath 0 0 moveto 8 0 lineto 8 8 lineto 0 8 lineto closepath } def
    /grey [ /DeviceGray ] def
    /flat << /FunctionType 2 /N 1 /Domain [ 0 1 ] /C0 [ 0.6 ] /C1 [ 0.6 ] >> def
    /F { userdict /FontPtrMap get exch get } def
    /ttf (%ttfont%n019002g_V8_1.ttf) def
)";

TEST(Library, spacesForTheDocumentSide) {
    // The first job looks for the index below an Indexed space and below a Separation.
    // getDOMICCIndexParam leaves a key and a value, or nothing at all for a space without an
    // index; the << and >> around the call take both, so grey gives a dictionary of length 0. An
    // input of 1.5 to the lookup procedure still takes row 1.
    check(
        {{"[ [ /Indexed [ /CIEBasedABC << /ICCIndex 7 >> ] 1 <00> ] [ /Separation /X [ /CIEBasedA << /ICCIndex 7 >> ] "
          "{} ] /DeviceRGB ] { domspacecontainsicc = } forall",
          "true true false"},
         {"<< [ /CIEBasedABC << /ICCIndex 7 >> ] getDOMICCIndexParam >> /ICCBased get = "
          "<< grey getDOMICCIndexParam >> length =",
          "7 0"},
         {"userdict /CSAHashMap << /a [ /X << /ICCIndex 1 >> ] /b grey >> put domclearcachediccspaces "
          "userdict /CSAHashMap get { pop = } forall",
          "b"},
         {"[ [ 1 2 ] [ 3 4 ] ] dommakelookupproc 1.5 exch exec = =", "4 3"},
         {"sGrayCSA setcolorspace 0 setcolor clippath fill dark", "true"},
         {"true true setoverprintandmode currentoverprint = currentoverprintmode =", "true true"}},
        smallPage + nodes);
}

TEST(Library, fontsOfTheDocumentSide) {
    // The first number of the entry goes from 5 to 6 because domsetfont stores its last operand
    // there. Its first operand chooses the writing mode, and with 1 the matrix is turned by a
    // quarter. The Type 3 font loses its subset prefix and takes the identifiers [ 1 2 ] as XUID.
    // <0030> is glyph 48, inside the range 38 to 65535 that has no CIDs, and must still have a
    // width, for which there is a second descendant with Identity ordering.
    check({{"[ /ABCDEF+Helvetica /ABCdEF+Helvetica /ABCDEF-Helvetica ] { strippdftag = } forall",
            "Helvetica ABCdEF+Helvetica ABCDEF-Helvetica"},
           {"true null false 0 5 ttf (r) file (key) domdefinesimplefont /key F 0 get = "
            "/key F 1 get dup /Encoding get 65 get = /CharStrings get wcheck = "
            "0 /key F 10 6 domsetfont /key F 0 get = currentfont /FontMatrix get == "
            "1 /key F 10 6 domsetfont currentfont /FontMatrix get == (ab) domsplitshowstring ==",
            "5 .notdef false 6 [ 10 0 0 -10 0 0 ]  [ 0 -10 -10 0 0 0 ]  [ (a) (b) ]"},
           {"/Helvetica null true 0 5 ttf (r) file (key) domdefineresidentfont "
            "/key F 1 get dup /NewSubstFontName get = dup /Embedded get = /RestrictedFont get =",
            "Helvetica false true"},
           {"[ 1 2 ] false 0 5 (<< /FontType 3 /FontName /ABCDEF+Mine /FontMatrix matrix /FontBBox [ 0 0 1 1 ] "
            "/Encoding [ /.notdef ] /BuildGlyph {} >>) (key) domdefinetype3font "
            "/key F 1 get dup /FontName get = /XUID get ==",
            "Mine [ 1 2 ]"},
           {"null -1 null false false false true null false 0 5 ttf (r) file (key) domdefinecidfont "
            "0 /key F 10 6 domsetfont <00410042> domsplitshowstring length = <0025> stringwidth pop 0 gt =",
            "2 true"},
           // Glyph 37 has a CID, glyph 48 hasn't.
           {"<< /Registry (Adobe) /Ordering (Japan1) /Supplement 6 /InvCIDMap << 1 34 37 35 >> "
            "/UnencodedRanges [ 2 36 38 65535 ] >> 4 <00112233445566778899> true /Helvetica true false true "
            "[ [ 1 2 ] [ 1 3 ] ] false 0 5 ttf (r) file (key) domdefinecidfont "
            "/key F 1 get 0 get /FDepVector get { dup /CIDSystemInfo get /Ordering get = /Embedded get = } forall "
            "0 /key F 10 6 domsetfont <0030> stringwidth pop 0 gt =",
            "Japan1 false Identity true true"}},
          nodes);
}

TEST(Library, fauxStylesLeaveThePointAndAdvanceLikeTheirText) {
    // domfauxshow and domfauxxyshow leave the point where they found it, but domfauxboldshow moves
    // it by the width of the text, compared within 0.001 because of rounding. After
    // domCharPathStroke currentpoint has to fail, since the path is used up; its line of width 8
    // through the middle covers the whole page.
    check({{"0 0 moveto (ab) 8 true true false domfauxshow currentpoint = = dark", "0 0 true"},
           {"0 0 moveto (ab) [ 4 0 4 0 ] 8 true true true domfauxxyshow currentpoint = =", "0 0"},
           {"[ false true ] { 0 0 moveto (a) 8 3 -1 roll domfauxboldshow currentpoint pop (a) stringwidth pop sub abs "
            "0.001 lt = } forall",
            "true true"},
           {"0 4 moveto 8 4 lineto 8 1 0 0 1 0 0 domCharPathStroke { currentpoint } stopped = dark", "true true"}},
          smallPage + "/Helvetica 8 selectfont\n");
}

TEST(Library, patternsOfTheDocumentSide) {
    // The node paints 0.4 * 255 = 102 and flat gives 0.6 * 255 = 153, also written as 99 hex in
    // the data. A node that held stop would end the job if it were painted. After 1001 additions
    // the check of the cache has to empty it. The radial shading has radius 1 about the middle and
    // no extension, so the last pixel shows the background, 0.3 * 255 = 76.5, printed as 76.
    check({{"id box 8 8 node setdomvisualbrushpattern clippath fill 1 pixel", "102"},
           // The second one comes from the cache: its own node isn't painted.
           {"1 id box 8 8 node null /k setDOMColoredTilingPatternBrush clippath fill 1 pixel "
            "1 id box 8 8 [ { stop } ] null /k setDOMColoredTilingPatternBrush clippath fill 1 pixel "
            "domcleartilingbrushcache /k lookupDOMTilingBrushCache =",
            "102 102 false"},
           {"0.2 setgray 1 id box 8 8 [ { 0 0 8 8 rectfill } ] null /k setDOMUncoloredTilingPatternBrush "
            "clippath fill 1 pixel",
            "51"},
           {"0 1 1000 { dup addToDOMTilingBrushCache } for ensureDOMTilingBrushCacheExists "
            "userdict /DOMTilingBrushCache get length =",
            "0"},
           {"square 2 box true id 0 false grey 0 0 8 0 0 1 true true flat /s setDOMType2ShadingPatternBrush 1 pixel "
            "square id /s setDOMShading = 1 pixel domclearshadingbrushcache square id /s setDOMShading =",
            "153 true 153 false"},
           {"square 3 false id 0.3 1 false grey 4 4 0 4 4 1 0 1 false false flat null setDOMType3ShadingPatternBrush "
            "1 pixel",
            "76"},
           {"square 1 false id 0 false grey 0 8 0 8 id << /FunctionType 0 /Domain [ 0 8 0 8 ] /Range [ 0 1 ] "
            "/Size [ 1 1 ] /BitsPerSample 8 >> <99> domfinishtype0function /s setDOMType1ShadingPatternBrush 1 pixel",
            "153"},
           {"square 4 false id 0 true grey 8 8 8 -10 20 -10 20 0 1 6 true <00 0000 99 00 ff00 99 00 00ff 99> "
            "false 0 false 0 /s setDOMType4567ShadingPatternBrush 1 pixel",
            "153"},
           {"square 5 false id 0 true grey 8 8 -10 20 -10 20 0 1 6 true <0000 99 ff00 99 00ff 99 ffff 99> "
            "false 2 true 0 /s setDOMType4567ShadingPatternBrush 1 pixel",
            "153"},
           {"grey box true false node dompainttransparencygroup 1 pixel", "102"},
           {"/Alpha box 0 false false node null null 1 domsetsoftmask 1 pixel", "102"},
           {"<< /FormType 1 /BBox [ 0 0 1 1 ] /Matrix matrix /PaintProc { pop 0 0 1 1 rectfill } >> 8 0 0 8 0 0 "
            "domexectransformedform 1 pixel",
            "0"}},
          smallPage + nodes);
}

TEST(Library, aDamagedFontFileIsToldAndReplaced) {
    // The three files go wrong in different ways: Bad raises an error, Odd leaves three numbers on
    // the stack and Torn ends dictionaries that it didn't begin. Each has to be replaced by
    // Helvetica under the name that was asked for. The message comes for the error alone, and the
    // final count of 0 shows that the numbers of Odd were removed.
    check(
        {{"/w { (w) file dup 3 -1 roll writestring closefile } def (%!\n1 0 div) (%ram%Bad) w (%!\n1 2 3) (%ram%Odd) w "
          "(%!\nend end) (%ram%Torn) w << /FontResourceDir (%ram%) >> setsystemparams "
          "[ /Bad /Odd /Torn ] { findfont dup /FontName get = /OriginalFontName get = } forall count =",
          "%%[ Possibly corrupt font file ]%% Bad Helvetica Odd Helvetica Torn Helvetica 0"}});
}

// All are made of one program, which has a name of its own.
TEST(Library, fallbackCidFontsKeepTheirCollections) {
    // The plain name is asked for after each of two others. If making one collection left its
    // ordering behind in shared data, the second or fourth answer would repeat Japan1 or GB1.
    check({{"[ /NimbusSansFallback-Japan1 /NimbusSansFallback /NimbusSansFallback-GB1 /NimbusSansFallback ] "
            "{ /CIDFont findresource /CIDSystemInfo get /Ordering get = } forall",
            "Japan1 Identity GB1 Identity"}});
}

TEST(Library, cidFontsHaveTheirGlyphsInTheirFiles) {
    // Both categories, the CIDInit procedures and the Identity-H map are loaded first, as they
    // can't be found once GenericResourceDir points to the RAM disk. The text stops with the file
    // still open and on the stack, so that a test can add the StartData line and the data in its
    // own form.
    const std::string before = R"(
        [ /CIDFont /CMap ] { /Category findresource pop } forall
        /CIDInit /ProcSet findresource /Identity-H /CMap findresource pop pop
        << /GenericResourceDir (%ram%) /GenericResourcePathSep (/) >> setsystemparams
        (%ram%CIDFont/Boxes) (w) file dup (%!
            /CIDInit /ProcSet findresource begin 20 dict begin
            /CIDFontName /Boxes def /CIDFontType 0 def /FontBBox [ 0 0 1000 1000 ] def
            /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> def
            /CIDMapOffset 0 def /FDBytes 0 def /GDBytes 1 def /CIDCount 1 def
            /FDArray [ << /FontType 1 /FontMatrix [ .001 0 0 .001 0 0 ] /Private << /lenIV -1 >> >> ] def
        ) writestring dup )";
    // The font is found through its name joined to that of the CMap. The width is asked before the
    // dictionary is inspected, so the glyph has really been read by then.
    const std::string after = " writestring closefile /Boxes-Identity-H 10 selectfont <0000> stringwidth pop = "
                              "/Boxes /CIDFont findresource dup /CIDFile known = /GlyphData get type =";
    // Binary data start right after the single blank behind StartData, so that blank must stay the
    // last character of the string. They remain in the file: CIDFile is present and GlyphData is a
    // number.
    check({{before + "((Binary) 7 StartData ) writestring dup <02078BF8880D0E>" + after, "5 true integertype"}});
    // The 7 counts bytes and not hex digits, so it is the same as for binary data. Hex data are
    // decoded into a string, and no CIDFile is needed.
    check({{before + "((Hex) 7 StartData 02078BF8880D0E> )" + after, "5 false stringtype"}});
}

TEST(Library, stubsOfHostFonts) {
    // A plain name comes back with its slash, others as a string with cvn. The copy is read with
    // room for 9 characters, so anything that followed the four of text would show.
    check({{"/Abc fontnametostring = (a\\(b) fontnametostring = (a b) cvn fontnametostring =",
            "/Abc (a\\(b) cvn (a b) cvn"},
           {"(%ram%source) (w) file dup (text) writestring closefile (%ram%source) (%ram%copy) copyfile "
            "(%ram%copy) (r) file 9 string readstring pop =",
            "text"}});
}

} // namespace
