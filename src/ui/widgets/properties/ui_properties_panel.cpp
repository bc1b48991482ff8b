#include "ui/widgets/properties/ui_properties_panel.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_indicators.h"
#include "ui/widgets/properties/ui_properties_collapsible_section.h"
#include "ui/widgets/properties/ui_properties_element.h"
#include "vehicle/framework/property_rows.h"

static constexpr float properties_margin = 0.025f;

void c_ui_properties_panel::init(mm_ui_draw_context& ui)
{
    c_ui_element_view_container::init(ui);
    // An inert button as the background keeps clicks between the rows from reaching the world.
    background = &add<c_ui_element_rectangle_button>(
        ui, {}, size, e_ui_anchor::top_left, 0u,
        c_button_colors{ui_color::backdrop, ui_color::backdrop, ui_color::backdrop}, false);
    background->is_navigable = false;
    scroll = &add<c_ui_element_scroll_container>(ui, {}, size, e_ui_anchor::right, ui_size::gap);
    scroll->include_hidden = false;
    scroll->hides_unused_track = true;
    set_size(ui, size);
    set_open(false, true);
}

void c_ui_properties_panel::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    size = new_size;
    closed_offset = {-size.x, 0};
    background->set_size(ui, size);
    scroll->set_size(ui, size - mm_vec2{properties_margin, 2 * properties_margin});
}

float c_ui_properties_panel::get_row_width() const
{
    return size.x - 2 * properties_margin;
}

void c_ui_properties_panel::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    set_all_visible(ui, content_opacity, {background, scroll});
}

void c_ui_properties_panel::show()
{
    set_open(false, true);
    set_open(true, false);
}

void c_ui_properties_panel::clear(mm_ui_draw_context& ui)
{
    last_changed = nullptr;
    element_list.clear();
    conditional_rows.clear();
    current_section = nullptr;
    scroll->clear_content(ui);
    scroll->scroll_to(0);
    set_open(false, false);
}

void c_ui_properties_panel::update_conditional_rows()
{
    for (const conditional_row& row : conditional_rows)
        row.widget->is_visible = row.is_shown();
}

void c_ui_properties_panel::update(mm_ui_draw_context& ui)
{
    c_ui_element_view_container::update(ui);
    scroll->layout_children(ui); // Sections and item editors change their height.
}

bool c_ui_properties_panel::apply_values(mm_ui_draw_context& ui)
{
    // A callback may rebuild the panel, so they run after the walk.
    std::vector<std::function<void()>> callbacks;
    for (c_ui_properties_element* const element : element_list)
    {
        if (!element->apply_value(ui))
            continue;
        callbacks.push_back(element->on_change);
        last_changed = element;
    }
    for (const std::function<void()>& callback : callbacks)
    {
        if (callback)
            callback();
    }
    update_conditional_rows();
    return !callbacks.empty();
}

// ---- Adding rows ----

c_ui_properties_element& c_ui_properties_panel::add_element(mm_ui_draw_context& ui,
                                                            std::unique_ptr<c_ui_properties_element> element)
{
    element->size = {get_row_width(), ui_size::row};
    element_list.push_back(current_section ? &current_section->add_element(ui, std::move(element))
                                           : &scroll->add_content(ui, std::move(element)));
    return *element_list.back();
}

c_ui_element_heading& c_ui_properties_panel::add_heading(mm_ui_draw_context& ui, const mm_string& text)
{
    return scroll->add_content(ui, std::make_unique<c_ui_element_heading>(mm_vec2(), get_row_width(),
                                                                          e_ui_anchor::top_left, text, 0.0005f, 0.05f));
}

c_ui_element_heading& c_ui_properties_panel::add_title(mm_ui_draw_context& ui, const mm_string& text)
{
    c_ui_element_heading& heading = add_heading(ui, text);
    heading.text->set_color(ui, ui_color::light_blue);
    return heading;
}

c_ui_properties_collapsible_section& c_ui_properties_panel::begin_collapsible_section(mm_ui_draw_context& ui,
                                                                                      const mm_string& title)
{
    current_section =
        &scroll->add_content(ui, std::make_unique<c_ui_properties_collapsible_section>(get_row_width(), title));
    return *current_section;
}

// Returns the row's widget, or null if it has none or several.
c_ui_element_composite_ext* c_ui_properties_panel::add_row(mm_ui_draw_context& ui, const c_property_row& row)
{
    switch (row.kind)
    {
    case e_property_row::heading:
        return &add_heading(ui, row.label);
    case e_property_row::title:
        return &add_title(ui, row.label);
    case e_property_row::begin_section:
        return &begin_collapsible_section(ui, row.label);
    case e_property_row::end_section:
        end_collapsible_section();
        return nullptr;
    case e_property_row::number_function_help:
    case e_property_row::bool_function_help:
        add_formula_help(ui, row);
        return nullptr;
    default:
        return &add_element(ui, create_properties_element(row));
    }
}

void c_ui_properties_panel::add_rows(mm_ui_draw_context& ui, const c_property_rows& rows)
{
    for (const c_property_row& row : rows)
    {
        if (c_ui_element_composite_ext* const widget = add_row(ui, row); widget && row.is_shown)
            conditional_rows.push_back({widget, row.is_shown});
    }
    update_conditional_rows();
    scroll->layout_children(ui);
}

// ---- The reference sections of the formula languages. Tags color functions (1), values (2) and operators (3) ----

// Begins a section whose descriptions have consecutive text ids.
static void add_help_section(c_property_rows& rows, e_text title_id, e_text first_description_id,
                             const std::vector<const char*>& texts, const char* title_suffix = "")
{
    rows.begin_collapsible_section(get_localized_text(title_id) + title_suffix);
    for (uint32_t i = 0; i < texts.size(); ++i)
        rows.add_text_label(texts[i], get_localized_text(first_description_id + i));
}

static void add_variable_help(c_property_rows& rows, uint32_t input_count)
{
    std::vector<const char*> variables = {"<2>x", "<2>y", "<2>z", "<2>w", "<2>a", "<2>b", "<2>c", "<2>d"};
    variables.resize(std::min<size_t>(input_count, variables.size()));
    add_help_section(rows, e_text::variables, e_text::input_1, variables);
}

static void add_number_help(c_property_rows& rows, uint32_t input_count)
{
    add_variable_help(rows, input_count);
    rows.begin_collapsible_section(get_localized_text(e_text::constants));
    rows.add_text_label("<2>pi", "Pi (3.14159)");
    rows.add_text_label("<2>pi2", "Pi * 2 (6.28318)");
    add_help_section(rows, e_text::operators, e_text::addition, {"<3>+", "<3>-", "<3>*", "<3>/", "<3>%", "<3>^"});
    add_help_section(rows, e_text::trigonometry_radians, e_text::sine,
                     {"<1>sin<0>(<2>x<0>)", "<1>cos<0>(<2>x<0>)", "<1>tan<0>(<2>x<0>)", "<1>asin<0>(<2>x<0>)",
                      "<1>acos<0>(<2>x<0>)", "<1>atan<0>(<2>x<0>)", "<1>atan2<0>(<2>y<0>,<2>x<0>)"});
    add_help_section(rows, e_text::addon, e_text::max_of_x_and_y,
                     {"<1>max<0>(<2>x<0>,<2>y<0>)", "<1>min<0>(<2>x<0>,<2>y<0>)", "<1>ceil<0>(<2>x<0>)",
                      "<1>floor<0>(<2>x<0>)", "<1>round<0>(<2>x<0>,<2>y<0>)", "<1>abs<0>(<2>x<0>)",
                      "<1>sgn<0>(<2>x<0>)", "<1>sqrt<0>(<2>x<0>)", "<1>len<0>(<2>x<0>,<2>y<0>)",
                      "<1>len2<0>(<2>x<0>,<2>y<0>)", "<1>lerp<0>(<2>x<0>,<2>y<0>,<2>z<0>)",
                      "<1>clamp<0>(<2>x<0>,<2>y<0>,<2>z<0>)"},
                     ": max, abs, clamp...");
    add_help_section(rows, e_text::conversions, e_text::m_s_to_kmph,
                     {"<2>x <3>* <2>3.6", "<2>x <3>* <2>2.236936", "<2>x <3>* <2>1.943844", "<2>x <3>* <2>pi2",
                      "<2>x <3>* <0>(<2>pi<3>/<2>180<0>)", "<2>x <3>* <0>(<2>180<3>/<2>pi<0>)"});
}

static void add_bool_help(c_property_rows& rows, uint32_t input_count)
{
    add_variable_help(rows, std::max(input_count, 4u));
    add_help_section(rows, e_text::constants, e_text::logic_true, {"<2>true", "<2>false"});
    add_help_section(rows, e_text::operators, e_text::logic_and, {"<3>&", "<3>|", "<3>^", "<3>!"});
}

void c_ui_properties_panel::add_formula_help(mm_ui_draw_context& ui, const c_property_row& row)
{
    const bool is_bool = row.kind == e_property_row::bool_function_help;
    c_property_rows rows;
    if (!row.label.empty())
    {
        mm_string* const expression = std::get<mm_string*>(row.value);
        (is_bool ? rows.add_text_infix_expression_bool(row.label, expression)
                 : rows.add_text_infix_expression(row.label, expression))
            .on_change = row.on_change;
    }
    rows.end_collapsible_section();
    rows.add_divider();
    (is_bool ? add_bool_help : add_number_help)(rows, row.number);
    rows.end_collapsible_section();
    add_rows(ui, rows);
}
