n = 0 t = {}
function onTick()
  n = n + input.getNumber(1) output.setNumber(2, n) output.setBool(1, not input.getBool(3))
  screen.setColor(1, 2, 3) screen.drawCircleF(1, 2, n) screen.drawMap(1, 2, 3)
  table.insert(t, n) table.sort(t) s = table.concat(t, ",") async.httpGet(80, s:gsub("%d+", "%0"))
  for a, b in s:gmatch("(%d)(.)") do math.random(1, 9) end
  property.getText("x") map.mapToScreen(1, 2, 3, 4, 5, 6, 7)
end
function httpReply(port, path, reply) return table.unpack({}, 1, 200) end
