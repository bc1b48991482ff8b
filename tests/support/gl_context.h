// An OpenGL 3.3 core context without a window, through EGL.
//
// The library is opened when a context is made, so that programs which never draw run without it.
#pragma once

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <dlfcn.h>

#include "render/base/opengl.h"

// Current from its creation on. With several contexts, call make_current before each use.
class gl_context
{
public:
    gl_context()
    {
        void* const library = dlopen("libEGL.so.1", RTLD_NOW | RTLD_GLOBAL);
        get_function = library ? reinterpret_cast<get_function_type>(dlsym(library, "eglGetProcAddress")) : nullptr;
        if (!get_function)
            return;
        display = call<PFNEGLGETPLATFORMDISPLAYPROC>("eglGetPlatformDisplay")(EGL_PLATFORM_SURFACELESS_MESA,
                                                                              EGL_DEFAULT_DISPLAY, nullptr);
        if (!call<PFNEGLINITIALIZEPROC>("eglInitialize")(display, nullptr, nullptr) ||
            !call<PFNEGLBINDAPIPROC>("eglBindAPI")(EGL_OPENGL_API))
            return;
        const EGLint attributes[] = {
            EGL_CONTEXT_MAJOR_VERSION,           3,       EGL_CONTEXT_MINOR_VERSION, 3, EGL_CONTEXT_OPENGL_PROFILE_MASK,
            EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};
        context =
            call<PFNEGLCREATECONTEXTPROC>("eglCreateContext")(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
        is_ready = context != EGL_NO_CONTEXT && make_current() && initialise_opengl(get_function);
    }

    // Leaves the display open, since other contexts may use it.
    ~gl_context()
    {
        if (context == EGL_NO_CONTEXT)
            return;
        call<PFNEGLMAKECURRENTPROC>("eglMakeCurrent")(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        call<PFNEGLDESTROYCONTEXTPROC>("eglDestroyContext")(display, context);
    }

    gl_context(const gl_context&) = delete;
    gl_context& operator=(const gl_context&) = delete;

    bool make_current()
    {
        return call<PFNEGLMAKECURRENTPROC>("eglMakeCurrent")(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context);
    }
    bool is_usable() const { return is_ready; } // False without EGL or OpenGL 3.3.

private:
    using get_function_type = mm_opengl_function (*)(const char* name);

    template <class type> type call(const char* name) const { return reinterpret_cast<type>(get_function(name)); }

    get_function_type get_function = nullptr;
    EGLDisplay display = EGL_NO_DISPLAY;
    EGLContext context = EGL_NO_CONTEXT;
    bool is_ready = false;
};
