// Powered tools that repair or press the component in front of them.
#pragma once

#include <optional>

#include "foundation/math/geometry.h"
#include "serialisation/world/component_address.h"
#include "vehicle/components/machinery/machinery_component.h"

// Shared between a tool and the scene. The tool writes the ray and `pressed`; the server's game logic acts on them.
struct c_vehicle_tool_ray
{
    static constexpr float reach = 0.75f; // meters
    enum e_mode : uint32_t
    {
        repair = 0,
        presser = 1
    };

    std::optional<c_component_address> held_component; // the button that the tool holds down
    mm_vec3 held_point;                                // in that component's frame
    mm_ray ray;
    c_component_address tool;
    uint64_t owner_key = 0; // of the tool's vehicle, see c_search_turns
    uint32_t mode = repair;
    bool pressed = false;
    bool pressed_before = false;
};

class c_scene_vehicle_component_tool final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 58; }
    c_scene_vehicle_component_tool* as_tool() override { return this; }

    void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) override;
    void on_vehicle_released(const c_vehicle_build_services& services) override { tool_ray.reset(); }
    void update(const c_component_tick& context) override;

    std::shared_ptr<c_vehicle_tool_ray> tool_ray; // while the vehicle is built
};
