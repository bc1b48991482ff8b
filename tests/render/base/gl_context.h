// OpenGL 3.3 without a window, current while the object lives.
#pragma once

#include "render/base/opengl.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>

class gl_context
{
public:
    gl_context()
    {
        display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        if (!eglInitialize(display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API))
            return;
        const EGLint attributes[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_CONTEXT_MINOR_VERSION, 3, EGL_NONE};
        context = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
        eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context);
    }
    ~gl_context()
    {
        eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        eglDestroyContext(display, context);
        eglTerminate(display);
    }
    gl_context(const gl_context&) = delete;
    gl_context& operator=(const gl_context&) = delete;

    bool is_current() const { return context != EGL_NO_CONTEXT && eglGetCurrentContext() == context; }

private:
    EGLDisplay display;
    EGLContext context = EGL_NO_CONTEXT;
};
