// The vehicle editor's interface. The game state creates it in its first `enter`; the widgets belong to the root.
#pragma once

#include "editor/vehicle/editor_services.h"
#include "foundation/math/vector.h"

#include <memory>

class c_component_pictures;
class c_vehicle_developer_panel;
class c_ui_vehicle_editor_overlay;
class c_ui_vehicle_editor_pages;
class c_ui_vehicle_editor_panel;

class c_vehicle_editor_panels
{
public:
    explicit c_vehicle_editor_panels(const c_vehicle_editor_services& services); // Builds the widgets.
    ~c_vehicle_editor_panels();

    void enter();  // Fills the lists of components and stored microcontrollers.
    void update(); // Shows the editor's state. Called every tick, before the root is updated.

    // Receives each panel action first: sets what the editor reads (file_name, load_path) and handles the actions that
    // only concern the panels. Returning true keeps the action from the editor.
    bool handle_action(uint32_t action);

    // Called for keys that no focused element took. Returning true keeps the key from the editor.
    bool on_key(int32_t key, int32_t action);
    // Called for every event, before the root handles it. Positions run from -1 to 1, with y downwards.
    void on_mouse_move(mm_vec2 position, mm_vec2 moved);
    void on_mouse_button(int32_t button, int32_t action);
    // Whether the inventory, the property panel or another control covers the view at the pointer.
    bool is_pointer_blocked() const;
    bool shows_world() const; // whether to draw the world around the workbench

    c_ui_vehicle_editor_panel* panel = nullptr;
    c_ui_vehicle_editor_pages* pages = nullptr;
    c_ui_vehicle_editor_overlay* overlay = nullptr;
    const std::unique_ptr<c_vehicle_developer_panel> developer;

private:
    void refresh_microcontrollers();

    const c_vehicle_editor_services services;
    std::unique_ptr<c_component_pictures> pictures;
    mm_vec2 pointer;
    bool is_left_held = false, was_editing_microcontroller = false;
};
