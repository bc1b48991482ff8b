// The "server" functions for addons, their locations and zones.
#include "scripting/api/server_functions.h"

static constexpr uint32_t no_script_index = UINT32_MAX;

// ---- Addons ----

int server_get_addon_count(const c_script_call& call)
{
    return call.results(call.operators().get_addon_count());
}

int server_get_addon_data(const c_script_call& call)
{
    call.operators().get_addon_data(call.lua, call.code(1));
    return 1;
}

int server_get_addon_index_by_name(const c_script_call& call)
{
    return call.result_or(call.operators().get_addon_index_by_name(call.text(1)), no_script_index);
}

int server_get_current_addon_index(const c_script_call& call)
{
    return call.results(call.operators().get_addon_index_by_path(call.get_addon_path()).value_or(no_script_index));
}

int server_get_addon_index(const c_script_call& call)
{
    if (call.count == 1)
        return server_get_addon_index_by_name(call);
    return call.result_or(call.operators().get_addon_index_by_path(call.get_addon_path()), no_script_index);
}

int server_get_addon_path(const c_script_call& call)
{
    return call.result_or(call.operators().get_addon_path(call.text(1), call.flag(2)), "none");
}

int server_get_location_index(const c_script_call& call)
{
    return call.result_or(call.operators().get_location_index(call.code(1), call.text(2)), no_script_index);
}

int server_get_location_data(const c_script_call& call)
{
    return 1 + call.results(call.operators().get_location_data(call.lua, call.code(1), call.code(2)));
}

int server_get_location_component_data(const c_script_call& call)
{
    return 1 + call.results(
                   call.operators().get_location_component_data(call.lua, call.code(1), call.code(2), call.code(3)));
}

int server_spawn_addon_location(const c_script_call& call)
{
    std::optional<mm_mat4d> place = call.placement(1);
    if (place)
        place = call.operators().spawn_addon_location(call.files(), call.code(2), call.code(3), *place);
    return call.result_or(place, mm_mat4d());
}

int server_spawn_named_addon_location(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.count == 2 ? call.placement(2) : mm_mat4d();
    return call.results(place && call.operators().spawn_named_addon_location(call.files(), call.get_addon_path(),
                                                                             call.text(1), *place));
}

int server_spawn_addon_component(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    if (!place || !call.operators().spawn_addon_component(call.lua, call.files(), call.id(2), call.id(3), call.id(4),
                                                          *place, call.id(5)))
        return call.results(nullptr, false);
    return 1 + call.results(true);
}

// ---- Zones ----

int server_get_zones(const c_script_call& call)
{
    if (lua_isfunction(call.lua, 1))
        call.operators().get_zones_filtered(call.lua, 1);
    else
        call.operators().get_zones_by_tags(call.lua, call.text(1));
    return 1;
}

int server_is_in_zone(const c_script_call& call)
{
    return call.result_or(call.operators().is_in_zone(mat4d_get_translation(call.matrix(1)), call.text(2)), false);
}

int server_is_in_transform_area(const c_script_call& call)
{
    const mm_vec3d position = mat4d_get_translation(call.matrix(1));
    return call.results(c_script_operators::is_in_transform_area(position, call.matrix(2), call.size(3)));
}
