#include "editor/microcontroller/logic_palette.h"

#include <algorithm>

#include "editor/microcontroller/microprocessor_actions.h"
#include "logic/microprocessor/microprocessor_catalogue.h"
#include "ui/screens/screen_parts.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_editbox.h"

static constexpr uint32_t chooser_columns = 5;
static constexpr mm_vec2 chooser_cell = {0.44f, 0.09f};

static bool matches_type_search(const c_microprocessor_component_descriptor& type, const mm_string& search)
{
    mm_string words =
        type.name + " " + get_microprocessor_component_category_name(static_cast<uint32_t>(type.category));
    for (const mm_string& keyword : type.keywords)
        words += " " + keyword;
    return words.to_lower().view().find(search.view()) != std::string_view::npos;
}

static void set_button_marked(mm_ui_draw_context& ui, c_ui_label_button& button, bool is_marked)
{
    button.button->colours[button_normal] = is_marked ? ui_colour::orange : ui_colour::dark;
    button.button->apply_colours(ui);
}

void c_ui_logic_palette::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    for (size_t slot = 0; slot < slot_count; ++slot)
    {
        auto& button =
            add<c_ui_label_button>(ui, {0.26f * static_cast<float>(slot), 0.03f}, {0.25f, 0.079f},
                                   e_ui_anchor::bottom_left, "", mc_action_pick_from_hotbar, ui_colour::dark);
        button.button->press_action = mc_action_drag_from_hotbar;
        button.button->callback = [this, slot](mm_ui_draw_context&) { clicked_slot = slot; };
        slot_buttons[slot] = &button;
    }
    add<c_ui_label_button>(ui, {0, 0.12f}, {0.51f, 0.06f}, e_ui_anchor::bottom_left, "COMPONENTS [tab]",
                           mc_action_open_chooser, ui_colour::grey);

    chooser = &add<c_ui_element_composite_ext>(ui, {0, 0.02f}, {2.34f, 1.56f}, e_ui_anchor::centre);
    chooser->add<c_ui_element_rectangle_button>(
        ui, {}, chooser->size, corner, 0u,
        c_button_colours{ui_colour::backdrop, ui_colour::backdrop, ui_colour::backdrop}, false);
    search_box = &chooser->add<c_ui_element_editbox>(ui, {0.05f, -0.04f}, {1.9f, ui_size::row}, corner, "", 0u);
    chooser->add<c_ui_label_button>(ui, {-0.05f, -0.04f}, {0.3f, ui_size::row}, e_ui_anchor::top_right, "CLOSE",
                                    mc_action_close_chooser, ui_colour::grey);
    info = &chooser->add<c_ui_element_text>(ui, {0.05f, 0.02f}, {2.24f, 0.2f}, e_ui_anchor::bottom_left, "",
                                            ui_look::plain(e_ui_anchor::left));
    scroll = &chooser->add<c_ui_element_scroll_container>(ui, {0.05f, -0.15f}, {2.26f, 1.18f}, corner, 0.0f);
    grid = &scroll->add_content(ui, std::make_unique<c_ui_screen_part>(mm_vec2(), mm_vec2{2.2f, 0}, corner));

    for (const c_microprocessor_component_descriptor& type : get_microprocessor_catalogue())
    {
        if (type.hidden)
            continue;
        auto& button = grid->add<c_ui_label_button>(ui, {}, chooser_cell - mm_vec2{0.012f, 0.012f}, corner, type.name,
                                                    mc_action_pick_from_chooser, ui_colour::dark);
        button.button->press_action = mc_action_drag_from_chooser;
        button.button->double_action = mc_action_put_on_hotbar;
        button.button->callback = [this, &type](mm_ui_draw_context&) { clicked_item = &type; };
        item_buttons.emplace_back(&type, &button);
    }
    std::ranges::stable_sort(item_buttons, {}, [](const auto& each) { return each.first->category; });
    filter(ui);
    chooser->is_visible = false;
    drag_label =
        &add<c_ui_element_text>(ui, {}, chooser_cell, e_ui_anchor::centre, "", ui_look::plain(e_ui_anchor::centre));
}

void c_ui_logic_palette::filter(mm_ui_draw_context& ui)
{
    uint32_t cell = 0;
    for (const auto& [type, button] : item_buttons)
    {
        button->is_visible = matches_type_search(*type, search_text);
        if (!button->is_visible)
            continue;
        button->position = {static_cast<float>(cell % chooser_columns) * chooser_cell.x,
                            -static_cast<float>(cell / chooser_columns) * chooser_cell.y};
        grid->size.y = chooser_cell.y - button->position.y;
        ++cell;
    }
    scroll->layout_children(ui);
}

void c_ui_logic_palette::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    if (const mm_string typed = search_box->get_text().to_lower(); typed != search_text.view())
    {
        search_text = typed;
        filter(ui);
    }
    item described = picked;
    for (const auto& [type, button] : item_buttons)
    {
        set_button_marked(ui, *button, type == picked);
        if (button->button->is_hovered)
            described = type;
    }
    info->set_text(ui, described ? described->name + ": " + described->description : mm_string());
    for (size_t slot = 0; slot < slot_count; ++slot)
    {
        const mm_string key = mm_string::from_int(static_cast<int32_t>((slot + 1) % slot_count), "%d");
        slot_buttons[slot]->label->set_text(ui, hotbar[slot] ? hotbar[slot]->name : key);
        set_button_marked(ui, *slot_buttons[slot], slot == highlighted_slot || (picked && hotbar[slot] == picked));
    }
    drag_label->set_text(ui, dragged ? dragged->name : mm_string());
}

void c_ui_logic_palette::set_chooser_open(mm_ui_draw_context& ui, bool open)
{
    highlighted_slot = no_slot;
    if (std::exchange(chooser->is_visible, open) == open)
        return;
    ui.set_hover(nullptr);
    ui.set_focus(open ? search_box->content : nullptr);
}

void c_ui_logic_palette::assign(item added, size_t slot)
{
    std::ranges::replace(hotbar, added, item());
    hotbar[slot] = added;
}

void c_ui_logic_palette::put_on_hotbar(item added)
{
    if (highlighted_slot != no_slot)
        assign(added, highlighted_slot);
    else if (const auto empty = std::ranges::find(hotbar, item());
             empty != hotbar.end() && std::ranges::count(hotbar, added) == 0)
        *empty = added;
}

void c_ui_logic_palette::arm_drag()
{
    for (const auto& [type, button] : item_buttons)
    {
        if (button->button->is_pressed)
            armed = type;
    }
    for (size_t slot = 0; slot < slot_count; ++slot)
    {
        if (slot_buttons[slot]->button->is_pressed && hotbar[slot])
            armed = hotbar[armed_slot = slot];
    }
}

void c_ui_logic_palette::drag_to(mm_vec2 pointer)
{
    if (armed)
        dragged = std::exchange(armed, nullptr);
    if (armed_slot != no_slot)
        hotbar[std::exchange(armed_slot, no_slot)] = nullptr;
    const mm_ui_element* root = this;
    while (root->parent)
        root = root->parent;
    drag_label->position = {pointer.x * root->size.x / 2, -pointer.y * root->size.y / 2};
}

void c_ui_logic_palette::drop(const mm_platform_api& platform, mm_vec2 pointer)
{
    for (size_t slot = 0; slot < slot_count && dragged; ++slot)
    {
        if (!slot_buttons[slot]->contains_screen_point(platform, pointer))
            continue;
        assign(dragged, slot);
        if (highlighted_slot != no_slot)
            highlighted_slot = slot;
    }
    armed = dragged = nullptr;
    armed_slot = no_slot;
}
