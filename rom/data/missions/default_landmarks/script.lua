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
