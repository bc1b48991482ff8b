#include "editor/panels/component_chooser.h"

#include "editor/panels/component_info_panel.h"
#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "vehicle/framework/definition/component_definition.h"

static constexpr float chooser_button_size = 0.17f, chooser_spacing = 0.02f, chooser_margin = 0.05f,
                       chooser_info_width = 0.85f;

// ---- Buttons ----

c_ui_component_chooser::component_button::component_button(c_ui_component_chooser& chooser,
                                                           component_chooser_item& item)
    : c_ui_screen_part({}, {chooser_button_size, chooser_button_size}, e_ui_anchor::top_left),
      item(item),
      chooser(chooser)
{
}

void c_ui_component_chooser::component_button::init(mm_ui_draw_context& ui)
{
    button = &add<c_ui_element_rectangle_button>(
        ui, {}, size, e_ui_anchor::top_left, chooser_action_choose,
        c_button_colors{ui_color::none, with_opacity(ui_color::blue, 64), ui_color::dark_orange}, false);
    button->press_action = chooser_action_press;
    button->double_action = chooser_action_put_on_hotbar;
    button->set_tooltip(ui, item.get_name(), {size.x / 2, 0}, e_ui_side::above, ui_size::tooltip_text);
    add_child(
        ui, std::make_unique<c_ui_component_picture>(mm_vec2(), size.x * 0.85f, e_ui_anchor::centre, chooser.pictures))
        .set_item(ui, &item);
    outline = &add<c_ui_element_icon_rectangle>(ui, {}, size.x, e_ui_anchor::centre, "main_ui_rectangle_outline",
                                                ui_color::none);
}

void c_ui_component_chooser::component_button::update(mm_ui_draw_context& ui)
{
    c_ui_screen_part::update(ui);
    highlight.is_shown = chooser.selected_item == &item;
    outline->color = with_opacity(ui_color::orange, highlight.advance());
}

void c_ui_component_chooser::component_button::on_child_clicked(mm_ui_draw_context& ui,
                                                                c_ui_element_composite_ext& child, uint32_t flag)
{
    chooser.active_item = &item;
}

// ---- The chooser ----

void c_ui_component_chooser::init(mm_ui_draw_context& ui)
{
    c_ui_screen_view::init(ui);
    escape_action = close_action;
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    // An inert button as the background keeps clicks from reaching the view.
    page->add<c_ui_element_rectangle_button>(
            ui, {}, size, corner, 0u, c_button_colors{ui_color::backdrop, ui_color::backdrop, ui_color::backdrop},
            false)
        .is_navigable = false;
    const float grid_width = size.x - chooser_info_width - 3 * chooser_margin;
    c_ui_text_look title = ui_look::title;
    page->add<c_ui_element_text>(ui, {chooser_margin, -chooser_margin}, {grid_width, ui_size::button}, corner,
                                 get_localized_text(e_text::inventory), title);

    constexpr struct
    {
        const char* icon;
        e_text text;
    } groupings[] = {
        {"group_none", e_text::group_none}, {"tags", e_text::group_category}, {"group_atoz", e_text::group_a_to_z}};
    float x = chooser_margin + grid_width - ui_size::button * (std::size(groupings) + 1);
    for (uint32_t i = 0; i < std::size(groupings); ++i, x += ui_size::button)
        add_icon_button(*page, ui, groupings[i].icon, groupings[i].text, 0, corner, {x, -chooser_margin}).callback =
            [this, i](mm_ui_draw_context& context)
        {
            grouping = static_cast<e_chooser_grouping>(i);
            refresh(context);
            scroll->scroll_to(0);
        };
    add_icon_button(*page, ui, "action_cross", e_text::close, close_action, corner, {x, -chooser_margin});

    const float search_y = -chooser_margin - ui_size::below_title;
    search_box =
        &page->add<c_ui_element_editbox>(ui, {chooser_margin, search_y}, {grid_width, ui_size::row}, corner, "", 0u);
    search_box->content->selects_all_on_click = true;
    const float list_y = search_y - ui_size::row - ui_size::gap;
    scroll = &page->add<c_ui_element_scroll_container>(ui, {chooser_margin, list_y},
                                                       {grid_width, size.y + list_y - chooser_margin}, corner, 0.0f);
    grid =
        &scroll->add_content(ui, std::make_unique<c_ui_screen_part>(mm_vec2(), mm_vec2{grid_width - 0.04f, 0}, corner));
    info = &page->add_child(
        ui, std::make_unique<c_ui_component_info_panel>(mm_vec2{-chooser_margin, -chooser_margin},
                                                        mm_vec2{chooser_info_width, size.y - 2 * chooser_margin},
                                                        e_ui_anchor::top_right, pictures));
}

component_chooser_item& c_ui_component_chooser::add_item(mm_ui_draw_context& ui, const component_chooser_item& item)
{
    for (const auto& known : items)
        if (known->definition == item.definition && known->descriptor == item.descriptor &&
            known->microcontroller == item.microcontroller)
            return *known;
    component_chooser_item& added = *items.emplace_back(std::make_unique<component_chooser_item>(item));
    buttons.push_back(&grid->add_child(ui, std::make_unique<component_button>(*this, added)));
    return added;
}

component_chooser_item* c_ui_component_chooser::find_item(std::string_view hotbar_key) const
{
    for (const auto& item : items)
        if (!hotbar_key.empty() && item->get_hotbar_key() == hotbar_key)
            return item.get();
    return nullptr;
}

static std::string_view get_first_character(std::string_view text)
{
    size_t length = 1;
    while (length < text.size() && (static_cast<uint8_t>(text[length]) & 0xc0) == 0x80)
        ++length;
    return text.substr(0, length);
}

void c_ui_component_chooser::refresh(mm_ui_draw_context& ui)
{
    for (c_ui_element_text* const heading : headings)
        grid->remove_child(ui, *heading);
    headings.clear();

    // What has exactly the typed name comes first, before all groups. What only its description relates to the search
    // comes last.
    const auto is_named = [&](const component_chooser_item& item)
    {
        const mm_string name = item.get_name().to_lower();
        return name == filter || name + " block" == filter;
    };
    std::vector<std::pair<std::tuple<bool, bool, uint32_t, uint32_t, mm_string>, component_button*>> sorted;
    for (component_button* const button : buttons)
    {
        const component_chooser_item& item = button->item;
        button->match = item.match_filter(filter);
        button->is_visible = item.is_available() && button->match != e_search_match::none;
        const bool by_name = grouping == e_chooser_grouping::a_to_z;
        sorted.push_back({{!is_named(item), button->match != e_search_match::keywords,
                           by_name ? 0 : static_cast<uint32_t>(item.get_kind()), by_name ? 0 : item.get_category(),
                           item.get_name().to_lower()},
                          button});
    }
    std::ranges::stable_sort(
        sorted, {}, [](const auto& entry) -> const auto& { return entry.first; });
    buttons.clear();
    for (const auto& [key, button] : sorted)
        buttons.push_back(button);

    constexpr float pitch = chooser_button_size + chooser_spacing;
    const auto columns = std::max(static_cast<uint32_t>((grid->size.x + chooser_spacing) / pitch), 1u);
    uint32_t column = 0;
    float y = 0; // of the current row
    const auto add_heading = [&](const mm_string& text)
    {
        if (std::exchange(column, 0) != 0)
            y -= pitch;
        c_ui_text_look look = ui_look::small(e_ui_anchor::bottom_left, ui_color::orange);
        look.fits_height = true;
        headings.push_back(&grid->add<c_ui_element_text>(ui, {0, y}, {grid->size.x, ui_size::row},
                                                         e_ui_anchor::top_left, to_capitals(text), look));
        y -= headings.back()->size.y;
    };
    if (!filter.empty())
        add_heading(get_localized_text(e_text::results_for) + " \"" + filter + "\"");
    const bool asks_for_microcontroller = can_mean_microcontroller(filter.view()) &&
                                          std::ranges::any_of(items, [](const auto& item) { return item->definition; });
    if (asks_for_microcontroller) // The vehicle editor's inventory only has those that the player has saved.
    {
        headings.push_back(&grid->add<c_ui_element_text>(
            ui, {0, y}, {grid->size.x, 0}, e_ui_anchor::top_left,
            "To design a microcontroller, click the chip at the top. Saved ones appear here.",
            ui_look::wrapped(e_ui_anchor::top_left)));
        y -= headings.back()->size.y;
    }
    std::optional<mm_string> last_group;
    grid->size.y = 0;
    for (component_button* const button : buttons)
    {
        if (!button->is_visible)
            continue;
        const component_chooser_item& item = button->item;
        const mm_string group = is_named(item)                                 ? mm_string()
                                : button->match == e_search_match::description ? mm_string("Found in descriptions")
                                : grouping == e_chooser_grouping::category     ? item.get_category_name()
                                : grouping == e_chooser_grouping::a_to_z
                                    ? mm_string(get_first_character(item.get_name().view()))
                                    : mm_string();
        if (!group.empty() && last_group != group)
            add_heading(*(last_group = group));
        button->position = {static_cast<float>(column) * pitch, y};
        grid->size.y = chooser_button_size - y;
        if (++column == columns)
        {
            column = 0;
            y -= pitch;
        }
    }

    std::map<mm_string, mm_string> locked_matches; // component names, by the technology that unlocks them
    for (const component_button* const button : buttons)
    {
        const component_chooser_item& item = button->item;
        if (filter.empty() || item.technology.empty() || item.is_available() || button->match == e_search_match::none)
            continue;
        mm_string& names = locked_matches[item.technology];
        names += (names.empty() ? "" : ", ") + item.get_name();
    }
    if (!locked_matches.empty())
    {
        add_heading("To research on the map");
        for (const auto& [technology, names] : locked_matches)
        {
            headings.push_back(&grid->add<c_ui_element_text>(ui, {0, y}, {grid->size.x, 0}, e_ui_anchor::top_left,
                                                             technology + ": " + names,
                                                             ui_look::wrapped(e_ui_anchor::top_left)));
            y -= headings.back()->size.y;
        }
        grid->size.y = -y;
    }
    else if (!filter.empty() && !asks_for_microcontroller &&
             std::ranges::none_of(buttons, &component_button::is_visible))
        add_heading("No part or saved microcontroller matches");
    available_count = count_available_items();
    scroll->layout_children(ui);
}

size_t c_ui_component_chooser::count_available_items() const
{
    return static_cast<size_t>(std::ranges::count_if(items, [](const auto& item) { return item->is_available(); }));
}

void c_ui_component_chooser::select(mm_ui_draw_context& ui, const component_chooser_item* item)
{
    selected_item = item;
    if (item && info->get_item() != item)
        info->show_item(ui, item);
}

void c_ui_component_chooser::open(mm_ui_draw_context& ui, bool opens)
{
    if (is_open() == opens)
        return;
    set_open(opens, false);
    if (opens)
        ui.set_focus(search_box->content);
    else
        search_box->unfocus(ui);
}

void c_ui_component_chooser::update(mm_ui_draw_context& ui)
{
    c_ui_screen_view::update(ui);
    if (const mm_string typed = search_box->get_text().to_lower(); typed != filter)
    {
        filter = typed;
        refresh(ui);
        scroll->scroll_to(0);
    }
    else if (is_open() && available_count != count_available_items()) // Research was completed meanwhile.
        refresh(ui);
}
