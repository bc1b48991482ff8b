// Shows a chooser item: its name, tags, picture, description, statistics and price.
#pragma once

#include "ui/screens/screen_parts.h"
#include "ui/widgets/display/ui_vehicle_component_data_table.h"

class c_component_pictures;
class c_ui_element_icon_rectangle;
class c_ui_element_image;
class c_ui_element_scroll_container;
struct c_microprocessor_component_descriptor;
class c_microprocessor_definition;
struct c_vehicle_component_definition;
struct component_chooser_item;

// Black or white text, whichever is readable on the background.
mm_color8 get_contrasting_color(mm_color8 background);

// Replace the table's contents by the statistics of a component or microcontroller.
void show_component_data(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table,
                         const c_vehicle_component_definition& definition, float mass);
void show_component_data(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table,
                         const c_microprocessor_component_descriptor& descriptor);
void show_component_data(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table,
                         c_microprocessor_definition& microcontroller);

// A green label such as "$25 EACH".
std::unique_ptr<c_ui_element_text_icon> create_price_label(const component_chooser_item& item, mm_vec2 position,
                                                           float width);

// The picture of an item: a texture once it is drawn, or an icon.
class c_ui_component_picture final : public c_ui_screen_part
{
public:
    c_ui_component_picture(mm_vec2 position, float size, e_ui_anchor anchor, c_component_pictures& pictures);

    void set_item(mm_ui_draw_context& ui, const component_chooser_item* new_item); // may be null

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

private:
    c_component_pictures& pictures;
    const component_chooser_item* item = nullptr;
    c_ui_element_icon_rectangle* icon = nullptr;
    c_ui_element_image* image = nullptr;
};

class c_ui_component_info_panel final : public c_ui_screen_part
{
public:
    c_ui_component_info_panel(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, c_component_pictures& pictures)
        : c_ui_screen_part(position, size, anchor), pictures(pictures)
    {
    }

    void show_item(mm_ui_draw_context& ui, const component_chooser_item* new_item); // Null empties the panel.
    const component_chooser_item* get_item() const { return item; }

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_text *title = nullptr, *tags = nullptr, *description = nullptr;
    c_ui_vehicle_component_data_table* table = nullptr;

private:
    c_component_pictures& pictures;
    const component_chooser_item* item = nullptr;
    c_ui_component_picture* picture = nullptr;
    c_ui_element_scroll_container* scroll = nullptr;
    c_ui_screen_part* content = nullptr;
    c_ui_element_text_icon* price = nullptr;
};
