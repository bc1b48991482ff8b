-- Buys ore and ingots at the boat yard. A player who types "?sell" there sells what the hoppers of all vehicles within
-- 100 m hold, except for those that others have bought and in which the player doesn't sit. Also supplies fuel to the islands
-- where vehicles are and hoses to the fuel stations, and charges vehicles at the railway's stops.
local YARD = {x = 0, y = 3, z = 0} -- the middle of the boat yard, in the center of every world
local PRICES = {[1] = 7, [2] = 8, [3] = 100, [4] = 80, [5] = 90, [6] = 20, [7] = 35, [8] = 24, [9] = 110, [10] = 130}
local NAMES = {"iron ore", "aluminium ore", "gold ore", "gold-rich dirt", "uranium ore", "iron ingot", "steel ingot", "aluminium ingot", "impure gold ingot", "gold ingot"}
local REACH = 100
local GOLD_ISLAND = "data/tiles/island_13.xml"
local COAL, DIESEL, JET_FUEL = 100, 5000, 2000 -- what an island starts with
-- Liters a minute for each island, and as much for each player's share; a jet engine at full throttle burns 70. Jet fuel mixes
-- with as much diesel to crude oil, which the refinery buys. So with more than this, free fuel would pay more than cargo.
local JET_FUEL_SUPPLY = 200
local TILE = 1000 -- meters
local STATIONS = {"arctic_island_shipbreaking", "island_33_tile_04", "mega_island_8_0", "mainland_container_depot", "island_harbor_station"}
local STOP_RADIUS = 150 -- meters around a station's middle where vehicles are charged
local HOSE, HOSE_PAUSE = 16, 10 * 60 -- an item, and the ticks until the next one
local HOSE_PLACES = { -- on the dock beside each fuel station, from the island's middle
    {tile = "island12", x = -2.2, y = 2.35, z = -45},
    {tile = "island_36_oil_refinery", x = -2.2, y = 2.35, z = -71},
    {tile = "island_36_oil_refinery", x = -2.2, y = 2.35, z = -79},
    {tile = "island_36_oil_refinery", x = -2.2, y = 2.35, z = -87},
}
local CHARGE, CHARGE_PAUSE = 0.05, 5 * 60 -- what a battery gets each time, and the ticks in between
local PARTS_PER_TICK = 50 -- the batteries or hoppers that one tick handles
local EVERYONE, SERVER = -1, 0 -- as peers

-- vehicles: the loaded ones. buyers: the accounts that have bought vehicles, by vehicle. sale: what a player is selling, or nil,
-- with the hoppers that are still to be emptied, the vehicles whose ore isn't the player's, and the amount of each material that
-- was sold.
g_savedata = {vehicles = {}, buyers = {}}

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
