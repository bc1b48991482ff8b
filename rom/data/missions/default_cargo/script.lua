-- Crates to carry by boat from the start island's dock to Harbor Station, or on by train to a stop that is farther away
-- and pays more, if players choose it with "?farther". The next ones come two minutes after the last one was delivered or
-- lost, or when a player types "?cargo", which also gives up those that nobody is near.
local CRATES, PRICE = 3, 800 -- the price is for each crate and kilometer
local STOPS = {
    {tile = "island_harbor_station", name = "Harbor Station"},
    {tile = "mega_island_8_0", name = "Southport Station"},
    {tile = "mainland_container_depot", name = "Container Depot"},
    {tile = "island_33_tile_04", name = "Long Bay Station"},
}
local CRATE = 38 -- a small one, which a player can carry
local PAUSE = 2 * 60 * 60 -- ticks
local CHOICE_DELAY = 10 * 60 -- ticks; until then only the player who chose a stop reads about it, and may go on choosing
local EVERYONE, SERVER = -1, 0 -- as peers

g_savedata = {countdown = 0} -- the first crates wait for a new world's first players

-- Pays the players, also in research points where components have to be researched. Returns what to tell them.
local function pay(reward)
    local has_research = not server.getGameSettings().unlock_all_components
    local points = has_research and math.ceil(reward / 1000) or 0
    server.setCurrency(server.getCurrency() + reward, server.getResearchPoints() + points)
    return "You have earned $" .. math.floor(reward) .. (has_research and " and " .. points .. " research points." or ".")
end

local function format_reward(reward)
    return "$" .. math.floor(reward) -- a loaded world's numbers have a decimal point
end

local function show_marker(peer)
    local delivery = g_savedata.delivery
    server.addMapObject(peer, delivery.marker, 0, 0, delivery.x, delivery.z, 0, 0, 0, 0, "Cargo", 100,
        format_reward(delivery.reward) .. " for each crate from the start island's dock. Stops farther along the railway " ..
        'pay more: type "?farther" to choose one. If crates are lost, type "?cargo" for new ones.')
end

local function announce_stop(reader)
    local delivery = g_savedata.delivery
    server.notify(reader, "Cargo", (delivery.name or "This stop") .. " pays " ..
        format_reward(delivery.reward) .. " for each crate from the dock. See your map (M).", 0)
end

-- Boats can land only close to Harbor Station, and trains pass other stops. So no stop takes crates that are for one after it.
local function choose_next_stop(peer)
    local delivery = g_savedata.delivery
    local stops = delivery.stops or {delivery} -- an older save has one stop
    delivery.chosen = (delivery.chosen or 1) % #stops + 1
    local stop = stops[delivery.chosen]
    delivery.name, delivery.x, delivery.y, delivery.z, delivery.reward = stop.name, stop.x, stop.y, stop.z, stop.reward
    server.removeMapID(EVERYONE, delivery.marker)
    show_marker(EVERYONE)
    announce_stop(peer)
    delivery.chooser, delivery.choice_age = peer, 0
end

local function announce_choice_to_others()
    local delivery = g_savedata.delivery
    if not delivery.choice_age then return end
    delivery.choice_age = delivery.choice_age + 1
    if delivery.choice_age < CHOICE_DELAY then return end
    delivery.choice_age = nil
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= SERVER and player.id ~= delivery.chooser then announce_stop(player.id) end
    end
end

local function end_delivery()
    server.removeMapID(EVERYONE, g_savedata.delivery.marker)
    g_savedata.delivery = nil
end

local function is_player_near(place)
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= SERVER and matrix.distance(server.getPlayerPos(player.id), place) < 500 then return true end
    end
    return false
end

local function give_up_lost_crates()
    local crates = g_savedata.delivery.crates
    for i = #crates, 1, -1 do
        local place, exists = server.getObjectPos(crates[i])
        if not exists or not is_player_near(place) then
            server.despawnObject(crates[i], true)
            table.remove(crates, i)
        end
    end
    if #crates == 0 then end_delivery() end
end

-- A player who replaces lost crates could otherwise fill everybody's screen with notes.
local function start_delivery(reader)
    if g_savedata.delivery then return end
    g_savedata.countdown = PAUSE
    local yard = server.getStartTile()
    local start = matrix.translation(yard.x, yard.y, yard.z)
    local stops = {}
    for _, stop in ipairs(STOPS) do
        local place, exists = server.getTileTransform(start, "data/tiles/" .. stop.tile .. ".xml", 50000)
        if exists then
            local x, y, z = matrix.position(place)
            table.insert(stops, {name = stop.name, x = x, y = y, z = z, reward = math.floor(matrix.distance(start, place) / 1000 * PRICE)})
        end
    end
    local first = stops[1]
    if not first then return end -- an older world
    local crates = {}
    for i = 1, CRATES do
        crates[i] = server.spawnObject(matrix.translation(yard.x + 2.4, yard.y + 3, yard.z - 22 - 1.5 * i), CRATE)
    end
    g_savedata.delivery = {marker = server.getMapID(), name = first.name, x = first.x, y = first.y, z = first.z, reward = first.reward,
        stops = stops, crates = crates}
    show_marker(EVERYONE)
    server.notify(reader, "Cargo", "Crates for " .. first.name .. " are on the dock. See your map (M).", 0)
end

function onCustomCommand(message, peer, is_admin, is_auth, command)
    if command == "?help" then
        server.announce("Cargo", '"?cargo" replaces lost crates. "?farther" chooses a stop that pays more.', peer)
    end
    if command == "?farther" and g_savedata.delivery then choose_next_stop(peer) end
    if command ~= "?cargo" then return end
    local reader = g_savedata.delivery and peer or EVERYONE
    if g_savedata.delivery then give_up_lost_crates() end
    if g_savedata.delivery then
        server.notify(peer, "Cargo", "There are still crates to deliver near you or another player.", 7)
    end
    start_delivery(reader)
end

function onPlayerJoin(account, name, peer)
    if not g_savedata.delivery then return end
    show_marker(peer)
    announce_stop(peer)
end

function onTick(game_ticks)
    local delivery = g_savedata.delivery
    if not delivery then
        if #server.getPlayers() > 1 then g_savedata.countdown = g_savedata.countdown - 1 end
        if g_savedata.countdown <= 0 then start_delivery(EVERYONE) end
        return
    end
    announce_choice_to_others()
    for i = #delivery.crates, 1, -1 do
        local place, exists = server.getObjectPos(delivery.crates[i])
        for number, stop in ipairs(delivery.stops or {delivery}) do -- an older save has one stop
            if exists and number >= (delivery.chosen or 1) and
                matrix.distance(place, matrix.translation(stop.x, stop.y, stop.z)) < 150 then
                server.despawnObject(delivery.crates[i], true)
                server.notify(EVERYONE, "Crate delivered", pay(stop.reward), 4)
                exists = false
            end
        end
        if not exists then table.remove(delivery.crates, i) end
    end
    if #delivery.crates == 0 then end_delivery() end
end
