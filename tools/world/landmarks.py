"""The default addon: three zones on the open sea, shown on the map, each with a few drifting crates, and islands' names."""

from world.lib.output import write

LANDMARKS_SCRIPT = """\
-- Counts the drifting crates and the visits of each player, and names the islands that aren't for sale, which the map
-- itself doesn't. The fog hides the names until somebody has been there. Also tells players who can't build yet how to
-- get the right.
local INDUSTRY, STATION, LIGHTHOUSE = 7, 11, 12 -- icons
local ISLANDS = {
    {tile = "island_36_oil_refinery", icon = INDUSTRY, name = "Refinery (buys crude oil)"},
    {tile = "island_15", icon = LIGHTHOUSE, name = "Gull Light"},
    {tile = "island_harbor_station", icon = STATION, name = "Harbor Station"},
    {tile = "mega_island_8_0", icon = STATION, name = "Southport Station"},
    {tile = "mainland_container_depot", icon = STATION, name = "Container Depot"},
    {tile = "island_33_tile_04", icon = STATION, name = "Long Bay Station"},
    {tile = "arctic_island_shipbreaking", icon = STATION, name = "North Junction"},
}

g_savedata = {pieces = 0, visits = {}}

function onSpawnAddonComponent(id, name, kind)
    if kind == "object" and name == "Drifting crate" then
        g_savedata.pieces = g_savedata.pieces + 1
    end
end

function onCreate(is_world_create)
    if is_world_create then debug.log(string.format("%d drifting crates can be found at sea.", g_savedata.pieces)) end
end

local function name_islands(peer)
    g_savedata.names = g_savedata.names or server.getMapID() -- a world of an earlier version has none
    local yard = server.getStartTile()
    local start = matrix.translation(yard.x, yard.y, yard.z)
    for _, island in ipairs(ISLANDS) do
        local place, exists = server.getTileTransform(start, "data/tiles/" .. island.tile .. ".xml", 200000)
        if exists then
            local x, _, z = matrix.position(place)
            server.addMapLabel(peer, g_savedata.names, island.icon, island.name, x, z)
        end
    end
end

function onPlayerJoin(account, name, peer, is_admin, is_auth)
    name_islands(peer)
    if peer ~= 0 and not is_admin and not is_auth and server.getGameSettings().vehicle_spawning then
        server.notify(peer, "Workbench", 'An administrator must allow you to build. Press Enter and type "?help".', 7)
    end
    g_savedata.visits[account] = (g_savedata.visits[account] or 0) + 1
    debug.log(string.format("Visit %d of %s.", g_savedata.visits[account], name))
end
"""


def make():
    def component(number, attributes, x, z, half_size):
        corner = lambda name, value: f'<{name} x="{value}" y="{value}" z="{value}"/>'
        return (f'\t\t\t\t\t<c id="{number}" {attributes}>\n'
                f'\t\t\t\t\t\t<spawn_local_offset x="{x}" z="{z}"/>\n'
                f'\t\t\t\t\t\t<spawn_bounds>{corner("min", -half_size)}{corner("max", half_size)}</spawn_bounds>\n'
                '\t\t\t\t\t</c>\n')

    zone = 'name="landmark,cargo" display_name="Lost cargo" show_zone_on_map="true" zone_type="1" zone_radius="40"'
    crate = 'component_type="1" dynamic_object_type="2" display_name="Drifting crate"'
    components = [component(1, zone, 0, 0, 40)]
    components += [component(2 + i, crate, x, z, 0.5) for i, (x, z) in enumerate([(-12, 5), (3, -9), (17, 14)])]
    playlist = ('<?xml version="1.0" encoding="UTF-8"?>\n'
                '<playlist name="Landmarks">\n'
                f'\t<locations location_id_counter="1" component_id_counter="{len(components)}">\n'
                '\t\t<locations>\n'
                '\t\t\t<l id="1" name="Lost cargo" is_env_mod="true" env_mod_spawn_num="3">\n'
                f'\t\t\t\t<components>\n{"".join(components)}\t\t\t\t</components>\n'
                '\t\t\t</l>\n\t\t</locations>\n\t</locations>\n</playlist>\n')
    write("data/missions/default_landmarks/playlist.xml", playlist.encode())
    write("data/missions/default_landmarks/script.lua", LANDMARKS_SCRIPT.encode())
