-- The playlist puts animals on the islands of a new world. This script leads those back that strayed from their herd.
local CREATURE = 72 -- object type
local SERVER = 0 -- as a peer
local MAX_FIRST_ID = 10000 -- the world's creation numbers about 2000 objects
local INTERVAL = 20 -- ticks from one animal to the next
local RANGE = 60 -- meters from the herd's place
local RUNNING = 1 -- meters in an interval. Animals wander 0.4, and run 2 when they are frightened or on their way back
local PAUSE = 2 * 60 * 60 -- ticks until the next attempt of an animal that was held up; doubles each time
local AFLOAT = 0.5 -- meters: an animal below this height swims
local UNSEEN_TURNS, MAX_TURNS = 10, 30 -- in the water until it is put back: 1 and 4 minutes on the first island
local VIEW = 100 -- meters, from a player

-- Tile, creature type, size and place of each herd, in the order of the playlist. Dogs stay where their players leave them.
local HERDS = {
    {tile = "data/tiles/island12.xml", kind = 4, size = 5, x = -25, y = 2.3, z = 12},
    {tile = "data/tiles/island12.xml", kind = 18, size = 1, x = -10, y = 2.3, z = 8, is_free = true},
    {tile = "data/tiles/island12.xml", kind = 58, size = 6, x = -71.2, y = 6.61, z = 111.2},
    {tile = "data/tiles/island12.xml", kind = 38, size = 4, x = 62.8, y = 13.96, z = 119.2},
    {tile = "data/tiles/island12.xml", kind = 43, size = 3, x = -65.0, y = 2.92, z = -1.1},
    {tile = "data/tiles/island12.xml", kind = 14, size = 3, x = 89.3, y = 2.88, z = 87.2},
    {tile = "data/tiles/island11.xml", kind = 43, size = 4, x = 13.6, y = 5.59, z = -52.0},
    {tile = "data/tiles/island11.xml", kind = 38, size = 3, x = -61.1, y = 4.77, z = 0.2},
    {tile = "data/tiles/island_13.xml", kind = 15, size = 2, x = -35.2, y = 43.6, z = 5.6},
    {tile = "data/tiles/island_13.xml", kind = 14, size = 5, x = -109.2, y = 9.3, z = 29.0},
    {tile = "data/tiles/island_13.xml", kind = 36, size = 1, x = 65.3, y = 6.83, z = 100.0},
    {tile = "data/tiles/island_13.xml", kind = 0, size = 2, x = -75.0, y = 19.53, z = 2.2},
    {tile = "data/tiles/island_13.xml", kind = 60, size = 1, x = -108.2, y = 5.7, z = 48.8},
    {tile = "data/tiles/island_15.xml", kind = 10, size = 5, x = -82.0, y = 5.29, z = -30.7},
    {tile = "data/tiles/island_15.xml", kind = 53, size = 4, x = -81.2, y = 6.66, z = -13.1},
    {tile = "data/tiles/island_15.xml", kind = 4, size = 4, x = -82.1, y = 5.51, z = -25.3},
    {tile = "data/tiles/island_15.xml", kind = 36, size = 1, x = 49.0, y = 5.17, z = 75.0},
    {tile = "data/tiles/island_36_oil_refinery.xml", kind = 43, size = 3, x = -75.4, y = 3.15, z = -23.4},
    {tile = "data/tiles/island_36_oil_refinery.xml", kind = 58, size = 4, x = -56.9, y = 2.99, z = 89.0},
    {tile = "data/tiles/island_42_volcano_tile_22.xml", kind = 38, size = 5, x = -291.0, y = 42.38, z = 1.0},
    {tile = "data/tiles/island_42_volcano_tile_22.xml", kind = 43, size = 3, x = -290.8, y = 15.34, z = -214.9}
}

local animals = {} -- the kind of each, and its herd's place, in the order of their ids
local ticks, turn = 0, 0
local last_place -- where the animal whose turn it is was an interval ago
local returning, pauses, next_attempts = {}, {}, {} -- by object id
local turns_afloat = {} -- by object id

-- Returns the type of the creature, false for any other object, or nil.
local function get_kind(id)
    local data = server.getObjectData(id)
    return data and data.object_type == CREATURE and data.creature_type
end

-- The animals of the playlist have consecutive ids in every world. Returns the first, or nil if this world has others.
local function find_first_animal()
    local kinds = {}
    for id = 1, MAX_FIRST_ID + #animals do kinds[id] = get_kind(id) end
    for first = 1, MAX_FIRST_ID do
        local found, has_others = 0, false
        for i, animal in ipairs(animals) do
            local kind = kinds[first + i - 1]
            if kind == animal.kind then found = found + 1 end
            has_others = kind ~= nil and kind ~= animal.kind
            if has_others then break end
        end
        if not has_others and found > #animals / 2 then return first end -- some may have died
    end
end

function onCreate()
    for _, herd in ipairs(HERDS) do
        local tile, exists = server.getTileTransform(matrix.identity(), herd.tile, 200000)
        local place = exists and not herd.is_free and matrix.multiply(tile, matrix.translation(herd.x, herd.y, herd.z))
        for _ = 1, herd.size do table.insert(animals, {kind = herd.kind, place = place}) end
    end
    g_savedata = g_savedata or {}
    g_savedata.first = g_savedata.first or find_first_animal()
    g_savedata.carried = g_savedata.carried or {} -- by object id: players took them along
end

function onCreaturePickup(_, id) g_savedata.carried[id] = true end

local function is_player_near(place, distance)
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= SERVER and matrix.distance(server.getPlayerPos(player.id), place) < distance then return true end
    end
    return false
end

local function lead_back(id, home, place)
    local x, _, z = matrix.position(place)
    local home_x, _, home_z = matrix.position(home)
    local is_far = (x - home_x) ^ 2 + (z - home_z) ^ 2 > RANGE ^ 2
    if returning[id] then -- it has arrived, or something is in its way
        returning[id] = nil
        pauses[id] = is_far and 2 * (pauses[id] or PAUSE / 2) or nil -- one that is shut in pushes against a parked vehicle
        next_attempts[id] = ticks + (pauses[id] or 0)
        server.setCreatureMoveTarget(id, place)
    elseif is_far and ticks >= (next_attempts[id] or 0) then
        returning[id] = true
        server.setCreatureMoveTarget(id, matrix.translation(home_x + math.random(-5, 5), 0, home_z + math.random(-5, 5)))
    end
end

-- Sends an animal ashore that swims, and puts it back if it can't climb the bank. Returns whether it swims.
local function take_out_of_water(id, home, place)
    local _, height = matrix.position(place)
    local is_afloat = height < AFLOAT
    local turns = math.max((turns_afloat[id] or 0) + (is_afloat and 1 or -1), 0) -- waves may lift it for a moment
    turns_afloat[id] = turns
    if not is_afloat then return false end
    local is_seen = is_player_near(place, VIEW) or is_player_near(home, VIEW)
    if turns >= (is_seen and MAX_TURNS or UNSEEN_TURNS) and server.isLocationClear(home, 1, 1, 1) then
        turns_afloat[id] = 0
        server.setObjectPos(id, home)
    end
    returning[id] = true
    server.setCreatureMoveTarget(id, home)
    return true
end

function onTick()
    ticks = ticks + 1
    if ticks % INTERVAL ~= 0 or not g_savedata.first then return end
    local id = math.floor(g_savedata.first) + turn
    if last_place then
        local place, exists = server.getObjectPos(id)
        local home = animals[turn + 1].place
        local is_calm = exists and matrix.distance(place, last_place) < RUNNING and not is_player_near(place, 10)
        if exists and not take_out_of_water(id, home, place) and is_calm then lead_back(id, home, place) end
    end
    last_place = nil
    for _ = 1, #animals do
        turn = (turn + 1) % #animals
        id = math.floor(g_savedata.first) + turn
        if animals[turn + 1].place and not g_savedata.carried[id] and server.getObjectSimulating(id) and
            get_kind(id) == animals[turn + 1].kind and server.getObjectData(id).hp > 0 then
            last_place = server.getObjectPos(id)
            return
        end
    end
end
