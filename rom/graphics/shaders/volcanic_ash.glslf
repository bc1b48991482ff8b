// The ash dome of an eruption. It billows, rests on the volcano and thins out as `anim` nears 1.
#include "common.glsl"
#include "fragment.glsl"

uniform float anim;

void main()
{
    float noise = texture(texture_noise0, v_uv * 2.0).r;
    if (noise < smoothstep(0.7, 1.0, anim))
        discard;
    write_gbuffer(v_normal, 1.0, vec3(0.12 + 0.16 * noise));
}
