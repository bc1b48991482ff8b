#include "vehicle/framework/component_factory.h"

#include "environment/particles/water_trails.h" // the water component holds one
#include "vehicle/components/plain_components.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

// Logic
#include "logic/blocks/logic_gate.h"
#include "logic/microprocessor/vehicle_microprocessor.h"

// Propulsion
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/doors/door_custom.h"
#include "vehicle/components/propulsion/doors/door_dock.h"
#include "vehicle/components/propulsion/doors/door_manual.h"
#include "vehicle/components/propulsion/drive/engine.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"
#include "vehicle/components/propulsion/drive/jet_engine.h"
#include "vehicle/components/propulsion/flight/gyro.h"
#include "vehicle/components/propulsion/flight/parachute.h"
#include "vehicle/components/propulsion/flight/rudder.h"
#include "vehicle/components/propulsion/ground/friction_block.h"
#include "vehicle/components/propulsion/ground/wheel.h"
#include "vehicle/components/propulsion/ground/wheel_advanced.h"
#include "vehicle/components/propulsion/joints/winch.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"

// Machinery
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/flare_launcher.h"
#include "vehicle/components/machinery/plants/modular_engine.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "vehicle/components/machinery/plants/solid_rocket.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/machinery/pump.h"
#include "vehicle/components/machinery/rx.h"
#include "vehicle/components/machinery/sign.h"
#include "vehicle/components/machinery/ski.h"
#include "vehicle/components/machinery/tool.h"
#include "vehicle/components/machinery/torque.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"

// Crew
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/camera.h"
#include "vehicle/components/crew/heater.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/instrument_panel.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/ladder.h"
#include "vehicle/components/crew/light.h"
#include "vehicle/components/crew/monitor.h"
#include "vehicle/components/crew/radar.h"
#include "vehicle/components/crew/seat.h"

namespace
{
#define COMPONENT_ROW(id, type, meshes) {id, #type, mm_create<c_scene_vehicle_component_base, type>},
constexpr mm_class_row<c_scene_vehicle_component_base> component_rows[] = {COMPONENT_TYPES(COMPONENT_ROW)};
} // namespace

std::unique_ptr<c_scene_vehicle_component_base> create_vehicle_component_by_type(uint32_t type_id)
{
    return mm_create_by_id(component_rows, type_id);
}

std::unique_ptr<c_scene_vehicle_component_base>
create_vehicle_component(const c_vehicle_component_definition& definition, const c_component_placement& placement,
                         uint32_t body_id)
{
    std::unique_ptr<c_scene_vehicle_component_base> component = create_vehicle_component_by_type(definition.type);
    if (!component)
        return nullptr;
    component->body_id = body_id;
    component->voxel_position = placement.voxel;
    component->body = placement.body;
    component->set_definition(&definition);
    component->bind_definition_nodes();
    component->resize_surface_colors();
    component->set_color({255, 255, 255, 255});
    if (c_scene_vehicle_component_dynamic_base* dynamic = component->as_dynamic())
    {
        dynamic->register_slots();
        dynamic->register_coupling_slots();
    }
    return component;
}

float get_mass_in_play(const c_vehicle_component_definition_library& library,
                       const c_vehicle_component_definition& definition)
{
    const auto weigh = [](const c_vehicle_component_definition& part)
    {
        const std::unique_ptr<c_scene_vehicle_component_base> component = create_vehicle_component(part, {}, 0);
        return component ? component->get_total_mass() : 0;
    };
    const c_vehicle_component_definition* const second_half =
        definition.flags & component_flag_has_second_half ? library.find_definition(definition.settings->child_name)
                                                          : nullptr;
    return weigh(definition) + (second_half ? weigh(*second_half) : 0);
}
