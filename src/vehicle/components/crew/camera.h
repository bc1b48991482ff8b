// A camera, which films along its y axis and identifies itself on its video output.
#pragma once

#include "vehicle/components/crew/crew_component.h"

class c_scene_vehicle_component_camera final : public c_crew_component
{
public:
    // Video signals carry the vehicle id and the body id in picture_source, and the voxel in picture_source_object.
    static constexpr uint32_t source_flag_placed = 1, source_flag_infrared = 2; // picture_source_flags
    static uint64_t pack_source_voxel(const mm_vec3i& voxel);
    static mm_vec3i unpack_source_voxel(uint64_t packed);

    float get_field_of_view() const;    // radians
    mm_vec3 get_view_direction() const; // world space

    uint32_t get_type() const override { return 42; }
    c_scene_vehicle_component_camera* as_camera() override { return this; }
    void register_slots() override { set_slots({&zoom_input, &video_output}, &electric); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) override;
    void update(const c_component_tick& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;

    uint32_t vehicle_id = 0;
    mm_vec3i source_voxel;
    bool is_placed = false;
    bool is_infrared = false;

    c_vehicle_logic_slot_input_f32 zoom_input; // 0 to 1
    c_vehicle_logic_slot_output_video video_output;
    c_vehicle_electric_slot electric;

private:
    std::vector<required_link> list_required_links() const override { return {{&electric, electric_not_connected}}; }
};
