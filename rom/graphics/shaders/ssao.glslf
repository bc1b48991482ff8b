// Ambient occlusion: the share of a hemisphere's samples that no nearby surface covers.
#include "common.glsl"
#include "fragment.glsl"

uniform sampler2D texture_noise;
uniform vec3 sample_kernel[15];
uniform int kernel_size;

void main()
{
    const float radius = 0.6; // meters
    vec3 offset = read_offset(gdepth, v_uv), normal = texture(gnormal, v_uv).xyz;
    vec3 mirror = texelFetch(texture_noise, ivec2(gl_FragCoord.xy) & 3, 0).xyz;
    float covered = 0.0;
    for (int i = 0; i < kernel_size; ++i)
    {
        vec3 probe = reflect(sample_kernel[i], mirror);
        probe = (dot(probe, normal) < 0.0 ? -probe : probe) + normal * 0.1;
        vec4 clip = mat_proj * vec4(mat3(mat_view) * (offset + probe * radius), 1);
        float behind = clip.w - textureLod(depth_pyramid, clip_to_uv(clip), 0.0).r;
        covered += step(0.02 + clip.w * 0.004, behind) * saturate(2.0 - behind / radius);
    }
    color_out = vec4(1.0 - covered / float(kernel_size));
}
