// Links the modules of a body's jet engines where their connection points face each other, directly or through ducts.
#include "vehicle/body/links/signed_axes.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/propulsion/drive/jet_engine.h"

#include <unordered_map>
#include <unordered_set>

namespace
{
using jet_module = c_scene_vehicle_component_jet_engine;

c_jet_engine_connection to_body_connection(const jet_module& module, const c_jet_engine_connection& point)
{
    return {module.to_body_voxel(point.pos), module.rotation * point.normal};
}

// Appends the modules that a connection point leads to: their inlets if `from_next` is set, otherwise their outlets.
// The search is depth first with an explicit stack. Its length is limited, because every module on a branched duct
// searches it and then exchanges air with everything found, each tick.
void follow_jet_engine_link(const c_scene_vehicle_body& body, const c_jet_engine_connection& start, bool from_next,
                            std::vector<jet_module*>& out)
{
    constexpr size_t max_ducts = 256; // longer than the largest workbench
    std::unordered_set<const jet_module*> visited_ducts;
    for (std::vector<c_jet_engine_connection> stack = {start}; !stack.empty() && visited_ducts.size() < max_ducts;)
    {
        const c_jet_engine_connection from = stack.back();
        stack.pop_back();
        c_scene_vehicle_component_base* const found = body.find_component_at_voxel(from.pos + from.normal);
        jet_module* const module = found && found->has_valid_rotation() ? found->as_jet_engine() : nullptr;
        if (!module || visited_ducts.contains(module))
            continue;
        const auto is_facing = [&](const c_jet_engine_connection& point)
        {
            const c_jet_engine_connection own = to_body_connection(*module, point);
            return own.pos == from.pos + from.normal && own.normal == vec3i_negated(from.normal);
        };
        const std::span<const c_jet_engine_connection> outlets = module->definition->jet_engine_connections_next;
        const bool is_duct = module->get_kind() == e_jet_module::duct;
        if (from_next ? std::ranges::any_of(module->definition->jet_engine_connections_prev, is_facing)
                      : !is_duct && std::ranges::any_of(outlets, is_facing))
            out.push_back(module);
        if (!is_duct || !std::ranges::any_of(outlets, is_facing))
            continue;
        visited_ducts.insert(module);
        for (size_t i = outlets.size(); i-- > 0;)
            if (!is_facing(outlets[i]))
                stack.push_back(to_body_connection(*module, outlets[i]));
    }
}

void build_jet_engine_groups(const std::vector<jet_module*>& modules)
{
    // Links aren't always mutual, so the groups are built from both directions of each.
    std::unordered_map<const jet_module*, std::vector<jet_module*>> linked_from;
    for (jet_module* module : modules)
        for (const auto* links : {&module->upstream, &module->downstream})
            for (const jet_module* other : *links)
                linked_from[other].push_back(module);

    for (jet_module* first : modules)
    {
        if (first->group)
            continue;
        const auto group = std::make_shared<c_jet_engine_group>();
        const auto add = [&](jet_module* module)
        {
            if (module->group)
                return;
            module->group = group;
            group->modules.push_back(module);
            group->spool_count += module->get_kind() != e_jet_module::nozzle;
        };
        add(first);
        for (size_t i = 0; i < group->modules.size(); ++i)
        {
            jet_module* const module = group->modules[i];
            for (const auto* links : {&module->upstream, &module->downstream, &linked_from[module]})
                std::ranges::for_each(*links, add);
        }
    }
}
} // namespace

void c_scene_vehicle_body::link_jet_engine_modules()
{
    std::vector<jet_module*> modules;
    for (c_scene_vehicle_component_base* component : dynamic_components)
    {
        jet_module* const module = component->as_jet_engine();
        if (!module)
            continue;
        modules.push_back(module);
        module->upstream.clear();
        module->downstream.clear();
        module->group.reset();
        const e_jet_module kind = module->get_kind();
        if (kind > e_jet_module::nozzle || !module->has_valid_rotation())
            continue;
        if (kind != e_jet_module::intake)
            for (const c_jet_engine_connection& point : module->definition->jet_engine_connections_prev)
                follow_jet_engine_link(*this, to_body_connection(*module, point), false, module->upstream);
        if (kind != e_jet_module::nozzle)
            for (const c_jet_engine_connection& point : module->definition->jet_engine_connections_next)
                follow_jet_engine_link(*this, to_body_connection(*module, point), true, module->downstream);
    }
    build_jet_engine_groups(modules);
}
