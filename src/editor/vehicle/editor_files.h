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
    static bool is_same_design(const mm_string& a, const mm_string& b); // apart from the names and authors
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
    [[nodiscard]] bool autosave(c_scene_vehicle& vehicle, const mm_string& name = "");
    // Writes a copy of a changed design between two autosaves, for the case that the program dies. It replaces only the
    // previous copy, and the next autosave deletes it.
    [[nodiscard]] bool write_recovery_copy(c_scene_vehicle& vehicle, const mm_string& name);
    // Makes the copy of a program that has died the newest autosave.
    void restore_recovery_copy();
    // Returns the name that the vehicle had when this file of the player was written, or nothing.
    mm_string read_name(const mm_string& path) const;
    static mm_string get_name(const mm_string& design);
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
    bool back_up(const mm_string& stem); // returns false if the disk is full
    bool write_autosave(c_scene_vehicle& vehicle, const mm_string& name);
    bool write(c_scene_vehicle& vehicle, const mm_string& stem, const mm_string& name);
    void delete_recovery_copy();

    mm_file_system& files;
    uint32_t& backup_slot;                                      // the next one to write
    mm_string stored_design, autosaved_design, recovery_design; // without authors
    bool is_autosave_stored = false;                            // another file has the autosave's design
};
