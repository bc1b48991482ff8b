-- A delivery business. "?job" puts a crate beside the player, who brings it to a harbor and is paid there.
-- "?jobs" lists the open jobs, "?drop NUMBER" gives one up, and an administrator's "?fee PERCENT" sets the share.

g_savedata = {jobs = {}, last_job = 0, accounts = {}, fee = 10}

local harbors = {
    {name = "Northern Light", x = 0, z = 600},
    {name = "Eastern Pier", x = 600, z = 0},
    {name = "Gull Rock", x = -450, z = -450},
}
local goods = {"tinned fish", "rope and tar", "lamp oil", "machine parts", "mail", "salt", "seed potatoes"}
local crate_type = 2
local pay_per_meter = 3
local arrival_distance = 25
local ticks = 0
local names = {} -- by account, of the players who are here

local function tell(peer, text)
    server.announce("Harbor office", text, peer)
end

local function get_harbor(job)
    return harbors[job.harbor]
end

-- The crate's description is long, and the same for all crates of one kind.
local function describe(job)
    return string.format("Job %d: %s for %s. Please keep it dry, keep it upright, and hand it to the harbor master.",
        job.number, job.goods, get_harbor(job).name)
end

local function show(job, peer)
    server.setPopup(peer, job.popup, "", true, job.goods .. "\nto " .. get_harbor(job).name, 0, 1, 0, 60, 0, job.crate)
    server.addMapObject(peer, job.popup, 0, 1, get_harbor(job).x, get_harbor(job).z, 0, 0, 0, 0, get_harbor(job).name,
        arrival_distance, describe(job))
end

local function hide(job)
    server.removePopup(-1, job.popup)
    server.removeMapObject(-1, job.popup)
end

local function get_account(account)
    local entry = g_savedata.accounts[account]
    if not entry then
        entry = {earned = 0, done = 0}
        g_savedata.accounts[account] = entry
    end
    return entry
end

local function start_job(peer, account)
    local place, ok = server.getPlayerPos(peer)
    if not ok then
        return tell(peer, "We can't see you. Please come back later.")
    end
    local number = g_savedata.last_job + 1
    local crate, is_placed = server.spawnObject(matrix.multiply(place, matrix.translation(0, 2, 3)), crate_type)
    if not is_placed then
        return tell(peer, "We have no crates left.")
    end
    g_savedata.last_job = number
    local harbor = (number - 1) % #harbors + 1
    local job = {
        number = number,
        account = account,
        goods = goods[(number - 1) % #goods + 1],
        harbor = harbor,
        crate = crate,
        popup = server.getMapID(),
        pay = math.floor(pay_per_meter * matrix.distance(place, matrix.translation(harbors[harbor].x, 0, harbors[harbor].z))),
    }
    job.text = describe(job)
    g_savedata.jobs[number] = job
    show(job, -1)
    tell(peer, job.text .. " It pays $" .. job.pay .. ".")
end

local function finish(job)
    local fee = math.floor(job.pay * g_savedata.fee / 100)
    local entry = get_account(job.account)
    entry.earned = entry.earned + job.pay - fee
    entry.done = entry.done + 1
    server.setCurrency(server.getCurrency() + math.floor(job.pay - fee))
    hide(job)
    server.despawnObject(job.crate, true)
    g_savedata.jobs[job.number] = nil
    tell(-1, (names[job.account] or "Somebody") .. " has delivered " .. job.goods .. " to " .. get_harbor(job).name .. ".")
end

local function list_jobs(peer)
    local count = 0
    for _, job in pairs(g_savedata.jobs) do
        count = count + 1
        tell(peer, job.text)
    end
    tell(peer, count .. " open jobs")
end

function onCreate(is_new_world)
    for _, player in pairs(server.getPlayers()) do
        names[tostring(player.steam_id)] = player.name
    end
    -- Popups and marks are not there any more after a restart, and their numbers may be taken.
    for _, job in pairs(g_savedata.jobs) do
        job.popup = server.getMapID()
        show(job, -1)
    end
end

function onDestroy()
    for _, job in pairs(g_savedata.jobs) do
        hide(job)
    end
end

function onPlayerJoin(account, name, peer)
    names[tostring(account)] = name
    for _, job in pairs(g_savedata.jobs) do
        show(job, peer)
    end
    local entry = g_savedata.accounts[tostring(account)]
    if entry then
        tell(peer, string.format("Welcome back, %s. You have made %d deliveries.", name, math.floor(entry.done)))
    end
end

function onCustomCommand(message, peer, is_admin, is_auth, command, argument)
    local account
    for _, player in pairs(server.getPlayers()) do
        if player.id == peer then
            account = tostring(player.steam_id)
        end
    end
    if command == "?job" and account then
        start_job(peer, account)
    elseif command == "?jobs" then
        list_jobs(peer)
    elseif command == "?drop" then
        local job = g_savedata.jobs[math.tointeger(tonumber(argument)) or 0]
        if job and job.account == account then
            hide(job)
            server.despawnObject(job.crate, true)
            g_savedata.jobs[job.number] = nil
        end
    elseif command == "?fee" and is_admin then
        g_savedata.fee = math.max(0, math.min(100, tonumber(argument) or g_savedata.fee))
    end
end

function onTick()
    ticks = ticks + 1
    if ticks % 30 ~= 0 then
        return
    end
    for _, job in pairs(g_savedata.jobs) do
        local place, ok = server.getObjectPos(job.crate)
        local harbor = get_harbor(job)
        if ok and matrix.distance(place, matrix.translation(harbor.x, place[14], harbor.z)) < arrival_distance then
            finish(job)
        end
    end
end
