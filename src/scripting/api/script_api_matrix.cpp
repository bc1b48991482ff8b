// The table "matrix" of addons' scripts.
#include "foundation/math/values.h"
#include "logic/lua/lua_script.h"
#include "scripting/api/script_api.h"

#include <lauxlib.h>
#include <lua.h>

namespace
{

int answer_matrix(lua_State* lua, const mm_mat4d& matrix)
{
    push_lua_matrix(lua, matrix);
    return 1;
}

int answer_numbers(lua_State* lua, std::initializer_list<double> numbers)
{
    for (const double number : numbers)
        lua_pushnumber(lua, number);
    return static_cast<int>(numbers.size());
}

int matrix_multiply(lua_State* lua)
{
    require_argument_count(lua, 2);
    const mm_mat4d left = read_lua_matrix(lua, 1);
    return answer_matrix(lua, left * read_lua_matrix(lua, 2));
}

int matrix_multiply_xyzw(lua_State* lua)
{
    require_argument_count(lua, 5);
    const mm_vec4d vector = {{read_lua_float(lua, 2), read_lua_float(lua, 3), read_lua_float(lua, 4)},
                             read_lua_float(lua, 5)};
    const mm_vec4d product = read_lua_matrix(lua, 1) * vector;
    return answer_numbers(lua, {product.xyz.x, product.xyz.y, product.xyz.z, product.w});
}

int matrix_invert(lua_State* lua)
{
    require_argument_count(lua, 1);
    return answer_matrix(lua, mat4d_inverse(read_lua_matrix(lua, 1)));
}

int matrix_transpose(lua_State* lua)
{
    require_argument_count(lua, 1);
    mm_mat4d matrix = read_lua_matrix(lua, 1);
    for (uint32_t row = 1; row < 4; ++row)
    {
        for (uint32_t column = 0; column < row; ++column)
            std::swap(matrix(row, column), matrix(column, row));
    }
    return answer_matrix(lua, matrix);
}

int matrix_identity(lua_State* lua)
{
    require_argument_count(lua, 0);
    return answer_matrix(lua, {});
}

template <void (*set_rotation)(mm_mat4d&, double)> int matrix_rotation(lua_State* lua)
{
    require_argument_count(lua, 1);
    mm_mat4d matrix;
    set_rotation(matrix, lua_tonumber(lua, 1));
    return answer_matrix(lua, matrix);
}

int matrix_translation(lua_State* lua)
{
    require_argument_count(lua, 3);
    mm_mat4d matrix;
    mat4d_get_translation(matrix) = {lua_tonumber(lua, 1), lua_tonumber(lua, 2), lua_tonumber(lua, 3)};
    return answer_matrix(lua, matrix);
}

int matrix_position(lua_State* lua)
{
    require_argument_count(lua, 1);
    const mm_vec3d position = mat4d_get_translation(read_lua_matrix(lua, 1));
    return answer_numbers(lua, {position.x, position.y, position.z});
}

int matrix_distance(lua_State* lua)
{
    require_argument_count(lua, 2);
    const mm_vec3d from = mat4d_get_translation(read_lua_matrix(lua, 1));
    const mm_vec3d to = mat4d_get_translation(read_lua_matrix(lua, 2));
    return answer_numbers(lua, {vec3d_distance(from, to)});
}

// Turns +z towards the direction; without one, towards +x.
int matrix_rotation_to_face_xz(lua_State* lua)
{
    require_argument_count(lua, 2);
    const float x = read_lua_float(lua, 1), z = read_lua_float(lua, 2);
    const float length = std::sqrt(x * x + z * z);
    const float angle = std::acos(length > 0 ? clamped(z / length, -1.0f, 1.0f) : 0.0f);
    mm_mat4d matrix;
    mat4d_set_rotation_y(matrix, length > 0 && x < 0 ? -angle : angle);
    return answer_matrix(lua, matrix);
}

} // namespace

const luaL_Reg addon_matrix_functions[] = {{"multiply", matrix_multiply},
                                           {"multiplyXYZW", matrix_multiply_xyzw},
                                           {"invert", matrix_invert},
                                           {"transpose", matrix_transpose},
                                           {"identity", matrix_identity},
                                           {"rotationX", matrix_rotation<mat4d_set_rotation_x>},
                                           {"rotationY", matrix_rotation<mat4d_set_rotation_y>},
                                           {"rotationZ", matrix_rotation<mat4d_set_rotation_z>},
                                           {"translation", matrix_translation},
                                           {"position", matrix_position},
                                           {"distance", matrix_distance},
                                           {"rotationToFaceXZ", matrix_rotation_to_face_xz},
                                           {nullptr, nullptr}};
