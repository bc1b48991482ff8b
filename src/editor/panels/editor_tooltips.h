// The contents of the editors' tooltips: of tool buttons, logic nodes and hotbar slots.
#pragma once

#include "ui/screens/screen_parts.h"

enum class e_logic_node_mode : uint32_t;
enum class e_logic_node_type : uint32_t;
struct c_logic_node_definition;
struct c_microprocessor_component_descriptor;
struct c_vehicle_component_definition;
struct component_chooser_item;

class c_ui_vehicle_editor_basic_tool_tooltip final : public c_ui_screen_part
{
public:
    // The description may mark words in red with "<1>".
    c_ui_vehicle_editor_basic_tool_tooltip(float width, const mm_string& title, const mm_string& description)
        : c_ui_screen_part({}, {width, 0}, e_ui_anchor::top_left), title(title), description(description)
    {
    }

    void init(mm_ui_draw_context& ui) override;

private:
    const mm_string title, description;
};

class c_ui_vehicle_editor_logic_tooltip_content final : public c_ui_screen_part
{
public:
    explicit c_ui_vehicle_editor_logic_tooltip_content(float width)
        : c_ui_screen_part({}, {width, 0}, e_ui_anchor::top_left)
    {
    }

    // `node` is the definition's node with that index. Microcontrollers and no definition use the node's own texts.
    void set_component_node(mm_ui_draw_context& ui, const mm_string& component_title,
                            const c_logic_node_definition& node, const c_vehicle_component_definition* definition,
                            uint32_t node_index);
    void set_microprocessor_node(mm_ui_draw_context& ui, const c_microprocessor_component_descriptor& descriptor,
                                 uint32_t node_index, bool is_input);

    void init(mm_ui_draw_context& ui) override;
    using c_ui_screen_part::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

    c_ui_element_text *component_text = nullptr, *label_text = nullptr, *type_text = nullptr, *mode_text = nullptr,
                      *description_text = nullptr;
    c_ui_element_capsule *type_badge = nullptr, *mode_badge = nullptr;

private:
    void set_texts(mm_ui_draw_context& ui, const mm_string& component_title, const mm_string& label,
                   e_logic_node_type type, e_logic_node_mode mode, const mm_string& description);

    bool has_mode = true;
};

inline constexpr const char* link_removal_text = "Linking these again removes their link.";
inline constexpr const char* link_replacement_text = "Linking here replaces the earlier link.";
// Returns why a link can't join two nodes of different types, or two inputs or two outputs.
mm_string describe_node_mismatch(e_logic_node_type from, e_logic_node_type to, e_logic_node_mode mode);
// Returns what converts between the types of two nodes, as a further sentence, or an empty string if nothing does.
mm_string describe_conversion(e_logic_node_type from, bool is_from_receiving, e_logic_node_type to,
                              bool is_to_receiving);

class c_ui_hotbar_tooltip_content final : public c_ui_screen_part
{
public:
    explicit c_ui_hotbar_tooltip_content(const component_chooser_item& item)
        : c_ui_screen_part({}, {0.7f, 0}, e_ui_anchor::top_left), item(item)
    {
    }

    void init(mm_ui_draw_context& ui) override;

private:
    const component_chooser_item& item;
};
