#include "editor/microcontroller/design_view.h"

#include <algorithm>

#include "editor/microcontroller/microprocessor_actions.h"
#include "foundation/clock.h"
#include "logic/microprocessor/microprocessor_definition.h"
#include "render/base/ui/bitmap_font.h"
#include "ui/screens/screen_parts.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/display/ui_element_pictures.h"

namespace
{
constexpr e_ui_anchor from_top_left = e_ui_anchor::top_left;
constexpr float footprint_cell = 0.14f;
constexpr int32_t max_footprint = 6;

const char* get_node_sprite(e_logic_node_mode mode)
{
    return mode == e_logic_node_mode::input ? "logic_input" : "logic_output";
}

// Adds a caption, and an edit box that reaches to `right`.
c_ui_element_editbox& add_text_row(c_ui_element_composite_ext& parent, mm_ui_draw_context& ui, float y, float right,
                                   const char* caption, const mm_string& text)
{
    parent.add<c_ui_element_text>(ui, {0.025f, y}, {0.28f, ui_size::row}, from_top_left, caption,
                                  ui_look::plain(e_ui_anchor::left));
    auto& box =
        parent.add<c_ui_element_editbox>(ui, {0.33f, y}, {right - 0.33f, ui_size::row}, from_top_left, text, 0u);
    box.content->accepted_characters += ":!$%&^*()-+=/?|\\@#~'\"[].,";
    box.content->selects_all_on_click = true;
    return box;
}

void commit_text(const c_ui_element_editbox& box, mm_string& shown, mm_string& value)
{
    if (box.get_text() != shown.view())
        value = shown = box.get_text();
}

class logic_node_list_entry final : public c_ui_screen_part
{
public:
    logic_node_list_entry(float width, c_microprocessor_definition_node& node)
        : c_ui_screen_part({}, {width, 0.325f}, from_top_left), node(node.node)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        const mm_vec2 list_size = {(size.x - 0.05f - 3 * ui_size::row) / 2, ui_size::row};
        background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, from_top_left, ui_color::dark);
        icon = &add<c_ui_element_icon_rectangle>(ui, {0.025f, -0.025f}, ui_size::row, from_top_left, filled_sprite,
                                                 ui_color::grey);
        name = &add_text_row(*this, ui, -0.125f, size.x - 0.025f, "Name", node.label);
        description = &add_text_row(*this, ui, -0.225f, size.x - 0.025f, "Description", node.description);
        shown_name = name->get_text();
        shown_description = description->get_text();

        type = &add<c_ui_element_dropdown_list<e_logic_node_type>>(ui, {0.125f, -0.025f}, list_size, from_top_left,
                                                                   mc_action_node_type);
        for (const e_logic_node_type each :
             {e_logic_node_type::on_off, e_logic_node_type::number, e_logic_node_type::composite,
              e_logic_node_type::video, e_logic_node_type::audio})
            type->add_entry(ui, each, get_logic_node_type_name(each));
        type->set_value(ui, node.type);
        mode = &add<c_ui_element_dropdown_list<e_logic_node_mode>>(ui, {0.15f + list_size.x, -0.025f}, list_size,
                                                                   from_top_left, mc_action_node_mode);
        mode->add_entry(ui, e_logic_node_mode::input, "input");
        mode->add_entry(ui, e_logic_node_mode::output, "output");
        mode->set_value(ui, node.mode);
        delete_button = &add<c_ui_element_point_button>(ui, {-0.025f, -0.025f}, ui_size::row, e_ui_anchor::top_right,
                                                        mc_action_delete_node, "action_cross");
        delete_button->set_tooltip(ui, "Delete", e_ui_side::left);
    }

    void update(mm_ui_draw_context& ui) override
    {
        c_ui_screen_part::update(ui);
        icon->set_icon(ui, get_node_sprite(mode->get_value()));
        icon->color = get_logic_node_type_color(type->get_value());
        if (flash_countdown > 0)
            --flash_countdown;
        else
            flash_level *= 0.9f;
        background->color = color8_lerp(ui_color::dark, ui_color::orange, flash_level);
    }

    void show_texts(mm_ui_draw_context& ui)
    {
        name->set_text(ui, node.label);
        description->set_text(ui, node.description);
        shown_name = name->get_text();
        shown_description = description->get_text();
    }

    void commit()
    {
        commit_text(*name, shown_name, node.label);
        commit_text(*description, shown_description, node.description);
    }

    void flash()
    {
        flash_countdown = 20;
        flash_level = 1;
    }

    c_ui_element_dropdown_list<e_logic_node_type>* type = nullptr;
    c_ui_element_dropdown_list<e_logic_node_mode>* mode = nullptr;
    c_ui_element_point_button* delete_button = nullptr;

private:
    c_logic_node_definition& node;
    c_ui_element_shape* background = nullptr;
    c_ui_element_icon_rectangle* icon = nullptr;
    c_ui_element_editbox *name = nullptr, *description = nullptr;
    mm_string shown_name, shown_description;
    uint32_t flash_countdown = 0;
    float flash_level = 0;
};

// A node's marker on the footprint. Dragging moves the node; a warning blinks while it is outside or shares its cell.
class logic_node_button final : public c_ui_element_composite_ext
{
public:
    logic_node_button(c_microprocessor_definition& definition, c_microprocessor_definition_node& node)
        : c_ui_element_composite_ext({}, {footprint_cell, footprint_cell}, e_ui_anchor::bottom_left),
          definition(definition),
          node(node)
    {
        position = get_target();
    }

    void init(mm_ui_draw_context& ui) override
    {
        icon = &add<c_ui_element_icon_rectangle>(ui, {}, 0.7f * size.x, e_ui_anchor::centre, filled_sprite,
                                                 ui_color::orange);
        warning = &add<c_ui_element_icon_rectangle>(ui, {}, 0.5f * size.x, e_ui_anchor::top_right, "warning",
                                                    mm_color8{244, 226, 60, 255});
        tooltip = &add_child(ui, std::make_unique<c_ui_element_capsule_tooltip>(mm_vec2{size.x / 2, 0}, mm_vec2(),
                                                                                ui_color::dark, e_ui_side::above));
        tooltip_text = &tooltip->set_content(
            ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2{ui_size::tooltip_text, 0}, from_top_left, "",
                                                    ui_look::wrapped(e_ui_anchor::centre)));
    }

    void update(mm_ui_draw_context& ui) override
    {
        c_ui_element_composite_ext::update(ui);
        position += (get_target() - position) * 0.3f;
        icon->set_icon(ui, get_node_sprite(node.node.mode));
        icon->color = is_pressed   ? ui_color::orange
                      : is_hovered ? mm_color8{240, 240, 240, 255}
                                   : get_logic_node_type_color(node.node.type);
        const double blink = std::sin(get_time_milliseconds() * 0.005) * 0.5 + 0.5;
        const bool is_valid = std::ranges::count(definition.find_valid_nodes(), &node) != 0;
        warning->set_visible(ui, static_cast<uint8_t>(is_valid ? 0 : 255 - std::floor(255 * blink)));
        if (!is_hovered)
            return tooltip->hide(false);
        tooltip_text->set_text(ui, escape_style_tags(node.node.label + "\n" + node.node.description));
        tooltip->update_layout(ui);
        tooltip->show();
    }

    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }

    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override
    {
        drag_start = position;
        start_cell = node.node.position;
        drag = {};
    }

    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override
    {
        if (!is_pressed)
            return;
        drag += moved;
        const auto to_cell = [](float offset) {
            return static_cast<int32_t>(
                std::clamp<float>(std::floor(offset / footprint_cell + 0.5f), -1, max_footprint));
        };
        node.node.position.x = to_cell(drag_start.x + drag.x);
        node.node.position.z = to_cell(drag_start.y + drag.y);
    }

    void on_release(mm_ui_draw_context& ui, mm_vec2 point) override
    {
        if (std::abs(drag.x) < 0.02f && std::abs(drag.y) < 0.02f)
            on_click();
    }

    bool cancel_drag(mm_ui_draw_context& ui) override
    {
        node.node.position = start_cell;
        return true;
    }

    std::function<void()> on_click;

private:
    mm_vec2 get_target() const { return vec3_get_xz(vec3i_to_vec3(node.node.position)) * footprint_cell; }

    c_microprocessor_definition& definition;
    c_microprocessor_definition_node& node;
    c_ui_element_icon_rectangle *icon = nullptr, *warning = nullptr;
    c_ui_element_capsule_tooltip* tooltip = nullptr;
    c_ui_element_text* tooltip_text = nullptr;
    mm_vec2 drag_start, drag;
    mm_vec3i start_cell;
};

class footprint_grid final : public c_ui_element_composite_ext
{
public:
    footprint_grid(mm_vec2 position, float side, e_ui_anchor anchor, const c_microprocessor_definition* definition)
        : c_ui_element_composite_ext(position, {side, side}, anchor), definition(*definition)
    {
    }

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override
    {
        for (uint32_t i = 0; i < max_footprint * max_footprint; ++i)
        {
            const uint32_t x = i % max_footprint, z = i / max_footprint;
            ui.draw({origin + mm_vec2{static_cast<float>(x), static_cast<float>(z)} * footprint_cell,
                     mm_vec2{footprint_cell, footprint_cell} * 0.96f,
                     x < definition.width && z < definition.length ? ui_color::grey : ui_color::dark});
        }
        c_ui_element_composite_ext::render(ui, origin);
    }

private:
    const c_microprocessor_definition& definition;
};

// A stroke sets pixels if it starts on a clear one, and clears them otherwise.
class symbol_canvas final : public c_ui_element_composite_ext
{
public:
    symbol_canvas(mm_vec2 position, float side, e_ui_anchor anchor, c_microprocessor_definition* definition)
        : c_ui_element_composite_ext(position, {side, side}, anchor), rows(definition->symbol)
    {
    }

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override
    {
        const mm_vec2 cell = size / cells;
        for (uint32_t i = 0; i < cells * cells; ++i)
            ui.draw({origin + mm_vec2{static_cast<float>(i % cells), static_cast<float>(i / cells)} * cell.x, cell,
                     rows[i / cells] >> i % cells & 1 ? ui_color::grey : ui_color::dark});
    }

    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }

    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override
    {
        std::copy_n(rows, cells, rows_before);
        is_setting = !(rows[to_cell(point.y)] >> to_cell(point.x) & 1);
        on_pointer_move(ui, point, {}, 0);
    }

    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override
    {
        if (!is_pressed || !contains(point))
            return;
        uint32_t& row = rows[to_cell(point.y)];
        const uint32_t bit = 1u << to_cell(point.x);
        row = is_setting ? row | bit : row & ~bit;
    }

    bool cancel_drag(mm_ui_draw_context& ui) override
    {
        std::copy_n(rows_before, cells, rows);
        return true;
    }

private:
    static constexpr uint32_t cells = c_microprocessor_definition::symbol_size;

    uint32_t to_cell(float offset) const
    {
        return static_cast<uint32_t>(std::clamp<float>(offset / size.x * cells, 0, cells - 1));
    }

    uint32_t* const rows;
    uint32_t rows_before[cells] = {}; // before the stroke
    bool is_setting = true;
};
} // namespace

c_ui_vehicle_editor_microprocessor_design_view::c_ui_vehicle_editor_microprocessor_design_view(
    c_microprocessor_definition& definition)
    : c_ui_element_composite_ext({0, -0.06f}, {2.62f, 1.6f}, e_ui_anchor::centre, ui_color::backdrop),
      definition(definition)
{
}

void c_ui_vehicle_editor_microprocessor_design_view::init(mm_ui_draw_context& ui)
{
    const auto add_heading = [&](mm_vec2 corner, const char* text) {
        add<c_ui_element_text>(ui, corner, {0.8f, ui_size::row}, from_top_left, text, ui_look::title);
    };
    const auto add_slider = [&](float y, const char* caption)
    {
        add<c_ui_element_text>(ui, {0.025f, y}, {0.28f, ui_size::row}, from_top_left, caption,
                               ui_look::plain(e_ui_anchor::left));
        return &add<c_ui_element_slider>(ui, {0.33f, y}, {0.6f, ui_size::row}, from_top_left,
                                         c_slider_range{1, max_footprint, 1, "%.0f"});
    };
    add_heading({0.025f, -0.03f}, "PROPERTIES");
    name_box = &add_text_row(*this, ui, -0.14f, 0.93f, "Name", "");
    description_box = &add_text_row(*this, ui, -0.24f, 0.93f, "Description", "");
    width_slider = add_slider(-0.34f, "Width");
    length_slider = add_slider(-0.44f, "Length");
    add_heading({0.025f, -0.57f}, "LAYOUT");
    footprint = &add<footprint_grid>(ui, {0.06f, -0.7f}, max_footprint * footprint_cell, from_top_left, &definition);

    add_heading({1, -0.03f}, "SYMBOL");
    symbol_grid = &add<symbol_canvas>(ui, {1, -0.14f}, 0.56f, from_top_left, &definition);

    add_heading({1.6f, -0.03f}, "NODES");
    add<c_ui_label_button>(ui, {-0.065f, -0.03f}, {0.3f, ui_size::row}, e_ui_anchor::top_right, "ADD NODE",
                           mc_action_add_node, ui_color::grey);
    node_list = &add<c_ui_element_scroll_container>(ui, {1.6f, -0.14f}, {0.975f, 1.42f}, from_top_left, ui_size::gap);
    rebuild(ui);
}

void c_ui_vehicle_editor_microprocessor_design_view::clear(mm_ui_draw_context& ui)
{
    while (!nodes.empty())
        remove_node(ui, *nodes.back().node);
}

void c_ui_vehicle_editor_microprocessor_design_view::rebuild(mm_ui_draw_context& ui)
{
    clear(ui);
    name_box->set_text(ui, definition.name);
    description_box->set_text(ui, definition.description);
    width_slider->set_value(ui, static_cast<float>(definition.width), true);
    length_slider->set_value(ui, static_cast<float>(definition.length), true);
    shown_name = name_box->get_text();
    shown_description = description_box->get_text();
    shown_width = width_slider->get_value();
    shown_length = length_slider->get_value();
    for (const auto& node : definition.nodes)
        add_node(ui, *node);
}

void c_ui_vehicle_editor_microprocessor_design_view::add_node(mm_ui_draw_context& ui,
                                                              c_microprocessor_definition_node& node)
{
    auto& entry = node_list->add_content(ui, std::make_unique<logic_node_list_entry>(node_list->size.x - 0.04f, node));
    entry.delete_button->callback = [this, &node](mm_ui_draw_context&) { node_to_delete = &node; };
    auto& button = footprint->add_child(ui, std::make_unique<logic_node_button>(definition, node));
    button.on_click = [this, &entry]
    {
        entry.flash();
        node_list->set_target(-entry.position.y);
    };
    nodes.push_back({&node, &entry, &button, entry.type, entry.mode});
}

void c_ui_vehicle_editor_microprocessor_design_view::remove_node(mm_ui_draw_context& ui,
                                                                 const c_microprocessor_definition_node& node)
{
    const auto found = std::ranges::find(nodes, &node, &node_widgets::node);
    mm_assert(found != nodes.end());
    node_list->remove_content(ui, *found->entry);
    footprint->remove_child(ui, *found->button);
    nodes.erase(found);
    node_to_delete = nullptr;
}

void c_ui_vehicle_editor_microprocessor_design_view::show_texts(mm_ui_draw_context& ui, const node_widgets& widgets)
{
    static_cast<logic_node_list_entry*>(widgets.entry)->show_texts(ui);
}

void c_ui_vehicle_editor_microprocessor_design_view::commit()
{
    const auto commit_size = [](const c_ui_element_slider& slider, float& shown, uint32_t& value)
    {
        if (std::exchange(shown, slider.get_value()) != slider.get_value())
            value = static_cast<uint32_t>(std::lround(shown));
    };
    commit_text(*name_box, shown_name, definition.name);
    commit_text(*description_box, shown_description, definition.description);
    commit_size(*width_slider, shown_width, definition.width);
    commit_size(*length_slider, shown_length, definition.length);
    for (const node_widgets& widgets : nodes)
        static_cast<logic_node_list_entry*>(widgets.entry)->commit();
}
