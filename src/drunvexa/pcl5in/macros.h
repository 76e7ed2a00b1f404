// Macros: pieces of the job that are kept and run again, in place, as a call, or as an overlay on every page.
#pragma once

#include "drunvexa/pcl5in/handler.h"
#include "drunvexa/pcl5in/resourceid.h"

#include <map>
#include <memory>

namespace DrunVexa::pcl5 {

using MacroBody = std::shared_ptr<const Bytes>;

struct MacroInfo {
    ResourceId currentId;
    ResourceId overlayId;
};

struct MacroStore {
    struct Entry {
        MacroBody body;
        bool permanent = false;
    };
    // The rest of the sequence that starts a definition is still carried out; the body begins behind it.
    struct Definition {
        ResourceId id;
        std::optional<int64_t> start = {}; // The body starts at this place in the job.
    };

    // While a macro is being recorded, commands are only scanned, not run.
    bool isRecording() const { return definition && definition->start; }
    bool isRunning() const { return nestLevel > 0; }

    // An ID's own macro comes before the one that it is associated with. Returns null when there is neither.
    MacroBody find(const ResourceId& id) const;
    void associate(const ResourceId& id, const ResourceId& target);
    // Deletes the association that has this ID at either end.
    void deleteAssociation(const ResourceId& id);
    // Deletes the temporary macros and all associations.
    void deleteTemporary();
    std::map<ResourceId, MacroBody> getPermanent() const;
    void restorePermanent(const std::map<ResourceId, MacroBody>& macros);

    std::map<ResourceId, Entry> entries;
    std::map<ResourceId, ResourceId> associations; // No target is there twice.
    std::optional<Definition> definition;
    int32_t nestLevel = 0;
    uint64_t countedMarks = 0; // The budget knows of the device's marks up to this one.
};

// The dispatcher calls this after each escape sequence.
void pcl5_begin_macro_recording(PCL5Context& context);
// A definition that wasn't stopped leaves no macro.
void pcl5_abandon_macro_definition(PCL5Context& context);
// Runs the overlay macro if one is enabled.
void pcl5_run_overlay(PCL5Context& context);

PCL5Handler pcl5_set_macro_id;
PCL5Handler pcl5_macro_control;

} // namespace DrunVexa::pcl5
