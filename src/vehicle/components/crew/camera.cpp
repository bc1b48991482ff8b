#include "vehicle/components/crew/camera.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/property_rows.h"

uint64_t c_scene_vehicle_component_camera::pack_source_voxel(const mm_vec3i& voxel)
{
    const auto bits = [](int32_t coordinate) { return uint64_t{static_cast<uint16_t>(coordinate)}; };
    return bits(voxel.x) | bits(voxel.y) << 16 | bits(voxel.z) << 32;
}

mm_vec3i c_scene_vehicle_component_camera::unpack_source_voxel(uint64_t packed)
{
    return {static_cast<int16_t>(packed), static_cast<int16_t>(packed >> 16), static_cast<int16_t>(packed >> 32)};
}

float c_scene_vehicle_component_camera::get_field_of_view() const
{
    const c_component_settings& settings = *definition->settings;
    return lerp(settings.camera_fov_min, settings.camera_fov_max, clamped(zoom_input.value, 0.0f, 1.0f));
}

mm_vec3 c_scene_vehicle_component_camera::get_view_direction() const
{
    return get_world_direction({0, static_cast<float>(definition->get_mirror_signs().y), 0});
}

void c_scene_vehicle_component_camera::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("is_infrared", is_infrared);
}

void c_scene_vehicle_component_camera::on_vehicle_built(const c_vehicle_build_services&, bool)
{
    vehicle_id = body->vehicle->vehicle_id;
    body_id = body->unique_id;
    source_voxel = voxel_position;
    is_placed = true;
}

void c_scene_vehicle_component_camera::update(const c_component_tick&)
{
    constexpr float consumption = 0.0005f;
    c_vehicle_logic_data_video& video = video_output.value;
    video.picture_source[0] = vehicle_id;
    video.picture_source[1] = body_id;
    video.picture_source_object = pack_source_voxel(source_voxel);
    video.picture_source_flags = (is_placed ? source_flag_placed : 0) | (is_infrared ? source_flag_infrared : 0);
    video.signal = draw_working_power(electric, consumption);
}

void c_scene_vehicle_component_camera::build_property_panel(c_property_rows& rows)
{
    c_crew_component::build_property_panel(rows);
    rows.add_checkbox(get_localized_text(e_text::infrared), &is_infrared);
}
