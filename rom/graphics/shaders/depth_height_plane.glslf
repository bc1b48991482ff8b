// The depth at which a pixel's ray meets a water volume's level.
#include "common.glsl"
#include "fragment.glsl"

uniform float clip_height;

void main()
{
    vec3 ray = v_position - camera_position;
    if (ray.y >= 0.0)
        discard;
    vec4 clip = mat_view_proj * vec4(camera_position + ray * (clip_height - camera_position.y) / ray.y, 1);
    gl_FragDepth = saturate(clip.z / clip.w * 0.5 + 0.5);
    color_out = vec4(gl_FragDepth);
}
