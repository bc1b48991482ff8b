// The fragment stage of programs that only write depth.

void main()
{
#ifdef VELOCITY_ENABLED
    write_gbuffer(v_normal, 1.0, vec3(0));
#else
    color_out = vec4(gl_FragCoord.z);
#endif
}
