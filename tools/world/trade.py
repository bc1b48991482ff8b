"""The addons with which players earn money on the water: cargo to deliver, and a buyer of ore."""

from world.islands import FUEL_STATIONS, STATION_X, YARD
from world.lib.economy import (CARGO_CRATES, CARGO_PRICE, CREDIT_FUNCTION, DESCRIBE_WAY_FUNCTION, MATERIAL_NAMES,
                               NOTICE_FUNCTIONS, ORE_PRICES, PAY_FUNCTION, YARD_CONSTANT)
from world.lib.output import write
from world.stations import DOCK, STATIONS

# Where cargo is paid for. Rails connect them. The map's marker shows the first one that the world has.
STOPS = ("island_harbor_station", "mega_island_8_0", "mainland_container_depot")
STOP_RADIUS = 150  # meters around a stop's middle; includes the ships at its dock

CARGO_SCRIPT = f"""\
-- Crates to carry by boat from the boat yard's dock to Harbor Station, or on by train to a stop that is farther away
-- and pays more, if players choose it with "?farther". The next ones come two minutes after the last one was delivered or
-- lost, or when a player types "?cargo", which also gives up lost ones.
{YARD_CONSTANT}local CRATES, PRICE = {CARGO_CRATES}, {CARGO_PRICE} -- the price is for each crate and kilometer
local STOPS = {{
""" + "".join(f'    {{tile = "{tile}", name = "{STATIONS[tile][1]}"}},\n' for tile in STOPS) + """\
}
local DOCK = {x = """ + f"{DOCK[0]}, z = {DOCK[1]}" + """} -- of each stop, from its middle
local CRATE = 38 -- a small one, which a player can carry
local PAUSE = 2 * 60 * 60 -- ticks
local NEXT_CRATES = "New ones come to the boat yard's dock in two minutes."
local CHOICE_DELAY = 10 * 60 -- ticks; until then only the player who chose a stop reads about it, and may go on choosing
local MINUTE = 60 * 60 -- ticks
local NEWS_PAUSE = 3 * MINUTE -- at least, between two messages to the others, however often somebody chooses
local MAX_UNTOUCHED = 60 -- minutes of play; then crates are lost even if they are on a vehicle
local HOLD_TIME = 10 -- minutes in which players take crates on that they have, once others ask for new ones
local HOLD_RADIUS = 200 -- meters that the crates have to get in that time
local EVERYONE, SERVER = -1, 0 -- as peers
local NEAR = 500 -- meters from a player to the crates or the stop in front of them
local ARMS_LENGTH = 5 -- meters between a crate and who carries it, at most, even if they run
local DOCK_RADIUS = 15 -- meters around the crates that wait there
local CRATE_PLACES = 11 -- on the dock, from its inner end to the first mooring post
local BOAT_RADIUS = 8 -- meters around the rescue boat's middle in which crates may be on it
local STORM = 0.7 -- the wind with which waves may reach them
local STOP_RADIUS = """ + str(STOP_RADIUS) + """ -- meters around a stop's middle where crates are paid for

-- The first crates wait for a new world's first players.
g_savedata = {countdown = 0, vehicles = {}} -- vehicles: each that has been loaded, by id

""" + PAY_FUNCTION + CREDIT_FUNCTION + NOTICE_FUNCTIONS + """
local function format_reward(reward)
    return "$" .. math.floor(reward) -- a loaded world's numbers have a decimal point
end

local function show_marker(peer)
    local delivery = g_savedata.delivery
    server.addMapObject(peer, delivery.marker, 0, 0, delivery.x, delivery.z, 0, 0, 0, 0,
        delivery.name and "Cargo to " .. delivery.name or "Cargo", STOP_RADIUS, -- an older save has no name
        format_reward(delivery.reward) .. " for each crate from the boat yard's dock. To throw one aboard, hold the " ..
        'key that releases it for a second. Trains from Harbor Station go to stops that pay more: type "?farther" to choose one. ' ..
        'If crates are lost, type "?cargo" for new ones.')
    if (delivery.chosen or 1) == 1 then -- Boats bring crates only to the first stop.
        server.addMapLabel(peer, delivery.marker, 0, "Dock", delivery.x + DOCK.x, delivery.z + DOCK.z)
    end
end

local function announce_stop(reader)
    local delivery = g_savedata.delivery
    local change = delivery.former_stop and "Instead of " .. delivery.former_stop .. ", " or ""
    server.notify(reader, "Cargo", change .. (delivery.name or "This stop") .. " pays " ..
        format_reward(delivery.reward) .. " for each crate from the boat yard. See your map (M).", 0)
end

-- Earlier versions also let players choose a stop that no rails from the others lead to.
local function is_on_line(stop)
    for _, known in ipairs(STOPS) do
        if known.name == stop.name then return true end
    end
end

-- Boats can land only close to Harbor Station, and trains pass other stops. So no stop takes crates that are for one after it.
local function choose_next_stop(peer, former_stop)
    local delivery = g_savedata.delivery
    local stops = delivery.stops or {delivery} -- an older save has one stop
    repeat
        delivery.chosen = (delivery.chosen or 1) % #stops + 1
    until delivery.chosen == 1 or is_on_line(stops[delivery.chosen])
    local stop = stops[delivery.chosen]
    delivery.name, delivery.x, delivery.y, delivery.z, delivery.reward = stop.name, stop.x, stop.y, stop.z, stop.reward
    delivery.refused_at, delivery.former_stop = nil, former_stop
    server.removeMapID(EVERYONE, delivery.marker)
    show_marker(EVERYONE)
    announce_stop(peer)
    delivery.chooser, delivery.choice_age = peer, 0
end

local function get_dock()
    return matrix.translation(YARD.x + 2.4, YARD.y + 3, YARD.z - 25)
end

-- Returns the accounts of those who have brought the crate on its way.
local function get_crew(crate)
    local delivery = g_savedata.delivery
    delivery.crews = delivery.crews or {} -- an older save has none
    delivery.crews[crate] = delivery.crews[crate] or {}
    return delivery.crews[crate]
end

-- Where crates are loaded, others pass by. Only those who carry them count there.
local function remember_crews()
    for _, crate in ipairs(g_savedata.delivery.crates) do
        local place, exists = server.getObjectPos(crate)
        local is_loading = matrix.distance(place, get_dock()) < 2 * CREW_RADIUS
        if exists and not (g_savedata.delivery.waiting or {})[crate] then
            remember_crew(get_crew(crate), place, is_loading and ARMS_LENGTH or CREW_RADIUS)
        end
    end
end

-- Returns the name of somebody with crates that have left the dock, unless the player `peer` is near them, too.
local function find_player_at_crates(peer)
    local own_place = server.getPlayerPos(peer)
    for _, crate in ipairs(g_savedata.delivery.crates) do
        local place, exists = server.getObjectPos(crate)
        if exists and matrix.distance(place, get_dock()) >= DOCK_RADIUS and matrix.distance(place, own_place) >= NEAR then
            local player = list_crew(get_crew(crate), place, NEAR)[1]
            if player then return player.name end
        end
    end
end

local function announce_choice_to_others()
    local delivery = g_savedata.delivery
    if not delivery.choice_age then return end
    delivery.choice_age = delivery.choice_age + 1
    local now = delivery.ticks or 0
    if delivery.choice_age < CHOICE_DELAY or now < (delivery.next_news or 0) then return end
    delivery.choice_age, delivery.next_news = nil, now + NEWS_PAUSE
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= SERVER and player.id ~= delivery.chooser then announce_stop(player.id) end
    end
end

local function end_delivery()
    server.removeMapID(EVERYONE, g_savedata.delivery.marker)
    g_savedata.stop = g_savedata.delivery.name -- The next crates are for the same one.
    g_savedata.delivery = nil
end

-- Players who bring crates to a stop may have missed that somebody has chosen a farther one.
local function explain_refusal(crate, place, stop)
    local delivery = g_savedata.delivery
    if delivery.refused_at == stop.name then return end
    for _, player in ipairs(list_crew(get_crew(crate), place, NEAR)) do
        delivery.refused_at = stop.name
        server.notify(player.id, "Cargo", "These crates are for " .. delivery.name .. ", not for " .. stop.name ..
            '. Type "?farther" to choose another stop.', 7)
    end
end

local function get_vehicles()
    g_savedata.vehicles = g_savedata.vehicles or {} -- a world of an earlier version has none
    return g_savedata.vehicles
end

function onVehicleLoad(vehicle) get_vehicles()[vehicle] = true end
function onVehicleDespawn(vehicle) get_vehicles()[vehicle] = nil end

-- Crates stay where their carrier leaves the game, for when the player returns.
function onPlayerLeave(account, name, peer)
    local delivery = g_savedata.delivery
    if not delivery then return end
    local player = server.getPlayerPos(peer)
    for _, crate in ipairs(delivery.crates) do
        local place, exists = server.getObjectPos(crate)
        if exists and matrix.distance(place, player) < 5 then
            local x, y, z = matrix.position(place)
            delivery.left = delivery.left or {}
            delivery.left[crate] = {name = name, x = x, y = y, z = z}
        end
    end
end

""" + DESCRIBE_WAY_FUNCTION + """
-- Returns what keeps a crate that no player is near from being lost, or nil.
local function find_keeper(crate, place)
    local _, height = matrix.position(place)
    if height < -10 then return nil end -- sunk
    if matrix.distance(place, get_dock()) < DOCK_RADIUS then return "on the boat yard's dock" end
    local is_ashore = false
    for vehicle in pairs(get_vehicles()) do
        local vehicle_place, exists = server.getVehiclePos(vehicle)
        if exists and matrix.distance(place, vehicle_place) < 40 then -- half a large ship
            local data = server.getVehicleData(vehicle)
            if data.editable then return data.filename == "" and "on or below a vehicle" or 'on or below "' .. data.filename .. '"' end
            if not data.static then return "on or below a vehicle" end
            is_ashore = true -- beside a fixture of an island, such as a rail switch
        end
    end
    local left = (g_savedata.delivery.left or {})[crate]
    if left and matrix.distance(place, matrix.translation(left.x, left.y, left.z)) < 10 then
        return "where " .. left.name .. " left the game"
    end
    return is_ashore and "near the shore" or nil
end

local function get_crate_place(i)
    return matrix.translation(YARD.x + 2.4, YARD.y - 0.6, YARD.z - 22 - 1.5 * i)
end

-- In a storm, waves carry crates off the dock. Those that nobody has taken yet stay in their places.
local function hold_waiting_crates()
    local delivery = g_savedata.delivery
    local is_storm = server.getWeather(get_crate_place(1)).wind >= STORM
    if is_storm then delivery.calm_at = delivery.ticks + MINUTE end -- The waves last longer than the wind.
    for crate, i in pairs(delivery.waiting or {}) do -- an older save has none
        local place, exists = server.getObjectPos(crate)
        local start = get_crate_place(i)
        local distance = matrix.distance(place, start)
        local _, height = matrix.position(place)
        local is_lifted = height > YARD.y - 0.3
        local is_taken = distance > 50 or distance > 1 and delivery.ticks >= (delivery.calm_at or 0)
        for _, player in pairs(server.getPlayers()) do -- The position of one who runs is up to a second old.
            is_taken = is_taken or is_lifted and matrix.distance(server.getPlayerPos(player.id), place) < 4
        end
        if is_taken then
            delivery.waiting[crate] = nil
        elseif exists and distance > 1 and server.isLocationClear(start, 1, 1, 1) then
            server.setObjectPos(crate, start)
        end
    end
end

local function count_untouched_minutes()
    local delivery = g_savedata.delivery
    delivery.ticks = (delivery.ticks or 0) + 1
    if delivery.ticks % MINUTE ~= 0 or #server.getPlayers() < 2 then return end
    delivery.untouched = delivery.untouched or {}
    for _, crate in ipairs(delivery.crates) do
        delivery.untouched[crate] = list_players_near((server.getObjectPos(crate)), NEAR)[1] and 0 or
            (delivery.untouched[crate] or 0) + 1
    end
end

-- Returns since when others have asked for new crates instead of this one: `limit` is the play time at which it is lost, however often
-- it is moved or visited. There is also a `last` if a player had it at the time, until the crate has been taken on.
local function get_notice(crate, place)
    local delivery, now = g_savedata.delivery, get_play_time()
    delivery.notices = delivery.notices or {}
    local notice = delivery.notices[crate] or {limit = now + MAX_UNTOUCHED * 60}
    if notice.last and now < notice.limit and
        matrix.distance(place, matrix.translation(notice.x, notice.y, notice.z)) >= HOLD_RADIUS then
        notice = {limit = notice.limit}
    end
    delivery.notices[crate] = notice
    return notice
end

-- Nobody can take a crate from a player's hands. So that one player can't end all deliveries by holding it, it is lost if it hardly
-- moves after somebody else has asked for new ones. Returns the minutes until then. `readers` has the players who have just read it.
local function count_minutes_left(crate, place, others, readers)
    local notice, holders = get_notice(crate, place), {others[1]}
    if not notice.last then
        notice.x, notice.y, notice.z = matrix.position(place)
        notice.last, notice.told = math.min(get_play_time() + HOLD_TIME * 60, notice.limit), {}
    end
    for i = 2, #others do
        if others[i].distance < CREW_RADIUS then holders[i] = others[i] end
    end
    return math.ceil(give_notice(notice, holders, function(peer, seconds)
        if readers[peer] then return end
        readers[peer] = true
        server.notify(peer, "Cargo", "Another player asks for new crates. Those near you are replaced if they are still here in " ..
            math.ceil(seconds / 60) .. " min.", 7)
    end) / 60)
end

-- Returns where the nearest of the others is, for the player who asked. A crate that they are closest to is theirs.
local function give_up_lost_crates(peer)
    local crates, own_place, readers = g_savedata.delivery.crates, server.getPlayerPos(peer), {}
    local answer, least = nil, math.huge
    for i = #crates, 1, -1 do
        local place, exists = server.getObjectPos(crates[i])
        local is_waiting = (g_savedata.delivery.waiting or {})[crates[i]] ~= nil
        local others = exists and not is_waiting and list_crew(get_crew(crates[i]), place, NEAR, peer) or {}
        local minutes_left = others[1] and count_minutes_left(crates[i], place, others, readers)
        local own_distance = exists and matrix.distance(place, own_place) or math.huge
        local found
        if minutes_left ~= 0 and (others[1] or own_distance < NEAR) then
            local _, height = matrix.position(place)
            local holder = not others[1] and "you" or (own_distance < CREW_RADIUS and "you and " or "") .. others[1].name
            found = "There are still crates to deliver near " .. holder .. ": one is " ..
                describe_way(own_place, place) .. "you" .. (height < -0.3 and ", under water." or ".") ..
                (others[1] and " If it is still there in " .. minutes_left .. ' min, type "?cargo" again.' or "")
        elseif minutes_left == 0 then
            server.despawnObject(crates[i], true)
            table.remove(crates, i)
        else
            local minutes = MAX_UNTOUCHED - ((g_savedata.delivery.untouched or {})[crates[i]] or 0)
            if exists and not is_waiting then
                local notice = get_notice(crates[i], place)
                minutes = math.min(minutes, math.ceil(((notice.last or notice.limit) - get_play_time()) / 60))
            end
            local keeper = exists and minutes > 0 and find_keeper(crates[i], place)
            if keeper then
                found = "There are still crates " .. keeper .. ", " .. describe_way(own_place, place) ..
                    'you. If nobody fetches them, type "?cargo" again in ' .. math.floor(minutes) .. " min."
            else
                server.despawnObject(crates[i], true)
                table.remove(crates, i)
            end
        end
        local distance = found and matrix.distance(own_place, place)
        if found and distance < least then answer, least = found, distance end
    end
    if #crates == 0 then end_delivery() end
    return answer
end

-- Returns the places on the dock for new crates: the first ones where no vehicle would enclose them, as long as there are enough.
local function find_crate_places()
    local found = {}
    for i = 1, CRATE_PLACES do
        local missing = CRATES - #found
        local is_last_chance = CRATE_PLACES - i < missing
        if missing > 0 and (is_last_chance or server.isLocationClear(get_crate_place(i), 1, 1, 1)) then table.insert(found, i) end
    end
    return found
end

local function start_delivery(replaces_lost_crates)
    if g_savedata.delivery then return end
    g_savedata.countdown = PAUSE
    local start = matrix.translation(YARD.x, YARD.y, YARD.z)
    local stops = {}
    for _, stop in ipairs(STOPS) do
        local place, exists = server.getTileTransform(start, "data/tiles/" .. stop.tile .. ".xml", 50000)
        if exists then
            local x, y, z = matrix.position(place)
            table.insert(stops, {name = stop.name, x = x, y = y, z = z, reward = math.floor(matrix.distance(start, place) / 1000 * PRICE)})
        end
    end
    if #stops == 0 then return end -- an older world
    local chosen = 1
    for i, stop in ipairs(stops) do
        if stop.name == g_savedata.stop then chosen = i end
    end
    local stop = stops[chosen]
    local crates, waiting = {}, {}
    for i, place in ipairs(find_crate_places()) do
        crates[i] = server.spawnObject(get_crate_place(place), CRATE)
        waiting[crates[i]] = place
        server.setCharacterTooltip(crates[i], "Crate") -- as the messages call it
    end
    g_savedata.delivery = {marker = server.getMapID(), name = stop.name, x = stop.x, y = stop.y, z = stop.z, reward = stop.reward,
        stops = stops, chosen = chosen, crates = crates, waiting = waiting}
    show_marker(EVERYONE)
    server.notify(EVERYONE, "Cargo", (replaces_lost_crates and "The old crates were lost. New ones for " or "Crates for ") ..
        stop.name .. " are on the boat yard's dock. See your map (M)." ..
        (chosen > 1 and ' To choose another stop, type "?farther".' or ""), 0)
end

function onCustomCommand(message, peer, is_admin, is_auth, command)
    if command == "?help" then
        server.announce("[Cargo]", '"?cargo" replaces lost crates. "?farther" pays more.', peer)
    end
    if command == "?farther" then
        local other = g_savedata.delivery and find_player_at_crates(peer)
        if not g_savedata.delivery then
            server.notify(peer, "Cargo", 'There are no crates yet. To get new ones now, type "?cargo". Then choose their stop.', 7)
        elseif other then
            server.notify(peer, "Cargo", other .. " is near crates for " .. (g_savedata.delivery.name or "their stop") ..
                ". Only players near the crates can choose another stop.", 7)
        else
            choose_next_stop(peer)
        end
    end
    if command ~= "?cargo" then return end
    local had_crates = g_savedata.delivery ~= nil
    local answer = had_crates and give_up_lost_crates(peer)
    if answer then server.notify(peer, "Cargo", answer, 7) end
    start_delivery(had_crates)
end

local new_boat, boat_age -- of the rescue mission, and the ticks since it came
function onSpawnAddonComponent(id, name)
    if name == "Rescue Boat" then new_boat, boat_age = id, 0 end
end

-- A new boat at the dock would enclose the crates that stood on the old one's deck. If that is still there, the new one vanishes.
local function take_crates_off_new_boat()
    if not new_boat then return end
    boat_age = boat_age + 1
    if boat_age < 10 then return end
    local boat, has_stayed = server.getVehiclePos(new_boat)
    new_boat = nil
    for i, crate in ipairs(has_stayed and g_savedata.delivery.crates or {}) do
        local place = server.getObjectPos(crate)
        local x = matrix.position(place)
        if x < YARD.x - 3 and matrix.distance(place, boat) < BOAT_RADIUS then
            server.setObjectPos(crate, get_crate_place(CRATES + i))
        end
    end
end

-- A stop that can't be chosen any more still pays for crates that a boat brings there.
function onCreate()
    local delivery = g_savedata.delivery
    if not delivery or not delivery.stops or is_on_line(delivery) then return end
    choose_next_stop(EVERYONE, delivery.name) -- Players who join later read about it, too.
    delivery.choice_age = nil -- nobody else is left to read it
end

function onPlayerJoin(account, name, peer)
    if not g_savedata.delivery then return end
    show_marker(peer)
    announce_stop(peer)
end

-- Takes all crates that are together, as on one boat, so that one notice is for all of them.
local function take_crates_near(place, stop)
    local crates, count = g_savedata.delivery.crates, 0
    for i = #crates, 1, -1 do
        local crate_place, exists = server.getObjectPos(crates[i])
        if exists and matrix.distance(crate_place, place) < 30 then
            server.despawnObject(crates[i], true)
            table.remove(crates, i)
            count = count + 1
        end
    end
    local rest = #crates == 0 and NEXT_CRATES or #crates .. " left."
    server.notify(EVERYONE, count == 1 and "Crate delivered" or count .. " crates delivered",
        pay(count * stop.reward) .. give_credit(place) .. " " .. rest, 4)
end

function onTick(game_ticks)
    local delivery = g_savedata.delivery
    if not delivery then
        if #server.getPlayers() > 1 then g_savedata.countdown = g_savedata.countdown - 1 end
        if g_savedata.countdown <= 0 then start_delivery(false) end
        return
    end
    announce_choice_to_others()
    count_untouched_minutes()
    if delivery.ticks % 60 == 0 then
        get_play_time(true)
        remember_crews()
    end
    take_crates_off_new_boat()
    if delivery.ticks % 20 == 0 then hold_waiting_crates() end
    for i = #delivery.crates, 1, -1 do
        local place, exists = server.getObjectPos(delivery.crates[i])
        for number, stop in ipairs(delivery.stops or {delivery}) do -- an older save has one stop
            local is_there = exists and matrix.distance(place, matrix.translation(stop.x, stop.y, stop.z)) < STOP_RADIUS
            if is_there and number < (delivery.chosen or 1) then
                explain_refusal(delivery.crates[i], place, stop)
            elseif is_there then
                return take_crates_near(place, stop)
            end
        end
        if not exists then
            table.remove(delivery.crates, i)
            if #delivery.crates == 0 then server.notify(EVERYONE, "Cargo", "The last crate is lost. " .. NEXT_CRATES, 2) end
        end
    end
    if #delivery.crates == 0 then end_delivery() end
end
"""

ORE_SCRIPT = """\
-- Buys ore and ingots at the boat yard. A player who types "?sell" there sells what the hoppers of all vehicles within
-- 100 m hold, except for those that others have bought and in which the player doesn't sit. Also supplies fuel to the islands
-- where vehicles are and hoses to the fuel stations, and charges vehicles at the railway's stops.
""" + YARD_CONSTANT + """local PRICES = {""" + ", ".join(f"[{material}] = {price}" for material, price in ORE_PRICES.items()) + """}
local NAMES = {""" + ", ".join(f'"{name}"' for name in MATERIAL_NAMES) + """}
local REACH = 100
local GOLD_ISLAND = "data/tiles/island_13.xml"
local COAL, DIESEL, JET_FUEL = 100, 5000, 2000 -- what an island starts with
-- Liters a minute for each island, and as much for each player's share; a jet engine at full throttle burns 70. Jet fuel mixes
-- with as much diesel to crude oil, which the refinery buys. So with more than this, free fuel would pay more than cargo.
local JET_FUEL_SUPPLY = 200
local TILE = 1000 -- meters
local STATIONS = {""" + ", ".join(f'"{tile}"' for tile in STATIONS) + """}
local STOP_RADIUS = """ + str(STOP_RADIUS) + """ -- meters around a station's middle where vehicles are charged
local HOSE, HOSE_PAUSE = 16, 10 * 60 -- an item, and the ticks until the next one
local HOSE_PLACES = { -- on the dock beside each fuel station, from the island's middle
""" + "".join(f'    {{tile = "{tile}", x = {STATION_X}, y = {YARD + 0.35}, z = {z + 1}}},\n'
              for tile, stations in FUEL_STATIONS.items() for z, _ in stations) + """\
}
local CHARGE, CHARGE_PAUSE = 0.05, 5 * 60 -- what a battery gets each time, and the ticks in between
local PARTS_PER_TICK = 50 -- the batteries or hoppers that one tick handles
local EVERYONE, SERVER = -1, 0 -- as peers

-- vehicles: the loaded ones. buyers: the accounts that have bought vehicles, by vehicle. sale: what a player is selling, or nil,
-- with the hoppers that are still to be emptied, the vehicles whose ore isn't the player's, and the amount of each material that
-- was sold.
g_savedata = {vehicles = {}, buyers = {}}

""" + CREDIT_FUNCTION + """

local function is_at_yard(place)
    return matrix.distance(place, matrix.translation(YARD.x, YARD.y, YARD.z)) < REACH
end

local function get_vehicles()
    g_savedata.vehicles = g_savedata.vehicles or {} -- a world of an earlier version has none
    return g_savedata.vehicles
end

local function get_buyers()
    g_savedata.buyers = g_savedata.buyers or {} -- a world of an earlier version has none
    return g_savedata.buyers
end

local function get_account(peer)
    for _, player in pairs(server.getPlayers()) do
        if player.id == peer then return player.steam_id end
    end
end

-- Returns where the vehicle's "hoppers" or "batteries" are. Listing thousands of parts takes long, so it is done only once.
local known_parts = {}
local function get_parts(vehicle, kind)
    if not known_parts[vehicle] then
        local data, found = server.getVehicleData(vehicle)
        if not found or not data.components then return {} end -- it isn't loaded
        local parts = {hoppers = {}, batteries = {}}
        for name, places in pairs(parts) do
            for _, part in ipairs(data.components[name]) do
                table.insert(places, {vehicle = vehicle, x = part.pos.x, y = part.pos.y, z = part.pos.z})
            end
        end
        known_parts[vehicle] = parts
    end
    return known_parts[vehicle][kind]
end

-- The fog on the map hides the island until somebody has been there.
local function locate_gold()
    local place, exists = server.getTileTransform(matrix.translation(YARD.x, YARD.y, YARD.z), GOLD_ISLAND, 200000)
    if not exists then return "" end
    local x, _, z = matrix.position(place)
    return string.format(". Gold and uranium are on the island at X %.0f, Y %.0f: build a ship that carries the truck there. " ..
        "Run it onto the beach at full throttle and make the throttle stay, as the helm says, or the ship slides away", x, z)
end

function onPlayerJoin(account, name, peer)
    g_savedata.marker = g_savedata.marker or server.getMapID() -- a world of an earlier version has none
    server.addMapObject(peer, g_savedata.marker, 0, 12, YARD.x + 45, YARD.z + 45, 0, 0, 0, 0, "Ore Buyer", 25,
        'A mining truck drills the colored rocks around the hill to the north. Park it here and type "?sell". A lump of ' ..
        'iron ore (red) pays $' .. PRICES[1] .. ', aluminium ore (gray) $' .. PRICES[2] .. ', an iron ingot $' .. PRICES[6] ..
        ', gold ore $' .. PRICES[3] .. ' and uranium ore (green) $' .. PRICES[5] .. locate_gold() ..
        ". A rock holds 100 lumps and regains one in 5 minutes. The workbench takes the truck back at its full price.")
end

local function supply_fuel(place, jet_fuel_supply)
    local coal, uranium, diesel, jet_fuel = server.getTileInventory(place)
    if coal < COAL or diesel < DIESEL or jet_fuel < JET_FUEL then
        server.setTileInventory(place, math.max(coal, COAL), uranium, math.max(diesel, DIESEL),
            math.max(jet_fuel, math.min(jet_fuel + jet_fuel_supply, JET_FUEL)))
    end
end

local arrivals = {} -- by vehicle that a player has put at a workbench and that isn't loaded yet: the player's account
local jet_fuel_shares = {} -- by account: liters that its arrivals may still add to the stock, if that isn't all

-- Players get their share of jet fuel even if others have emptied the stock.
local function supply_arrival(vehicle)
    local account, place = arrivals[vehicle], (server.getVehiclePos(vehicle))
    local _, _, _, before = server.getTileInventory(place)
    local share = jet_fuel_shares[account] or JET_FUEL
    supply_fuel(place, share)
    local _, _, _, after = server.getTileInventory(place)
    jet_fuel_shares[account] = share - (after - before)
end

local function renew_shares()
    for account, share in pairs(jet_fuel_shares) do
        jet_fuel_shares[account] = share + JET_FUEL_SUPPLY < JET_FUEL and share + JET_FUEL_SUPPLY or nil
    end
end

-- A new vehicle, or one that has returned to its workbench, has just taken its fuel from the island's stock. The next one needs
-- some, too, even if somebody dumps the fuel and returns again and again.
function onVehicleLoad(vehicle)
    get_vehicles()[vehicle] = true
    if arrivals[vehicle] then supply_arrival(vehicle) else supply_fuel(server.getVehiclePos(vehicle), 0) end
    arrivals[vehicle] = nil
end

function onVehicleSpawn(vehicle, peer)
    get_buyers()[vehicle] = get_account(peer)
    arrivals[vehicle] = get_account(peer)
end

function onVehicleTeleport(vehicle, peer) arrivals[vehicle] = get_account(peer) end

function onVehicleUnload(vehicle) get_vehicles()[vehicle], known_parts[vehicle] = nil, nil end

function onVehicleDespawn(vehicle)
    onVehicleUnload(vehicle)
    get_buyers()[vehicle], arrivals[vehicle] = nil, nil
end

-- Returns whether somebody else has bought the vehicle, unless the player sits in it. Its furnace may still need the ore.
local function is_of_others(vehicle, peer)
    local buyer = get_buyers()[vehicle]
    if not buyer or buyer == get_account(peer) then return false end
    local seat, is_seated = server.getCharacterVehicle((server.getPlayerCharacterID(peer)))
    return not is_seated or seat ~= vehicle
end

function onCustomCommand(message, peer, is_admin, is_auth, command)
    if command == "?help" then server.announce("[Ore]", '"?sell" sells the ore of trucks at the boat yard.', peer) end
    if command ~= "?sell" then return end
    if not is_at_yard((server.getPlayerPos(peer))) then
        server.notify(peer, "Ore", "Ore is bought at the boat yard. See your map (M).", 7)
        return
    end
    if g_savedata.sale then
        server.notify(peer, "Ore", "The ore here is already being sold. Try again in a few seconds if yours is left.", 7)
        return
    end
    local hoppers, others = {}, {}
    for vehicle in pairs(get_vehicles()) do
        local place, exists = server.getVehiclePos(vehicle)
        if exists and is_at_yard(place) then
            others[vehicle] = is_of_others(vehicle, peer) or nil
            for _, hopper in ipairs(get_parts(vehicle, "hoppers")) do table.insert(hoppers, hopper) end
        end
    end
    if #hoppers == 0 then
        server.notify(peer, "Ore", "There is no vehicle with a hopper near the boat yard.", 7)
    else
        g_savedata.sale = {hoppers = hoppers, others = others, earned = 0, sold = {}, seller = peer}
    end
end

-- Returns for example "90 iron ore and 6 iron ingots".
local function list_sold(sold)
    local parts = {}
    for material, name in ipairs(NAMES) do
        local amount = math.floor(sold[material] or 0)
        if amount > 0 then table.insert(parts, amount .. " " .. name .. (amount > 1 and name:find("ingot") and "s" or "")) end
    end
    local last = table.remove(parts)
    return #parts > 0 and table.concat(parts, ", ") .. " and " .. last or last
end

-- Returns whether ore was taken out of it.
local function empty_hopper(hopper, sale)
    local data, found = server.getVehicleHopper(hopper.vehicle, hopper.x, hopper.y, hopper.z)
    local is_of_others = sale.others and sale.others[hopper.vehicle] -- a sale of an earlier version has none
    local held_ore = false
    for material, price in pairs(PRICES) do
        local amount = found and data.values[material] or 0
        if amount > 0 and is_of_others then
            sale.has_left_ore = true
        elseif amount > 0 then
            server.setVehicleHopper(hopper.vehicle, hopper.x, hopper.y, hopper.z, 0, material)
            sale.earned = sale.earned + amount * price
            sale.sold[material] = (sale.sold[material] or 0) + amount
            held_ore = true
        end
    end
    return held_ore
end

-- Coupled hoppers share their contents, and what is taken out is gone only after the tick. So a tick ends with the first
-- hopper that held any.
local function continue_sale()
    local sale = g_savedata.sale
    if not sale then return end
    for _ = 1, math.min(#sale.hoppers, PARTS_PER_TICK) do
        if empty_hopper(table.remove(sale.hoppers), sale) then break end
    end
    if #sale.hoppers > 0 then return end
    g_savedata.sale = nil
    if sale.has_left_ore then
        server.notify(sale.seller, "Ore", "The ore in other players' vehicles wasn't sold. To sell it, sit in the vehicle and " ..
            'type "?sell" again, or ask its owner.', 7)
    elseif sale.earned == 0 then
        server.notify(sale.seller, "Ore", "The hoppers near the boat yard hold no ore.", 7)
    end
    if sale.earned == 0 then return end
    server.setCurrency(server.getCurrency() + sale.earned)
    local credit = give_credit((server.getPlayerPos(sale.seller)))
    server.notify(EVERYONE, "Ore",
        "You have earned $" .. math.floor(sale.earned) .. " for " .. list_sold(sale.sold) .. "." .. credit, 4)
end

-- Supplies each island where vehicles are.
local function supply_islands()
    local supplied = {}
    for vehicle in pairs(get_vehicles()) do
        local place, found = server.getVehiclePos(vehicle)
        local x, _, z = matrix.position(place)
        local tile = found and math.floor(x / TILE + 0.5) .. " " .. math.floor(z / TILE + 0.5)
        if tile and not supplied[tile] then
            supplied[tile] = true
            supply_fuel(place, JET_FUEL_SUPPLY)
        end
    end
end

-- Whoever has no hose aboard finds one beside the pump. A hose that somebody has taken is another object, also once they drop it.
local function supply_hoses()
    g_savedata.hoses = g_savedata.hoses or {} -- a world of an earlier version has none
    local yard = matrix.translation(YARD.x, YARD.y, YARD.z)
    for i, place in ipairs(HOSE_PLACES) do
        local island, has_island = server.getTileTransform(yard, "data/tiles/" .. place.tile .. ".xml", 200000)
        local start = matrix.multiply(island, matrix.translation(place.x, place.y, place.z))
        local hose = g_savedata.hoses[i] or 0
        local hose_place, exists = server.getObjectPos(hose)
        if has_island and not exists then
            g_savedata.hoses[i] = server.spawnEquipment(start, HOSE, 0, 0)
        elseif has_island and matrix.distance(hose_place, start) > 5 then
            server.setObjectPos(hose, start) -- It fell into the sea.
        end
    end
end

-- A workbench charges only its own vehicles, and a train or plane may be far from home.
local function find_batteries()
    local yard, found = matrix.translation(YARD.x, YARD.y, YARD.z), {}
    for _, station in ipairs(STATIONS) do
        local stop, has_stop = server.getTileTransform(yard, "data/tiles/" .. station .. ".xml", 200000)
        for vehicle in pairs(has_stop and get_vehicles() or {}) do
            local place, exists = server.getVehiclePos(vehicle)
            if exists and matrix.distance(place, stop) < STOP_RADIUS then
                for _, battery in ipairs(get_parts(vehicle, "batteries")) do table.insert(found, battery) end
            end
        end
    end
    return found
end

local uncharged = {} -- the batteries at stops that wait for their turn
local function charge_batteries()
    for _ = 1, math.min(#uncharged, PARTS_PER_TICK) do
        local place = table.remove(uncharged)
        local battery, found = server.getVehicleBattery(place.vehicle, place.x, place.y, place.z)
        if found and battery.charge < 1 then
            server.setVehicleBattery(place.vehicle, place.x, place.y, place.z, math.min(battery.charge + CHARGE, 1))
        end
    end
end

local ticks = 0
function onTick()
    ticks = ticks + 1
    for vehicle in pairs(arrivals) do supply_arrival(vehicle) end
    if ticks % 3600 == 0 then
        supply_islands()
        renew_shares()
    end
    if ticks % HOSE_PAUSE == 0 then supply_hoses() end
    if ticks % CHARGE_PAUSE == 0 and #uncharged == 0 then uncharged = find_batteries() end
    charge_batteries()
    continue_sale()
end
"""


def make():
    for folder, name, script in (("default_cargo", "Cargo", CARGO_SCRIPT), ("default_resource_trading", "Ore", ORE_SCRIPT)):
        write(f"data/missions/{folder}/playlist.xml", f'<?xml version="1.0" encoding="UTF-8"?>\n<playlist name="{name}"/>\n')
        write(f"data/missions/{folder}/script.lua", script)
