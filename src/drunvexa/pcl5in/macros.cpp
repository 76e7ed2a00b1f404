/*
 * Records stretches of the job as macros and plays them back by pointing the interpreter's input
 * at the stored bytes. An open definition holds just an id and a start offset; the bytes are
 * copied out of the job's data when the stop command arrives. To execute a macro is to run it in
 * the current environment, while calls and overlays run in one that is pushed before and popped
 * after. The store finds a macro by its own id or through an association with another.
 */
#include "drunvexa/pcl5in/macros.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/dispatch.h"

namespace DrunVexa::pcl5 {

namespace {

// The values are the numbers that the command gives, so the order matters: call is 3 and
// makePermanent is 10.
enum class eMacroControl : int32_t {
    startDefinition = 0,
    stopDefinition,
    execute,
    call,
    enableOverlay,
    disableOverlay,
    deleteAll,
    deleteTemporary,
    deleteOne,
    makeTemporary,
    makePermanent,
};

constexpr int32_t maxNestLevel = 3;

void runMacro(PCL5Context& context, const ResourceId& id) {
    MacroStore& macros = context.macros;
    // This holds a share of the bytes, so they outlast the run whatever becomes of the entry.
    const MacroBody body = macros.find(id);
    // An unknown macro, or one called from the third level, is skipped without an error.
    if (!body || macros.nestLevel == maxNestLevel)
        return;
    context.checkAbort();
    // Marks are counted for the outermost macro only; nested ones keep its count.
    if (!macros.isRunning())
        macros.countedMarks = context.device.countMarks();
    // The macro may select other ids, which must not remain selected in the code that ran it.
    const MacroInfo ids = context.mpe().macro_info;
    CJobReader reader(*body);
    // The reader is a local object, so the outer input has to be back in place before this
    // function returns.
    CJobReader* const outerInput = std::exchange(context.input, &reader);
    ++macros.nestLevel;
    // An error ends the job, so nothing needs to be put back for one.
    pcl5_run(context);
    --macros.nestLevel;
    context.input = outerInput;
    context.mpe().macro_info = ids;
}

// The id is a copy, since callers pass one that lies in the very environment that is about to
// change.
void runInOwnEnvironment(PCL5Context& context, ResourceId id, eEnvironment kind) {
    TextRunState& text = context.state.text_run_state;
    const eUnderline underline = text.underline;
    // A called macro goes on with the underline of the text around it, but an overlay starts
    // without one.
    if (kind == eEnvironment::overlay)
        text.underline = eUnderline::off;
    pcl5_push_environment(context, kind);
    runMacro(context, id);
    // The macro's own underline is finished while its environment still holds. Underlining is then
    // off during the pop, and the outer underline begins anew at the cursor.
    pcl5_underline_flush(context);
    text.underline = eUnderline::off;
    pcl5_pop_environment(context, kind);
    text.underline = underline;
    pcl5_underline_begin(context);
}

void stopDefinition(PCL5Context& context) {
    // The caller has made sure that there is a definition.
    const MacroStore::Definition definition = *std::exchange(context.macros.definition, std::nullopt);
    // The body ends where the stop command begins: a start of 1000 and a command at 1250 make 250
    // bytes. If recording never began, the body is empty.
    Bytes body(size_t(context.commandStart - definition.start.value_or(context.commandStart)));
    context.jobReader.getData()->readAt(definition.start.value_or(0), body);
    context.macros.entries[definition.id] = {std::make_shared<const Bytes>(std::move(body))};
}

void manageMacros(PCL5Context& context, eMacroControl operation) {
    MacroStore& macros = context.macros;
    MacroInfo& ids = context.mpe().macro_info;
    switch (operation) {
    case eMacroControl::startDefinition:
        // The start stays open until pcl5_begin_macro_recording, so the rest of this command's
        // sequence isn't recorded.
        macros.definition = {ids.currentId};
        break;
    case eMacroControl::enableOverlay:
        // The overlay has an id of its own, so selecting another macro later doesn't change it.
        ids.overlayId = ids.currentId;
        context.state.overlayEnabled = true;
        break;
    case eMacroControl::disableOverlay:
        context.state.overlayEnabled = false;
        break;
    case eMacroControl::deleteAll:
        macros.entries.clear();
        macros.associations.clear();
        break;
    case eMacroControl::deleteTemporary:
        macros.deleteTemporary();
        break;
    case eMacroControl::deleteOne:
        // A numeric id loses its associations even if it has no macro; a string id does so only if
        // a macro was deleted.
        if (macros.entries.erase(ids.currentId) || !ids.currentId.isString())
            macros.deleteAssociation(ids.currentId);
        break;
    case eMacroControl::makeTemporary:
    case eMacroControl::makePermanent:
        if (const auto found = macros.entries.find(ids.currentId); found != macros.entries.end())
            found->second.permanent = operation == eMacroControl::makePermanent;
        break;
    default:
        break;
    }
}

} // namespace

MacroBody MacroStore::find(const ResourceId& id) const {
    auto entry = entries.find(id);
    // A macro of that id comes before an association, and only one association is followed, not a
    // chain.
    if (const auto association = associations.find(id); entry == entries.end() && association != associations.end())
        entry = entries.find(association->second);
    return entry == entries.end() ? nullptr : entry->second.body;
}

void MacroStore::associate(const ResourceId& id, const ResourceId& target) {
    // A target takes one association at a time. A second is refused, even from the same id.
    const bool isTaken = std::ranges::any_of(associations, [&](const auto& pair) { return pair.second == target; });
    if (entries.contains(target) && !isTaken)
        associations.insert_or_assign(id, target);
}

void MacroStore::deleteAssociation(const ResourceId& id) {
    std::erase_if(associations, [&](const auto& pair) { return pair.first == id || pair.second == id; });
}

void MacroStore::deleteTemporary() {
    std::erase_if(entries, [](const auto& entry) { return !entry.second.permanent; });
    // Associations with permanent macros go too.
    associations.clear();
}

std::map<ResourceId, MacroBody> MacroStore::getPermanent() const {
    std::map<ResourceId, MacroBody> macros;
    for (const auto& [id, entry] : entries)
        if (entry.permanent)
            macros.emplace(id, entry.body);
    return macros;
}

void MacroStore::restorePermanent(const std::map<ResourceId, MacroBody>& macros) {
    // A macro that already has this id is replaced.
    for (const auto& [id, body] : macros)
        entries[id] = {body, true};
}

void pcl5_begin_macro_recording(PCL5Context& context) {
    // The first call fixes the start and later ones leave it. Definitions open only outside
    // macros, so the offset belongs to the job's own data, from which stopDefinition copies.
    if (context.macros.definition && !context.macros.isRecording())
        context.macros.definition->start = context.input->tell();
}

void pcl5_abandon_macro_definition(PCL5Context& context) {
    // An older macro with the same id is deleted as well.
    if (const auto definition = std::exchange(context.macros.definition, std::nullopt))
        context.macros.entries.erase(definition->id);
}

void pcl5_run_overlay(PCL5Context& context) {
    PCL5PrintState& state = context.state;
    // The rest of a sequence that starts a definition may eject a page; the overlay must not become part of it.
    if (!state.overlayEnabled || context.macros.definition)
        return;
    // The overlay is off while it runs, or a page ejected inside it would start it again.
    state.overlayEnabled = false;
    const CursorState cursor = state.cursor;
    // An overlay starts with a palette 0 of its own, which must not replace the job's.
    const ColorState colors = state.color_state;
    runInOwnEnvironment(context, context.mpe().macro_info.overlayId, eEnvironment::overlay);
    state.cursor = cursor;
    state.color_state = colors;
    // The underline was last begun at the overlay's cursor, so it begins again now that the page's
    // own is back.
    pcl5_underline_begin(context);
    state.overlayEnabled = true;
}

void pcl5_set_macro_id(PCL5Context& context, const PCL5ParamValue& value) {
    if (const auto id = uint16_t(value.integer); id <= maxValue)
        context.mpe().macro_info.currentId = ResourceId::fromNumber(id);
}

void pcl5_macro_control(PCL5Context& context, const PCL5ParamValue& value) {
    const auto operation = eMacroControl(value.getMagnitude());
    const ResourceId& id = context.mpe().macro_info.currentId;
    // While a definition is open, only the stop command has an effect here; the others are left to
    // be recorded.
    if (context.macros.definition) {
        if (operation == eMacroControl::stopDefinition)
            stopDefinition(context);
    } else if (operation == eMacroControl::execute) {
        runMacro(context, id);
    } else if (operation == eMacroControl::call) {
        runInOwnEnvironment(context, id, eEnvironment::macroCall);
    } else if (!context.macros.isRunning()) {
        // Inside a macro, others can be executed or called, but none defined, deleted or changed.
        manageMacros(context, operation);
    }
}

} // namespace DrunVexa::pcl5
