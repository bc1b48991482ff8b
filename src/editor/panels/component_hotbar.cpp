#include "editor/panels/component_hotbar.h"

#include "editor/panels/component_chooser.h"
#include "editor/panels/component_info_panel.h"
#include "editor/panels/editor_tooltips.h"
#include "foundation/containers/array.h"
#include "ui/widgets/display/ui_element_pictures.h"

static constexpr float hotbar_slot_size = 0.14f, hotbar_pitch = 0.15f;

class c_ui_component_hotbar::hotbar_slot final : public c_ui_screen_part
{
public:
    hotbar_slot(c_ui_component_hotbar& hotbar, uint32_t index)
        : c_ui_screen_part({static_cast<float>(index) * hotbar_pitch, 0}, {hotbar_slot_size, hotbar_slot_size},
                           e_ui_anchor::top_left),
          hotbar(hotbar),
          index(index)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        button = &add<c_ui_element_rectangle_button>(
            ui, {}, size, e_ui_anchor::top_left, hotbar_action_choose,
            c_button_colors{ui_color::backdrop, ui_color::blue, ui_color::dark_orange}, false);
        button->press_action = hotbar_action_press;
        picture = &add_child(ui, std::make_unique<c_ui_component_picture>(mm_vec2(), size.x * 0.85f,
                                                                          e_ui_anchor::centre, hotbar.pictures));
        outline = &add<c_ui_element_icon_rectangle>(ui, {}, size.x, e_ui_anchor::centre, "main_ui_rectangle_outline",
                                                    ui_color::none);
        const uint32_t digit = (index + 1) % slot_count;
        add<c_ui_element_text>(ui, {0.01f, -0.005f}, {0.05f, 0.04f}, e_ui_anchor::top_left,
                               mm_string::from_int(static_cast<int32_t>(digit), "%d"),
                               ui_look::small(e_ui_anchor::top_left));
    }

    void set_item(mm_ui_draw_context& ui, const component_chooser_item* new_item)
    {
        item = new_item;
        picture->set_item(ui, item);
        if (!item)
            return button->remove_tooltip(ui);
        button->add_tooltip(ui, ui_color::dark, {size.x / 2, 0}, e_ui_side::above)
            .set_content(ui, std::make_unique<c_ui_hotbar_tooltip_content>(*item));
    }

    void update(mm_ui_draw_context& ui) override
    {
        c_ui_screen_part::update(ui);
        outline->color = hotbar.selected_slot == index ? ui_color::orange : ui_color::faint;
    }

    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override
    {
        hotbar.pressed_slot = index;
    }

    const component_chooser_item* item = nullptr;

private:
    c_ui_component_hotbar& hotbar;
    const uint32_t index;
    c_ui_element_rectangle_button* button = nullptr;
    c_ui_component_picture* picture = nullptr;
    c_ui_element_icon_rectangle* outline = nullptr;
};

c_ui_component_hotbar::c_ui_component_hotbar(mm_vec2 position, e_ui_anchor anchor, mm_array<mm_string>& keys,
                                             c_component_pictures& pictures)
    : c_ui_screen_part(position, {slot_count * hotbar_pitch, hotbar_slot_size}, anchor), keys(keys), pictures(pictures)
{
}

void c_ui_component_hotbar::init(mm_ui_draw_context& ui)
{
    for (uint32_t i = 0; i < slot_count; ++i)
        slots[i] = &add_child(ui, std::make_unique<hotbar_slot>(*this, i));
}

void c_ui_component_hotbar::restore_items(mm_ui_draw_context& ui, const c_ui_component_chooser& chooser)
{
    for (uint32_t i = 0; i < std::min<size_t>(slot_count, keys.size()); ++i)
        if (!slots[i]->item)
            slots[i]->set_item(ui, chooser.find_item(keys[i].view()));
}

const component_chooser_item* c_ui_component_hotbar::get_item(uint32_t slot) const
{
    return slots[slot]->item;
}

void c_ui_component_hotbar::assign_item(mm_ui_draw_context& ui, const component_chooser_item* item, uint32_t slot)
{
    for (uint32_t i = 0; i < slot_count; ++i)
    {
        if (i != slot && (!item || slots[i]->item != item))
            continue;
        const component_chooser_item* const assigned = i == slot ? item : nullptr;
        slots[i]->set_item(ui, assigned);
        if (i < keys.size())
            keys[i] = assigned ? assigned->get_hotbar_key() : mm_string();
    }
}

void c_ui_component_hotbar::put_item(mm_ui_draw_context& ui, const component_chooser_item& item)
{
    if (selected_slot)
        return assign_item(ui, &item, *selected_slot);
    const auto find = [&](const component_chooser_item* wanted)
    { return std::ranges::find(slots, wanted, [](const hotbar_slot* slot) { return slot->item; }); };
    const auto empty = find(nullptr);
    if (find(&item) == std::end(slots) && empty != std::end(slots))
        assign_item(ui, &item, static_cast<uint32_t>(empty - slots));
}

void c_ui_component_hotbar::refresh_item(mm_ui_draw_context& ui, const component_chooser_item& item)
{
    for (hotbar_slot* const slot : slots)
        if (slot->item == &item)
            slot->set_item(ui, &item);
}

void c_ui_component_hotbar::toggle_selection(uint32_t slot)
{
    selected_slot = selected_slot == slot ? std::nullopt : std::optional(slot);
}

std::optional<uint32_t> c_ui_component_hotbar::find_slot_at(const mm_platform_api& platform, mm_vec2 pointer) const
{
    for (uint32_t i = 0; i < slot_count; ++i)
        if (slots[i]->contains_screen_point(platform, pointer))
            return i;
    return {};
}

// ---- The drag icon ----

c_ui_component_drag_icon::c_ui_component_drag_icon(c_ui_component_hotbar& hotbar, c_component_pictures& pictures)
    : c_ui_screen_part({}, {hotbar_slot_size, hotbar_slot_size}, e_ui_anchor::centre),
      hotbar(hotbar),
      pictures(pictures)
{
    is_visible = false;
}

void c_ui_component_drag_icon::init(mm_ui_draw_context& ui)
{
    picture =
        &add_child(ui, std::make_unique<c_ui_component_picture>(mm_vec2(), size.x, e_ui_anchor::centre, pictures));
}

void c_ui_component_drag_icon::arm(const component_chooser_item* item, std::optional<uint32_t> slot)
{
    if (dragged)
        return;
    armed = item;
    armed_slot = slot;
    travel = 0;
}

void c_ui_component_drag_icon::on_pointer_move(mm_ui_draw_context& ui, mm_vec2 pointer, mm_vec2 moved)
{
    constexpr float min_travel = 0.005f;
    travel += std::abs(moved.x) + std::abs(moved.y);
    if (armed && travel > min_travel)
    {
        dragged = std::exchange(armed, nullptr);
        if (armed_slot)
            hotbar.assign_item(ui, nullptr, *armed_slot);
        ui.set_hover(nullptr);
        picture->set_item(ui, dragged);
        is_visible = true;
    }
    const mm_ui_element* root = this;
    while (root->parent)
        root = root->parent;
    position = {pointer.x * root->size.x / 2, -pointer.y * root->size.y / 2};
}

void c_ui_component_drag_icon::drop(mm_ui_draw_context& ui, mm_vec2 pointer)
{
    if (const std::optional<uint32_t> slot = dragged ? hotbar.find_slot_at(ui.platform, pointer) : std::nullopt)
    {
        hotbar.assign_item(ui, dragged, *slot);
        if (hotbar.selected_slot)
            hotbar.selected_slot = slot;
    }
    armed = dragged = nullptr;
    armed_slot.reset();
    is_visible = false;
}

bool c_ui_component_drag_icon::cancel(mm_ui_draw_context& ui)
{
    if (!dragged)
        return false;
    if (armed_slot)
        hotbar.assign_item(ui, dragged, *armed_slot);
    armed = dragged = nullptr;
    armed_slot.reset();
    is_visible = false;
    return true;
}
