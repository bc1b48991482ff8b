// A shader program built from files that share a base path: ".glslv" (vertex), ".glslf" (fragment) and optionally
// ".glslg" (geometry).
//
// A line with #include "FILE" is replaced by that file of the same folder. Includes don't nest.
#pragma once

#include <deque>
#include <vector>

#include "foundation/string.h"
#include "render/base/resources/resource.h"

enum class mm_file_root : uint8_t;

class mm_resource_program final : public mm_resource
{
public:
    mm_resource_program(mm_file_root root, const mm_string& path) : root(root), path(path) {}

    // ---- Call before creation. The returned locations are valid after it; -1 means unused ----

    const int32_t& add_uniform(const char* name) { return uniforms.emplace_back(name).location; }
    const int32_t& add_attribute(const char* name) { return attributes.emplace_back(name).location; }
    void add_fragment_output(uint32_t color_number, const char* name) { outputs.push_back({color_number, name}); }
    void add_vertex_define(const mm_string& name, const mm_string& value) { add_define(vertex_defines, name, value); }
    void add_fragment_define(const mm_string& name, const mm_string& value)
    {
        add_define(fragment_defines, name, value);
    }

    void create(mm_file_system& files) override;
    void release() override;
    void upload() override; // Reloads the files.

    // Makes the program current and enables its attribute arrays. False if it failed to build.
    [[nodiscard]] bool bind() const;
    void unbind() const; // Disables the attribute arrays again.

    const mm_file_root root;
    const mm_string path;
    uint32_t gl_program = 0; // 0 if a file is missing or doesn't compile.
    mm_string messages;      // The compiler's and linker's log.

private:
    struct entry
    {
        explicit entry(const char* entry_name) : name(entry_name) {}
        mm_string name;
        int32_t location = -1;
    };
    struct output
    {
        uint32_t color_number;
        mm_string name;
    };

    static void add_define(mm_string& defines, const mm_string& name, const mm_string& value);
    bool attach_stage(mm_file_system& files, const char* ending, uint32_t type, const mm_string& defines);

    std::deque<entry> uniforms, attributes; // A deque keeps the returned locations at stable addresses.
    std::vector<output> outputs;
    mm_string vertex_defines, fragment_defines;
};
