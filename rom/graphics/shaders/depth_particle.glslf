// The depth of spray, with the outline that smoke_flare_disolve draws.
#include "common.glsl"
#include "fragment.glsl"

void main()
{
    apply_dissolve(v_values.x < 0.0 ? 1.0 : v_values.x);
    apply_specks(v_color.a);
    color_out = vec4(gl_FragCoord.z);
}
