#include "editor/panels/component_info_panel.h"

#include "editor/panels/component_item.h"
#include "editor/panels/component_pictures.h"
#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "platform/settings/palette.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"

mm_color8 get_contrasting_color(mm_color8 background)
{
    const float luminance = 0.299f * static_cast<float>(background.r) + 0.587f * static_cast<float>(background.g) +
                            0.114f * static_cast<float>(background.b);
    return get_palette_color(luminance > 87 ? palette_slot_dark_text : palette_slot_light_text);
}

// ---- Statistics ----

static void add_badge(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table, const mm_string& badge,
                      const mm_string& value, mm_color8 color)
{
    table.add_entry(ui, badge, value, color, get_contrasting_color(color));
}

static void add_statistic(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table, e_text text, float value,
                          const char* format = "%0.0f")
{
    add_badge(ui, table, get_localized_text(text), mm_string::from_float(value, format), ui_color::grey);
}

static bool is_logic_node_type(e_logic_node_type type)
{
    using enum e_logic_node_type;
    return type == on_off || type == number || type == composite || type == video || type == audio;
}

// Adds an entry for each node that `belongs` accepts, below a heading if there is one.
static void add_nodes(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table, e_text heading,
                      std::span<const c_logic_node_definition> nodes, const auto& belongs, const auto& get_label)
{
    bool has_heading = false;
    for (uint32_t i = 0; i < nodes.size(); ++i)
    {
        if (!belongs(nodes[i]))
            continue;
        if (!std::exchange(has_heading, true))
            table.add_heading(ui, get_localized_text(heading));
        add_badge(ui, table, get_logic_node_type_name(nodes[i].type), get_label(i),
                  get_logic_node_type_color(nodes[i].type));
    }
}

void show_component_data(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table,
                         const c_vehicle_component_definition& definition, float mass)
{
    using enum e_component_type;
    constexpr uint32_t flag_has_motor = 0x100;
    const auto type = static_cast<e_component_type>(definition.type);
    table.clear(ui);
    table.add_heading(ui, get_localized_text(e_text::properties_title));
    add_statistic(ui, table, e_text::mass, mass, mass < 0.99f ? "%0.2f" : mass == std::floor(mass) ? "%0.0f" : "%0.1f");
    switch (type)
    {
    case c_scene_vehicle_component_force_emitter:
        add_statistic(ui, table, e_text::force, definition.settings->force_emitter_max_force);
        break;
    case c_scene_vehicle_component_engine:
    case c_scene_vehicle_component_jet_engine:
        add_statistic(ui, table, e_text::power, definition.settings->engine_max_force);
        break;
    case c_scene_vehicle_component_light:
    case c_scene_vehicle_component_light_dynamic:
        add_statistic(ui, table, e_text::range, definition.settings->light_range);
        break;
    case c_scene_vehicle_component_multibody:
        if (!(definition.flags & flag_has_motor))
            break;
        add_statistic(ui, table, e_text::motor, definition.settings->max_motor_force);
        add_statistic(ui, table, e_text::motor_speed, definition.settings->max_motor_speed);
        break;
    default:
        break;
    }
    const auto get_label = [&](uint32_t index) { return get_localised_label(definition.name, index); };
    for (const auto& [heading, mode] : {std::pair(e_text::logic_inputs, e_logic_node_mode::input),
                                        std::pair(e_text::logic_outputs, e_logic_node_mode::output)})
        add_nodes(
            ui, table, heading, definition.logic_nodes,
            [mode = mode](const auto& node) { return is_logic_node_type(node.type) && node.mode == mode; }, get_label);
    add_nodes(
        ui, table, e_text::connections, definition.logic_nodes,
        [](const auto& node) { return !is_logic_node_type(node.type); }, get_label);
}

void show_component_data(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table,
                         const c_microprocessor_component_descriptor& descriptor)
{
    table.clear(ui);
    for (const auto& [heading, nodes] :
         {std::pair(e_text::logic_inputs, &descriptor.inputs), std::pair(e_text::logic_outputs, &descriptor.outputs)})
    {
        if (!nodes->empty())
            table.add_heading(ui, get_localized_text(heading));
        for (const c_microprocessor_component_node_info& node : *nodes)
            add_badge(ui, table, get_logic_node_type_name(node.type), node.label, get_logic_node_type_color(node.type));
    }
}

void show_component_data(mm_ui_draw_context& ui, c_ui_vehicle_component_data_table& table,
                         c_microprocessor_definition& microcontroller)
{
    table.clear(ui);
    table.add_heading(ui, get_localized_text(e_text::properties_title));
    add_statistic(ui, table, e_text::mass, static_cast<float>(microcontroller.width * microcontroller.length));
    std::vector<c_logic_node_definition> nodes;
    for (const c_microprocessor_definition_node* const node : microcontroller.find_valid_nodes())
        nodes.push_back(node->node);
    const auto get_label = [&](uint32_t index) { return nodes[index].label; };
    for (const bool is_input : {true, false})
        add_nodes(
            ui, table, is_input ? e_text::logic_inputs : e_text::logic_outputs, nodes,
            [&](const auto& node) { return (node.mode == e_logic_node_mode::input) == is_input; }, get_label);
}

std::unique_ptr<c_ui_element_text_icon> create_price_label(const component_chooser_item& item, mm_vec2 position,
                                                           float width)
{
    const auto price = static_cast<int32_t>(item.definition ? item.definition->value : 0);
    return std::make_unique<c_ui_element_text_icon>(
        position, mm_vec2{width, ui_size::row}, e_ui_anchor::top_left, "blueprint",
        mm_string::from_int(price, "$%d") + " " + get_localized_text(e_text::each), e_circle_style::none,
        ui_look::plain(e_ui_anchor::left, ui_color::dark));
}

// ---- Pictures ----

c_ui_component_picture::c_ui_component_picture(mm_vec2 position, float size, e_ui_anchor anchor,
                                               c_component_pictures& pictures)
    : c_ui_screen_part(position, {size, size}, anchor), pictures(pictures)
{
}

void c_ui_component_picture::init(mm_ui_draw_context& ui)
{
    image = &add<c_ui_element_image>(ui, {}, size, e_ui_anchor::centre, ui_color::pure_white);
    icon = &add<c_ui_element_icon_rectangle>(ui, {}, size.x * 0.6f, e_ui_anchor::centre, "", ui_color::light);
    set_item(ui, item);
}

void c_ui_component_picture::set_item(mm_ui_draw_context& ui, const component_chooser_item* new_item)
{
    item = new_item;
    image->external_texture = nullptr;
    // Types without an icon of their own show their category's.
    const mm_string name = item ? item->get_icon_name() : mm_string();
    icon->set_icon(ui, name.empty() || ui.find_sprite(name) ? name : item->get_category_name());
}

void c_ui_component_picture::update(mm_ui_draw_context& ui)
{
    c_ui_screen_part::update(ui);
    image->is_visible = image->external_texture != nullptr;
}

// Only what is drawn asks for its picture.
void c_ui_component_picture::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    if (item && !item->descriptor)
        image->external_texture = pictures.find(*item);
    image->is_visible = image->external_texture != nullptr;
    c_ui_screen_part::render(ui, origin);
}

// ---- The panel ----

void c_ui_component_info_panel::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    constexpr float picture_size = 0.5f;
    title = &add<c_ui_element_text>(ui, {}, {size.x, ui_size::button}, corner, "", ui_look::title);
    add<c_ui_element_rectangle>(ui, {0, -ui_size::below_title}, {size.x, ui_size::line}, corner, ui_color::faint);
    constexpr float top = ui_size::below_title + ui_size::gap;
    scroll = &add<c_ui_element_scroll_container>(ui, {0, -top}, {size.x, size.y - top}, corner, 0.0f);
    const float width = size.x - 0.05f;
    content = &scroll->add_content(ui, std::make_unique<c_ui_screen_part>(mm_vec2(), mm_vec2{width, 0}, corner));
    c_ui_text_look small = ui_look::small(e_ui_anchor::top_left, ui_color::muted);
    small.fits_height = true;
    tags = &content->add<c_ui_element_text>(ui, {}, {width, 0}, corner, "", small);
    picture = &content->add_child(
        ui, std::make_unique<c_ui_component_picture>(mm_vec2(), picture_size, e_ui_anchor::top, pictures));
    description = &content->add<c_ui_element_text>(ui, {}, {width, 0}, corner, "", ui_look::wrapped(corner));
    table = &content->add_child(ui, std::make_unique<c_ui_vehicle_component_data_table>(mm_vec2(), width));
}

// The category and the other tags, in lower case.
static mm_string list_tags(const component_chooser_item& item)
{
    if (item.microcontroller)
        return "";
    const mm_string category = item.get_category_name().to_lower();
    mm_string text = get_localized_text(e_text::component_tags) + ": ";
    if (item.descriptor)
        text += item.descriptor->name.to_lower() + ", ";
    text += category;
    const auto append = [&](std::string_view tag)
    {
        const mm_string lowered = mm_string(tag).to_lower();
        if (!lowered.empty() && (item.descriptor || lowered != category))
            text += ", " + lowered;
    };
    if (item.definition)
        for (const std::string_view tag : item.definition->tags)
            append(tag);
    else
        for (const mm_string& tag : item.descriptor->keywords)
            append(tag.view());
    return text;
}

void c_ui_component_info_panel::show_item(mm_ui_draw_context& ui, const component_chooser_item* new_item)
{
    item = new_item;
    if (price)
        content->remove_child(ui, *std::exchange(price, nullptr));
    title->set_text(ui, item ? to_capitals(item->get_name()) : mm_string());
    tags->set_text(ui, item ? list_tags(*item) : mm_string());
    description->set_text(ui, !item              ? mm_string()
                              : item->definition ? item->definition->get_description()
                              : item->descriptor ? item->descriptor->description
                                                 : item->get_short_description());
    picture->set_item(ui, item);
    if (!item)
        table->clear(ui);
    else if (item->definition)
        show_component_data(ui, *table, *item->definition, item->mass);
    else if (item->descriptor)
        show_component_data(ui, *table, *item->descriptor);
    else
        show_component_data(ui, *table, item->microcontroller->definition);

    float y = 0;
    if (item && item->definition)
    {
        price = &content->add_child(ui, create_price_label(*item, {}, 0.5f));
        price->set_colors(affordable_color, ui_color::dark);
        y -= price->size.y + ui_size::gap;
    }
    for (c_ui_element_composite_ext* const part :
         std::initializer_list<c_ui_element_composite_ext*>{tags, picture, description, table})
    {
        part->position.y = y;
        y -= part->size.y + ui_size::gap;
    }
    content->size.y = -y;
    scroll->layout_children(ui);
    scroll->set_target(0);
}
