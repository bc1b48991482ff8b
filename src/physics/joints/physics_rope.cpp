#include "physics/joints/physics_rope.h"

#include <BulletSoftBody/btSoftBody.h>
#include <BulletSoftBody/btSoftBodyHelpers.h>

#include "physics/library/conversion.h"
#include "physics/library/finite_values.h"
#include "physics/physics_scene_object.h"

mm_physics_rope::mm_physics_rope() = default;

mm_physics_rope::~mm_physics_rope() = default;

void mm_physics_rope::get_anchor_position(mm_vec3d& position, uint32_t index) const
{
    const mm_physics_rope_anchor& anchor = anchors[index];
    position = anchor.object ? anchor.object->transform * vec3d_init_from_vec3(anchor.local_point)
                             : nodes[static_cast<uint32_t>(anchor.node)].position;
}

void mm_physics_rope::create_soft_body(btSoftBodyWorldInfo& world_info, const mm_vec3d& from,
                                       const mm_vec3& from_velocity, const mm_vec3d& to, const mm_vec3& to_velocity,
                                       int32_t segments, float mass, float length)
{
    this->mass = mass;
    soft_body.reset(btSoftBodyHelpers::CreateRope(world_info, to_bt_vector(from), to_bt_vector(to), segments, 0));
    soft_body->setTotalMass(mass, false);
    soft_body->m_cfg.piterations = 5;
    soft_body->m_cfg.kDP = 0.01f;
    soft_body->m_cfg.kCHR = 1;
    soft_body->m_cfg.kKHR = 1;
    soft_body->m_cfg.kSHR = 1;
    // Otherwise the first step would do this, and reset all rest lengths to the distances between the nodes.
    soft_body->updateConstants();
    soft_body->m_bUpdateRtCst = false;

    const uint32_t link_count = static_cast<uint32_t>(segments) + 1;
    nodes.resize(link_count + 1);
    for (uint32_t i = 0; i < nodes.count(); ++i)
    {
        const float f = static_cast<float>(i) / static_cast<float>(link_count);
        const mm_vec3d position = from + (to - from) * f;
        nodes[i] = {position, position, {0, 1, 0}, vec3_lerp(from_velocity, to_velocity, f)};
    }
    const float rest_length = length / static_cast<float>(link_count);
    links.resize(link_count);
    for (mm_physics_rope_link& link : links)
        link = {rest_length, 0, rest_length * rest_length, rest_length * rest_length, {}};
    set_rest_length(length);
}

void mm_physics_rope::set_rest_length(float length)
{
    const btScalar rest_length = length / static_cast<float>(soft_body->m_links.size());
    for (int i = 0; i < soft_body->m_links.size(); ++i)
    {
        soft_body->m_links[i].m_rl = rest_length;
        soft_body->m_links[i].m_c1 = rest_length * rest_length;
    }
    soft_body->m_restLengthScale = 1;
    if (soft_body->getActivationState() == ISLAND_SLEEPING)
        soft_body->activate();
}

void mm_physics_rope::attach_anchors()
{
    for (mm_physics_rope_anchor& anchor : anchors)
    {
        if (anchor.object && anchor.object->body)
        {
            soft_body->appendAnchor(anchor.node, anchor.object->body.get(),
                                    to_bt_vector(finite_part(anchor.local_point)), false, 1);
            anchor.object->ropes.push_back(this);
        }
        else
            anchor.object = nullptr;
    }
}

void mm_physics_rope::detach_object(mm_physics_scene_object& object)
{
    for (mm_physics_rope_anchor& anchor : anchors)
        if (anchor.object == &object)
            anchor.object = nullptr;
    while (object.ropes.remove_value(this))
        continue;

    btSoftBody::tAnchorArray& library_anchors = soft_body->m_anchors;
    int kept = 0;
    for (int i = 0; i < library_anchors.size(); ++i)
    {
        library_anchors[i].m_node->m_battach = 0;
        if (library_anchors[i].m_body != object.body.get())
            library_anchors[kept++] = library_anchors[i];
    }
    library_anchors.resizeNoInitialize(kept);
    for (int i = 0; i < kept; ++i)
        library_anchors[i].m_node->m_battach = 1;
}

void mm_physics_rope::detach_all()
{
    for (const mm_physics_rope_anchor& anchor : anchors)
        if (anchor.object)
            anchor.object->ropes.remove_value(this);
    anchors.clear();
}

void mm_physics_rope::restore(const mm_array<mm_physics_rope_node>& saved_nodes,
                              const mm_array<mm_physics_rope_link>& saved_links)
{
    for (uint32_t i = 0; saved_nodes.count() == nodes.count() && i < nodes.count(); ++i)
    {
        btSoftBody::Node& node = soft_body->m_nodes[static_cast<int>(i)];
        node.m_x = to_bt_vector(finite_part(saved_nodes[i].position));
        node.m_q = to_bt_vector(finite_part(saved_nodes[i].previous_position));
        node.m_n = to_bt_vector(finite_part(saved_nodes[i].normal));
        node.m_v = to_bt_vector(finite_part(saved_nodes[i].velocity));
    }
    for (uint32_t i = 0; saved_links.count() == links.count() && i < links.count(); ++i)
    {
        btSoftBody::Link& link = soft_body->m_links[static_cast<int>(i)];
        link.m_rl = finite_or_zero(saved_links[i].rest_length);
        // A rope that was never stepped stores 0, which would disable the link.
        if (std::isnormal(saved_links[i].c0))
            link.m_c0 = saved_links[i].c0;
        link.m_c1 = finite_or_zero(saved_links[i].c1);
        link.m_c2 = finite_or_zero(saved_links[i].c2);
        link.m_c3 = to_bt_vector(finite_part(saved_links[i].gradient));
    }
}

void mm_physics_rope::sync_from_soft_body()
{
    for (uint32_t i = 0; i < nodes.count(); ++i)
    {
        const btSoftBody::Node& node = soft_body->m_nodes[static_cast<int>(i)];
        nodes[i] = {to_vec3d(node.m_x), to_vec3d(node.m_q), to_vec3(node.m_n), to_vec3(node.m_v)};
    }
    for (uint32_t i = 0; i < links.count(); ++i)
    {
        const btSoftBody::Link& link = soft_body->m_links[static_cast<int>(i)];
        links[i] = {static_cast<float>(link.m_rl), static_cast<float>(link.m_c0), static_cast<float>(link.m_c1),
                    static_cast<float>(link.m_c2), to_vec3(link.m_c3)};
    }
}
