#include "vehicle/components/crew/instrument_panel.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

namespace
{
using c_display_record = c_scene_vehicle_component_composite::c_display_record;
using e_instrument_type = c_scene_vehicle_component_composite::e_instrument_type;

constexpr float bar_segment_pitch = 0.0125f;
constexpr uint8_t toggle_mode = 1, bits_mode = 1;

// Indices into c_component_family_meshes::instrument_display_meshes.
enum e_instrument_mesh : uint32_t
{
    mesh_panel,
    mesh_dial,
    mesh_dial_needle,
    mesh_dial_backlight,
    mesh_indicator,
    mesh_indicator_lamp,
    mesh_gauge,
    mesh_gauge_marker,
    mesh_gauge_backlight,
    mesh_button,
    mesh_button_cap,
    mesh_seven_segment,
    mesh_first_segment,
    mesh_arrow = mesh_first_segment + 7,
    mesh_arrow_cap,
    mesh_flip_switch,
    mesh_flip_switch_lever,
    mesh_radial,
    mesh_radial_segment,
    mesh_bar,
    mesh_bar_segment
};

// Returns the center of a face's instrument in the component's frame.
mm_vec3 get_face_center(uint32_t face)
{
    return {face & 2 ? -0.0625f : 0.0625f, 0.09f, face & 1 ? -0.0625f : 0.0625f};
}

uint32_t get_lit_segments(const c_display_record& display, const c_vehicle_logic_data_composite& input)
{
    // Bits 0 to 6: top, upper right, lower right, bottom, lower left, upper left, middle.
    constexpr uint8_t digits[] = {0x3F, 0x06, 0x5B, 0x4F, 0x66, 0x6D, 0x7D, 0x07, 0x7F, 0x6F};
    if (display.mode == bits_mode)
        return input.mask >> display.channel & 0xFF;
    if (display.type == e_instrument_type::seven_segment)
        return digits[round_to_int_f32(clamped(display.val_float, 0.0f, 9.0f))];
    return (1u << round_to_int_f32(display.get_fraction() * display.segment_count)) - 1;
}
} // namespace

// ---- One instrument ----

void c_scene_vehicle_component_composite::c_display_record::serialize(mm_archive& archive,
                                                                      const c_vehicle_serialize_context& context)
{
    constexpr mm_color8 white = {255, 255, 255, 255};
    if (context.has_flag(context.design))
    {
        archive.serialize("type", type, e_instrument_type::dial);
        archive.serialize("name", name);
        archive.serialize("color", color, white);
        archive.serialize("min", min);
        archive.serialize("max", max);
        archive.serialize("channel", channel);
        channel = std::min<uint8_t>(channel, c_vehicle_logic_data_composite::channel_count - 1);
        archive.serialize("mode", mode);
        archive.serialize("mode2", mode2);
        archive.serialize_items("col_extra", "c", segment_count,
                                [&](uint32_t i)
                                {
                                    mm_color8 surplus;
                                    archive.serialize("value", i < segment_count ? segment_colors[i] : surplus, white);
                                });
    }
    if (context.has_flag(context.running))
    {
        archive.serialize("val_float", val_float);
        archive.serialize("val_bool", val_bool);
        archive.serialize("val_bits", val_bits);
    }
}

bool c_scene_vehicle_component_composite::c_display_record::is_switch() const
{
    return type == e_instrument_type::button || type == e_instrument_type::arrow_button ||
           type == e_instrument_type::flip_switch;
}

bool c_scene_vehicle_component_composite::c_display_record::has_segments() const
{
    return type == e_instrument_type::seven_segment || type == e_instrument_type::radial ||
           type == e_instrument_type::bar;
}

bool c_scene_vehicle_component_composite::c_display_record::shows_number() const
{
    return type == e_instrument_type::dial || type == e_instrument_type::gauge || (has_segments() && mode != bits_mode);
}

float c_scene_vehicle_component_composite::c_display_record::get_fraction() const
{
    return inverse_lerp_clamped(val_float, min.value, max.value);
}

// ---- The panel ----

mm_color8* c_scene_vehicle_component_composite::find_instrument_color(const mm_vec3& point, uint32_t face)
{
    if (face >= face_count || displays[face].type == e_instrument_type::none)
        return nullptr;
    c_display_record& display = displays[face];
    constexpr float count = c_display_record::segment_count;
    const mm_vec3 offset = (point - get_face_center(face)) * vec3i_to_vec3(definition->get_mirror_signs());
    float segment;
    if (display.type == e_instrument_type::bar)
        segment = offset.z / bar_segment_pitch + count / 2;
    else if (display.type == e_instrument_type::radial)
        segment = std::fmod(std::atan2(offset.x, offset.z) / (2 * pi) + 1, 1.0f) * count;
    else
        return &display.color;
    return &display.segment_colors[truncate_to_u32(clamped(segment, 0.0f, count - 1))];
}

void c_scene_vehicle_component_composite::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("color_mode", color_mode);
    for (uint32_t face = 0; face < face_count; ++face)
        archive.serialize(mm_string::from_int(static_cast<int32_t>(face), "display_%u").c_str(), displays[face],
                          context);
    // As with buttons, nobody is left to release a press that was saved.
    if (context.has_flag(context.running) && !archive.is_writing() && g_is_server)
        end_use();
}

void c_scene_vehicle_component_composite::set_color(const mm_color8& color)
{
    c_crew_component::set_color(color);
    for (c_display_record& display : displays)
    {
        display.color = color;
        std::ranges::fill(display.segment_colors, color);
    }
}

void c_scene_vehicle_component_composite::reset()
{
    for (c_display_record& display : displays)
    {
        display.val_float = 0;
        display.val_bits = 0;
        display.val_bool = display.is_pressed = false;
    }
}

void c_scene_vehicle_component_composite::update(const c_component_tick&)
{
    constexpr float consumption = 0.0001f;
    power = draw_working_power(electric, consumption);
    if (get_condition() == 0)
        return output.reset_value();

    output.value = input.value;
    for (const c_display_record& display : displays)
        if (display.is_switch())
            output.value.set_bool(display.channel, false);
    for (c_display_record& display : displays)
    {
        if (display.is_switch())
        {
            output.value.mask |= uint32_t{display.val_bool} << display.channel;
            continue;
        }
        display.val_float = input.value.get_number(display.channel);
        display.val_bool = input.value.get_bool(display.channel);
        display.val_bits = display.has_segments() ? get_lit_segments(display, input.value) : 0;
    }
}

void c_scene_vehicle_component_composite::use(bool press, const mm_vec3& point, bool release)
{
    if (release)
        return end_use();
    c_display_record& display = displays[get_face(point)];
    if (!display.is_switch())
        return;
    display.val_bool = display.mode == toggle_mode ? display.val_bool != (press && !display.is_pressed) : press;
    display.is_pressed = press;
}

void c_scene_vehicle_component_composite::end_use()
{
    for (uint32_t face = 0; face < face_count; ++face)
        use(false, get_face_center(face), false);
}

// ---- Presentation ----

mm_string c_scene_vehicle_component_composite::get_tooltip_name(const mm_vec3& point) const
{
    const c_display_record& display = displays[get_face(point)];
    return display.type == e_instrument_type::none || display.name.empty() ? get_name() : display.name;
}

mm_string c_scene_vehicle_component_composite::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    const mm_string text = c_crew_component::get_tooltip_text(point, detail);
    const c_display_record& display = displays[get_face(point)];
    return display.shows_number() ? text + mm_string::from_float(display.val_float, "\n%.2f") : text;
}

void c_scene_vehicle_component_composite::build_property_panel(c_property_rows& rows)
{
    using enum e_instrument_type;
    c_crew_component::build_property_panel(rows);
    rows.add_selector(get_localized_text(e_text::color_mode), &color_mode,
                      {{e_color_mode::per_instrument, "Per Instrument"}, {e_color_mode::panel, "Panel"}});
    std::vector<c_property_option> channels;
    for (uint32_t i = 0; i < c_vehicle_logic_data_composite::channel_count; ++i)
        channels.emplace_back(i, mm_string::from_int(static_cast<int32_t>(i + 1), "%u"));

    for (uint32_t face = 0; face < face_count; ++face)
    {
        c_display_record& display = displays[face];
        const auto has_scale = [&display]
        { return display.type == dial || display.type == gauge || display.type == radial || display.type == bar; };
        rows.begin_collapsible_section(mm_string::from_int(static_cast<int32_t>(face + 1), "Instrument %u"));
        rows.add_selector(get_localized_text(e_text::type), &display.type,
                          {{none, get_localized_text(e_text::nothing_selected)},
                           {dial, "Dial"},
                           {indicator, "Indicator"},
                           {gauge, "Gauge"},
                           {button, "Button"},
                           {seven_segment, "Seven Segment"},
                           {arrow_button, "Arrow Button"},
                           {flip_switch, "Flip Switch"},
                           {radial, "Radial Segment"},
                           {bar, "Bar Segment"}});
        rows.add_text_string(get_localized_text(e_text::name), &display.name);
        rows.add_dropdown("Channel", &display.channel, channels);
        rows.add_text_float(get_localized_text(e_text::min_value), &display.min).is_shown = has_scale;
        rows.add_text_float(get_localized_text(e_text::max_value), &display.max).is_shown = has_scale;
        rows.add_selector(get_localized_text(e_text::mode), &display.mode,
                          {{0, get_localized_text(e_text::push)}, {toggle_mode, get_localized_text(e_text::toggle)}})
            .is_shown = [&display] { return display.is_switch(); };
        rows.add_selector("Input", &display.mode,
                          {{0, get_localized_text(e_text::number)}, {bits_mode, get_localized_text(e_text::on_off)}})
            .is_shown = [&display] { return display.has_segments(); };
        rows.add_selector(
                "Direction", &display.mode2,
                {{0, "Up"}, {1, get_localized_text(e_text::right)}, {2, "Down"}, {3, get_localized_text(e_text::left)}})
            .is_shown = [&display] { return display.type == arrow_button; };
        rows.end_collapsible_section();
    }
}

void c_scene_vehicle_component_composite::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                 const mm_mat4d& previous_transform,
                                                 const c_component_render_options& options)
{
    const c_moving_part_drawer drawer(*this, list, world_transform, previous_transform);
    for (uint32_t face = 0; face < face_count; ++face)
        render_display(drawer, face, !is_in_world() ? 1 : power);
}

void c_scene_vehicle_component_composite::render_display(const c_moving_part_drawer& drawer, uint32_t face,
                                                         float glow) const
{
    const c_display_record& display = displays[face];
    const auto& meshes = definition->family_meshes->instrument_display_meshes;
    // Faces are numbered in the mirrored frame, and the drawer mirrors x and z again.
    const mm_vec3i signs = definition->get_mirror_signs();
    const mm_mat4d center = drawer.place(get_face_center(face) * vec3i_to_vec3({signs.x, 1, signs.z}));
    const auto add = [&](uint32_t mesh, const mm_mat4d& pose = {}) { drawer.add(meshes[mesh], center * pose); };
    const auto add_lit = [&](uint32_t mesh, bool is_lit, mm_color8 color, const mm_mat4d& pose = {})
    {
        drawer.add_lit(meshes[mesh], color_mode == e_color_mode::panel ? color_additive : color, is_lit ? glow : 0,
                       center * pose);
    };
    const auto is_segment_lit = [&](uint32_t i) { return (display.val_bits >> i & 1) != 0; };
    constexpr float segment_count = c_display_record::segment_count;

    add(mesh_panel);
    switch (display.type)
    {
    case e_instrument_type::none:
        break;
    case e_instrument_type::dial:
        add(mesh_dial);
        add_lit(mesh_dial_backlight, true, display.color);
        add(mesh_dial_needle, drawer.place({}, (display.get_fraction() - 0.5f) * 1.5f * pi));
        break;
    case e_instrument_type::indicator:
        add(mesh_indicator);
        add_lit(mesh_indicator_lamp, display.val_bool, display.color);
        break;
    case e_instrument_type::gauge:
        add(mesh_gauge);
        add_lit(mesh_gauge_backlight, true, display.color);
        add(mesh_gauge_marker, drawer.place({0, 0, (display.get_fraction() - 0.5f) * 0.1f}));
        break;
    case e_instrument_type::button:
        add(mesh_button);
        add_lit(mesh_button_cap, display.val_bool, display.color, drawer.place({0, display.val_bool ? -0.008f : 0, 0}));
        break;
    case e_instrument_type::arrow_button:
        add(mesh_arrow);
        add_lit(mesh_arrow_cap, display.val_bool, display.color, drawer.place({}, display.mode2 * pi / 2));
        break;
    case e_instrument_type::flip_switch:
    {
        mm_mat4d tilt;
        mat4d_set_rotation_x(tilt, display.val_bool ? 0.6 : -0.6);
        add(mesh_flip_switch);
        add(mesh_flip_switch_lever, tilt);
        break;
    }
    case e_instrument_type::seven_segment:
        add(mesh_seven_segment);
        for (uint32_t i = 0; i < 7; ++i)
            add_lit(mesh_first_segment + i, is_segment_lit(i), display.color);
        break;
    case e_instrument_type::radial:
        add(mesh_radial);
        for (uint32_t i = 0; i < display.segment_count; ++i)
            add_lit(mesh_radial_segment, is_segment_lit(i), display.segment_colors[i],
                    drawer.place({}, (static_cast<float>(i) + 0.5f) / segment_count * 2 * pi));
        break;
    case e_instrument_type::bar:
        add(mesh_bar);
        for (uint32_t i = 0; i < display.segment_count; ++i)
            add_lit(mesh_bar_segment, is_segment_lit(i), display.segment_colors[i],
                    drawer.place({0, 0, (static_cast<float>(i) + 0.5f - segment_count / 2) * bar_segment_pitch}));
        break;
    }
}
