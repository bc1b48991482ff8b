"""The bitmap fonts, rasterized from the free DejaVu fonts."""

import math

from world.lib import truetype
from world.lib.output import write
from world.lib.raster import Mask
from world.lib.xml import DECLARATION, element

ASCII = [chr(code) for code in range(32, 127)]
LATIN_1 = ASCII + [chr(code) for code in range(161, 256) if code != 173]


def rasterize(font, character, em_width, em_height, margin):
    """Returns the glyph's mask, and its top left corner relative to the pen on the baseline."""
    contours = [[(x * em_width, y * em_height) for x, y in contour] for contour in font.outline(character)]
    if not contours:
        return Mask(0, 0), 0, 0
    xs, ys = zip(*(point for contour in contours for point in contour))
    left, top = math.floor(min(xs)) - margin, math.floor(min(ys)) - margin
    mask = Mask(math.ceil(max(xs)) + margin - left, math.ceil(max(ys)) + margin - top)
    mask.fill([[(x - left, y - top) for x, y in contour] for contour in contours])
    return mask, left, top


def write_font(path, face, characters, side, em, line_height, base, unit=1, margin=0, gamma=1):
    """Writes PATH.xml and PATH_0.txtr. Sizes are in texels, and each texel is `unit` pixels of the description."""
    font, sheet, glyphs = truetype.load(face), Mask(side, side), []
    brighten = bytes(round(255 * (value / 255) ** gamma) for value in range(256))
    rasterized = {character: rasterize(font, character, *em, margin) for character in characters}
    gap = 1 + margin
    x = y = gap
    row_height = 0
    for character, (mask, left, top) in sorted(rasterized.items(), key=lambda item: -item[1][0].height):
        if x + mask.width + gap > side:
            x, y, row_height = gap, y + row_height + gap, 0
        if y + mask.height + gap > side:
            raise ValueError(f"the glyphs of {path} don't fit into its texture")
        mask.values = mask.values.translate(brighten)
        sheet.paste(mask, x, y)
        box = {"x": x, "y": y, "width": mask.width, "height": mask.height, "xoffset": left, "yoffset": base + top}
        glyphs.append({"id": ord(character), **{name: value * unit for name, value in box.items()},
                       "xadvance": round(font.advance(character) * em[0] * unit)})
        x += mask.width + gap
        row_height = max(row_height, mask.height)

    sheet.write_texture(f"{path}_0.txtr")
    common = {"lineHeight": line_height * unit, "base": base * unit, "scaleW": side * unit, "scaleH": side * unit}
    chars = [element("char", glyph) for glyph in sorted(glyphs, key=lambda glyph: glyph["id"])]
    write(f"{path}.xml", DECLARATION + element("font", {}, [element("common", common), element("chars", {}, chars)]) + "\n")


def make():
    # Widgets are laid out for a line height of 128.
    large = {"side": 512, "line_height": 64, "base": 45, "unit": 2, "margin": 1, "gamma": 0.85}
    write_font("graphics/fonts/interface", "DejaVuSans", LATIN_1, em=(32, 36), **large)
    write_font("graphics/fonts/code", "DejaVuSansMono", LATIN_1, em=(31, 34), **large)
    write_font("../system/small", "DejaVuSans", ASCII, side=128, em=(11, 11), line_height=8, base=8, gamma=0.7)
    notice = truetype.load("DejaVuSans").license() + "\n"
    write("graphics/fonts/LICENSE.txt", "interface and code are rasterized from the DejaVu fonts.\n\n" + notice)
    write("../system/small.LICENSE.txt", "small is rasterized from DejaVu Sans.\n\n" + notice)
