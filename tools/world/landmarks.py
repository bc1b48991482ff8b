"""The default addon: drifting crates at three places on the open sea, islands' names on the map, and beds at the boat yard."""

from world.lib.economy import BOAT_YARD_COST, CRUDE_OIL_PRICE, FOUND_CRATE_LEAST, FOUND_CRATE_MOST, OIL_RIG_COST
from world.lib.output import write
from world.lib.vehicle import Vehicle

BED = 5  # component id

LANDMARKS_SCRIPT = """\
-- Marks the drifting crates on the map until somebody collects them. Counts the visits of each player, and names the
-- islands that aren't for sale, which the map itself doesn't. The fog hides the names until somebody has been there.
-- Marks the islands for sale with their price until somebody buys them, which the map itself does only outside the fog. Also
-- tells players who can't build yet how to get the right, players in the dark what helps, and players who are awake that
-- somebody has gone to bed. Puts beds into the boat yard's house, for players who can't build one.
local EVERYONE, CRATE, LOOT = -1, 2, 24
local PLACES = 3 -- with drifting crates, each a kilometer farther from where players begin
local NIGHTFALL, DAWN = 19, 4 -- o'clock
local BED = "Bed" -- the name of a bed's seat, unless its builder chose another one
local REMINDER_PAUSE = 5 * 60 * 1000 -- milliseconds between two notices about the same player's bed
-- x, z and yaw of the beds in the boat yard's house, along its walls. Worlds of earlier versions have the first one.
local BEDS = {
    {-16.4, 19.5, 0}, {-16.4, 17.1, 0}, {-16.4, 21.9, 0}, {-7.6, 17.1, 0}, {-7.6, 19.5, 0},
    {-13.2, 22.8, math.pi}, {-11.4, 22.8, math.pi}, {-9.6, 22.8, math.pi},
}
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
local HOUSE, CAR, SHIP = 11, 12, 16 -- icons of map objects
-- What the fog doesn't hide. x and z are from the island's middle, apart from the marks of other addons.
local MARKS = {
    island_36_oil_refinery = {icon = SHIP, x = -10, z = -90, name = "Refinery", text = "It pays $""" + str(CRUDE_OIL_PRICE) + """ for 10 liters of " ..
        "crude oil. Connect a tanker's hose to the station at its dock."},
    island_harbor_station = {icon = CAR, x = 0, z = -400, name = "Railway", text = "This line ends at Harbor Station, 400 m to the " ..
        "north. The workbench there is for trains."},
}
local PROPERTIES = {
    {tile = "island12", name = "Boat Yard", cost = """ + str(BOAT_YARD_COST) + """},
    {tile = "oil_rig_playerbase", name = "Oil Rig", cost = """ + str(OIL_RIG_COST) + """},
}

g_savedata = {pieces = 0, visits = {}, crates = {}} -- crates: those that are still there

function onSpawnAddonComponent(id, name, kind)
    if kind == "loot" and name == "Drifting crate" then
        g_savedata.pieces = g_savedata.pieces + 1
        local x, _, z = matrix.position((server.getObjectPos(id)))
        table.insert(g_savedata.crates, {id = id, x = x, z = z, mark = server.getMapID()})
    end
end

local function mark_crates(peer)
    local pay = server.getGameSettings().unlock_all_components and
        "$""" + f"{FOUND_CRATE_LEAST} to ${FOUND_CRATE_MOST}" + """" or "money and research points"
    for _, crate in ipairs(g_savedata.crates) do
        server.addMapObject(peer, crate.mark, 2, 2, crate.x, crate.z, 0, 0, 0, crate.id, "Lost Cargo", 0,
            "Collect this drifting crate to get " .. pay .. " at once. There is no need to bring it anywhere.")
    end
end

-- Returns the islands that nobody has bought yet.
local function get_offers()
    if g_savedata.offers then return g_savedata.offers end
    g_savedata.offers = {}
    local center = matrix.translation(0, 0, 0)
    for _, property in ipairs(PROPERTIES) do
        local place, exists = server.getTileTransform(center, "data/tiles/" .. property.tile .. ".xml", 200000)
        if exists and not server.getTilePurchased(place) then
            local x, _, z = matrix.position(place)
            table.insert(g_savedata.offers, {name = property.name, cost = property.cost, x = x, z = z, mark = server.getMapID()})
        end
    end
    return g_savedata.offers
end

local function mark_offers(peer)
    for _, offer in ipairs(get_offers()) do
        server.addMapObject(peer, offer.mark, 0, HOUSE, offer.x, offer.z, 0, 0, 0, 0, offer.name .. " for Sale", 0,
            "It costs $" .. math.floor(offer.cost) .. ". " .. (offer.name == "Oil Rig" and "Its workbench is for aircraft, not for boats. " or "") ..
            "Players who may use workbenches can buy it there.")
    end
end

-- Worlds of earlier versions get the beds, too, and so do those whose administrator has removed some.
local function keep_beds()
    g_savedata.beds, g_savedata.bed = g_savedata.beds or {g_savedata.bed}, nil
    for i, place in ipairs(BEDS) do
        local _, exists = server.getVehiclePos(g_savedata.beds[i] or 0)
        if not exists then
            local x, z, yaw = table.unpack(place)
            local bed = server.spawnAddonComponent(matrix.multiply(matrix.translation(x, 0, z), matrix.rotationY(yaw)),
                server.getAddonIndex(), 1, 0)
            g_savedata.beds[i] = bed and bed.id
        end
    end
end

-- Other addons may be missing. Their names are those of their playlists.
local function is_installed(addon)
    local _, exists = server.getAddonIndex(addon)
    return exists
end

local function can_build(is_admin, is_auth)
    return (is_admin or is_auth) and server.getGameSettings().vehicle_spawning
end

local ticks = 0

-- Returns what a player has read and done, which a reload of the script keeps.
local function get_notes(peer)
    g_savedata.notes = g_savedata.notes or {} -- a world of an earlier version has none
    g_savedata.notes[peer] = g_savedata.notes[peer] or {}
    return g_savedata.notes[peer]
end

local function forget(peer) if g_savedata.notes then g_savedata.notes[peer] = nil end end

-- New players dress first, and would read only afterwards what they were sent meanwhile. Returns those who have begun to walk.
local function list_players_in_the_world()
    local found = {}
    for _, player in pairs(server.getPlayers()) do
        local notes = get_notes(player.id)
        local x, _, z = matrix.position((server.getPlayerPos(player.id)))
        notes.start = notes.start or {x = x, z = z}
        notes.has_set_out = notes.has_set_out or (x - notes.start.x) ^ 2 + (z - notes.start.z) ^ 2 > 1
        if notes.has_set_out then table.insert(found, player) end
    end
    return found
end

-- Players read whether they can build when they begin, unless they always could, and whenever that changes.
local function advise_on_the_right_to_build(players)
    if not server.getGameSettings().vehicle_spawning then return end
    for _, player in ipairs(players) do
        local notes, is_allowed = get_notes(player.id), player.admin or player.auth
        if player.id ~= 0 and notes.is_allowed ~= is_allowed then
            server.notify(player.id, "Workbench", is_allowed and
                "You can build now. Use a workbench to design a vehicle, or to load an example." or
                'You can build once an administrator has allowed it. Press Enter and type "?help".', 7)
        end
        notes.is_allowed = is_allowed
    end
end

-- Players who join during the night or get the right to build then read it, too.
local function advise_players_in_the_dark(players)
    for _, player in ipairs(players) do
        local notes = get_notes(player.id)
        if can_build(player.admin, player.auth) then
            if not notes.is_builder_advised then
                server.notify(player.id, "Nightfall", 'The night passes quickly while all players sleep in beds. The boat ' ..
                    "yard's house has " .. #BEDS .. ' of them. To build one, search the parts for "bed". For a light to ' ..
                    'carry, search for "flashlight".', 7)
            end
            notes.is_builder_advised = true
        elseif player.id ~= 0 and not notes.is_guest_advised then
            notes.is_guest_advised = true
            server.notify(player.id, "Night", "The night passes quickly while all players sleep in beds. The boat yard's " ..
                "house has " .. #BEDS .. " of them. Lamps mark the yard and its dock." ..
                (is_installed("Rescue") and " At the helm of the rescue boat, the key 1 switches on the lights." or ""), 7)
        end
    end
end

function onTick()
    ticks = ticks + 1
    if ticks % 3600 == 0 then keep_beds() end
    if ticks % 60 ~= 0 then return end
    local players, hour = list_players_in_the_world(), server.getTime().hour
    advise_on_the_right_to_build(players)
    if hour >= NIGHTFALL or hour < DAWN then advise_players_in_the_dark(players) end
    local crates = g_savedata.crates
    for i = #crates, 1, -1 do
        local _, exists = server.getObjectPos(crates[i].id)
        if not exists then server.removeMapID(EVERYONE, table.remove(crates, i).mark) end
    end
    local offers = get_offers()
    for i = #offers, 1, -1 do
        if server.getTilePurchased(matrix.translation(offers[i].x, 0, offers[i].z)) then
            server.removeMapID(EVERYONE, table.remove(offers, i).mark)
        end
    end
end

local function add_crate(place)
    onSpawnAddonComponent((server.spawnObject(place, LOOT)), "Drifting crate", "loot")
end

-- Those of the earliest versions have no name and stay.
local function replace_old_crates()
    for id = 1, g_savedata.crates[1] and g_savedata.crates[1].id or 0 do
        local data = server.getObjectData(id)
        if data and data.object_type == CRATE and data.name == "Drifting crate" then
            add_crate((server.getObjectPos(id)))
            server.despawnObject(id, true)
        end
    end
end

-- Players begin with boats that make 5 to 11 m/s, so no place is more than a few minutes away.
local function place_crates()
    local start = server.getStartTile()
    for kilometer = 1, PLACES do
        local place, exists = server.getOceanTransform(matrix.translation(start.x, start.y, start.z), kilometer * 1000,
            (kilometer + 1) * 1000 - 1)
        if exists then server.spawnAddonLocation(place, server.getAddonIndex(), 0) end
    end
end

function onCreate(is_world_create)
    if is_world_create then place_crates() end
    keep_beds()
    if not g_savedata.crates then -- In a world of an earlier version, the crates are worth nothing.
        g_savedata.crates = {}
        for _, place in ipairs(server.getZones("landmark,cargo")) do
            server.spawnAddonComponent(place.transform, server.getAddonIndex(), 0, 0) -- takes the old mark off the map
            add_crate(place.transform)
        end
        replace_old_crates()
    end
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
            local charges = island.icon == STATION and is_installed("Ore") and " (charges vehicles)" or ""
            server.addMapLabel(peer, g_savedata.names, island.icon, island.name .. charges, x, z)
            local mark = MARKS[island.tile]
            if mark then
                server.addMapObject(peer, g_savedata.names, 0, mark.icon, x + mark.x, z + mark.z, 0, 0, 0, 0, mark.name, 0, mark.text)
            end
        end
    end
end

function onPlayerSit(peer, vehicle, seat_name)
    if seat_name ~= BED then return end
    local notes = get_notes(peer)
    notes.is_asleep = true
    notes.is_builder_advised, notes.is_guest_advised = true, true -- They know what helps in the dark.
    local now = server.getTimeMillisec()
    if notes.bedtime and now - notes.bedtime < REMINDER_PAUSE then return end
    notes.bedtime = now
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= 0 and not get_notes(player.id).is_asleep then
            server.notify(player.id, "Sleep", (server.getPlayerName(peer)) ..
                " is in bed. Time passes faster while all players sleep.", 7)
        end
    end
end

function onPlayerUnsit(peer) get_notes(peer).is_asleep = nil end

function onPlayerLeave(account, name, peer) forget(peer) end

-- The fog on the map hides oil deposits until somebody has been there.
function onCustomCommand(message, peer, is_admin, is_auth, command)
    if command ~= "?help" then return end
    local own = server.getPlayerPos(peer)
    local refinery, exists = server.getTileTransform(own, "data/tiles/" .. ISLANDS[1].tile .. ".xml", 200000)
    local x, _, z = matrix.position(own)
    local nearest, least
    for _, deposit in pairs(server.getOilDeposits()) do
        local distance = (deposit.x - x) ^ 2 + (deposit.z - z) ^ 2
        if deposit.oil > 0 and (not least or distance < least) then nearest, least = deposit, distance end
    end
    if not exists or not nearest then return end
    local buyer_x, _, buyer_z = matrix.position(refinery)
    local advice = can_build(is_admin, is_auth) and ' For a well, search the parts for "oil rig".' or ""
    server.announce("[Oil]", string.format("The refinery at X %.0f, Y %.0f on your map buys oil. The nearest deposit is at " ..
        "X %.0f, Y %.0f.", buyer_x, buyer_z, nearest.x, nearest.z) .. advice, peer)
end

function onPlayerJoin(account, name, peer, is_admin, is_auth)
    forget(peer) -- Before a restart, another player may have had this number.
    name_islands(peer)
    mark_offers(peer)
    mark_crates(peer)
    get_notes(peer).is_allowed = is_admin or is_auth or nil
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

    zone = 'name="landmark,cargo" display_name="Lost cargo" zone_type="1" zone_radius="40"'
    crate = 'component_type="6" display_name="Drifting crate"'
    components = [component(1, zone, 0, 0, 40)]
    components += [component(2 + i, crate, x, z, 0.5) for i, (x, z) in enumerate([(-12, 5), (3, -9), (17, 14)])]
    playlist = ('<?xml version="1.0" encoding="UTF-8"?>\n'
                '<playlist name="Landmarks">\n'
                f'\t<locations location_id_counter="2" component_id_counter="{BED}">\n'
                '\t\t<locations>\n'
                '\t\t\t<l id="1" name="Lost cargo">\n'
                f'\t\t\t\t<components>\n{"".join(components)}\t\t\t\t</components>\n'
                '\t\t\t</l>\n'
                '\t\t\t<l id="2" name="House bed" tile="data/tiles/island12.xml">\n'
                '\t\t\t\t<components>\n'
                f'\t\t\t\t\t<c id="{BED}" component_type="3" display_name="House bed" vehicle_is_static="true" '
                'vehicle_is_invulnerable="true">\n'
                '\t\t\t\t\t\t<spawn_local_offset y="2.16"/>\n'
                '\t\t\t\t\t\t<spawn_bounds><min x="-0.4" y="-0.2" z="-0.9"/><max x="0.4" y="0.5" z="1.2"/></spawn_bounds>\n'
                '\t\t\t\t\t</c>\n'
                '\t\t\t\t</components>\n'
                '\t\t\t</l>\n\t\t</locations>\n\t</locations>\n</playlist>\n')
    write("data/missions/default_landmarks/playlist.xml", playlist.encode())
    write("data/missions/default_landmarks/script.lua", LANDMARKS_SCRIPT.encode())
    bed = Vehicle()
    bed.fill([(x, 0, z) for x in (-1, 1) for z in (-3, 4)], color="6B4A2F")
    bed.add("seat_bed", (0, 1, 0), bc="6B4A2F", bc2="2F5D8A")
    write(f"data/missions/default_landmarks/vehicle_{BED}.xml", bed.to_text())
