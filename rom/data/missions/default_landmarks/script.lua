-- Counts the drifting crates and the visits of each player.
g_savedata = {pieces = 0, visits = {}}

function onSpawnAddonComponent(id, name, kind)
    if kind == "object" and name == "Drifting crate" then
        g_savedata.pieces = g_savedata.pieces + 1
    end
end

function onCreate(is_world_create)
    debug.log(string.format("%d crates were lost at sea.", g_savedata.pieces))
end

function onPlayerJoin(account, name)
    g_savedata.visits[account] = (g_savedata.visits[account] or 0) + 1
    debug.log(string.format("Visit %d of %s.", g_savedata.visits[account], name))
end
