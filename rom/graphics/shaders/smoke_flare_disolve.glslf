// Smoke and spray sprites. A negative life means that the sprite doesn't dissolve.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    float inside = apply_dissolve(v_values.x < 0.0 ? 1.0 : v_values.x);
    apply_specks(v_color.a);
    write_gbuffer(vec3(v_uv.x - 0.5, 0.5 + v_uv.y, 0), 1.0, v_color.rgb * override_color_1.rgb * (0.85 + 0.15 * inside));
}
