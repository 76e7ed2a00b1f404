// These functions turn settings into the PostScript that gives them to the engine's distiller. A value that means
// nothing throws errGeneralConfiguration.
#pragma once

#include "drun/distillersettings.h"

namespace DIZ {

// These return a key with its value, as they stand in a dictionary.
CEDLString makeEntry(const CEDLString& key, const CEDLString& value);
CEDLString makeFlag(const CEDLString& key, bool value);
// Returns the word at the index that the code gives. An error names the setting.
const char* chooseWord(const char* setting, int32_t code, std::initializer_list<const char*> words);

// Tells whether the text is 24 hexadecimal digits.
bool isPanoseStyle(std::string_view text);
// Encodes UTF-8 as a PDF text string, and returns its hexadecimal digits.
CEDLString encodeTextSetting(const CEDLString& setting);
// Returns names such as "/CanPrint /CanCopy " for the bits of PDF's /P entry.
CEDLString getPermissionNames(uint32_t permissions);
CEDLString makeJPEGDictionary(DrunVexa::eJPEGQuality quality, float qFactor);
// Returns the distiller's parameters for one kind of image, which is "Color", "Gray" or "Mono".
CEDLString makeImageParameters(const CEDLString& kind, const DrunVexa::CImageSettings& images);

// What all programs of a job find, whatever those before them have done. It runs before all else, as a part of the job
// server.
struct CDistillerServer {
    CEDLString definitions; // These are made once in an engine.
    CEDLString device;      // This sets the page device anew before each job.

    bool operator==(const CDistillerServer&) const = default;
};
CDistillerServer makeDistillerServer(const DrunVexa::DistillerSettings& settings);
// Returns what precedes the job: the parameters and the document information.
CEDLString makeDistillerSetUp(const DrunVexa::DistillerSettings& settings, const CEDLString& pdfDate);

} // namespace DIZ
