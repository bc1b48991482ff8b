// A mesh in its paint, lit from the camera, for the pictures of saved vehicles.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    vec3 normal = safe_normalize(v_normal);
    float light = 0.45 + 0.3 * saturate(-dot(normal, camera_direction)) + 0.25 * saturate(normal.y) + 0.08 * normal.x;
    color_out = vec4(paint(v_color.rgb) * light, is_force_color ? override_color_1.a : 1.0);
}
