// The pipeline stage that reads a package. Its parameters stand in the job's ticket, in its own namespace or the
// pipeline's:
//
//     xpsprovider             "xpsfile", "xpsstream" or "xps"
//     xpsprovider_input       the package's stream, as an object
//     xpsprovider_readnotify  a ReadNotification and its context, as pointers
//     xpsprovider_readcontext
//     openxps                 true when OpenXPS is expected
//     xpsin_pagemode          true: pages are written when events ask for them
//     tscin_pagemode          true: documents and pages are handed to get messages
//     processannotations      true: a page leaves out the canvas that shows its annotations, unless a message or an
//                             event has asked for its content
//     xpsin_includepages      "first,last", from 1 through all documents; -1 as last for all that follow
//     xpsin_excludepages      the same; only without the former
#pragma once

#include "controller/edlobject.h"

namespace DIZ {

inline constexpr CClassID xpsInFilterClassID{0xe3a28a7c, 0x029a4525, 0x8b4890ae, 0xda2c89a3};
inline constexpr char xpsInFilterNamespace[] = "http://vexa.invalid/diz/xpsin/2008";
// This property of the document sequence tells whether the package turned out to be OpenXPS.
inline constexpr char xpsIsOpenXpsKey[] = "OpenXPS";

void registerXPSInFilter(IEDLClassFactory& factory);

} // namespace DIZ
