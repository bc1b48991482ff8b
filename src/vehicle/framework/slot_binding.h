// Binding of a component's slots to its logic nodes by position.
#pragma once

class c_scene_vehicle_component_dynamic_base;

// Registers the component's slots, then binds the n-th logic slot of each type and direction to the n-th such node, and
// likewise the torque and electric slots. A slot without a node stays unbound.
void bind_slots_in_node_order(c_scene_vehicle_component_dynamic_base& component);
