// A shader program from up to three files that share a path: ".glslv" for vertices, ".glslf" for pixels and, where that
// exists, ".glslg" for what lies between them.
//
// A line with #include "FILE" stands for the text of a file in the same folder, which may not include others.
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

    // ---- Before it's created. The returned locations are valid from then on; -1: the program doesn't use it ----

    const int32_t& add_uniform(const char* name) { return uniforms.emplace_back(name).location; }
    const int32_t& add_attribute(const char* name) { return attributes.emplace_back(name).location; }
    void add_fragment_output(uint32_t colour_number, const char* name) { outputs.push_back({colour_number, name}); }
    void add_vertex_define(const mm_string& name, const mm_string& value) { add_define(vertex_defines, name, value); }
    void add_fragment_define(const mm_string& name, const mm_string& value)
    {
        add_define(fragment_defines, name, value);
    }

    void create(mm_file_system& files) override;
    void release() override;
    void upload() override; // reads the files again

    // What is drawn next uses it, with an array for each attribute. False when there's no such program.
    [[nodiscard]] bool bind() const;

    const mm_file_root root;
    const mm_string path;
    uint32_t gl_program = 0; // 0 when a file is missing or wrong
    mm_string messages;      // of the compiler

private:
    struct entry
    {
        explicit entry(const char* entry_name) : name(entry_name) {}
        mm_string name;
        int32_t location = -1;
    };
    struct output
    {
        uint32_t colour_number;
        mm_string name;
    };

    static void add_define(mm_string& defines, const mm_string& name, const mm_string& value);
    bool attach_stage(mm_file_system& files, const char* ending, uint32_t type, const mm_string& defines);

    std::deque<entry> uniforms, attributes; // their entries never move
    std::vector<output> outputs;
    mm_string vertex_defines, fragment_defines;
};
