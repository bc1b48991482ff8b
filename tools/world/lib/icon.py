"""Draws white icons from short descriptions, and packs them into atlases.

An icon is drawn on a grid from 0 to 24, with y downwards. Its description is a list of shapes separated by ";":

    line 4,4 12,20 20,4     open polyline              poly 4,4 12,20 20,4     closed outline
    fill 4,4 12,20 20,4     filled polygon             arrow 4,12 20,12        polyline with an arrowhead
    rect 4,4 20,20          rectangle outline          box 4,4 20,20           filled rectangle
    ring 12,12 8            circle outline             disc 12,12 8            filled circle
    arc 12,12 8 0 180       degrees, counterclockwise  rays 12,12 6 9 8        inner and outer radius, count
    text 12,12 10 AB        center, size, characters   width 1.2               line width from here on (default 2.2)

A "-" before a shape erases it from what is drawn so far. `scaled(description, x, y, factor)` reuses an icon in another.
"""

import math

from world.lib import truetype
from world.lib.output import write
from world.lib.raster import Mask
from world.lib.xml import element

GRID = 24
CELL = 48  # pixels of an icon in an atlas
GUTTER = 3  # keeps neighbors from bleeding into each other in smaller mip levels


def scaled(description, x, y, factor):
    """Returns the description scaled about the grid's center, which moves to (x, y)."""
    return f"push {x},{y} {factor}; {description}; pop"


def around(centre, radius, degrees):
    return centre[0] + radius * math.cos(math.radians(degrees)), centre[1] - radius * math.sin(math.radians(degrees))


def text_contours(centre, size, characters):
    font = truetype.load("DejaVuSans-Bold")
    pen, contours = centre[0] - size * sum(map(font.advance, characters)) / 2, []
    for character in characters:
        contours += [[(pen + x * size, centre[1] + (y + 0.365) * size) for x, y in contour]
                     for contour in font.outline(character)]
        pen += size * font.advance(character)
    return contours


def parse_shape(kind, words):
    """Returns the shape's polylines and its filled contours."""
    points = [tuple(map(float, word.split(","))) for word in words if "," in word]
    if kind == "text":
        return [], text_contours(points[0], float(words[1]), " ".join(words[2:]))
    numbers = [float(word) for word in words if "," not in word]
    if kind in ("rect", "box"):
        (left, top), (right, bottom) = points
        points = [(left, top), (right, top), (right, bottom), (left, bottom)]
    elif kind in ("ring", "disc"):
        points = [around(points[0], numbers[0], degrees) for degrees in range(0, 360, 12 if kind == "ring" else 4)]
    elif kind == "arc":
        radius, first, last = numbers
        count = math.ceil(abs(last - first) / 12)
        points = [around(points[0], radius, first + (last - first) * i / count) for i in range(count + 1)]
    elif kind == "rays":
        angles = (90 + 360 * i / numbers[2] for i in range(int(numbers[2])))
        return [[around(points[0], radius, angle) for radius in numbers[:2]] for angle in angles], []
    elif kind == "arrow":
        (ax, ay), tip = points[-2:]
        back = math.degrees(math.atan2(tip[1] - ay, ax - tip[0]))
        return [points, [around(tip, 5, back - 45), tip, around(tip, 5, back + 45)]], []

    if kind in ("fill", "box", "disc"):
        return [], [points]
    if kind in ("poly", "rect", "ring"):
        return [points + points[:1]], []
    if kind in ("line", "arc"):
        return [points], []
    raise ValueError(f"unknown shape '{kind}'")


def draw(description, side):
    mask = Mask(side, side)
    states = [(0, 0, side / GRID, 2.2)]  # offset, scale and line width
    for shape in description.split(";"):
        kind, *words = shape.split()
        left, top, scale, width = states[-1]
        if kind == "width":
            states[-1] = left, top, scale, float(words[0])
        elif kind == "push":
            (x, y), factor = map(float, words[0].split(",")), float(words[1])
            states.append((left + (x - factor * GRID / 2) * scale, top + (y - factor * GRID / 2) * scale,
                           scale * factor, width / math.sqrt(factor)))
        elif kind == "pop":
            states.pop()
        else:
            lines, contours = ([[(left + x * scale, top + y * scale) for x, y in points] for points in group]
                               for group in parse_shape(kind.lstrip("-"), words))
            layer = Mask(side, side) if kind.startswith("-") else mask
            for points in lines:
                for a, b in zip(points, points[1:] or points):
                    layer.stroke(a, b, width * scale / 2)
            if contours:
                layer.fill(contours)
            if layer is not mask:
                mask.erase(layer)
    return mask


def write_image(path, description, side=64):
    draw(description, side).write_texture(path)


def write_atlas(path, icons):
    """Writes PATH.xml and PATH.txtr from a dictionary of sprite names and descriptions."""
    pitch, side = CELL + GUTTER, 64
    while (side // pitch) ** 2 < len(icons):
        side *= 2
    sheet, regions = Mask(side, side), []
    for index, (name, description) in enumerate(icons.items()):
        top, left = (1 + pitch * part for part in divmod(index, side // pitch))
        sheet.paste(draw(description, CELL), left, top)
        edges = {"l": left, "r": left + CELL, "b": side - top - CELL, "t": side - top}
        regions.append(element("region", {"name": name, **{key: value / side for key, value in edges.items()}}))
    sheet.write_texture(path + ".txtr")
    attributes = {"name": path + ".txtr", "width": side, "height": side}
    write(path + ".xml", element("atlas", attributes, [element("regions", {}, regions)]) + "\n")
