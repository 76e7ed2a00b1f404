#include "drunvexa/pcl5in/alphanumericid.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/dispatch.h"

namespace DrunVexa::pcl5 {

namespace {

enum class eIdOperation : uint8_t {
    setFontId = 0,
    associateFont = 1,
    selectPrimaryFont = 2,
    selectSecondaryFont = 3,
    setMacroId = 4,
    associateMacro = 5,
    deleteFontAssociation = 20,
    deleteMacroAssociation = 21,
    selectMedia = 100,
};

void runIdOperation(PCL5Context& context, eIdOperation operation, const ResourceId& id) {
    PCL5PrintEnvironment& environment = context.mpe();
    switch (operation) {
    case eIdOperation::setFontId:
        environment.font_management.fontId = id;
        break;
    case eIdOperation::associateFont:
        context.fontAliases.erase(id);
        context.fontAliases.insert_or_assign(environment.font_management.fontId, id);
        break;
    case eIdOperation::selectPrimaryFont:
        pcl5_select_font_by_id(context, environment.font_info, id, eFont::primary);
        break;
    case eIdOperation::selectSecondaryFont:
        pcl5_select_font_by_id(context, environment.font_info, id, eFont::secondary);
        break;
    case eIdOperation::setMacroId:
        environment.macro_info.currentId = id;
        break;
    case eIdOperation::associateMacro:
        context.macros.associate(environment.macro_info.currentId, id);
        break;
    case eIdOperation::deleteFontAssociation:
        context.fontAliases.erase(environment.font_management.fontId);
        break;
    case eIdOperation::deleteMacroAssociation:
        context.macros.deleteAssociation(environment.macro_info.currentId);
        break;
    case eIdOperation::selectMedia:
        pcl5_set_media_type(context, id.string);
        break;
    }
}

} // namespace

void pcl5_alphanumeric_id(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t longestData = 512;
    constexpr size_t longestId = 253;
    const int32_t count = std::min(value.getMagnitude(), longestData);
    const Bytes data = pcl5_read_data(context, count);
    if (data.size() < size_t(count) || data.empty() || data.size() - 1 > longestId)
        return;
    const auto operation = eIdOperation(data[0]);
    const ResourceId id = ResourceId::fromString({data.begin() + 1, data.end()});
    if (id.isString() || operation >= eIdOperation::deleteFontAssociation)
        runIdOperation(context, operation, id);
}

} // namespace DrunVexa::pcl5
