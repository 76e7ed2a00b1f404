/*
 * Answers what is known in advance about XMP names: which prefix belongs to a namespace, which
 * properties and value types PDF/A accepts without a description, and which properties are known
 * at all. The answers come from constant tables that are searched from front to back, so there is
 * no state and no order of calls to observe. Names of properties and types are kept as
 * blank-separated words in one string, which isListed walks through. The check for known
 * properties builds on the one for predefined properties and adds whole namespaces whose names
 * aren't looked at.
 */
#include "dom/xmp/xmpschemas.h"

#include <algorithm>
#include <cctype>
#include <string>

namespace DIZ {

namespace {

// Each of these four stands in two of the tables below. Namespaces are compared as exact strings,
// so the closing slash or # belongs to them.
constexpr std::string_view photoshop = "http://ns.adobe.com/photoshop/1.0/";
constexpr std::string_view xmpRights = "http://ns.adobe.com/xap/1.0/rights/";
constexpr std::string_view xmpTPg = "http://ns.adobe.com/xap/1.0/t/pg/";
constexpr std::string_view pdfaField = "http://www.aiim.org/pdfa/ns/field#";

// Searched in both directions, by namespace and by prefix. For a namespace the first match counts,
// so a second row with the same one would have no effect.
constexpr struct {
    std::string_view uri, prefix;
} fixedPrefixes[] = {
    {xmpns::xml, "xml"},
    {xmpns::wrapper, "x"},
    {xmpns::rdf, "rdf"},
    {xmpns::pdf, "pdf"},
    {xmpns::xmp, "xmp"},
    {xmpns::dc, "dc"},
    {xmpns::xmpMM, "xmpMM"},
    {xmpTPg, "xmpTPg"},
    {"http://ns.adobe.com/xap/1.0/g/img/", "xmpGImg"},
    {xmpRights, "xmpRights"},
    {"http://ns.adobe.com/xap/1.0/sType/ResourceRef#", "stRef"},
    {"http://ns.adobe.com/xap/1.0/sType/ResourceEvent#", "stEvt"},
    {photoshop, "photoshop"},
    {xmpns::pdfaid, "pdfaid"},
    {xmpns::pdfuaid, "pdfuaid"},
    {xmpns::pdfaExtension, "pdfaExtension"},
    {xmpns::pdfaSchema, "pdfaSchema"},
    {xmpns::pdfaProperty, "pdfaProperty"},
    {xmpns::pdfaType, "pdfaType"},
    {pdfaField, "pdfaField"},
    {xmpns::pdfxid, "pdfxid"},
    {xmpns::pdfx, "pdfx"},
};

// All their properties are known, but PDF/A wants most of them described.
constexpr std::string_view openSchemas[] = {
    xmpns::rdf,        xmpns::pdfaExtension, xmpns::pdfaid,   xmpns::pdfuaid,
    xmpns::pdfaSchema, xmpns::pdfaProperty,  xmpns::pdfaType, pdfaField,
    xmpns::pdfxid,     xmpns::pdf,           xmpns::pdfx,     xmpns::pdfe,
};

// The schemas that PDF/A takes as predefined. PDF/A-1 goes by an edition of XMP that lacks the later properties. A
// blank follows each name.
constexpr struct {
    // The first list holds for every part, the second only for parts above 1. A schema with an
    // empty first list therefore has no predefined properties in PDF/A-1. Where a list runs over
    // several literals each piece needs its closing blank too, or the names at the seam would
    // merge into one.
    std::string_view uri, properties, laterProperties = {};
} predefinedSchemas[] = {
    {"http://ns.adobe.com/exif/1.0/aux/", {}, "Lens SerialNumber "},
    {"http://ns.adobe.com/camera-raw-settings/1.0/",
     {},
     "AutoBrightness AutoContrast AutoExposure AutoShadows BlueHue BlueSaturation Brightness CameraProfile "
     "ChromaticAberrationB ChromaticAberrationR ColorNoiseReduction Contrast CropAngle CropBottom CropHeight "
     "CropLeft CropRight CropTop CropUnits CropWidth Exposure GreenHue GreenSaturation HasCrop HasSettings "
     "LuminanceSmoothing RawFileName RedHue RedSaturation Saturation ShadowTint Shadows Sharpness Temperature Tint "
     "ToneCurve ToneCurveName Version VignetteAmount VignetteMidpoint WhiteBalance "},
    {xmpns::dc,
     "contributor coverage creator date description format identifier language publisher relation rights source "
     "subject title type "},
    {"http://ns.adobe.com/exif/1.0/",
     "ApertureValue CFAPattern ColorSpace CompressedBitsPerPixel Contrast CustomRendered DateTimeDigitized "
     "DateTimeOriginal DeviceSettingDescription DigitalZoomRatio ExifVersion ExposureBiasValue ExposureIndex "
     "ExposureMode ExposureProgram ExposureTime FNumber FileSource Flash FlashEnergy FocalLength "
     "FocalLengthIn35mmFilm FocalPlaneResolutionUnit FocalPlaneXResolution FocalPlaneYResolution GPSAltitude "
     "GPSAltitudeRef GPSAreaInformation GPSDOP GPSDestBearing GPSDestBearingRef GPSDestDistance GPSDestDistanceRef "
     "GPSDestLatitude GPSDestLongitude GPSDifferential GPSImgDirection GPSImgDirectionRef GPSLatitude GPSLongitude "
     "GPSMapDatum GPSMeasureMode GPSProcessingMethod GPSSatellites GPSSpeed GPSSpeedRef GPSStatus GPSTimeStamp "
     "GPSTrack GPSTrackRef GPSVersionID GainControl ISOSpeedRatings ImageUniqueID LightSource MaxApertureValue "
     "MeteringMode OECF PixelXDimension PixelYDimension RelatedSoundFile Saturation SceneCaptureType SceneType "
     "SensingMethod Sharpness SpatialFrequencyResponse SpectralSensitivity SubjectArea SubjectDistance "
     "SubjectDistanceRange SubjectLocation UserComment WhiteBalance "},
    {photoshop,
     "AuthorsPosition CaptionWriter Category City Country Credit DateCreated Headline Instructions Source State "
     "SupplementalCategories TransmissionReference Urgency "},
    {"http://ns.adobe.com/tiff/1.0/",
     "Artist BitsPerSample Compression Copyright DateTime ImageDescription ImageLength ImageWidth Make Model "
     "Orientation PhotometricInterpretation PlanarConfiguration PrimaryChromaticities ReferenceBlackWhite "
     "ResolutionUnit SamplesPerPixel Software TransferFunction WhitePoint XResolution YCbCrCoefficients "
     "YCbCrPositioning YCbCrSubSampling YResolution "},
    {xmpns::pdf, "Keywords PDFVersion Producer "},
    {xmpns::xmp, "Advisory BaseURL CreateDate CreatorTool Identifier MetadataDate ModifyDate Nickname Thumbnails ",
     "Label Rating "},
    {"http://ns.adobe.com/xap/1.0/bj/", "JobRef "},
    {"http://ns.adobe.com/xmp/1.0/DynamicMedia/",
     {},
     "absPeakAudioFilePath album altTapeName altTimecode artist audioChannelType audioCompressor audioModDate "
     "audioSampleRate audioSampleType beatSpliceParams composer contributedMedia copyright duration engineer "
     "fileDataRate genre instrument introTime key logComment loop markers metadataModDate numberOfBeats outCue "
     "projectRef pullDown relativePeakAudioFilePath relativeTimestamp releaseDate resampleParams scaleType scene "
     "shotDate shotLocation shotName speakerPlacement startTimecode stretchMode tapeName tempo timeScaleParams "
     "timeSignature trackNumber videoAlphaMode videoAlphaPremultipleColor videoAlphaUnityIsTransparent "
     "videoColorSpace videoCompressor videoFieldOrder videoFrameRate videoFrameSize videoModDate "
     "videoPixelAspectRatio videoPixelDepth "},
    {xmpns::xmpMM,
     "DerivedFrom DocumentID History LastURL ManageTo ManageUI ManagedFrom Manager ManagerVariant RenditionClass "
     "RenditionOf RenditionParams SaveID VersionID ",
     "InstanceID "},
    {xmpRights, "Certificate Marked Owner UsageTerms WebStatement "},
    {xmpTPg, "MaxPageSize NPages ", "Colorants Fonts PlateNames "},
    {"http://ns.adobe.com/xmp/Identifier/qual/1.0/", {}, "Scheme "},
};

// The value types that PDF/A knows without a description, and the words that make others of them. A blank follows each.
constexpr std::string_view predefinedTypes =
    "agentname any boolean choice colorant date dimensions font gpscoordinate guid integer job locale mimetype "
    "propername rational real renditionclass resourceevent resourceref text thumbnail time uri url version xpath "
    "cfapattern devicesettings flash oecf/sfr bag seq alt lang open closed of ";

// Compares whole words, case included. In "Label Rating " the search for Rating first sees Label,
// drops 6 characters and then matches; Rat would match nothing.
bool isListed(std::string_view names, std::string_view name) {
    while (!names.empty()) {
        const size_t length = names.find(' ');
        if (names.substr(0, length) == name)
            return true;
        // Relies on the blank after the last name. Without it length would be npos, length + 1
        // would wrap to 0, nothing would be removed and the loop wouldn't end.
        names.remove_prefix(length + 1);
    }
    return false;
}

} // namespace

// An empty result means that the namespace has no fixed prefix. The view refers to a string
// literal, so it stays valid.
std::string_view getFixedXMPPrefix(std::string_view namespaceUri) {
    for (const auto& entry : fixedPrefixes)
        if (entry.uri == namespaceUri)
            return entry.prefix;
    return {};
}

// The reverse question: whether a prefix is already taken by one of the fixed namespaces. Case
// matters.
bool isFixedXMPPrefix(std::string_view prefix) {
    return std::ranges::any_of(fixedPrefixes, [&](const auto& entry) { return entry.prefix == prefix; });
}

// The first schema with the namespace decides, so a schema must not be split over two rows. For
// example xmp:Rating is among the later properties: part 1 gives false, part 2 true. A part of 0
// is treated like part 1.
bool isPredefinedXMPProperty(const CXMPName& name, int32_t pdfAPart) {
    for (const auto& schema : predefinedSchemas)
        if (schema.uri == name.namespaceUri)
            return isListed(schema.properties, name.localName) ||
                   (pdfAPart > 1 && isListed(schema.laterProperties, name.localName));
    return false;
}

// Expects one word, not a whole type: "Seq Text" has to be split by the caller, since no listed
// name contains a blank. The word is put into lower case first, so new names in the table must be
// lower case as well.
bool isPredefinedXMPType(std::string_view word) {
    std::string name(word);
    // Taken as unsigned char because std::tolower is undefined for negative values, which bytes of
    // UTF-8 beyond ASCII have where char is signed.
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    return isListed(predefinedTypes, name);
}

// Wider than isPredefinedXMPProperty: pdf:Trapped is known because its namespace is open, although
// PDF/A doesn't predefine it. Passing part 2 brings in the later properties, whatever part the
// document follows.
bool isKnownXMPProperty(const CXMPName& name) {
    return std::ranges::find(openSchemas, name.namespaceUri) != std::end(openSchemas) ||
           isPredefinedXMPProperty(name, 2);
}

} // namespace DIZ
