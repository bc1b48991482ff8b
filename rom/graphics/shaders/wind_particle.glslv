#include "common.glsl"
#include "vertex.glsl"

uniform vec2 wind_normal_a;
uniform int max_tick; // The number of streaks to show.

// The vertices are empty: each streak is 20 quads, placed by its index in a 120 m cell that repeats around the camera.
void main()
{
    int streak = gl_VertexID / 80, corner = gl_VertexID & 3;
    v_uv = vec2((float(gl_VertexID / 4 % 20) + float(corner / 2)) / 20.0, corner == 1 || corner == 2);
    vec3 seed = fract(float(streak + 1) * vec3(0.8191725, 0.6710436, 0.5497005));
    float age = fract(time * 0.25 + seed.x * 7.0), along = (age * 3.0 + v_uv.x) * 8.0;
    vec2 wind = wind_normal_a + vec2(1e-4, 0);
    vec3 start = camera_position + mod(seed * 120.0 + graphics_offset - camera_position, 120.0) - 60.0;
    vec3 path = vec3(normalize(wind) * along, sin(along * 0.4 + seed.z * 20.0) * 0.4 + v_uv.y * 0.06).xzy;
    emit(streak < max_tick ? start + path : start);
    // A streak close to the eye would cross the whole picture.
    float nearness = smoothstep(5.0, 15.0, distance(start + path, camera_position));
    v_values = vec3(sin(age * PI) * sin(v_uv.x * PI) * nearness * float(start.y > graphics_offset.y));
}
