// The rows of a property panel. Each shows one c_property_row, normally as a label and a control.
#pragma once

#include <functional>

#include "ui/widgets/ui_element_composite_ext.h"

class c_microprocessor_component_property_selector;
class c_ui_element_text;
struct c_float_text;
struct c_property_row;

// The container sets the row's width and starting height before `init`, which may make the row taller.
class c_ui_properties_element : public c_ui_element_composite_ext
{
public:
    static constexpr float label_width = 0.28f;
    static constexpr float label_gap = 0.025f;
    static constexpr mm_color8 label_color = {255, 255, 255, 128};

    c_ui_properties_element() : c_ui_element_composite_ext({}, {}, e_ui_anchor::top_left) {}

    // Writes the control's state to the bound value, but only if the player changed the control since the last call,
    // so that showing a panel never edits anything. Returns true if it wrote.
    virtual bool apply_value(mm_ui_draw_context& ui) { return false; }

    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override { set_children_visible(ui, opacity); }

    std::function<void()> on_change; // The panel calls it after apply_value returned true.

protected:
    // Adds a text in the label column, and grows the row to its height.
    c_ui_element_text& add_label(mm_ui_draw_context& ui, const mm_string& label);
    static constexpr mm_vec2 control_position = {label_width + label_gap, 0};
    mm_vec2 get_control_size() const;
};

// Creates the widget for a row. Null for the kinds that the panel builds itself: headings, sections and formula help.
std::unique_ptr<c_ui_properties_element> create_properties_element(const c_property_row& row);

// Creates the editor for the items of a microcontroller's property dropdown.
std::unique_ptr<c_ui_properties_element> create_item_editor(const mm_string& label,
                                                            c_microprocessor_component_property_selector& dropdown);

inline constexpr const char* float_text_characters = "0123456789.-"; // What a number's edit box accepts.

// Sets a number from typed text. A text with other characters than digits, signs and points gives 0 and false.
bool set_from_typed_text(c_float_text& number, const mm_string& text);
