// A launcher that fires one flare or chaff cartridge.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

class c_scene_vehicle_component_flare_launcher final : public c_machinery_component
{
public:
    enum e_flare_type : uint32_t
    {
        flare = 0,
        chaff = 1
    };

    uint32_t get_type() const override { return 49; }
    c_scene_vehicle_component_flare_launcher* as_flare_launcher() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    void reset() override { is_used = false; }
    void update(const c_component_tick& context) override;

    uint32_t flare_type = flare;
    uint32_t flare_color = 0; // an index into the panel's colors
    bool is_used = false;

private:
    std::vector<required_link> list_required_links() const override;
};
