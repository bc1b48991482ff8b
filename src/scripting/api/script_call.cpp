#include "scripting/api/script_call.h"

#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/host/playlist_lua_script.h"

static const c_playlist_script_context& get_call_context(lua_State* lua)
{
    return *static_cast<const c_playlist_script_context*>(lua_touserdata(lua, lua_upvalueindex(1)));
}

c_script_operators& c_script_call::operators() const
{
    c_script_operators* const found = get_call_context(lua).operators;
    if (!found)
        raise_script_error(lua, "Scene uninitialized");
    return *found;
}

mm_network_api& c_script_call::network() const
{
    const c_application_data* const application_data = get_call_context(lua).application_data;
    if (!application_data || !application_data->network)
        raise_script_error(lua, "appdata uninitialized");
    return *application_data->network;
}

mm_file_system& c_script_call::files() const
{
    mm_platform* const platform = get_call_context(lua).platform;
    if (!platform)
        raise_script_error(lua, "appdata uninitialized");
    return platform->file_system;
}

mm_string c_script_call::get_addon_path() const
{
    const auto& script = static_cast<const c_playlist_lua_script&>(c_lua_script::get_script(lua));
    return get_full_addon_path(script.store, script.path);
}

void c_script_call::note_no_effect(const std::string& reason) const
{
    static_cast<c_playlist_lua_script&>(c_lua_script::get_script(lua)).note_call_without_effect(reason);
}

uint32_t c_script_call::code(int index) const
{
    const double value = lua_tonumber(lua, index);
    return value > -1 && value < UINT32_MAX ? static_cast<uint32_t>(value) : UINT32_MAX;
}

int32_t c_script_call::amount(int index) const
{
    const double value = lua_tonumber(lua, index);
    return std::isnan(value) ? 0 : static_cast<int32_t>(clamped<double>(value, INT32_MIN, INT32_MAX));
}

float c_script_call::number(int index) const
{
    return finite_or_zero(read_lua_float(lua, index));
}

mm_string c_script_call::text(int index) const
{
    mm_string value = lua_tostring(lua, index);
    c_lua_script::get_script(lua).count_steps(value.length());
    return value;
}

mm_vec3d c_script_call::position(int index) const
{
    return limit_position(mat4d_get_translation(make_rigid_transform(mat4d_get_translation(matrix(index)), {})));
}

std::optional<mm_mat4d> c_script_call::placement(int index) const
{
    mm_mat4d transform = matrix(index);
    for (uint32_t i = 0; i < 16; ++i)
        if (!std::isfinite(transform[i]))
            return std::nullopt;
    mat4d_get_translation(transform) = limit_position(mat4d_get_translation(transform));
    return make_rigid_transform(transform);
}

c_script_component_key c_script_call::component(int first, bool is_by_voxel) const
{
    if (is_by_voxel)
        return {.vehicle_id = id(first), .voxel = voxel(first + 1)};
    return {.vehicle_id = id(first), .name = text(first + 1)};
}
