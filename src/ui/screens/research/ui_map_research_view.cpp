#include "ui/screens/research/ui_map_research_view.h"

#include "platform/text/text_ids.h"
#include "scene/world_clock.h"
#include "ui/widgets/containers/ui_element_list_container.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/display/ui_element_indicators.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
constexpr float research_cell = ui_size::button, tree_width = 1.04f, information_x = 1.44f, scroll_bar_width = 0.04f;

std::unique_ptr<c_ui_element_heading> make_research_heading(float y, float width, const mm_string& text)
{
    return std::make_unique<c_ui_element_heading>(mm_vec2{0, y}, width, e_ui_anchor::top_left, text, 0.0005f, 0.05f);
}

bool is_technology(const c_research_node& node)
{
    return node.type == e_research_node_type::technology;
}
} // namespace

class c_ui_map_research_view::research_button final : public c_ui_screen_part
{
public:
    research_button() : c_ui_screen_part({}, {research_cell, research_cell}, e_ui_anchor::top_left) {}

    void init(mm_ui_draw_context& ui) override
    {
        constexpr e_ui_anchor centre = e_ui_anchor::centre;
        button = &add<c_ui_element_rectangle_button>(
            ui, {}, size, centre, 0u, c_button_colors{ui_color::dark, ui_color::blue, ui_color::dark_orange}, false);
        picture = &add<c_ui_element_image>(ui, {}, size, centre, ui_color::none);
        icon = &add<c_ui_element_icon_rectangle>(ui, {}, size.x * 0.6f, centre, "research", ui_color::none);
        padlock = &add<c_ui_element_icon_rectangle>(ui, {}, size.x * 0.9f, centre, "padlock", ui_color::none);
    }

    void update(mm_ui_draw_context& ui) override
    {
        c_ui_screen_part::update(ui);
        ease_towards(position.x, target.x);
        ease_towards(position.y, target.y);
    }

    void set_node(mm_ui_draw_context& ui, const c_research_node* new_node)
    {
        node = new_node;
        button->set_enabled(ui, node != nullptr);
        if (node)
        {
            // A component shows the icon of its technology.
            const c_research_node* const source = is_technology(*node) ? node : node->parent;
            icon->set_icon(ui, source && !source->icon.empty() ? source->icon : mm_string("research"));
            icon->size = size * (is_technology(*node) ? 0.6f : 0.4f);
            button->set_tooltip(ui, node->name, {size.x / 2, 0}, e_ui_side::above, ui_size::tooltip_text);
        }
        apply_state(ui);
    }

    void apply_state(mm_ui_draw_context& ui)
    {
        using enum e_research_node_state;
        const e_research_node_state state = !node || looks_available ? available : node->state;
        button->colors[button_normal] = state == researched ? with_opacity(affordable_color, 64) : ui_color::dark;
        button->apply_colors(ui);
        padlock->color = with_opacity(ui_color::pure_white, state == locked ? 100 : 0);
        icon->color = !node             ? ui_color::none
                      : state == locked ? with_opacity(ui_color::pure_white, 64)
                                        : ui_color::light;
        picture->color = with_opacity(ui_color::pure_white, state == locked ? 64 : 255);
    }

    void show_picture(const c_ui_map_research_view& view)
    {
        const c_vehicle_component_definition* const definition = node ? node->definition : nullptr;
        picture->external_texture = definition && view.find_picture ? view.find_picture(*definition) : nullptr;
    }

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override
    {
        const bool is_icon_visible = icon->is_visible; // Follows the page's fade.
        picture->is_visible = picture->external_texture != nullptr;
        icon->is_visible &= !picture->is_visible;
        c_ui_screen_part::render(ui, origin);
        icon->is_visible = is_icon_visible;
    }

    const c_research_node* node = nullptr;
    bool looks_available = false;
    mm_vec2 target; // The button glides there.
    c_ui_element_rectangle_button* button = nullptr;

private:
    c_ui_element_image* picture = nullptr;
    c_ui_element_icon_rectangle *icon = nullptr, *padlock = nullptr;
};

void c_ui_map_research_view::set_up_button(mm_ui_draw_context& ui, research_button& added, const c_research_node* node,
                                           bool looks_available)
{
    added.looks_available = looks_available;
    added.set_node(ui, node);
    added.button->callback = [this, &added](mm_ui_draw_context&)
    {
        if (added.node)
            selected = added.node;
    };
}

c_ui_map_research_view::research_button& c_ui_map_research_view::add_button(mm_ui_draw_context& ui,
                                                                            c_ui_element_composite_ext& parent,
                                                                            const c_research_node* node)
{
    research_button& added = parent.add_child(ui, std::make_unique<research_button>());
    set_up_button(ui, added, node, false);
    return added;
}

void c_ui_map_research_view::init(mm_ui_draw_context& ui)
{
    c_ui_screen_view::init(ui);
    constexpr e_ui_anchor corner = e_ui_anchor::top_left, centre = e_ui_anchor::centre;
    constexpr float list_top = 0.19f;
    const float width = size.x - information_x;
    c_ui_text_look title = ui_look::title;
    title.color = ui_color::light;
    const auto add_column = [&](float x, float column_width, const mm_string& text)
    {
        page->add<c_ui_element_rectangle>(ui, {x, -ui_size::below_title}, {column_width, ui_size::line}, corner,
                                          ui_color::dark);
        return &page->add<c_ui_element_text>(ui, {x, 0}, {column_width, research_cell}, corner, text, title);
    };
    add_column(0, tree_width, get_localized_text(e_text::research_title));
    selected_name_text = add_column(information_x, width, "");
    tree_list =
        &page->add<c_ui_element_scroll_container>(ui, {0, -list_top}, {tree_width, size.y - list_top}, corner, 0.05f);
    grid = &tree_list->add_content(
        ui, std::make_unique<c_ui_screen_part>(mm_vec2{}, mm_vec2{tree_width - scroll_bar_width, 0}, corner));
    information = &page->add<c_ui_element_scroll_container>(ui, {information_x, -list_top}, {width, size.y - list_top},
                                                            corner, ui_size::gap);

    auto& panel = page->add<c_ui_screen_part>(ui, {information_x, 0.11625f}, {width, research_cell}, corner);
    active_button = &add_button(ui, panel, nullptr);
    progress_bar = &panel.add<c_ui_element_percent_bar>(ui, {}, {width - 2 * research_cell, ui_size::row}, centre,
                                                        ui_color::grey, ui_color::orange);
    timer_text = &panel.add<c_ui_element_text>(ui, {}, {0.56f, ui_size::row}, centre, "",
                                               ui_look::plain(centre, ui_color::backdrop));
    begin_button =
        &add_icon_button(panel, ui, "research", e_text::begin_research, begin_action, e_ui_anchor::right, {});
}

void c_ui_map_research_view::populate(mm_ui_draw_context& ui, const c_vehicle_component_definition_library& library)
{
    for (const auto& node : library.research_nodes)
        if (!node->hidden)
            buttons.push_back(&add_button(ui, *grid, node.get()));
    refresh(ui);
    for (research_button* const button : buttons)
        button->position = button->target;
}

const c_ui_element_composite_ext* c_ui_map_research_view::find_button(const c_research_node& node) const
{
    const auto found = std::ranges::find(buttons, &node, &research_button::node);
    return found == buttons.end() ? nullptr : *found;
}

void c_ui_map_research_view::refresh(mm_ui_draw_context& ui)
{
    std::ranges::stable_sort(buttons, compare_research_nodes, &research_button::node);
    layout_tree(ui);
    rebuild_information(ui);
    active_button->apply_state(ui);
}

void c_ui_map_research_view::layout_tree(mm_ui_draw_context& ui)
{
    for (c_ui_element_composite_ext* const heading : std::exchange(headings, {}))
        grid->remove_child(ui, *heading);
    const auto columns = static_cast<uint32_t>(grid->size.x / research_cell);
    const float pitch = research_cell + std::fmod(grid->size.x, research_cell) / static_cast<float>(columns - 1);
    float y = 0;
    uint32_t column = 0;
    const auto end_row = [&] { y -= std::exchange(column, 0) != 0 ? pitch : 0; };
    const c_research_node* previous = nullptr;
    for (research_button* const button : buttons)
    {
        button->apply_state(ui);
        if (!previous || previous->state != button->node->state)
        {
            end_row();
            y -= ui_size::gap;
            headings.push_back(&grid->add_child(
                ui, make_research_heading(y, grid->size.x, get_research_state_name(button->node->state))));
            y -= headings.back()->size.y;
        }
        previous = button->node;
        button->target = {static_cast<float>(column) * pitch, y};
        if (++column == columns)
            end_row();
    }
    end_row();
    grid->size.y = -y;
    tree_list->layout_children(ui);
}

void c_ui_map_research_view::rebuild_information(mm_ui_draw_context& ui)
{
    information->clear_content(ui);
    information_buttons.clear();
    description_picture = nullptr;
    cost = duration = nullptr;
    described = selected;
    if (!selected)
        return;
    selected_name_text->set_text(ui, selected->name);
    const float width = information->size.x - scroll_bar_width;
    if (is_technology(*selected))
    {
        const mm_vec2 extent = {width - 2 * research_cell, research_cell};
        auto& details =
            information->add_content(ui, std::make_unique<c_ui_screen_part>(mm_vec2{}, extent, e_ui_anchor::top));
        const auto add_value = [&](const char* icon, const mm_string& text, e_ui_anchor side)
        { return &details.add_child(ui, create_text_icon(icon, text, e_circle_style::none, side, {}, extent.x / 2)); };
        cost = add_value("research", mm_string::from_int(selected->cost, "%d"), e_ui_anchor::top_left);
        duration =
            add_value("timer", format_duration_ticks(static_cast<int32_t>(selected->ticks)), e_ui_anchor::top_right);
    }
    else if (selected->definition)
    {
        constexpr float picture_size = 0.28f;
        description_picture = &information->add_content(
            ui, std::make_unique<c_ui_element_image>(mm_vec2{}, mm_vec2{picture_size, picture_size}, e_ui_anchor::top,
                                                     ui_color::pure_white));
        information->add_content(ui, std::make_unique<c_ui_element_text>(mm_vec2{}, mm_vec2{width, research_cell},
                                                                         e_ui_anchor::top_left,
                                                                         selected->definition->get_description(),
                                                                         ui_look::wrapped(e_ui_anchor::top_left)));
    }
    if (!selected->children.empty())
        add_unlocks(ui, width);
    add_path(ui, width);
    information->layout_children(ui);
}

static c_ui_element_list_container& add_button_row(mm_ui_draw_context& ui, c_ui_element_list_container& rows)
{
    return rows.add_item(
        ui, std::make_unique<c_ui_element_list_container_horizontal>(mm_vec2{}, 0.0f, e_ui_anchor::top, 0.0f));
}

c_ui_element_list_container& c_ui_map_research_view::add_rows(mm_ui_draw_context& ui, float width)
{
    return information->add_content(
        ui, std::make_unique<c_ui_element_list_container>(mm_vec2{}, width, e_ui_anchor::top_left, 0.0f));
}

void c_ui_map_research_view::add_to_row(mm_ui_draw_context& ui, c_ui_element_list_container& row,
                                        const c_research_node& node, bool looks_available)
{
    research_button& added = row.add_item(ui, std::make_unique<research_button>());
    set_up_button(ui, added, &node, looks_available);
    added.target = added.position;
    information_buttons.push_back(&added);
}

void c_ui_map_research_view::add_unlocks(mm_ui_draw_context& ui, float width)
{
    constexpr uint32_t columns = 6;
    information->add_content(ui, make_research_heading(0, width, get_localized_text(e_text::unlocks)));
    c_ui_element_list_container& rows = add_rows(ui, width);
    c_ui_element_list_container* row = nullptr;
    for (const c_research_node* const child : selected->children)
    {
        if (child->hidden)
            continue;
        if (!row || row->get_items().size() == columns)
            row = &add_button_row(ui, rows);
        add_to_row(ui, *row, *child, /*looks_available*/ true);
    }
    rows.layout();
}

void c_ui_map_research_view::add_path(mm_ui_draw_context& ui, float width)
{
    information->add_content(ui, make_research_heading(0, width, get_localized_text(e_text::research_path)));
    std::vector<const c_research_node*> path = {selected};
    for (const c_research_node* node = selected->parent; node && node->depth != -1; node = node->parent)
        path.insert(path.begin(), node);
    c_ui_element_list_container& rows = add_rows(ui, width);
    c_ui_element_list_container* row = &add_button_row(ui, rows);
    for (const c_research_node* const node : path)
    {
        if (row->size.x + 2 * research_cell >= width)
            row = &add_button_row(ui, rows);
        if (node != path.front())
        {
            const bool is_done = node->state == e_research_node_state::researched;
            row->add_item(ui, std::make_unique<c_ui_element_icon_rectangle>(
                                  mm_vec2{}, research_cell, e_ui_anchor::top_left, "arrow_right",
                                  is_done ? affordable_color : ui_color::grey));
        }
        add_to_row(ui, *row, *node, /*looks_available*/ false);
    }
    rows.layout();
}

void c_ui_map_research_view::set_active_research(mm_ui_draw_context& ui, const c_research_node* node,
                                                 uint32_t ticks_done)
{
    active_ticks = ticks_done;
    if (std::exchange(active, node) != node)
        active_button->set_node(ui, node);
}

void c_ui_map_research_view::show_pictures()
{
    const float top = tree_list->get_scroll();
    for (research_button* const button : buttons)
        if (-button->position.y + research_cell > top && -button->position.y < top + tree_list->size.y)
            button->show_picture(*this);
    for (research_button* const button : information_buttons)
        button->show_picture(*this);
    if (description_picture)
        description_picture->external_texture = find_picture ? find_picture(*selected->definition) : nullptr;
}

// Returns why the selected research can't begin, or null.
const char* c_ui_map_research_view::find_obstacle() const
{
    if (!selected)
        return "Select a technology first.";
    if (active)
        return "A technology is being researched.";
    if (!is_technology(*selected))
        return "Select the technology that unlocks this component.";
    if (selected->state == e_research_node_state::researched)
        return "This is researched already.";
    if (selected->state != e_research_node_state::available)
        return "Research the technology before it first.";
    return static_cast<uint32_t>(selected->cost) > available_research_points
               ? "There aren't enough research points. Missions and drifting crates pay them."
               : nullptr;
}

void c_ui_map_research_view::update(mm_ui_draw_context& ui)
{
    if (described != selected)
        rebuild_information(ui);
    if (is_open())
        show_pictures();
    const bool is_affordable = selected && static_cast<uint32_t>(selected->cost) <= available_research_points;
    begin_button->set_obstacle(ui, find_obstacle());
    const uint32_t total = active ? active->ticks : 0, done = std::min(active_ticks, total);
    timer_text->set_text(ui, active ? format_duration_ticks(static_cast<int32_t>(total - done)) : mm_string());
    progress_bar->fraction = total == 0 ? 0 : static_cast<float>(done) / static_cast<float>(total);
    if (cost)
    {
        const mm_color8 color = is_affordable ? affordable_color : ui_color::error;
        cost->set_colors(ui_color::dark, color);
        cost->label->set_color(ui, color);
    }
    c_ui_screen_view::update(ui);
}
