"""The addon that puts land animals on the islands of a new world, and leads herds back that strayed."""

from world.lib.output import write
from world.lib.tile import Random
from world.lib.xml import DECLARATION, element, vector

CREATURE = 12  # component type
FOLDER = "data/missions/default_wildlife"
# Numbers in the table of src/wildlife/creatures/creature_definition.cpp.
BADGER, CHICKEN, COW, DOE, STAG, BEAGLE, FOX, GOAT, HARE, PIG, SHEEP, WILDCAT = 0, 4, 10, 14, 15, 18, 36, 38, 43, 53, 58, 60

SCRIPT = """\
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
%s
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
    if ticks %% INTERVAL ~= 0 or not g_savedata.first then return end
    local id = math.floor(g_savedata.first) + turn
    if last_place then
        local place, exists = server.getObjectPos(id)
        local home = animals[turn + 1].place
        local is_calm = exists and matrix.distance(place, last_place) < RUNNING and not is_player_near(place, 10)
        if exists and not take_out_of_water(id, home, place) and is_calm then lead_back(id, home, place) end
    end
    last_place = nil
    for _ = 1, #animals do
        turn = (turn + 1) %% #animals
        id = math.floor(g_savedata.first) + turn
        if animals[turn + 1].place and not g_savedata.carried[id] and server.getObjectSimulating(id) and
            get_kind(id) == animals[turn + 1].kind and server.getObjectData(id).hp > 0 then
            last_place = server.getObjectPos(id)
            return
        end
    end
end
"""


def choose_spots(ground, count, reach, seed, lowest, highest=1000, is_allowed=lambda x, z: True):
    """Returns random points on dry ground of the given heights."""
    random, spots = Random(seed), []
    for _ in range(10000):
        if len(spots) == count:
            break
        x, z = round(random(-reach, reach), 1), round(random(-reach, reach), 1)
        if lowest <= ground(x, z) <= highest and is_allowed(x, z):
            spots.append((x, round(ground(x, z), 2), z))
    return spots


class Wildlife:
    def __init__(self):
        self.locations = []
        self.herds = []  # rows of the script's table
        self.count = 0

    def add_herds(self, tile, ground, reach, species, homes=()):
        """Puts a herd of each species on the tile's grass, or at its home (x, z). `species` maps them to the herds' sizes."""
        components = []
        for species_id, size in species.items():
            spots = [(x, z) for x, _, z in choose_spots(ground, 1, reach, 100 + species_id, 2.5)]
            for x, z in [dict(homes)[species_id]] if species_id in dict(homes) else spots:
                random = Random(species_id)
                free = ", is_free = true" if species_id == BEAGLE else ""
                self.herds.append(f'    {{tile = "data/tiles/{tile.name}.xml", kind = {species_id}, size = {size}, '
                                  f"x = {x}, y = {round(ground(x, z) + 0.3, 2)}, z = {z}{free}}}")
                for _ in range(size):
                    at = (round(x + random(-5, 5), 1), round(z + random(-5, 5), 1))
                    self.count += 1
                    components.append(element("c", {"id": self.count, "component_type": CREATURE, "creature_type": species_id}, [
                        vector("spawn_local_offset", (at[0], round(ground(*at) + 0.3, 2), at[1]))]))
        attributes = {"id": len(self.locations) + 1, "name": "Animals", "tile": f"data/tiles/{tile.name}.xml",
                      "is_env_mod": True, "env_mod_spawn_num": "0"}
        self.locations.append(element("l", attributes, [element("components", {}, components)]))

    def write(self):
        counters = {"location_id_counter": len(self.locations), "component_id_counter": self.count}
        write(f"{FOLDER}/playlist.xml", DECLARATION + element("playlist", {"name": "Wildlife"}, [
            element("locations", counters, [element("locations", {}, self.locations)])]) + "\n")
        write(f"{FOLDER}/script.lua", SCRIPT % ",\n".join(self.herds))
