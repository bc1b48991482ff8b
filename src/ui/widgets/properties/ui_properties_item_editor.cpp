// The property row that edits the items of a microcontroller's property dropdown.
#include "logic/microprocessor/components/property_components.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_list_container.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/properties/ui_properties_element.h"
#include "ui/widgets/ui_helpers.h"

namespace
{
class selector_ui final : public c_ui_properties_element
{
public:
    selector_ui(const mm_string& caption, c_microprocessor_component_property_selector& dropdown)
        : caption(caption), dropdown(dropdown)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        constexpr e_ui_anchor corner = e_ui_anchor::top_left;
        constexpr c_ui_text_look heading = ui_look::plain(e_ui_anchor::left, label_color);
        const mm_vec2 box = {get_box_width(size.x), ui_size::row};
        add<c_ui_element_text>(ui, {}, {label_width, ui_size::row}, corner, caption, heading);
        current_text = &add<c_ui_element_text>(ui, control_position, get_control_size(), corner, get_current_text(),
                                               ui_look::plain(e_ui_anchor::left, ui_color::orange));
        float y = -ui_size::row - label_gap;
        add<c_ui_element_text>(ui, {label_x, y}, box, corner, "Label", heading);
        add<c_ui_element_text>(ui, {label_x + box.x + label_gap, y}, box, corner, "Value", heading);
        add_child(ui, create_point_button_with_tooltip(
                          {.icon_name = "new", .tooltip_text = "Add", .side = e_ui_side::left, .size = ui_size::row},
                          ui, e_ui_anchor::top_right, {0, y}))
            .callback = [this](mm_ui_draw_context&) { ++pending_additions; };
        y -= ui_size::row;
        add<c_ui_element_rectangle>(ui, {0, y}, {size.x, ui_size::line}, corner, ui_color::faint);
        list = &add<c_ui_element_list_container>(ui, {0, y - label_gap}, size.x, corner, label_gap);
        for (uint32_t i = 0; i < dropdown.items.size(); ++i)
            add_item_row(ui, i);
        layout();
    }

    // Clicks are only recorded, and carried out here: a row can't be deleted from within its own button.
    bool apply_value(mm_ui_draw_context& ui) override
    {
        bool is_changed = pending_additions != 0;
        for (; pending_additions != 0; --pending_additions)
        {
            dropdown.items.push_back({"option " + std::to_string(dropdown.items.size() + 1), {}});
            add_item_row(ui, dropdown.items.size() - 1);
        }
        for (uint32_t i = dropdown.items.size(); i-- > 0;)
            is_changed |= apply_row(ui, i);
        for (uint32_t i = 0; i < dropdown.items.size(); ++i)
            get_row(i).checkbox->ticked = i == dropdown.selected_index;
        current_text->set_text(ui, get_current_text());
        layout();
        return is_changed;
    }

private:
    static constexpr float label_x = ui_size::row + label_gap;
    static float get_box_width(float row_width) { return (row_width - 2 * label_x - label_gap) / 2; }

    class list_item final : public c_ui_element_composite_ext
    {
    public:
        list_item(float width, const c_microprocessor_selector_item& item)
            : c_ui_element_composite_ext({}, {width, ui_size::row}, e_ui_anchor::top_left),
              applied_label(item.label),
              applied_value(item.value.text)
        {
        }

        void init(mm_ui_draw_context& ui) override
        {
            const mm_vec2 box = {get_box_width(size.x), size.y};
            checkbox = &add<c_ui_element_checkbox>(ui, {}, size.y, anchor, false);
            checkbox->hit_button->callback = [this](mm_ui_draw_context&) { is_picked = true; };
            label_box = &add<c_ui_element_editbox>(ui, {label_x, 0}, box, anchor, applied_label, 0u);
            value_box =
                &add<c_ui_element_editbox>(ui, {label_x + box.x + label_gap, 0}, box, anchor, applied_value, 0u);
            value_box->content->accepted_characters = float_text_characters;
            label_box->content->selects_all_on_click = value_box->content->selects_all_on_click = true;
            add_child(
                ui,
                create_point_button_with_tooltip(
                    {.icon_name = "action_cross", .tooltip_text = "Remove", .side = e_ui_side::left, .size = size.y},
                    ui, e_ui_anchor::top_right, {}))
                .callback = [this](mm_ui_draw_context&) { is_removed = true; };
        }

        void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override { set_children_visible(ui, opacity); }

        mm_string applied_label, applied_value;
        bool is_picked = false, is_removed = false;
        c_ui_element_checkbox* checkbox = nullptr;
        c_ui_element_editbox *label_box = nullptr, *value_box = nullptr;
    };

    list_item& get_row(uint32_t index) const { return static_cast<list_item&>(*list->get_items()[index]); }

    void add_item_row(mm_ui_draw_context& ui, uint32_t index)
    {
        list->add_item(ui, std::make_unique<list_item>(size.x, dropdown.items[index])).checkbox->ticked =
            index == dropdown.selected_index;
    }

    bool apply_row(mm_ui_draw_context& ui, uint32_t index)
    {
        list_item& row = get_row(index);
        if (row.is_removed)
        {
            list->remove_item(ui, row);
            dropdown.items.remove_at(index);
            if (index == dropdown.selected_index || dropdown.items.empty())
                dropdown.selected_index = 0;
            else if (index < dropdown.selected_index)
                --dropdown.selected_index; // The same item stays selected.
            return true;
        }
        const bool is_picked = std::exchange(row.is_picked, false);
        const bool is_renamed = row.label_box->get_text() != row.applied_label;
        const bool is_retyped = row.value_box->get_text() != row.applied_value;
        if (is_picked)
            dropdown.selected_index = index;
        if (is_renamed)
            dropdown.items[index].label = row.applied_label = row.label_box->get_text();
        if (is_retyped)
            set_from_typed_text(dropdown.items[index].value, row.applied_value = row.value_box->get_text());
        return is_picked || is_renamed || is_retyped;
    }

    mm_string get_current_text() const
    {
        if (dropdown.selected_index >= dropdown.items.size())
            return get_localized_text(e_text::none_set);
        const c_microprocessor_selector_item& item = dropdown.items[dropdown.selected_index];
        return item.label + " (" + item.value.text + ")";
    }

    void layout() { size.y = list->size.y - list->position.y; }

    const mm_string caption;
    c_microprocessor_component_property_selector& dropdown;
    uint32_t pending_additions = 0;
    c_ui_element_text* current_text = nullptr;
    c_ui_element_list_container* list = nullptr;
};
} // namespace

std::unique_ptr<c_ui_properties_element> create_item_editor(const mm_string& label,
                                                            c_microprocessor_component_property_selector& dropdown)
{
    return std::make_unique<selector_ui>(label, dropdown);
}
