#include "logic/microprocessor/own_programs.h"

#include <mutex>
#include <set>
#include <string>

#include "logic/microprocessor/components/microprocessor_component_lua_script.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "vehicle/assembly/scene_vehicle.h"

static std::mutex own_programs_mutex;
static std::set<std::string> own_programs;

static void describe_scripts(const c_microprocessor_component_group& program, std::string& out)
{
    const auto add = [&](std::string_view text) { out.append(text) += '\0'; };
    for (const std::unique_ptr<c_microprocessor_component_base>& component : program.components)
    {
        if (const auto* const lua = dynamic_cast<const c_microprocessor_component_lua_script*>(component.get()))
            add(lua->script_text.view());
        if (component->get_property_name().empty())
            continue;
        add(component->get_property_name());
        add(component->get_property_text().view());
        add(std::to_string(component->get_property_number()));
        add(component->get_property_bool() ? "on" : "off");
    }
    for (const std::unique_ptr<c_microprocessor_component_group>& child : program.groups)
        describe_scripts(*child, out);
}

void remember_own_programs(const c_scene_vehicle& vehicle)
{
    const std::lock_guard guard(own_programs_mutex);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
            if (c_scene_vehicle_component_microprocessor* const microprocessor = component->as_microprocessor())
            {
                std::string program;
                microprocessor->design.group.prepare_all(); // as on the client that builds it
                describe_scripts(microprocessor->design.group, program);
                own_programs.insert(std::move(program));
            }
}

bool is_own_program(const c_microprocessor_component_group& program)
{
    std::string description;
    describe_scripts(program, description);
    const std::lock_guard guard(own_programs_mutex);
    return own_programs.contains(description);
}
