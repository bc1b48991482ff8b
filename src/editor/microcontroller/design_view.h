// The DESIGN screen: a microcontroller's name, size, symbol and external nodes.
#pragma once

#include "ui/selection/ui_element_dropdown_list.h"

class c_microprocessor_definition;
class c_ui_element_editbox;
class c_ui_element_scroll_container;
class c_ui_element_slider;
enum class e_logic_node_mode : uint32_t;
enum class e_logic_node_type : uint32_t;
struct c_microprocessor_definition_node;

class c_ui_vehicle_editor_microprocessor_design_view final : public c_ui_element_composite_ext
{
public:
    // The widgets of one external node.
    struct node_widgets
    {
        c_microprocessor_definition_node* node;
        c_ui_element_composite_ext *entry, *button;
        c_ui_element_dropdown_list<e_logic_node_type>* type;
        c_ui_element_dropdown_list<e_logic_node_mode>* mode;
    };

    explicit c_ui_vehicle_editor_microprocessor_design_view(c_microprocessor_definition& definition);

    void clear(mm_ui_draw_context& ui); // Call before the definition's nodes are deleted.
    void rebuild(mm_ui_draw_context& ui);
    void add_node(mm_ui_draw_context& ui, c_microprocessor_definition_node& node);
    void remove_node(mm_ui_draw_context& ui, const c_microprocessor_definition_node& node);
    // Shows the node's name and description after the editor has changed them.
    void show_texts(mm_ui_draw_context& ui, const node_widgets& widgets);
    // Writes the controls that the player has changed, so that a value outside a control's range survives.
    void commit();

    void init(mm_ui_draw_context& ui) override;

    std::vector<node_widgets> nodes;
    c_microprocessor_definition_node* node_to_delete = nullptr; // Set by an entry's delete button.
    c_ui_element_editbox *name_box = nullptr, *description_box = nullptr;
    c_ui_element_slider *width_slider = nullptr, *length_slider = nullptr;
    c_ui_element_composite_ext* symbol_grid = nullptr;
    c_ui_element_scroll_container* node_list = nullptr;

private:
    c_microprocessor_definition& definition;
    c_ui_element_composite_ext* footprint = nullptr;
    mm_string shown_name, shown_description;
    float shown_width = 0, shown_length = 0;
};
