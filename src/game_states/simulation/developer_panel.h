// The in-game debugging menu: four pages of controls that post e_simulation_action ids.
#pragma once

#include "render/base/dev_ui/dev_ui.h"

class c_developer_panel
{
public:
    enum e_page : uint32_t
    {
        general_page,
        render_page,
        ocean_page,
        spawn_page,
        page_count
    };

    c_developer_panel(mm_platform& platform, mm_resource_manager& resources); // Starts hidden.

    void show(bool is_now_shown); // Shows or hides the tabs and the current page.
    bool is_shown() const { return tab_bar->is_visible; }

    mm_dev_ui root;
    e_page page = general_page;
    mm_dev_ui_item_button_toggle* record_toggle = nullptr;
    mm_dev_ui_item_button_press* pause_button = nullptr;
    mm_dev_ui_item_selector *debug_component = nullptr, *buoyancy_debug = nullptr, *stencil_index = nullptr;
    mm_dev_ui_item_selector *vehicle_source = nullptr, *character_kind = nullptr, *character_outfit = nullptr,
                            *character_gender = nullptr, *animal_kind = nullptr, *dog_kind = nullptr,
                            *creature_kind = nullptr, *predator_kind = nullptr, *zombie_kind = nullptr,
                            *object_kind = nullptr, *misc_kind = nullptr, *mineral_kind = nullptr,
                            *weapon_kind = nullptr, *equipment_kind = nullptr, *outfit_kind = nullptr;
    mm_dev_ui_item_editbox *vehicle_name = nullptr, *animal_value = nullptr, *object_value = nullptr,
                           *misc_float_value = nullptr, *misc_int_value = nullptr;

private:
    void build_general_page(mm_dev_ui_composite& column);
    void build_render_page(mm_dev_ui_composite& column);
    void build_spawn_page(mm_dev_ui_composite& column);

    mm_dev_ui_composite* tab_bar = nullptr;
    mm_dev_ui_composite* pages[page_count] = {};
};

// Returns the bit of the debug draw flags that an action flips, or 0.
uint32_t get_debug_draw_bit(uint32_t action);
