// Settings as the PostScript that tells them to the engine's distiller. Values that mean nothing throw
// errGeneralConfiguration.
#pragma once

#include "drun/distillersettings.h"

namespace DIZ {

// A key with its value, for a dictionary.
CEDLString makeEntry(const CEDLString& key, const CEDLString& value);
CEDLString makeFlag(const CEDLString& key, bool value);
// The word for a code.
const char* chooseWord(int32_t code, std::initializer_list<const char*> words);

// 24 hexadecimal digits?
bool isPanoseStyle(std::string_view text);
// UTF-8 as the digits of a hexadecimal PDF text string.
CEDLString encodeTextSetting(const CEDLString& setting);
// "/CanPrint /CanCopy " for the bits of PDF's P.
CEDLString getPermissionNames(uint32_t permissions);
CEDLString makeJPEGDictionary(DrunVexa::eJPEGQuality quality, float qFactor);
// The distiller's parameters for one kind of images: "Color", "Gray" or "Mono".
CEDLString makeImageParameters(const CEDLString& kind, const DrunVexa::CImageSettings& images);

// All that precedes the job: the page device, the parameters and the document information.
CEDLString makeDistillerSetUp(const DrunVexa::DistillerSettings& settings, const CEDLString& pdfDate);

} // namespace DIZ
