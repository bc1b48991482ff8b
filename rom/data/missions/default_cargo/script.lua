-- Crates to carry by boat from the boat yard's dock to Harbor Station, or on by train to a stop that is farther away
-- and pays more, if players choose it with "?farther". The next ones come two minutes after the last one was delivered or
-- lost, or when a player types "?cargo", which also gives up lost ones.
local YARD = {x = 0, y = 3, z = 0} -- the middle of the boat yard, in the center of every world
local CRATES, PRICE = 3, 800 -- the price is for each crate and kilometer
local STOPS = {
    {tile = "island_harbor_station", name = "Harbor Station"},
    {tile = "mega_island_8_0", name = "Southport Station"},
    {tile = "mainland_container_depot", name = "Container Depot"},
}
local DOCK = {x = 40, z = -102} -- of each stop, from its middle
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
local STOP_RADIUS = 150 -- meters around a stop's middle where crates are paid for

-- The first crates wait for a new world's first players.
g_savedata = {countdown = 0, vehicles = {}} -- vehicles: each that has been loaded, by id

-- Pays the players, also in research points where components have to be researched. Returns what to tell them.
local function pay(reward)
    local has_research = not server.getGameSettings().unlock_all_components
    local points = has_research and math.ceil(reward / 1000) or 0
    server.setCurrency(server.getCurrency() + reward, server.getResearchPoints() + points)
    return "You have earned $" .. math.floor(reward) .. (has_research and " and " .. points .. " research points." or ".")
end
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

-- Returns for example "95 m northeast of ", which the caller completes.
local function describe_way(from, to)
    local x, _, z = matrix.position(from)
    local to_x, _, to_z = matrix.position(to)
    local directions = {"north", "northeast", "east", "southeast", "south", "southwest", "west", "northwest"}
    local direction = directions[math.floor(math.atan(to_x - x, to_z - z) / math.pi * 4 + 0.5) % 8 + 1]
    return math.floor(matrix.distance(from, to)) .. " m " .. direction .. " of "
end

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
