// Finds the outer hull and the compartments of a body from the watertight faces of its components.
//
// Every face is stored twice, once for each side. A surface continues across an edge to the face that bends most
// sharply towards its front, so it never passes through a wall, and the faces reachable from one face enclose a volume.
#include "vehicle/body/hull/vehicle_hull.h"

#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/voxels/vehicle_body_physics_cells.h"
#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{

constexpr int32_t max_voxel = 510; // the octrees end at 511, and a face also touches the next voxel

bool is_in_range(const mm_vec3i& voxel)
{
    return std::abs(voxel.x) <= max_voxel && std::abs(voxel.y) <= max_voxel && std::abs(voxel.z) <= max_voxel;
}

constexpr uint64_t bit_of(uint32_t kind)
{
    return uint64_t(1) << kind;
}

constexpr uint32_t full_face_of(uint32_t kind)
{
    return kind < 6 ? kind : (kind - 6) % 6;
}

constexpr uint64_t quarters_of(uint32_t full_face)
{
    return bit_of(6 + full_face) | bit_of(12 + full_face) | bit_of(18 + full_face) | bit_of(24 + full_face);
}

void split_face(uint64_t& faces, uint32_t full_face)
{
    if (faces & bit_of(full_face))
        faces = (faces & ~bit_of(full_face)) | quarters_of(full_face);
}

// Adds a face kind to a mask. A voxel side is stored either whole or as four quarters, never both.
void add_kind(uint64_t& faces, uint32_t kind)
{
    faces |= bit_of(kind);
    if (kind < voxel_first_slope_kind && faces & quarters_of(full_face_of(kind)))
        split_face(faces, full_face_of(kind));
}

uint64_t kinds_that_look_down()
{
    uint64_t kinds = 0;
    for (uint32_t kind = 0; kind < voxel_face_kind_count; ++kind)
        if (voxel_face_kind_normal(kind).z < 0)
            kinds |= bit_of(kind);
    return kinds;
}

template <class value, uint32_t side> value& find_or_add(mm_octree<value, side>& tree, const mm_vec3i& voxel)
{
    value* found = tree.find(voxel);
    return found ? *found : tree.insert(voxel, {});
}

} // namespace

// ---- input from the components ----

c_vehicle_hull::c_vehicle_hull() : impulse_memory(new mm_vec3) {}
c_vehicle_hull& c_vehicle_hull::operator=(c_vehicle_hull&&) noexcept = default;
c_vehicle_hull::~c_vehicle_hull() = default;

void c_vehicle_hull::clear()
{
    mm_shared_ptr<mm_vec3> memory = impulse_memory;
    *this = c_vehicle_hull();
    impulse_memory = memory;
}

void c_vehicle_hull::add_voxel(const mm_vec3i& voxel, uint32_t buoy_pipes, const mm_mat3i& rotation)
{
    if (!is_in_range(voxel))
        return;
    uint32_t& pipes = find_or_add(materials.voxels, voxel);
    for (uint32_t side = 0; side < 6; ++side)
        if (buoy_pipes >> side & 1)
            pipes |= 1u << voxel_direction_index(rotation * voxel_direction(side));
}

void c_vehicle_hull::add_surface(const mm_vec3i& voxel, const mm_mat3i& matrix, uint32_t shape, const mm_vec3i& normal)
{
    if (!is_in_range(voxel))
        return;
    uint32_t kinds[2];
    const uint32_t count = surface_shape_to_face_kinds(matrix, shape, normal, kinds[0], kinds[1]);
    for (uint32_t i = 0; i < count; ++i)
    {
        add_face(voxel, kinds[i], false);
        add_face(voxel + voxel_face_kind_mate_offset(kinds[i]), voxel_face_kind_mate(kinds[i]), false);
    }
}

void c_vehicle_hull::add_room_seed(const mm_vec3i& voxel, const mm_vec3i& direction)
{
    uint32_t kind = 0;
    while (kind < 6 && voxel_face_kind_normal(kind) != direction)
        ++kind;
    if (kind < 6 && is_in_range(voxel))
        materials.extra_seeds.push_back({voxel + direction, kind});
}

void c_vehicle_hull::add_face(const mm_vec3i& voxel, uint32_t kind, bool is_door)
{
    add_kind(find_or_add(elements, voxel).present, kind);
    if (is_door)
        add_kind(find_or_add(door_elements, voxel), kind);
    for (const voxel_face_edge& edge : get_voxel_face_table().kinds[kind].edges)
    {
        // Quarter faces only meet along the diagonals of a voxel side.
        const bool is_diagonal =
            (edge.start.x != edge.end.x) + (edge.start.y != edge.end.y) + (edge.start.z != edge.end.z) == 2;
        if (is_diagonal)
            materials.split_edges.push_back({voxel, edge.id});
    }
}

// ---- doors ----

static uint32_t face_kind_of(const c_vehicle_opening_area& area)
{
    uint32_t kind = 0, unused;
    surface_shape_to_face_kinds({}, 1, area.normal, kind, unused);
    return kind;
}

// Returns whether any hull face reaches into the opening.
bool c_vehicle_hull::is_obstructed(const c_vehicle_door_opening& opening) const
{
    // Coordinates are in half voxels.
    const mm_vec3i begin = opening.voxel * mm_vec3i{2, 2, 2};
    const mm_vec3i a = opening.axis_a * mm_vec3i{opening.extent_a, opening.extent_a, opening.extent_a};
    const mm_vec3i b = opening.axis_b * mm_vec3i{opening.extent_b, opening.extent_b, opening.extent_b};
    const mm_vec3i end = (opening.voxel + opening.normal + a + b) * mm_vec3i{2, 2, 2};
    const auto is_inside = [&](const mm_vec3i& point)
    {
        for (uint32_t axis = 0; axis < 3; ++axis)
            if (point[axis] <= std::min(begin[axis], end[axis]) || point[axis] >= std::max(begin[axis], end[axis]))
                return false;
        return true;
    };
    bool result = false;
    opening.for_each_cell(
        [&](const mm_vec3i& cell)
        {
            for (const mm_vec3i& voxel : {cell, cell + opening.normal})
            {
                const element* found = elements.find(voxel);
                for (uint64_t left = found ? found->present : 0; left; left &= left - 1)
                    for (const voxel_face_edge& edge : get_voxel_face_table().kinds[std::countr_zero(left)].edges)
                        result |= is_inside(voxel * mm_vec3i{2, 2, 2} + edge.start);
            }
        });
    return result;
}

void c_vehicle_hull::add_door(const c_vehicle_door_opening& opening)
{
    const uint32_t kind = face_kind_of(opening);
    opening.for_each_cell(
        [&](const mm_vec3i& cell)
        {
            if (!is_in_range(cell))
                return;
            add_face(cell, kind, true);
            add_face(cell + opening.normal, voxel_face_kind_mate(kind), true);
        });
}

bool c_vehicle_hull::is_covered(const c_vehicle_opening_end& end) const
{
    bool result = true;
    end.for_each_cell([&](const mm_vec3i& cell) { result &= has_face(cell, face_kind_of(end)); });
    return result;
}

// ---- surfaces ----

// Splits whole faces into quarters wherever a quarter, slope or corner meets them along a diagonal.
void c_vehicle_hull::split_faces()
{
    for (const c_voxel_face& at : materials.split_edges)
        for (const voxel_face_edge_link& link : get_voxel_face_table().edges[at.kind]->links)
            if (link.kind >= 6 && link.kind < voxel_first_slope_kind)
            {
                const mm_vec3i voxel = at.voxel() + link.offset;
                if (element* neighbour = elements.find(voxel))
                    split_face(neighbour->present, full_face_of(link.kind));
                if (uint64_t* doors = door_elements.find(voxel))
                    split_face(*doors, full_face_of(link.kind));
            }
    materials.split_edges.clear();
}

bool c_vehicle_hull::can_walk(const c_voxel_face& face) const
{
    const element* found = elements.find(face.voxel());
    return found && (found->present & ~found->walked) & bit_of(face.kind);
}

void c_vehicle_hull::walk_to(const c_voxel_face& face, std::vector<c_voxel_face>& surface)
{
    elements.find(face.voxel())->walked |= bit_of(face.kind);
    surface.push_back(face);
}

std::vector<c_voxel_face> c_vehicle_hull::walk_surface(const c_voxel_face& first)
{
    const voxel_face_table& table = get_voxel_face_table();
    std::vector<c_voxel_face> surface;
    std::set<c_voxel_face> visited_pipes;
    walk_to(first, surface);
    for (size_t i = 0; i < surface.size(); ++i)
    {
        const c_voxel_face face = surface[i];
        element* neighbours[27];
        uint32_t known = 0;
        for (const voxel_face_edge& edge : table.kinds[face.kind].edges)
        {
            for (const voxel_face_edge_link& link : edge.links)
            {
                const uint32_t index = 9 * (link.offset.x + 1) + 3 * (link.offset.y + 1) + link.offset.z + 1;
                if (!(known >> index & 1))
                {
                    known |= 1u << index;
                    neighbours[index] = elements.find(face.voxel() + link.offset);
                }
                if (!neighbours[index] || !(neighbours[index]->present & bit_of(link.kind)))
                    continue;
                if (!(neighbours[index]->walked & bit_of(link.kind)))
                    walk_to({face.voxel() + link.offset, link.kind}, surface);
                break;
            }
        }
        if (face.kind < voxel_first_slope_kind)
            follow_pipes(face, surface, visited_pipes);
    }
    std::sort(surface.begin(), surface.end());
    return surface;
}

// Joins the surfaces at the two ends of a pipe. In the queue, `kind` is the direction in which a voxel is entered.
void c_vehicle_hull::follow_pipes(const c_voxel_face& face, std::vector<c_voxel_face>& surface,
                                  std::set<c_voxel_face>& visited)
{
    const mm_vec3i normal = voxel_face_kind_normal(face.kind);
    std::vector<c_voxel_face> queue = {{face.voxel() + normal, voxel_direction_index(normal)}};
    for (size_t i = 0; i < queue.size(); ++i)
    {
        const mm_vec3i voxel = queue[i].voxel();
        const uint32_t back = (queue[i].kind + 3) % 6;
        const element* end = i > 0 ? elements.find(voxel) : nullptr;
        // the whole face; its quarters are 6, 12, 18 and 24 higher
        const uint32_t facing_back = 2 * (back % 3) + (back < 3);
        uint32_t kind = facing_back;
        while (end && kind < voxel_first_slope_kind && !(end->present & bit_of(kind)))
            kind += 6;
        if (end && kind < voxel_first_slope_kind)
        {
            if (!(end->walked & bit_of(kind)))
                walk_to({voxel, kind}, surface);
            continue;
        }
        const uint32_t* pipes = materials.voxels.find(voxel);
        if (!pipes || !(*pipes >> back & 1))
            continue;
        for (uint32_t side = 0; side < 6; ++side)
        {
            const c_voxel_face next(voxel + voxel_direction(side), side);
            if (side != back && *pipes >> side & 1 && visited.insert(next).second)
                queue.push_back(next);
        }
    }
}

// ---- the build ----

void c_vehicle_hull::build(const mm_ring_queue<std::unique_ptr<c_vehicle_door_opening>>& openings,
                           const mm_ring_queue<std::unique_ptr<c_vehicle_opening_end>>& ends,
                           c_vehicle_body_physics_cells& physics_cells)
{
    for (const std::unique_ptr<c_vehicle_door_opening>& opening : openings)
    {
        opening->link = nullptr;
        if (!opening->is_frame_opening || !is_obstructed(*opening))
            add_door(*opening);
    }
    for (const std::unique_ptr<c_vehicle_opening_end>& end : ends)
        end->is_covered = is_covered(*end);
    split_faces();

    find_outer_hull();
    find_rooms();
    for (const std::unique_ptr<c_vehicle_door_opening>& opening : openings)
        link_door(*opening);
    index_compartments();

    for (const mm_vec3i& voxel : materials.solid_rooms)
    {
        const uint32_t index = find_compartment(voxel);
        if (index != no_compartment)
            compartments[index]->solid = true;
    }
    for (const std::unique_ptr<c_vehicle_compartment>& compartment : compartments)
    {
        // A few large panels can enclose the whole grid. A compartment larger than any workbench stays hollow.
        constexpr float max_solid_voxels = 2e6f;
        const float voxel_count = compartment->capacity / 100 / voxel_volume;
        if (!compartment->solid || static_cast<float>(physics_cells.cells.size()) + voxel_count > max_solid_voxels)
            continue;
        for (const c_voxel_run& run : compartment->interior)
            for (int32_t z = run.first_z; !run.is_half && z <= run.last_z; ++z)
                physics_cells.fill_voxel({run.x, run.y, z});
    }
    materials = {};
}

// Walks every closed surface that lies outside of the others. Components don't have to touch, so there may be several.
std::vector<c_voxel_face> c_vehicle_hull::walk_outer_surfaces()
{
    static const uint64_t looking_down = kinds_that_look_down();
    std::vector<c_voxel_face> starts;
    elements.for_each(
        [&](const mm_vec3i& voxel, const element& at)
        {
            for (uint64_t left = at.present & looking_down; left; left &= left - 1)
                starts.push_back({voxel, static_cast<uint32_t>(std::countr_zero(left))});
        });
    // A surface around another one has a lower face than that, and is found first.
    std::ranges::sort(starts, {},
                      [](const c_voxel_face& face) { return std::tuple(face.z, face.x, face.y, face.kind); });

    std::set<c_voxel_run> enclosed;
    const auto is_enclosed = [&](const mm_vec3i& voxel)
    {
        constexpr int16_t beyond = std::numeric_limits<int16_t>::max();
        const auto next = enclosed.upper_bound({static_cast<int16_t>(voxel.x), static_cast<int16_t>(voxel.y),
                                                static_cast<int16_t>(voxel.z), beyond, true});
        if (next == enclosed.begin())
            return false;
        const c_voxel_run& run = *std::prev(next);
        return run.x == voxel.x && run.y == voxel.y && run.last_z >= voxel.z;
    };
    std::vector<c_voxel_face> outer;
    for (const c_voxel_face& start : starts)
    {
        // The second test leaves out the far side of a known surface.
        if (!can_walk(start) || is_enclosed(start.voxel()) ||
            is_enclosed(start.voxel() + voxel_face_kind_mate_offset(start.kind)))
            continue;
        const std::vector<c_voxel_face> surface = walk_surface(start);
        const std::vector<c_voxel_run> volume = enclosed_volume(surface, e_surface_side::back);
        enclosed.insert(volume.begin(), volume.end());
        materials.interior.insert(materials.interior.end(), volume.begin(), volume.end());
        outer.insert(outer.end(), surface.begin(), surface.end());
    }
    std::ranges::sort(materials.interior);
    return outer;
}

void c_vehicle_hull::find_outer_hull()
{
    const std::vector<c_voxel_face> surface = walk_outer_surfaces();
    outer_area = 0;
    for (const c_voxel_face& face : surface)
        outer_area += voxel_face_kind_area(face.kind);
    total_volume = 0;
    for (const c_voxel_run& run : materials.interior)
        total_volume += run.volume();
    const double compact_side =
        voxel_size * std::cbrt(materials.voxels.count() < 3 ? 1.0 : materials.voxels.count() - 2.0);
    reference_area = static_cast<float>(0.9 * 6 * compact_side * compact_side);

    // Large bodies use coarser leaves.
    uint32_t volume_level = c_hull_tree::voxel_level;
    uint32_t face_level = c_hull_tree::voxel_level;
    uint32_t first_face_level = 7;
    mm_vec3i min, max;
    if (materials.voxels.get_bounds(min, max))
    {
        const mm_vec3 size = vec3i_to_vec3(max - min + mm_vec3i{1, 1, 1}) * voxel_size;
        for (float length = std::max({size.x, size.y, size.z}); length > 8; length /= 2)
        {
            --volume_level;
            face_level -= face_level >= 5;
            first_face_level -= first_face_level >= 3;
        }
    }
    volume_tree = c_hull_tree::of_volume(materials.interior, volume_level);
    face_tree = c_hull_tree::of_faces(surface, first_face_level, face_level);

    for (size_t i = 0; i < surface.size(); ++i)
    {
        const mm_vec3d center = vec3d_init_from_vec3(voxel_to_position(surface[i].voxel()));
        const mm_vec3d half_voxel = {voxel_size / 2, voxel_size / 2, voxel_size / 2};
        const mm_aabb box = {center - half_voxel, center + half_voxel};
        bounds = i == 0 ? box : mm_aabb{vec3d_min(bounds.min, box.min), vec3d_max(bounds.max, box.max)};
    }
}

c_voxel_face c_vehicle_hull::wall_of(const c_voxel_face& seed)
{
    return {seed.voxel() - voxel_face_kind_normal(seed.kind), seed.kind};
}

// Finds compartments from unvisited faces that point at empty space inside the outer hull.
void c_vehicle_hull::find_rooms()
{
    std::vector<c_voxel_face> seeds;
    elements.for_each(
        [&](const mm_vec3i& voxel, const element& at)
        {
            for (uint64_t left = at.present & ~at.walked & 0x3F; left; left &= left - 1)
            {
                const uint32_t kind = static_cast<uint32_t>(std::countr_zero(left));
                const mm_vec3i front = voxel + voxel_face_kind_normal(kind);
                if (materials.voxels.find(front))
                    continue;
                const c_voxel_run* run = find_run(materials.interior, front);
                if (run && !run->is_half)
                    seeds.push_back({front, kind});
            }
        });
    std::sort(seeds.begin(), seeds.end());
    std::sort(materials.extra_seeds.begin(), materials.extra_seeds.end());

    // Free-standing objects in a compartment have unvisited faces too, so skip seeds inside a known compartment.
    std::vector<bool> is_known[2] = {std::vector<bool>(seeds.size()), std::vector<bool>(materials.extra_seeds.size())};
    const auto mark_known = [&](const c_vehicle_compartment& room)
    {
        for (const std::vector<c_voxel_face>* list : {&seeds, &materials.extra_seeds})
        {
            for (const c_voxel_run& run : room.interior)
            {
                const c_voxel_face last({run.x, run.y, run.last_z}, voxel_face_kind_count);
                auto seed = std::lower_bound(list->begin(), list->end(), c_voxel_face({run.x, run.y, run.first_z}, 0));
                for (; seed != list->end() && *seed < last; ++seed)
                    is_known[list == &materials.extra_seeds][static_cast<size_t>(seed - list->begin())] = true;
            }
        }
    };
    for (const std::vector<c_voxel_face>* list : {&seeds, &materials.extra_seeds})
        for (size_t i = 0; i < list->size(); ++i)
            if (!is_known[list == &materials.extra_seeds][i] && can_walk(wall_of((*list)[i])))
                mark_known(add_compartment(wall_of((*list)[i])));
}

c_vehicle_compartment& c_vehicle_hull::add_compartment(const c_voxel_face& first)
{
    c_vehicle_compartment& room = *compartments.push_back(std::make_unique<c_vehicle_compartment>());
    room.faces = walk_surface(first);
    room.interior = enclosed_volume(room.faces, e_surface_side::front);
    room.voxel_min = room.voxel_max = first.voxel();
    for (const c_voxel_face& face : room.faces)
    {
        const mm_vec3i voxel = face.voxel();
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            room.voxel_min[axis] = std::min(room.voxel_min[axis], voxel[axis]);
            room.voxel_max[axis] = std::max(room.voxel_max[axis], voxel[axis]);
        }
    }
    double volume = 0;
    mm_vec3d weighted_center;
    for (const c_voxel_run& run : room.interior)
    {
        volume += run.volume();
        weighted_center += mm_vec3d{double(run.x), double(run.y), (run.first_z + run.last_z) / 2.0} * run.volume();
    }
    room.capacity = static_cast<float>(volume * 100);
    if (volume > 0)
        room.centroid = vec3_init_from_vec3d(weighted_center / volume * voxel_size);
    if (!door_elements.empty())
        for (const c_voxel_face& face : room.faces)
            if (has_door_face(face.voxel(), face.kind))
                materials.rooms_behind_doors[face] = &room;
    return room;
}

// Returns the compartment in front of a door face, or null for the outside.
c_vehicle_compartment* c_vehicle_hull::room_in_front_of(c_voxel_face face)
{
    const element* found = elements.find(face.voxel());
    if (found && !(found->present & bit_of(face.kind)))
        face.kind += 6; // the face was split; use its first quarter
    if (can_walk(face))
        return &add_compartment(face);
    const auto room = materials.rooms_behind_doors.find(face);
    return room == materials.rooms_behind_doors.end() ? nullptr : room->second;
}

void c_vehicle_hull::link_door(c_vehicle_door_opening& opening)
{
    const uint32_t kind = face_kind_of(opening);
    if (!is_in_range(opening.voxel) || !door_elements.find(opening.voxel))
        return; // the opening is obstructed
    c_vehicle_door_link& link = *door_links.push_back(std::make_unique<c_vehicle_door_link>());
    link.opening = &opening;
    link.compartment_a = room_in_front_of({opening.voxel, kind});
    link.compartment_b = room_in_front_of({opening.voxel + opening.normal, voxel_face_kind_mate(kind)});
    const mm_vec3 a = vec3i_to_vec3(opening.axis_a) * voxel_size;
    const mm_vec3 b = vec3i_to_vec3(opening.axis_b) * voxel_size;
    for (uint32_t i = 0; i < 4; ++i)
        link.corner[i] = voxel_to_position(opening.voxel) - (a + b) / 2 +
                         a * static_cast<float>(i & 1 ? opening.extent_a + 1 : 0) +
                         b * static_cast<float>(i & 2 ? opening.extent_b + 1 : 0);
    opening.link = &link;
}

void c_vehicle_hull::index_compartments()
{
    compartment_runs.clear();
    for (uint32_t i = 0; i < compartments.count(); ++i)
        for (const c_voxel_run& run : compartments[i]->interior)
            compartment_runs.push_back({run, i});
    std::sort(compartment_runs.begin(), compartment_runs.end(),
              [](const compartment_run& a, const compartment_run& b)
              { return std::tie(a.x, a.y, a.first_z, a.compartment) < std::tie(b.x, b.y, b.first_z, b.compartment); });

    // With an incomplete wall, two compartments can overlap. Trim the later run so that binary search works.
    std::vector<compartment_run> apart;
    for (compartment_run run : compartment_runs)
    {
        if (!apart.empty() && apart.back().x == run.x && apart.back().y == run.y)
            run.first_z = std::max<int16_t>(run.first_z, static_cast<int16_t>(apart.back().last_z + 1));
        if (run.first_z <= run.last_z)
            apart.push_back(run);
    }
    compartment_runs = std::move(apart);
}

uint32_t c_vehicle_hull::find_compartment(const mm_vec3i& voxel) const
{
    const compartment_run* run = find_run(compartment_runs, voxel);
    return run ? run->compartment : no_compartment;
}

bool c_vehicle_hull::has_face(const mm_vec3i& voxel, uint32_t kind) const
{
    const element* found = elements.find(voxel);
    return found && found->present & bit_of(kind);
}

bool c_vehicle_hull::has_door_face(const mm_vec3i& voxel, uint32_t kind) const
{
    const uint64_t* found = door_elements.find(voxel);
    return found && *found & bit_of(kind);
}

bool c_vehicle_hull::is_door_shut(const mm_vec3i& voxel, uint32_t kind) const
{
    const mm_vec3i normal = voxel_face_kind_normal(kind);
    for (const std::unique_ptr<c_vehicle_door_link>& link : door_links)
    {
        const c_vehicle_door_opening& door = *link->opening;
        const bool is_its_front = normal == door.normal && door.has_cell(voxel);
        const bool is_its_back = normal + door.normal == mm_vec3i() && door.has_cell(voxel + normal);
        if ((is_its_front || is_its_back) && !door.open)
            return true;
    }
    return false;
}
