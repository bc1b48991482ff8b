// The smoke of a signal flare. The flare's own light colors it nearby.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    float inside = apply_dissolve(saturate(v_values.x));
    apply_specks(saturate(0.3 + 2.5 * inside));
    write_gbuffer(vec3(v_uv.x - 0.5, 0.5 + v_uv.y, 0), 1.0, mix(v_color.rgb, vec3(1), 0.7) * (0.85 + 0.15 * inside));
}
