"""What players earn. A second island costs $60,000, and players start with $20,000 to $30,000.

Each income is meant to pay for it in one to two hours of one player's work:

| income | one trip | trips an hour | $ an hour | hours for $40,000 |
| --- | --- | --- | --- | --- |
| rescue | one survivor: 10 minutes of waiting, 4 at sea | 4.3 | 30,000 | 1.3 |
| cargo by speedboat | three crates over 4 km at 11 m/s, and back; 3 minutes of loading | 3.9 | 38,000 | 1.0 |
| cargo by workboat | the same at 5 m/s | 2.0 | 20,000 | 2.0 |
| cargo by speedboat and train | three crates over 4 km by sea and 11 km by rail at 16 m/s, and back; 6 minutes of loading | 1.4 | 40,000 | 1.0 |
| iron ore | a truckload of 100 lumps: 60 seconds of driving, 23 of drilling | 43 | 30,000 | 1.3 |
| gold and uranium ore | 400 lumps from 16 km away, by a truck on a ship at 8 m/s, which the map brings back | 1.4 | 50,000 | 0.8 |
| oil of one well | 30,000 liters: 28 minutes of pumping, 9 at sea, 20 for the sale, 3 for the hoses | 1.0 | 24,000 | 1.7 |
| oil of two wells | the same with half the pumping | 1.3 | 31,000 | 1.3 |

The boats' and the train's speeds, the drill's, the well's and the prices are those that tests/server/industry and the
tests of the example vehicles measure; the time for loading and waiting, and the voyage for gold, are estimates. A crate
pays for its distance, also at the stops beyond Harbor Station, which a train reaches. The three rocks with ore around
the boat yard are empty after four minutes of work, and each regains only 12 lumps an hour. A smelted lump of iron pays
almost three times as much, but takes a furnace 10 seconds. Players who type "?rescue" skip the waiting, but are then paid for
the time since the last rescue. Whoever finds a drifting crate earns far less than by a rescue. A fireboat earns nothing
by itself.

In worlds with research, missions also pay a research point for every $1000, which is about 30 an hour. All research
together costs 360 points and takes 26 hours.
"""

BOAT_YARD_COST = 20000
OIL_RIG_COST = 60000
RESCUE_REWARD = 7000
EARLY_RESCUE_REWARD = RESCUE_REWARD * 4 // 14  # for the 4 minutes at sea, without the 10 of waiting
CARGO_CRATES = 3
CARGO_PRICE = 800  # for each crate and kilometer
# Lua, for the scripts of the missions.
PAY_FUNCTION = """\
-- Pays the players, also in research points where components have to be researched. Returns what to tell them.
local function pay(reward)
    local has_research = not server.getGameSettings().unlock_all_components
    local points = has_research and math.ceil(reward / 1000) or 0
    server.setCurrency(server.getCurrency() + reward, server.getResearchPoints() + points)
    return "You have earned $" .. math.floor(reward) .. (has_research and " and " .. points .. " research points." or ".")
end
"""
# It needs the constant SERVER.
CREDIT_FUNCTION = """\
-- Returns for example " Thanks to Ada." with the players at this place, or nothing if only one is playing.
local function give_credit(place)
    local names, count = {}, 0
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= SERVER then
            count = count + 1
            if matrix.distance(server.getPlayerPos(player.id), place) < 20 then table.insert(names, player.name) end
        end
    end
    return count > 1 and #names > 0 and " Thanks to " .. table.concat(names, " and ") .. "." or ""
end
"""
# They need the constant SERVER. Limits count seconds of play, so that they neither end at night nor begin again after a restart.
NOTICE_FUNCTIONS = """\
local CREW_RADIUS = 40 -- meters, half a large ship; closer to crates or a survivor, players may be the ones who bring them

-- Returns the players within this distance of the place, the nearest first.
local function list_players_near(place, max_distance)
    local found = {}
    for _, player in pairs(server.getPlayers()) do
        player.distance = matrix.distance(server.getPlayerPos(player.id), place)
        if player.id ~= SERVER and player.distance < max_distance then table.insert(found, player) end
    end
    table.sort(found, function(a, b) return a.distance < b.distance end)
    return found
end

-- Adds the players around the place to the accounts in `crew`.
local function remember_crew(crew, place, radius)
    for _, player in ipairs(list_players_near(place, radius)) do crew[player.steam_id] = true end
end

-- Returns the players who may be bringing what is at this place, the nearest first: those around it, and of its former `crew` also
-- those within `max_distance`. Others there have nothing to do with it. Returns nobody if `asker` is the nearest.
local function list_crew(crew, place, max_distance, asker)
    local found = {}
    for _, player in ipairs(list_players_near(place, max_distance)) do
        if player.id == asker and not found[1] then return {} end
        local is_crew = player.distance < CREW_RADIUS or crew[player.steam_id]
        if is_crew and player.id ~= asker then table.insert(found, player) end
    end
    return found
end

-- Returns the seconds in which somebody has played. It is called every second with true.
local function get_play_time(is_next_second)
    g_savedata.play_time = g_savedata.play_time or 0 -- a world of an earlier version has none
    if is_next_second and #server.getPlayers() > 1 then g_savedata.play_time = g_savedata.play_time + 1 end
    return g_savedata.play_time
end

local GRACE = 20 -- seconds for those who learn late that others are waiting

-- Tells the players who keep something from others until when they may, and returns the seconds that are left. `notice.last` is the
-- play time at which it ends, and `notice.told` the same by account. It doesn't begin again for players who leave and return, or
-- hand on what they keep.
local function give_notice(notice, players, tell)
    local now, last = get_play_time(), notice.last
    for _, player in ipairs(players) do
        if not notice.told[player.steam_id] then
            notice.told[player.steam_id] = math.max(notice.last, now + GRACE)
            tell(player.id, notice.told[player.steam_id] - now)
        end
        last = math.max(last, notice.told[player.steam_id])
    end
    return math.max(last - now, 0)
end
"""
DESCRIBE_WAY_FUNCTION = """\
-- Returns for example "95 m northeast of ", which the caller completes.
local function describe_way(from, to)
    local x, _, z = matrix.position(from)
    local to_x, _, to_z = matrix.position(to)
    local directions = {"north", "northeast", "east", "southeast", "south", "southwest", "west", "northwest"}
    local direction = directions[math.floor(math.atan(to_x - x, to_z - z) / math.pi * 4 + 0.5) % 8 + 1]
    return math.floor(matrix.distance(from, to)) .. " m " .. direction .. " of "
end
"""
# Lua, too. Players may begin elsewhere (base_island), but the dock and its yard are always here.
YARD_CONSTANT = "local YARD = {x = 0, y = 3, z = 0} -- the middle of the boat yard, in the center of every world\n"
# By material: the ores from 1, then the ingots. Coal and uranium ingots are fuel, and have no price. Iron and aluminium are
# cheap because there are rocks of both around the boat yard. The other ores are on islands 8 to 26 km away.
IRON_ORE, IRON_INGOT = 1, 6
ORE_PRICES = {
    1: 7,     # iron ore
    2: 8,     # aluminium ore
    3: 100,   # gold ore
    4: 80,    # gold-rich dirt
    5: 90,    # uranium ore
    6: 20,    # iron ingot
    7: 35,    # steel ingot, smelted from an iron ingot
    8: 24,    # aluminium ingot
    9: 110,   # impure gold ingot
    10: 130,  # gold ingot
}
# In the order of their prices.
MATERIAL_NAMES = ("iron ore", "aluminium ore", "gold ore", "gold-rich dirt", "uranium ore", "iron ingot", "steel ingot",
                  "aluminium ingot", "impure gold ingot", "gold ingot")

# The program itself has these; the tests compare them.
FOUND_CRATE_LEAST = 1000
FOUND_CRATE_MOST = 2000
CRUDE_OIL_PRICE = 8  # for 10 liters, at the refinery
WELL_OUTPUT = 18  # liters per second of one pumpjack, with strokes of 1 m that take 2.2 seconds each way
