// OpenGL 3.3 as the system's library exports it. Only source files below render/ include it.
#pragma once

#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>
