// Applies a damaged state file to a tile that has an object of each class with state.
#include "require.h"
#include "tile_scene.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    c_simulating_tile tile({3, -2}, "t");
    require(tile.definition.parse(R"(<definition>
        <interactables><interactable id="point" interact_type="3" target_object_id="switch"/></interactables>
        <meshes><mesh id="sign" parent_id="point"/></meshes>
        <physics_objects><physics_object/></physics_objects><physics_meshes><physics_mesh/></physics_meshes>
        <physics_dynamics><physics_object id="crate" parent_id="sign" mass="5"/></physics_dynamics>
        <lights_omni><light id="lamp"/></lights_omni>
        <door_logic_nodes><logic id="door" target_movable="crate" anim_duration="2"/></door_logic_nodes>
        <light_logic_nodes><logic target="lamp"/></light_logic_nodes>
        <rotation_logic_nodes><logic target="crate"/></rotation_logic_nodes>
        <hangar_door_logic_nodes><logic id="switch" target_id_0="door"/></hangar_door_logic_nodes>
        <audio_logic_nodes><logic/></audio_logic_nodes><fires><fire/></fires></definition>)"));
    c_scene& scene = get_tile_scene();
    simulate_tile_briefly(scene, tile, mm_buffer(data, static_cast<uint32_t>(size)));
    return 0;
}
