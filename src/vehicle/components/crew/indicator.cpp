#include "vehicle/components/crew/indicator.h"

#include "audio/sound_bank.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "logic/lua/lua_script.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

namespace
{
constexpr struct
{
    const char* name;
    e_text text_id;
} buzzer_sounds[] = {{"warning1", e_text::warning_tone},    {"warning2", e_text::stall_warning},
                     {"warning3", e_text::collision_alarm}, {"warning4", e_text::reverse_beeper},
                     {"siren1", e_text::police_siren},      {"siren2", e_text::ambulance_siren},
                     {"siren3", e_text::fire_siren},        {"siren4", e_text::coastguard_siren},
                     {"alarm1", e_text::air_raid_siren},    {"alarm2", e_text::evacuation_alarm}};
} // namespace

bool c_scene_vehicle_component_indicator::is_lamp() const
{
    return definition->settings->light_range > 0;
}

bool c_scene_vehicle_component_indicator::is_buzzer() const
{
    return definition->settings->indicator_type == indicator_buzzer;
}

void c_scene_vehicle_component_indicator::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_light_source_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("scale_min", scale_min);
        archive.serialize("scale_max", scale_max);
        archive.serialize("sound_type", sound_type, "warning1");
    }
    if (context.has_flag(context.running))
    {
        archive.serialize("value", value);
        archive.serialize("value2", value2);
    }
}

// The name comes from a player's file, so only known names become paths.
mm_string c_scene_vehicle_component_indicator::get_sound_file() const
{
    for (const auto& known : buzzer_sounds)
        if (sound_type == known.name)
            return mm_string("audio/buzzers/") + known.name + ".ogg";
    return {};
}

void c_scene_vehicle_component_indicator::bind_sounds(c_sound_bank& sounds)
{
    if (const mm_string file = get_sound_file(); is_buzzer() && !file.empty())
        sound.loop_file = sounds.intern_sound_name(file);
}

void c_scene_vehicle_component_indicator::reset()
{
    c_light_source_component::reset();
    value = value2 = 0;
}

void c_scene_vehicle_component_indicator::update(const c_component_tick&)
{
    const bool works = get_condition() > 0;
    value = !works ? 0 : is_dial() ? value_inputs[0].value : static_cast<float>(switch_input.value);
    value2 = works ? value_inputs[1].value : 0;
    if (is_dial())
        return;
    update_light();
    if (is_buzzer() && !g_is_dedicated_server)
        sound.update(get_intensity(false), is_on, get_world_position(), /*pitch*/ 1, /*volume step*/ 0.1f,
                     /*pitch step*/ 0.1f, /*loop start*/ 0, /*fade ticks*/ 10);
}

auto c_scene_vehicle_component_indicator::list_required_links() const -> std::vector<required_link>
{
    std::vector<required_link> links = c_light_source_component::list_required_links();
    links.push_back({&value_inputs[0], "Missing Number"});
    return links;
}

mm_string c_scene_vehicle_component_indicator::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_light_source_component::get_tooltip_text(point, detail);
    if (!is_dial() || detail > 1) // Above that, the values of its nodes show it.
        return text;
    text += mm_string::from_float(value, "\n%.2f");
    return value_inputs[1].node ? text + mm_string::from_float(value2, "\n%.2f") : text;
}

void c_scene_vehicle_component_indicator::build_property_panel(c_property_rows& rows)
{
    c_light_source_component::build_property_panel(rows);
    if (is_dial())
    {
        rows.add_text_float(get_localized_text(e_text::min_value), &scale_min);
        rows.add_text_float(get_localized_text(e_text::max_value), &scale_max);
    }
    if (is_buzzer())
    {
        std::vector<c_property_text_option> options;
        for (const auto& known : buzzer_sounds)
            options.push_back({known.name, get_localized_text(known.text_id)});
        sound.loop_file = get_sound_file();
        rows.add_text_selector(get_localized_text(e_text::sound), &sound_type, options).on_change = [this]
        { sound.loop_file = get_sound_file(); };
        rows.add_audio_play_once(get_localized_text(e_text::preview), &sound.loop_file, &preview_volume, &preview_pitch)
            .on_change = [this] { sound.start_sound = create_sound_handle(sound.loop_file); };
    }
}

int c_scene_vehicle_component_indicator::push_lua_data(lua_State* lua) const
{
    const int table = c_light_source_component::push_lua_data(lua);
    set_lua_field(lua, "value", value);
    set_lua_field(lua, "value2", value2);
    return table;
}

void c_scene_vehicle_component_indicator::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                 const mm_mat4d& previous_world_transform,
                                                 const c_component_render_options& options)
{
    const c_moving_part_drawer drawer(*this, list, world_transform, previous_world_transform);
    const mm_vec3 pivot = voxel_to_position(definition->get_variant(0).dynamic_body_position);
    if (!is_dial())
        return drawer.add_lit(definition->mesh_0, get_color(), get_intensity(!is_in_world()), drawer.place(pivot));

    const auto needle_at = [&](float shown)
    {
        constexpr float sweep = 1.5f * pi;
        return drawer.place(pivot, (inverse_lerp_clamped(shown, scale_min.value, scale_max.value) - 0.5f) * sweep);
    };
    drawer.add(definition->mesh_0, needle_at(value));
    drawer.add(definition->mesh_1, needle_at(value2));
}
