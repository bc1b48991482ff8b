// The addon under edit, with its files. It has no interface.
//
// The vehicles of new components are copied to a working folder. Saving collects all files in the addon's own folder,
// where the game looks for them.
#pragma once

#include "scripting/addons/addon.h"

extern const char* const default_addon_script;

class c_addon_document
{
public:
    explicit c_addon_document(mm_file_system& files) : files(files) {}

    // ---- Locations ----

    c_addon_location* get_location(); // the one under edit, or null
    c_addon_location& add_location(const c_addon_location& settings);
    void delete_location(uint32_t id);

    // ---- Components of the location under edit. They are named by id ----

    c_addon_component* find(uint32_t id);
    // Returns null if there is no location. The component stands on the ground point.
    c_addon_component* add_component(e_addon_component_type type, const mm_vec3& ground);
    // Copies the file as the component's vehicle. Returns false if that fails.
    [[nodiscard]] bool set_vehicle(c_addon_component& component, const mm_string& path, mm_file_root store);
    static void place_on_ground(c_addon_component& component, const mm_vec3& ground);
    void delete_component(uint32_t id); // and all references to it, in every location
    void toggle_graph_link(uint32_t a, uint32_t b);
    mm_string copy_component(uint32_t id); // as XML
    // Copies the vehicle's file, too. Returns null if the text isn't XML or that file is gone.
    c_addon_component* paste_component(const mm_string& text, const mm_vec3& ground);

    // ---- Files ----

    void clear();
    // The name is one plain path component. A failed save leaves the addon's folder as it was.
    [[nodiscard]] bool save(const mm_string& name);
    [[nodiscard]] bool save_under_free_name(const mm_string& name); // adds a number if another addon has the name
    // Saves a changed addon under a free name, too, for the case that the program dies. It replaces only the previous
    // copy. The addon keeps its own name and folder.
    [[nodiscard]] bool write_recovery_copy();
    void delete_recovery_copy(); // once its changes are saved or discarded
    // Makes the addon new again if it is in that folder, which is about to be deleted. Returns false if a vehicle can't
    // be copied.
    [[nodiscard]] bool leave_folder(const mm_string& folder);
    mm_string get_saved_name() const; // under which it was loaded or last saved; empty if it isn't the player's yet
    // Keeps the addon under edit if there is none in that folder.
    [[nodiscard]] bool load(const mm_string& folder, mm_file_root store);
    std::vector<mm_string> find_errors(); // what keeps the addon from working

    // Returns the file of a vehicle component, and sets `store`. One that names none has it in the addon's folder.
    mm_string get_vehicle_path(const c_addon_component& component, mm_file_root& store) const;

    c_addon addon;
    uint32_t location_id = 0; // of the one under edit; 0 is none
    bool is_changed = false;

private:
    mm_file_system& files;
    mm_string recovery_name, recovered_text; // the copy's addon and script
};
