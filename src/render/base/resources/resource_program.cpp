#include "render/base/resources/resource_program.h"

#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "render/base/opengl.h"

void mm_resource_program::add_define(mm_string& defines, const mm_string& name, const mm_string& value)
{
    for (const std::string_view piece :
         {std::string_view("#define "), name.view(), std::string_view(" "), value.view(), std::string_view("\n")})
        defines.append(piece);
}

// Appends a stage file to `source` with its includes expanded.
static bool read_source(mm_file_system& files, mm_file_root root, const mm_string& path, mm_string& source)
{
    static constexpr std::string_view include = "#include";

    mm_string text;
    if (files.read_text_file(root, path, text))
        return false;
    const std::string_view folder = path.view().substr(0, path.view().rfind('/') + 1);
    for (std::string_view rest = text; !rest.empty();)
    {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        if (const size_t found = line.find(include); found != line.npos)
        {
            mm_string name = folder, included;
            name.append(mm_string(line.substr(found + include.size())).remove_chars("\" \t\r"));
            if (!files.read_text_file(root, name, included))
                source.append(included);
        }
        else
            source.append(line);
        source.append_char('\n');
    }
    return true;
}

bool mm_resource_program::attach_stage(mm_file_system& files, const char* ending, uint32_t type,
                                       const mm_string& defines)
{
    mm_string source = "#version 330\n\n";
    source.append(defines);
    if (!read_source(files, root, path.concat(ending), source))
    {
        if (type == GL_GEOMETRY_SHADER)
            return true; // This stage is optional.
        log_line("Can't read the shader %s%s", path.c_str(), ending);
        return false;
    }
    const uint32_t shader = glCreateShader(type);
    const char* const text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    char log[2048] = "";
    glGetShaderInfoLog(shader, sizeof(log), nullptr, log);
    messages.append(log);
    int32_t is_compiled = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &is_compiled);
    if (!is_compiled)
        log_line("The shader %s%s doesn't compile: %s", path.c_str(), ending, log);
    glAttachShader(gl_program, shader);
    glDeleteShader(shader); // Takes effect when the program is deleted.
    return is_compiled;
}

void mm_resource_program::create(mm_file_system& files)
{
    messages = "";
    gl_program = glCreateProgram();
    const bool is_whole = attach_stage(files, ".glslg", GL_GEOMETRY_SHADER, {}) &&
                          attach_stage(files, ".glslv", GL_VERTEX_SHADER, vertex_defines) &&
                          attach_stage(files, ".glslf", GL_FRAGMENT_SHADER, fragment_defines);
    for (const output& named : outputs)
        glBindFragDataLocation(gl_program, named.color_number, named.name.c_str());
    int32_t is_linked = 0;
    if (is_whole)
    {
        glLinkProgram(gl_program);
        glGetProgramiv(gl_program, GL_LINK_STATUS, &is_linked);
        char log[512] = "";
        glGetProgramInfoLog(gl_program, sizeof(log), nullptr, log);
        messages.append(log);
        if (!is_linked)
            log_line("The shader program %s doesn't link: %s", path.c_str(), log);
    }
    if (!is_linked)
        release();
    for (entry& uniform : uniforms)
        uniform.location = is_linked ? glGetUniformLocation(gl_program, uniform.name.c_str()) : -1;
    for (entry& attribute : attributes)
        attribute.location = is_linked ? glGetAttribLocation(gl_program, attribute.name.c_str()) : -1;
}

void mm_resource_program::release()
{
    glDeleteProgram(gl_program);
    gl_program = 0;
}

void mm_resource_program::upload()
{
    release();
    mm_file_system files;
    create(files);
}

bool mm_resource_program::bind() const
{
    if (gl_program == 0)
        return false;
    glUseProgram(gl_program);
    for (const entry& attribute : attributes)
    {
        if (attribute.location >= 0)
            glEnableVertexAttribArray(static_cast<uint32_t>(attribute.location));
    }
    return true;
}

void mm_resource_program::unbind() const
{
    for (const entry& attribute : attributes)
    {
        if (attribute.location >= 0)
            glDisableVertexAttribArray(static_cast<uint32_t>(attribute.location));
    }
    glUseProgram(0);
}
