"""The interface's sprites and its icon atlas.

The images are white, so that widgets can tint them. A shape is a signed distance function, negative inside. An image
spans -1 to 1, with x to the right and y upwards.
"""

import math

from world.lib.output import write
from world.lib.texture import write_texture
from world.lib.xml import element

DISC_RADIUS = 0.7  # the widgets rely on this margin
STROKE = 0.13  # half the width of an icon's lines


def stroke(*points):
    def distance(x, y):
        nearest = math.inf
        for (ax, ay), (bx, by) in zip(points, points[1:] or points):
            length = (bx - ax) ** 2 + (by - ay) ** 2
            part = min(1, max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / length)) if length else 0
            nearest = min(nearest, math.hypot(x - ax - part * (bx - ax), y - ay - part * (by - ay)))
        return nearest - STROKE

    return distance


def loop(*points):
    return stroke(*points, points[0])


def frame(left, bottom, right, top):
    return loop((left, bottom), (right, bottom), (right, top), (left, top))


def ring(radius, centre=(0, 0), width=STROKE):
    return lambda x, y: abs(math.hypot(x - centre[0], y - centre[1]) - radius) - width


def arc(radius, first, last):
    """Returns an arc between two angles, given in degrees."""
    angles = (math.radians(degrees) for degrees in range(first, last + 1, 15))
    return stroke(*((radius * math.cos(angle), radius * math.sin(angle)) for angle in angles))


def rays(inner, outer, count):
    turns = [(math.cos(2 * math.pi * i / count), math.sin(2 * math.pi * i / count)) for i in range(count)]
    return [stroke((inner * x, inner * y), (outer * x, outer * y)) for x, y in turns]


def tip(dx, dy):
    """Returns a triangle from one edge of the image to the middle of the opposite edge."""
    return lambda x, y: (x * dx + y * dy + 2 * abs(x * dy + y * dx) - 1) / math.sqrt(5)


def sprite_texel(shapes, side, column, row):
    x, y = ((2 * i + 1) / side - 1 for i in (column, row))
    return 1, 1, 1, 0.5 - min(shape(x, y) for shape in shapes) * side / 2


ICONS = {
    "resume": [loop((-0.5, -0.75), (0.75, 0), (-0.5, 0.75))],
    "save": [stroke((-0.8, -0.3), (-0.8, -0.8), (0.8, -0.8), (0.8, -0.3)), stroke((0, 0.8), (0, -0.25)),
             stroke((-0.4, 0.15), (0, -0.25), (0.4, 0.15))],
    "load": [loop((-0.8, -0.65), (0.8, -0.65), (0.8, 0.4), (0, 0.4), (-0.2, 0.65), (-0.8, 0.65))],
    "mechanics": [ring(0.42), *rays(0.5, 0.78, 8)],
    "camera": [frame(-0.82, -0.65, 0.82, 0.5), ring(0.22, (0, -0.08)), stroke((-0.25, 0.7), (0.25, 0.7))],
    "wake": [ring(0.15), *rays(0.6, 0.8, 8)],
    "mission": [stroke((-0.6, -0.8), (-0.6, 0.8), (0.7, 0.35), (-0.6, -0.1))],
    "mainmenu": [arc(0.72, 135, 405), stroke((0, 0.1), (0, 0.8))],
    "action_tick": [stroke((-0.75, -0.05), (-0.25, -0.55), (0.75, 0.55))],
    "action_cross": [stroke((-0.6, -0.6), (0.6, 0.6)), stroke((-0.6, 0.6), (0.6, -0.6))],
    "activate": [ring(0.25, width=0.3)],
    "loading": [arc(0.72, 0, 270)],
    "warning": [stroke((0, 0.75), (0, -0.2)), stroke((0, -0.72))],
    "video_logic": [frame(-0.82, -0.7, 0.82, 0.7), loop((-0.15, -0.2), (0.2, 0), (-0.15, 0.2))],
    "bugs": [ring(0.2, width=0.25), *rays(0.4, 0.82, 6)],
    "discord": [loop((-0.8, 0.7), (0.8, 0.7), (0.8, -0.35), (-0.2, -0.35), (-0.8, -0.8))],
    "steam": [stroke((-0.7, -0.7), (0.3, 0.3)), stroke((0, 0.75), (0.75, 0))],
    "outfit_fire": [loop((-0.45, -0.75), (0.45, -0.75), (0.45, 0.15), (0.82, 0.3), (0.45, 0.72), (-0.45, 0.72),
                         (-0.82, 0.3), (-0.45, 0.15))],
}


def make_icon_atlas():
    side, cell, columns = 256, 48, 5
    icons = list(ICONS.values())

    def texel(column, row):
        index = row // cell * columns + column // cell
        if column >= columns * cell or index >= len(icons):
            return 1, 1, 1, 0
        return sprite_texel(icons[index], cell, column % cell, row % cell)

    path = "graphics/ui/gameicons/atlas_gameicons"
    write_texture(path + ".txtr", side, texel)
    regions = []
    for index, name in enumerate(ICONS):
        left, bottom = index % columns * cell / side, index // columns * cell / side
        edges = {"l": left, "r": left + cell / side, "b": bottom, "t": bottom + cell / side}
        regions.append(element("region", {"name": name, **edges}))
    size = {"width": side, "height": side}
    atlas = element("atlas", {"name": path + ".txtr", **size}, [element("regions", {}, regions)])
    write(path + ".xml", (atlas + "\n").encode())


def make():
    side = 64
    sprites = {
        "main_ui/main_ui_circle": [lambda x, y: math.hypot(x, y) - DISC_RADIUS],
        "main_ui/main_ui_circle_outline": [ring(DISC_RADIUS, width=0.05)],
        "main_ui/main_ui_tooltip_up": [tip(0, 1)],
        "main_ui/main_ui_tooltip_down": [tip(0, -1)],
        "main_ui/main_ui_tooltip_left": [tip(-1, 0)],
        "main_ui/main_ui_tooltip_right": [tip(1, 0)],
        "ui/highlight_arrow": [stroke((-0.6, 0.1), (0, 0.7), (0.6, 0.1))],
    }
    for name, shapes in sprites.items():
        write_texture(f"graphics/{name}_d.txtr", side, lambda column, row: sprite_texel(shapes, side, column, row))
    make_icon_atlas()
