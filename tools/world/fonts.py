"""The bitmap fonts: most are rasterized from the free DejaVu fonts, and the smallest is drawn by hand."""

import math

from world.lib import truetype
from world.lib.output import write
from world.lib.raster import Mask
from world.lib.xml import DECLARATION, element

ASCII = [chr(code) for code in range(32, 127)]
# The letters that players' names and messages are likely to contain, as far as the textures have space.
EUROPEAN = (ASCII + [chr(code) for code in range(161, 256) if code != 173] + [chr(code) for code in range(1040, 1104)] +
            list("ĀāĄąĆćČčĎďĐđĒēĖėĘęĚěĞğĢģĪīĮįİıĶķĹĺĻļĽľŁłŃńŅņŇňŐőŒœŔŕŘřŚśŞşŠšȘșŤťȚțŪūŮůŰűŲųŹźŻżŽžЁЄІЇЎҐёєіїўґ"))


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
    # The most frequent characters come first, so that more languages don't change how these are sampled.
    for character, (mask, left, top) in sorted(rasterized.items(), key=lambda item: (item[0] > "ÿ", -item[1][0].height)):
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


# The font of monitors: 4 x 5 pixels for each character from "!" to "~". A hexadecimal digit is a row, whose highest bit
# is the left pixel.
TINY_GLYPHS = """
44404 AA000 5F5F5 7C63E 91689 4A4A5 44000 24442 42224 0A4A0 04E40 00048 00E00 00004 12448
EAAAE 4C44E E168F E161E 99F11 F8E1E 68E96 F1244 69696 69716 04040 04048 24842 0E0E0 84248 E1604
69B86 69F99 E9E9E 78887 E999E F8E8F F8E88 78B97 99F99 E444E 71196 9ACA9 8888F 9FF99 9DB99 69996 E9E88 699A5 E9EA9
7861E E4444 99996 AAAA4 99FF9 99699 AA444 F168F 64446 84421 62226 4A000 0000F
84000 07997 8E99E 07887 17997 69F86 34E44 0797E 8E999 40444 2022C 8ACAA C444E 0FF99 0E999 06996 0E9E8 07971 0BC88
07C3E 4E443 09997 0AAA4 099F6 09669 0997E 0F24F 64C46 44444 62326 05A00
""".split()


def write_tiny_font():
    side, columns, sheet, chars = 64, 12, Mask(64, 64), []
    for i, rows in enumerate(TINY_GLYPHS):
        x, y = 5 * (i % columns), 6 * (i // columns)
        for row, digit in enumerate(rows):
            for column in range(4):
                sheet.values[(y + row) * side + x + column] = 255 * (int(digit, 16) >> 3 - column & 1)
        chars.append(element("char", {"id": 33 + i, "x": x, "y": y, "width": 4, "height": 5, "xoffset": 0, "yoffset": 0,
                                      "xadvance": 5}))
    chars.insert(0, element("char", {"id": 32, "x": 60, "y": 60, "width": 1, "height": 1, "xoffset": 0, "yoffset": 0,
                                     "xadvance": 5}))
    sheet.write_texture("graphics/fonts/tiny_0.txtr")
    common = element("common", {"lineHeight": 6, "base": 5, "scaleW": side, "scaleH": side})
    write("graphics/fonts/tiny.xml", DECLARATION + element("font", {}, [common, element("chars", {}, chars)]) + "\n")


def make():
    # Widgets are laid out for a line height of 128.
    large = {"side": 512, "line_height": 64, "base": 45, "unit": 2, "margin": 1, "gamma": 0.85}
    write_font("graphics/fonts/interface", "DejaVuSans", EUROPEAN, em=(32, 36), **large)
    write_font("graphics/fonts/code", "DejaVuSansMono", EUROPEAN, em=(31, 34), **large)
    write_font("../system/small", "DejaVuSans", ASCII, side=128, em=(11, 11), line_height=8, base=8, gamma=0.7)
    write_tiny_font()
    notice = truetype.load("DejaVuSans").license() + "\n"
    write("graphics/fonts/LICENSE.txt", "interface and code are rasterized from the DejaVu fonts. tiny is part of this game.\n\n" + notice)
    write("../system/small.LICENSE.txt", "small is rasterized from DejaVu Sans.\n\n" + notice)
