// The identities of the page model's classes, and creation by them.
#pragma once

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"

namespace DIZ {

// Each class has one ID. It is the key of the class's create function in the factory, and what getClassID returns.
namespace classid {

// Derives an ID from the name of a class that has no published one.
constexpr CClassID ownID(const char* name) {
    uint32_t words[4] = {0x811c9dc5, 0x9dc5811c, 0x1c9dc581, 0xc5811c9d};
    for (; *name; ++name)
        for (uint32_t& word : words)
            word = (word ^ uint8_t(*name)) * 0x01000193;
    return {words[0], words[1], words[2], words[3]};
}

inline constexpr CClassID CDOM("6a27e580-964c-4822-56d1-ec875c910f23");
inline constexpr CClassID CDOMActionArray("12542052-654a-f7fa-195e-1d9de6ec159d");
inline constexpr CClassID CDOMActionLaunch("3f887b87-044c-cf5d-f5d7-69a494b337f6");
inline constexpr CClassID CDOMAnnotationAppearance("a5eadb6f-f743-beb8-38e1-958d924b96fd");
inline constexpr CClassID CDOMAnnotationAppearanceManager("5d8ab5fe-ed45-24a1-dfd7-c8bec00162d9");
inline constexpr CClassID CDOMAnnotationBorder("148186f7-514a-7641-db04-fcada79915f8");
inline constexpr CClassID CDOMAnnotationCaret("af2b0b47-564f-b5ce-7fdd-6cbc5bb46d2d");
inline constexpr CClassID CDOMAnnotationCircle("1831bc61-7b41-a34d-ed28-70a34df47d84");
inline constexpr CClassID CDOMAnnotationFileAttachment("c844d338-ec45-1264-1367-56a4ef318ba6");
inline constexpr CClassID CDOMAnnotationFreeText("55c10a66-2445-d1e3-83ce-728f9072a7e5");
inline constexpr CClassID CDOMAnnotationHighlight("bcd6056f-df41-c782-c10b-1285e7fe2414");
inline constexpr CClassID CDOMAnnotationInk("adc7f812-2a47-2168-a652-72884060070d");
inline constexpr CClassID CDOMAnnotationLine("98fc8cd0-1943-e065-ac15-53afe5cdee82");
inline constexpr CClassID CDOMAnnotationLink("4febb9ca-fa45-5bd9-dca0-a8872fd201bc");
inline constexpr CClassID CDOMAnnotationMarkupUnsupported("9ca1b700-3c4a-1d2a-3946-9eaedf53c2fb");
inline constexpr CClassID CDOMAnnotationMovie("a0f0050a-ac47-345a-d614-d4920db8bf24");
inline constexpr CClassID CDOMAnnotationPolygon("c06954a5-f244-4191-fbde-da93cbacb174");
inline constexpr CClassID CDOMAnnotationPolyLine("d6812511-3d4c-83c3-2846-f89f286c76ba");
inline constexpr CClassID CDOMAnnotationPopup("c88ace6c-314a-2cfd-4443-47810b647d1e");
inline constexpr CClassID CDOMAnnotationPrinterMark("d34712d7-6e46-6cde-4521-b990c90ea74e");
inline constexpr CClassID CDOMAnnotationRedaction("30b8c063-f649-c363-64dc-96ab7424d884");
inline constexpr CClassID CDOMAnnotationRichMedia("b0a62d82-3949-c01a-0200-4c900bd54f97");
inline constexpr CClassID CDOMAnnotationSound("a2035083-6347-d114-ae72-1c994725cbf9");
inline constexpr CClassID CDOMAnnotationSquare("ed19af8a-fe4f-542c-7bc0-bcb149242e20");
inline constexpr CClassID CDOMAnnotationSquiggly("46441bd4-2d49-9a02-be18-8c9b16280201");
inline constexpr CClassID CDOMAnnotationStamp("5d4fa89d-3248-ef9b-0214-94b689a94a1a");
inline constexpr CClassID CDOMAnnotationStrikeOut("c8cfa97b-fc41-358e-c5ee-6db8f7a391d7");
inline constexpr CClassID CDOMAnnotationText("5ddc70c0-9940-561d-0d2f-2c8f24531e69");
inline constexpr CClassID CDOMAnnotationTrapNet("67b9e797-2a49-ee08-000a-029f6214c6ae");
inline constexpr CClassID CDOMAnnotationUnderline("d6c592e6-1849-c192-6c6a-c9abac2a484d");
inline constexpr CClassID CDOMAnnotationUnsupported("3c00159f-0e45-66d5-f85b-4a9af9800217");
inline constexpr CClassID CDOMAnnotationWatermark("0c95384e-9b4e-af0a-cb50-d4979f1a51f3");
inline constexpr CClassID CDOMAnnotationWidget("b784dd37-e447-759f-5df1-2987512db292");
inline constexpr CClassID CDOMAnnotationWidgetAppearanceCharacteristics("5d98084c-024d-896d-b29b-c49fe55a01d8");
inline constexpr CClassID CDOMArcSegment = ownID("CDOMArcSegment");
inline constexpr CClassID CDOMAudioFile("ca60f150-c841-ffa6-c09e-f9ab0237acaf");
inline constexpr CClassID CDOMCachedImage = ownID("CDOMCachedImage");
inline constexpr CClassID CDOMCanvas = ownID("CDOMCanvas");
inline constexpr CClassID CDOMCatalog("429310a4-b349-0868-f35a-2da4afad598d");
inline constexpr CClassID CDOMCharPathGroup = ownID("CDOMCharPathGroup");
inline constexpr CClassID CDOMColor("30f9334a-6749-d6c5-120a-60aa1232eb78");
inline constexpr CClassID CDOMColorSpaceDeviceCMY = ownID("CDOMColorSpaceDeviceCMY");
inline constexpr CClassID CDOMColorSpaceDeviceCMYK("bca7316f-3c4a-994b-6f83-fe9fbb7bc0e5");
inline constexpr CClassID CDOMColorSpaceDeviceGray("d1ecb58f-7e44-c218-0fb5-ab910d0ae7e4");
inline constexpr CClassID CDOMColorSpaceDeviceN = ownID("CDOMColorSpaceDeviceN");
inline constexpr CClassID CDOMColorSpaceDeviceRGB("a55e615a-0d44-f2fb-bdc3-04ae028c75f0");
inline constexpr CClassID CDOMColorSpaceICCBased = ownID("CDOMColorSpaceICCBased");
inline constexpr CClassID CDOMColorSpaceIndexed = ownID("CDOMColorSpaceIndexed");
inline constexpr CClassID CDOMColorSpaceLAB = ownID("CDOMColorSpaceLAB");
inline constexpr CClassID CDOMColorSpacescRGB("7cb58fdf-db11-0ed2-b6ec-de9f9395d855");
inline constexpr CClassID CDOMColorSpacesGray = ownID("CDOMColorSpacesGray");
inline constexpr CClassID CDOMColorSpacesRGB("fc8398bc-2245-d315-75ae-39a31a3f78ba");
inline constexpr CClassID CDOMCompositeImage = ownID("CDOMCompositeImage");
inline constexpr CClassID CDOMContentRoot("66077398-f04e-13ee-29fe-ae9593b8f60c");
inline constexpr CClassID CDOMDePremultiplierFilter("ce21c30f-a34f-3ef3-b3ba-9db78f383ee9");
inline constexpr CClassID CDOMDeviceNColorant = ownID("CDOMDeviceNColorant");
inline constexpr CClassID CDOMDocument("7e2ec057-d449-8edc-df08-22a85f90cd7f");
inline constexpr CClassID CDOMDocumentSequence = ownID("CDOMDocumentSequence");
inline constexpr CClassID CDOMExponentialFunction = ownID("CDOMExponentialFunction");
inline constexpr CClassID CDOMExtAttr("e3751f10-f946-140e-33eb-128e4a58e97e");
inline constexpr CClassID CDOMExtAttrContainer("d17f1041-5c44-f48e-802d-67ad2d2f94fd");
inline constexpr CClassID CDOMExternalTarget("052b1945-7f44-3ca7-12c3-0abd7d6a2e88");
inline constexpr CClassID CDOMFilteredImage = ownID("CDOMFilteredImage");
inline constexpr CClassID CDOMFixedDocument("1ba2369b-444d-cc5f-f106-6eb20574fc27");
inline constexpr CClassID CDOMFixedPage("9b8a25e3-6047-1997-0b79-4c85cf24b748");
inline constexpr CClassID CDOMFont("3e123043-dc11-627e-0008-1483669a0c20");
inline constexpr CClassID CDOMFontOpenType = ownID("CDOMFontOpenType");
inline constexpr CClassID CDOMFontOpenTypeTT("35a9fd47-b344-59b2-1b06-c1bd50cf5673");
inline constexpr CClassID CDOMFontPCL5("a0f96429-dd11-343d-0008-16ae669a0c20");
inline constexpr CClassID CDOMFontPCLXL("04321b2c-dc11-1882-0008-1483669a0c20");
inline constexpr CClassID CDOMFontSourceFromStream = ownID("CDOMFontSourceFromStream");
inline constexpr CClassID CDOMFontSourceObfuscationConverter = ownID("CDOMFontSourceObfuscationConverter");
inline constexpr CClassID CDOMForm = ownID("CDOMForm");
inline constexpr CClassID CDOMFormInstance = ownID("CDOMFormInstance");
inline constexpr CClassID CDOMFragment = ownID("CDOMFragment");
inline constexpr CClassID CDOMGlyph("bdbdcb0d-4a4a-eea6-d93f-8493054e13cd");
inline constexpr CClassID CDOMGlyphs("b900aa26-4840-0a29-c141-d1a0ce15cbef");
inline constexpr CClassID CDOMGradientStop = ownID("CDOMGradientStop");
inline constexpr CClassID CDOMGroup = ownID("CDOMGroup");
inline constexpr CClassID CDOMGroupingFunction("47700777-474d-4a5d-1987-b0b44fb2b125");
inline constexpr CClassID CDOMICCProfile("a29b1bcf-374d-7a23-593b-5e8bcacfb768");
inline constexpr CClassID CDOMImageBitScalerFilter = ownID("CDOMImageBitScalerFilter");
inline constexpr CClassID CDOMImageBleederFilter = ownID("CDOMImageBleederFilter");
inline constexpr CClassID CDOMImageBrush = ownID("CDOMImageBrush");
inline constexpr CClassID CDOMImageChannelSelectorFilter = ownID("CDOMImageChannelSelectorFilter");
inline constexpr CClassID CDOMImageColorConverterFilter = ownID("CDOMImageColorConverterFilter");
inline constexpr CClassID CDOMImageColorKeyFilter = ownID("CDOMImageColorKeyFilter");
inline constexpr CClassID CDOMImageColorSpaceSubstitutionFilter = ownID("CDOMImageColorSpaceSubstitutionFilter");
inline constexpr CClassID CDOMImageCropperFilter = ownID("CDOMImageCropperFilter");
inline constexpr CClassID CDOMImageCurveFilter = ownID("CDOMImageCurveFilter");
inline constexpr CClassID CDOMImageDecodeFilter = ownID("CDOMImageDecodeFilter");
inline constexpr CClassID CDOMImageDeindexerFilter = ownID("CDOMImageDeindexerFilter");
inline constexpr CClassID CDOMImageDeviceNToBaseFilter = ownID("CDOMImageDeviceNToBaseFilter");
inline constexpr CClassID CDOMImageDownsamplerFilter = ownID("CDOMImageDownsamplerFilter");
inline constexpr CClassID CDOMImageEnlargerFilter = ownID("CDOMImageEnlargerFilter");
inline constexpr CClassID CDOMImageInverterFilter = ownID("CDOMImageInverterFilter");
inline constexpr CClassID CDOMImageMaskExpanderFilter = ownID("CDOMImageMaskExpanderFilter");
inline constexpr CClassID CDOMImageMatteRemoverFilter = ownID("CDOMImageMatteRemoverFilter");
inline constexpr CClassID CDOMImagePermuteFilter = ownID("CDOMImagePermuteFilter");
inline constexpr CClassID CDOMImageProperties = ownID("CDOMImageProperties");
inline constexpr CClassID CDOMImageSpotMergerFilter = ownID("CDOMImageSpotMergerFilter");
inline constexpr CClassID CDOMInternalTarget("eb8af2fc-6b47-77f9-b21a-4a884394c7fa");
inline constexpr CClassID CDOMJobTk("a37ee72a-dc11-e114-0008-1483669a0c20");
inline constexpr CClassID CDOMJobTkContent("6aa4e5fd-4742-47fd-7d95-d7999353189a");
inline constexpr CClassID CDOMJobTkGenericCharacterData("3ecea7a9-8c41-2709-6ca8-fabadc2493d4");
inline constexpr CClassID CDOMJobTkGenericNode("78d26faf-ca48-c8c7-fd88-5ca8d53f77d2");
inline constexpr CClassID CDOMJobTkNode("a27ee72a-dc11-e114-0008-1483669a0c20");
inline constexpr CClassID CDOMJobTkValue("ca0cec04-dc11-1a15-0008-1483669a0c20");
inline constexpr CClassID CDOMJPEGImage = ownID("CDOMJPEGImage");
inline constexpr CClassID CDOMLinearGradientBrush = ownID("CDOMLinearGradientBrush");
inline constexpr CClassID CDOMMaskedBrush = ownID("CDOMMaskedBrush");
inline constexpr CClassID CDOMMatrix("23a15e63-354e-5d1c-19a4-74b1ab4eeb0d");
inline constexpr CClassID CDOMMetadata("7b06c24b-dc44-566b-d949-dda65b7cc7c2");
inline constexpr CClassID CDOMNodeRel("ebab9bf1-f64a-69e7-e37d-7db9e9d8744f");
inline constexpr CClassID CDOMNodeRelContainer("1bef43d5-a54f-dc6f-1a85-7dab251f1799");
inline constexpr CClassID CDOMNullBrush = ownID("CDOMNullBrush");
inline constexpr CClassID CDOMOutline("f5256223-4344-abf0-00b2-f0a0e3118613");
inline constexpr CClassID CDOMOutlineEntry("48c37987-ad47-865b-c59a-8a996d3417f9");
inline constexpr CClassID CDOMOutlineTree("04e706e5-ac44-2a6e-c92e-4990950b03f0");
inline constexpr CClassID CDOMOutlineTreeNode("02f40fc5-bd46-51eb-6db5-1cb7b87e91b2");
inline constexpr CClassID CDOMPageAnnotationManager("7c429f46-f047-6205-ec88-71bfca48b7bd");
inline constexpr CClassID CDOMPageLinkManager("b578104e-c848-f102-1ff2-da8c67671ff4");
inline constexpr CClassID CDOMPageRectTarget("cf801fd2-5b49-4c12-875a-b09ef63ea72f");
inline constexpr CClassID CDOMPageTarget("4674b12c-d341-57ac-5e40-bab9ee7c6c61");
inline constexpr CClassID CDOMPathFigure("302eb869-1245-d2a5-ce99-45b4fc0baf21");
inline constexpr CClassID CDOMPathGeometry = ownID("CDOMPathGeometry");
inline constexpr CClassID CDOMPathGeometryBuilder = ownID("CDOMPathGeometryBuilder");
inline constexpr CClassID CDOMPathNode("7f1be2f0-0e4e-1789-a588-dd90bef6d689");
inline constexpr CClassID CDOMPCLImage = ownID("CDOMPCLImage");
inline constexpr CClassID CDOMPDFAlternateImage = ownID("CDOMPDFAlternateImage");
inline constexpr CClassID CDOMPDFImage = ownID("CDOMPDFImage");
inline constexpr CClassID CDOMPNGImage = ownID("CDOMPNGImage");
inline constexpr CClassID CDOMPointsListPathGeometry = ownID("CDOMPointsListPathGeometry");
inline constexpr CClassID CDOMPolyBezierSegment = ownID("CDOMPolyBezierSegment");
inline constexpr CClassID CDOMPolyLineSegment("ced38e85-df4b-4bc1-8bb5-1f8fd2af46a0");
inline constexpr CClassID CDOMPolyQuadraticBezierSegment = ownID("CDOMPolyQuadraticBezierSegment");
inline constexpr CClassID CDOMPostScriptCalculatorFunction = ownID("CDOMPostScriptCalculatorFunction");
inline constexpr CClassID CDOMPrintTicket("f8105ce0-ec4e-9fad-d61a-9a83b9735ded");
inline constexpr CClassID CDOMPSDImage = ownID("CDOMPSDImage");
inline constexpr CClassID CDOMPublicKeyPDFSecurityInfo = ownID("CDOMPublicKeyPDFSecurityInfo");
inline constexpr CClassID CDOMRadialGradientBrush = ownID("CDOMRadialGradientBrush");
inline constexpr CClassID CDOMRawDataFile("ed342756-4945-d640-1ce5-f08dba7c67ef");
inline constexpr CClassID CDOMRawImage = ownID("CDOMRawImage");
inline constexpr CClassID CDOMRecombineAlphaImage = ownID("CDOMRecombineAlphaImage");
inline constexpr CClassID CDOMRecombineImage = ownID("CDOMRecombineImage");
inline constexpr CClassID CDOMRectPathGeometry = ownID("CDOMRectPathGeometry");
inline constexpr CClassID CDOMRefNode("bbb59600-3d46-1eaa-6731-beb507b22391");
inline constexpr CClassID CDOMResourceDictionary("df1dac8d-c84e-c384-640e-e48386d13008");
inline constexpr CClassID CDOMSampledFunction = ownID("CDOMSampledFunction");
inline constexpr CClassID CDOMSeqReader("b2e4606a-2e49-caba-4c79-558fe809f5fb");
inline constexpr CClassID CDOMSeqWriter("41e3470a-3848-4030-ca59-ddb560f39871");
inline constexpr CClassID CDOMShadingPatternType1Brush = ownID("CDOMShadingPatternType1Brush");
inline constexpr CClassID CDOMShadingPatternType2Brush = ownID("CDOMShadingPatternType2Brush");
inline constexpr CClassID CDOMShadingPatternType3Brush = ownID("CDOMShadingPatternType3Brush");
inline constexpr CClassID CDOMShadingPatternType4567Brush = ownID("CDOMShadingPatternType4567Brush");
inline constexpr CClassID CDOMShape = ownID("CDOMShape");
inline constexpr CClassID CDOMSoftMaskBrush = ownID("CDOMSoftMaskBrush");
inline constexpr CClassID CDOMSolidColorBrush("1ec0c49d-f745-e58f-c615-1ba5031175ed");
inline constexpr CClassID CDOMStandardPDFSecurityInfo = ownID("CDOMStandardPDFSecurityInfo");
inline constexpr CClassID CDOMStitchingFunction = ownID("CDOMStitchingFunction");
inline constexpr CClassID CDOMTIFFImage = ownID("CDOMTIFFImage");
inline constexpr CClassID CDOMTile = ownID("CDOMTile");
inline constexpr CClassID CDOMTilingPatternBrush = ownID("CDOMTilingPatternBrush");
inline constexpr CClassID CDOMTransparencyGroup = ownID("CDOMTransparencyGroup");
inline constexpr CClassID CDOMTrivialImage = ownID("CDOMTrivialImage");
inline constexpr CClassID CDOMType3Font("6f3185b8-804d-117b-8c95-be8fb34ab3f1");
inline constexpr CClassID CDOMVisualBrush = ownID("CDOMVisualBrush");
inline constexpr CClassID CDOMVisualRoot = ownID("CDOMVisualRoot");
inline constexpr CClassID CDOMWMPImage("e5a5bd09-1249-cf58-7d61-e4be2614202c");
inline constexpr CClassID CEDLNamespace("6db236b8-d245-4e2e-636c-aa828454a46c");

} // namespace classid

// Implements a static create function: the factory makes an object of the class, which is initialised from the record.
// Throws the error `refused` if the factory makes none or the object refuses the record.
template<class I>
shared_ptr<I> createFromRecord(IEDLClassFactory* factory, const CClassID& classID, CClassParams& record,
                               ErrorSite refused = errCreateDOMObject) {
    shared_ptr<I> object = createInstance<I>(factory, classID);
    if (!object || !object->init(&record))
        throwErrorAt(refused, {});
    return object;
}

} // namespace DIZ
