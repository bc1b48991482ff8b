// The vehicle editor's files: saved vehicles, their backups, the autosave and mesh exports.
#pragma once

#include "editor/vehicle/editor_document.h"
#include "foundation/io/file_system.h"

class c_editor_files
{
public:
    c_editor_files(mm_file_system& files, uint32_t& backup_slot) : files(files), backup_slot(backup_slot) {}

    static mm_string get_vehicle_path(const mm_string& name) { return "data/vehicles/" + name + ".xml"; }
    static mm_string get_export_path(const mm_string& name) { return "export/" + name + ".ply"; }
    static mm_string write_design(c_scene_vehicle& vehicle);
    // Names the definitions that a design uses and the library lacks, once per component.
    static void list_unknown_components(const mm_string& design, const c_vehicle_component_definition_library& library,
                                        c_component_count_list& unknown);

    // Returns whether the name is one plain path component, or several with slashes between them.
    static bool is_export_name(const mm_string& name);

    bool exists(const mm_string& name) const;
    bool is_missing(const mm_string& path, mm_file_root root) const;
    bool has_autosave() const;
    void remove(const mm_string& name);
    // Moves the previous file of that name into the backups first.
    [[nodiscard]] bool save(c_scene_vehicle& vehicle, const mm_string& name);
    // Writes nothing for a vehicle of a single component. Moves the previous autosave into the backups first, unless it
    // is the same design or another file has it.
    [[nodiscard]] bool autosave(c_scene_vehicle& vehicle);
    // Marks the vehicle's design as one that a saved or an example vehicle has.
    void set_stored_design(c_scene_vehicle& vehicle);
    // Returns whether a saved or an example vehicle has the autosave's design. The next autosave then replaces it.
    bool has_stored_autosave() const { return is_autosave_stored; }
    // Returns null if the file is unreadable or has no components. Overlapping and unknown components are dropped and
    // listed.
    std::unique_ptr<c_scene_vehicle> load(const mm_string& path, mm_file_root root,
                                          c_vehicle_component_definition_library& library,
                                          c_component_count_list& overlapping, c_component_count_list& unknown) const;
    // Writes a colored triangle mesh as ASCII PLY.
    [[nodiscard]] bool export_mesh(c_scene_vehicle& vehicle, const mm_string& name);

    // Renders the vehicle into a PNG file in the user data folder. Unset without graphics.
    std::function<void(c_scene_vehicle&, const mm_string& path)> save_thumbnail;

private:
    void restore_stored_design();
    void back_up(const mm_string& stem);
    bool write(c_scene_vehicle& vehicle, const mm_string& stem);

    mm_file_system& files;
    uint32_t& backup_slot;                     // the next one to write
    mm_string stored_design, autosaved_design; // without authors
    bool is_autosave_stored = false;           // another file has the autosave's design
};
