#include "tiles/layout/path_graph.h"

#include "foundation/math/random.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"

#include <numbers>
#include <queue>

static constexpr float node_merge_radius = 10;
static constexpr float node_reach = 10000 + node_merge_radius; // from a route's ends to its first and last node

static float get_plane_distance(const mm_vec2& a, const mm_vec2& b)
{
    return std::sqrt(vec2_length_squared(b - a));
}

bool c_path_graph::path_node::has_tag(const mm_string& tag) const
{
    return (is_ocean_path && tag == "ocean_path") || std::find(tags.begin(), tags.end(), tag) != tags.end();
}

uint32_t c_path_graph::find_nearest_node(const mm_vec2& position, float reach) const
{
    mm_ring_queue<mm_quadtree<uint32_t>::item*> found;
    index.query_rect(found, position - mm_vec2{reach, reach}, position + mm_vec2{reach, reach});
    uint32_t nearest = no_node;
    float best = INFINITY;
    for (const auto* item : found)
    {
        if (const float distance = vec2_length_squared(item->min - position); distance < best)
        {
            best = distance;
            nearest = item->payload;
        }
    }
    return nearest;
}

uint32_t c_path_graph::find_node(const mm_vec2& position) const
{
    const uint32_t node = find_nearest_node(position, node_merge_radius);
    return node != no_node && get_plane_distance(nodes[node].position, position) < node_merge_radius ? node : no_node;
}

uint32_t c_path_graph::get_or_create_node(const mm_vec2& position)
{
    if (const uint32_t node = find_node(position); node != no_node)
        return node;
    nodes.push_back({position});
    return index.insert(position, position, static_cast<uint32_t>(nodes.size() - 1))->payload;
}

void c_path_graph::link_nodes(uint32_t a, uint32_t b)
{
    if (a == no_node || b == no_node || a == b)
        return;
    for (const link& known : nodes[a].links)
    {
        if (known.target == b)
            return;
    }
    const float length = get_plane_distance(nodes[a].position, nodes[b].position);
    nodes[a].links.push_back({b, length});
    nodes[b].links.push_back({a, length});
}

void c_path_graph::build(const c_tile_streaming_manager& world)
{
    known_networks.clear();
    add_addon_nodes(world);
    add_ocean_lattice(world);
}

void c_path_graph::add_addon_nodes(const c_tile_streaming_manager& world)
{
    std::vector<uint32_t> node_of;
    for (const c_tile_streaming_manager::addon_node& source : world.addon_nodes)
    {
        node_of.push_back(get_or_create_node(source.pos));
        path_node& node = nodes[node_of.back()];
        node.is_from_addon = true;
        mm_ring_queue<mm_string> tags;
        source.tags.split(",", tags);
        for (const mm_string& tag : tags)
        {
            if (!node.has_tag(tag))
                node.tags.push_back(tag);
        }
    }
    for (uint32_t i = 0; i < node_of.size(); ++i)
    {
        for (const uint32_t other : world.addon_nodes[i].links)
        {
            if (other < node_of.size())
                link_nodes(node_of[i], node_of[other]);
        }
    }
}

void c_path_graph::add_ocean_lattice(const c_tile_streaming_manager& world)
{
    mm_vec2i low, high;
    for (const c_pseudo_data_tile* tile : world.tiles)
    {
        low = {min(low.x, tile->index.x), min(low.y, tile->index.y)};
        high = {max(high.x, tile->index.x), max(high.y, tile->index.y)};
    }
    low -= {1, 1};
    high += {1, 1};

    // Four cells share each corner, so its node is looked up only once.
    const int32_t corners_per_column = high.y - low.y + 2;
    std::vector<uint32_t> corner_nodes(size_t(high.x - low.x + 2) * corners_per_column, no_node);
    const auto get_corner = [&](const mm_vec2i& cell, int32_t right, int32_t up)
    {
        const mm_vec2i corner = cell + mm_vec2i{right, up};
        const mm_vec2 position = mm_vec2{float(corner.x) - 0.5f, float(corner.y) - 0.5f} * float{tile_side};
        if (world.find_tile_at_index({cell.x + 2 * right - 1, cell.y}) &&
            world.find_tile_at_index({cell.x, cell.y + 2 * up - 1}))
            return find_node(position); // no new node where two tiles touch diagonally
        uint32_t& node = corner_nodes[(corner.x - low.x) * corners_per_column + corner.y - low.y];
        if (node == no_node)
        {
            node = get_or_create_node(position);
            nodes[node].is_ocean_path = true;
            nodes[node].links.reserve(8);
        }
        return node;
    };

    for (int32_t x = low.x; x <= high.x; ++x)
    {
        for (int32_t z = low.y; z <= high.y; ++z)
        {
            if (world.find_tile_at_index({x, z}))
                continue;
            const uint32_t c[] = {get_corner({x, z}, 0, 0), get_corner({x, z}, 0, 1), get_corner({x, z}, 1, 0),
                                  get_corner({x, z}, 1, 1)};
            for (const auto& [a, b] : {std::pair(0, 1), {1, 3}, {3, 2}, {2, 0}, {0, 3}, {1, 2}})
                link_nodes(c[a], c[b]);
        }
    }
}

// The length of a route on a grid with diagonals.
static float path_heuristic(const mm_vec2& a, const mm_vec2& b)
{
    const float dx = std::abs(a.x - b.x), dz = std::abs(a.y - b.y);
    return dx + dz + min(dx, dz) * (std::numbers::sqrt2_v<float> - 2);
}

// Varies a route point, so that ships don't all follow the same line. The tag "precision=N" sets the amount in meters.
static mm_vec2 get_jittered_position(const c_path_graph::path_node& node)
{
    constexpr std::string_view key = "precision=";
    float jitter = 40;
    for (const mm_string& tag : node.tags)
    {
        if (tag.view().find(key) != key.npos)
            jitter = finite_or_zero(std::strtof(tag.c_str() + key.size(), nullptr));
    }
    return node.position + mm_vec2{random_range_f32(-1, 1), random_range_f32(-1, 1)} * jitter;
}

const c_path_graph::networks& c_path_graph::get_networks(const mm_ring_queue<mm_string>& required_tags,
                                                         const mm_ring_queue<mm_string>& excluded_tags) const
{
    constexpr size_t max_known_networks = 16;
    for (const networks& known : known_networks)
    {
        if (std::ranges::equal(known.required_tags, required_tags) &&
            std::ranges::equal(known.excluded_tags, excluded_tags))
            return known;
    }
    if (known_networks.size() == max_known_networks)
        known_networks.pop_front();
    networks& found = known_networks.emplace_back();
    found.required_tags.assign(required_tags.begin(), required_tags.end());
    found.excluded_tags.assign(excluded_tags.begin(), excluded_tags.end());

    constexpr uint32_t unvisited = networks::excluded - 1;
    for (const path_node& node : nodes)
    {
        const auto has_tag = [&](const mm_string& tag) { return node.has_tag(tag); };
        const bool is_allowed =
            std::ranges::all_of(found.required_tags, has_tag) && std::ranges::none_of(found.excluded_tags, has_tag);
        found.of_node.push_back(is_allowed ? unvisited : networks::excluded);
    }
    std::vector<uint32_t> unfinished;
    for (uint32_t first = 0; first < nodes.size(); ++first)
    {
        if (found.of_node[first] != unvisited)
            continue;
        found.of_node[first] = found.count;
        unfinished.push_back(first);
        while (!unfinished.empty())
        {
            const uint32_t node = unfinished.back();
            unfinished.pop_back();
            for (const link& step : nodes[node].links)
            {
                if (found.of_node[step.target] == unvisited)
                {
                    found.of_node[step.target] = found.count;
                    unfinished.push_back(step.target);
                }
            }
        }
        ++found.count;
    }
    return found;
}

// Chooses the network that brings the traveler nearest to the target, and its nodes nearest to both places. The way to
// the start counts twice, because nothing guides the traveler there: it may lead across water.
c_path_graph::end_nodes c_path_graph::find_end_nodes(const networks& allowed, const mm_vec2& from,
                                                     const mm_vec2& to) const
{
    struct nearest_node
    {
        uint32_t node = no_node;
        float distance = INFINITY;
    };
    std::vector<nearest_node> starts(allowed.count), goals(allowed.count);
    const auto offer = [&](std::vector<nearest_node>& nearest, uint32_t node, const mm_vec2& position)
    {
        const uint32_t network = allowed.of_node[node];
        const float distance = get_plane_distance(nodes[node].position, position);
        if (network != networks::excluded && distance < nearest[network].distance)
            nearest[network] = {node, distance};
    };
    const auto offer_near = [&](std::vector<nearest_node>& nearest, const mm_vec2& position)
    {
        constexpr mm_vec2 reach = {node_reach, node_reach};
        mm_ring_queue<mm_quadtree<uint32_t>::item*> found;
        index.query_rect(found, position - reach, position + reach);
        for (const auto* item : found)
            offer(nearest, item->payload, position);
    };
    const auto choose = [&]
    {
        end_nodes ends;
        float shortest = INFINITY;
        for (uint32_t i = 0; i < allowed.count; ++i)
        {
            if (const float distance = 2 * starts[i].distance + goals[i].distance; distance < shortest)
            {
                shortest = distance;
                ends = {starts[i].node, goals[i].node};
            }
        }
        return ends;
    };
    offer_near(starts, from);
    offer_near(goals, to);
    if (const end_nodes ends = choose(); ends.start != no_node)
        return ends;
    for (uint32_t i = 0; i < nodes.size(); ++i) // a network may end farther from the target
        offer(goals, i, to);
    return choose();
}

bool c_path_graph::find_route(const mm_vec2& from, const mm_vec2& to, mm_ring_queue<mm_vec2>& route,
                              const mm_ring_queue<mm_string>& required_tags,
                              const mm_ring_queue<mm_string>& excluded_tags) const
{
    constexpr float max_blind_step = 1000;
    constexpr uint32_t max_expansions = 512;

    if (find_nearest_node(from, node_reach) == no_node || find_nearest_node(to, node_reach) == no_node)
    {
        const float distance = get_plane_distance(from, to);
        route.push_back(distance <= max_blind_step ? to : from + (to - from) * (max_blind_step / distance));
        return false;
    }
    const networks& allowed = get_networks(required_tags, excluded_tags);
    const auto [start, goal] = find_end_nodes(allowed, from, to);
    if (start == no_node)
    {
        route.push_back(from);
        return false;
    }
    const mm_vec2& goal_position = nodes[goal].position;
    if (start == goal)
    {
        route.push_front(goal_position);
        return true;
    }
    const auto estimate = [&](uint32_t node) { return path_heuristic(nodes[node].position, goal_position); };

    struct visit
    {
        uint32_t parent = no_node;
        float cost = 0;
        bool is_closed = false;
    };
    std::unordered_map<uint32_t, visit> visits = {{start, {}}};
    using open_entry = std::pair<float, uint32_t>; // estimated total cost, node
    std::priority_queue<open_entry, std::vector<open_entry>, std::greater<>> open;
    open.push({estimate(start), start});
    uint32_t closest = start;

    for (uint32_t expansions = 0; !open.empty() && expansions < max_expansions;)
    {
        const uint32_t current = open.top().second;
        open.pop();
        if (std::exchange(visits[current].is_closed, true)) // a cheaper entry came first
            continue;
        ++expansions;
        for (const link& step : nodes[current].links)
        {
            if (allowed.of_node[step.target] == networks::excluded)
                continue;
            if (step.target == goal)
            {
                route.push_front(goal_position);
                for (uint32_t node = current; node != no_node; node = visits[node].parent)
                    route.push_front(get_jittered_position(nodes[node]));
                return true;
            }
            const float cost = visits[current].cost + step.length;
            const auto [known, is_new] = visits.try_emplace(step.target);
            if (!is_new && (known->second.is_closed || cost >= known->second.cost))
                continue;
            known->second = {current, cost};
            open.push({cost + estimate(step.target), step.target});
            if (estimate(step.target) < estimate(closest))
                closest = step.target;
        }
    }
    for (uint32_t node = closest; node != no_node; node = visits[node].parent)
        route.push_front(nodes[node].position);
    return false;
}
