"""Reads glyph outlines from the TrueType fonts of Debian's package fonts-dejavu-core."""

import functools
import pathlib
import struct

FOLDER = pathlib.Path("/usr/share/fonts/truetype/dejavu")


class Font:
    def __init__(self, name):
        self.data = (FOLDER / f"{name}.ttf").read_bytes()
        records = (self.read(">4sIII", 12 + 16 * i) for i in range(self.read(">H", 4)[0]))
        self.tables = {tag.decode(): offset for tag, _, offset, _ in records}
        self.units_per_em = self.read(">H", self.tables["head"] + 18)[0]

    def read(self, layout, offset):
        return struct.unpack_from(layout, self.data, offset)

    def license(self):
        table = self.tables["name"]
        _, count, strings = self.read(">3H", table)
        for platform, _, _, name_id, length, offset in (self.read(">6H", table + 6 + 12 * i) for i in range(count)):
            if (platform, name_id) == (3, 13):
                start = table + strings + offset
                return self.data[start:start + length].decode("utf-16-be").replace("\r\n", "\n")
        raise ValueError("the font has no license text")

    def glyph_index(self, character):
        """Looks the character up in the Unicode character map of format 4."""
        cmap, code = self.tables["cmap"], ord(character)
        records = (self.read(">HHI", cmap + 4 + 8 * i) for i in range(self.read(">H", cmap + 2)[0]))
        table = cmap + next(offset for platform, encoding, offset in records if (platform, encoding) == (3, 1))
        size = self.read(">H", table + 6)[0]
        segment = next(2 * i for i, end in enumerate(self.read(f">{size // 2}H", table + 14)) if end >= code)
        start, delta, offset = (self.read(">H", table + 16 + n * size + segment)[0] for n in (1, 2, 3))
        if code < start:
            raise ValueError(f"the font has no glyph for {character!r}")
        if offset:
            code = self.read(">H", table + 16 + 3 * size + segment + offset + 2 * (code - start))[0]
        return (code + delta) & 0xFFFF

    def advance(self, character):
        """In em."""
        index = min(self.glyph_index(character), self.read(">H", self.tables["hhea"] + 34)[0] - 1)
        return self.read(">H", self.tables["hmtx"] + 4 * index)[0] / self.units_per_em

    def outline(self, character):
        """Returns polygons in em, from the pen position on the baseline, with y downwards."""
        return [[(x / self.units_per_em, -y / self.units_per_em) for x, y in contour]
                for contour in self.contours(self.glyph_index(character))]

    def contours(self, index):
        if self.read(">h", self.tables["head"] + 50)[0]:
            start, end = self.read(">2I", self.tables["loca"] + 4 * index)
        else:
            start, end = (2 * value for value in self.read(">2H", self.tables["loca"] + 2 * index))
        if start == end:
            return []
        at = self.tables["glyf"] + start
        count = self.read(">h", at)[0]
        return self.simple_contours(at + 10, count) if count >= 0 else self.compound_contours(at + 10)

    def compound_contours(self, at):
        contours = []
        while True:
            flags, index = self.read(">2H", at)
            if flags & 0xC8:
                raise ValueError("scaled glyph components aren't supported")
            dx, dy = self.read(">2h" if flags & 1 else ">2b", at + 4)
            contours += [[(x + dx, y + dy) for x, y in contour] for contour in self.contours(index)]
            at += 8 if flags & 1 else 6
            if not flags & 0x20:
                return contours

    def simple_contours(self, at, count):
        ends = self.read(f">{count}H", at)
        at += 2 * count + 2 + self.read(">H", at + 2 * count)[0]
        flags = []
        while len(flags) <= ends[-1]:
            flag = self.data[at]
            flags += [flag] * (1 + (self.data[at + 1] if flag & 8 else 0))
            at += 2 if flag & 8 else 1
        axes = []
        for is_short, is_same in ((2, 16), (4, 32)):
            value, values = 0, []
            for flag in flags:
                if flag & is_short:
                    value += self.data[at] if flag & is_same else -self.data[at]
                    at += 1
                elif not flag & is_same:
                    value += self.read(">h", at)[0]
                    at += 2
                values.append(value)
            axes.append(values)
        points = list(zip(*axes, (flag & 1 for flag in flags)))
        return [flatten(points[first + 1:last + 1]) for first, last in zip((-1,) + ends, ends)]


def flatten(points, steps=4):
    """Turns a contour of (x, y, is on the curve) into a polygon."""
    polygon = []
    for i, (x, y, is_on_curve) in enumerate(points):
        if is_on_curve:
            polygon.append((x, y))
            continue
        (ax, ay), (bx, by) = ((nx, ny) if on else ((nx + x) / 2, (ny + y) / 2)
                              for nx, ny, on in (points[i - 1], points[(i + 1) % len(points)]))
        for t in (step / steps for step in range(steps + 1)):
            s = 1 - t
            polygon.append((s * s * ax + 2 * s * t * x + t * t * bx, s * s * ay + 2 * s * t * y + t * t * by))
    return polygon


load = functools.cache(Font)
