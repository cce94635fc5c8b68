#!/usr/bin/env python3
"""Draws the small pictures of the user interface into content/: key and pad glyphs, medals, portraits, the cursor.
They are checked in, so this only needs to run after a change here. It needs ImageMagick."""
import subprocess
from pathlib import Path

CONTENT = Path(__file__).resolve().parent.parent / "content"
FONT = CONTENT / "UI/Engine/Fonts/Inter-SemiBold.otf"
INK, SLATE, DARK = "#EDEFF2", "#3D4955", "#10161C"


def draw(name, width, height, commands, label="", size=0, color=INK):
    """Draws at four times the size, for smooth edges."""
    text = ["-font", FONT, "-pointsize", str(4 * size), "-fill", color, "-gravity", "center", "-annotate", "+0-4", label]
    subprocess.run(["convert", "-size", f"{4 * width}x{4 * height}", "xc:none", "-draw", "scale 4,4 " + commands,
                    *(text if label else []), "-resize", "25%", "-strip", f"PNG32:{CONTENT / name}"], check=True)


def circle(color, x, y, radius):
    return f"fill '{color}' circle {x},{y} {x + radius},{y} "


def polygon(color, points):
    return f"fill '{color}' polygon {points} "


def box(color, left, top, right, bottom, radius):
    return f"fill '{color}' roundrectangle {left},{top} {right},{bottom} {radius},{radius} "


def glyph(name, width, commands, label="", size=26, color=INK):
    draw(f"UI/Engine/Glyphs/{name}.tga.png", width, 48, commands, label, size, color)


def draw_glyphs():
    keys = {key.lower(): key for key in "A D E F J K L N P Q S T W 0 9 Esc Enter Space Home PgUp PgDn F11".split()}
    keys.update(backspace="Backspace", slash="/", grave="`", up="↑", down="↓", left="←", right="→")
    for name, label in keys.items():
        width = max(48, 28 + 15 * len(label))
        glyph("key_" + name, width, box("#77838F", 1, 1, width - 2, 46, 9) + box(SLATE, 3, 3, width - 4, 42, 7), label)
    for label, color in ("A", "#59B85C"), ("B", "#E5484D"), ("X", "#4C9BE8"), ("Y", "#F2C14E"):
        glyph("pad_" + label.lower(), 48, circle(color, 23.5, 23.5, 22), label, 28, DARK)
    for label in "LB", "RB", "LT", "RT", "Start", "Back":
        width = 36 + 14 * len(label)
        glyph("pad_" + label.lower(), width, box("#9BA7B4", 1, 4, width - 2, 43, 19), label, 24, DARK)
    for label in "LR":
        glyph(f"pad_{label.lower()}s", 48, circle("#9BA7B4", 23.5, 23.5, 22) + circle(SLATE, 23.5, 23.5, 17), label, 22)
    glyph("pad_dpad", 48, box("#9BA7B4", 16, 2, 31, 45, 3) + box("#9BA7B4", 2, 16, 45, 31, 3))
    mouse = box("#9BA7B4", 4, 1, 35, 46, 15) + box(SLATE, 6, 3, 33, 44, 13)
    glyph("mouse", 40, mouse + box("#9BA7B4", 19, 3, 20, 20, 0))
    glyph("mouse_left", 40, mouse + "fill '#2FB5A6' path 'M 19,3 L 19,22 L 6,22 L 6,16 A 13,13 0 0 1 19,3 Z'")
    glyph("mouse_right", 40, mouse + "fill '#2FB5A6' path 'M 20,3 L 20,22 L 33,22 L 33,16 A 13,13 0 0 0 20,3 Z'")
    glyph("mouse_wheel", 40, mouse + box("#2FB5A6", 16, 8, 23, 24, 3))


def draw_medals():
    for name, metal, shade in ("bronze", "#CF843A", "#8F5522"), ("silver", "#D5DAE0", "#8A939E"), ("gold", "#FFD23F", "#B8860B"):
        ribbon = polygon("#1F8378", "26,2 54,2 78,50 54,58") + polygon("#2FB5A6", "74,2 102,2 74,58 50,50")
        lantern = polygon(shade, "56,106 60,76 68,76 72,106") + box(shade, 57, 64, 71, 73, 1) + polygon(shade, "54,63 64,53 74,63")
        draw(f"UI/Game/Images/Awards/{name}.tga.png", 128, 128,
             ribbon + circle(shade, 64, 81, 45) + circle(metal, 64, 80, 42) + circle(shade, 64, 80, 35) +
             circle(metal, 64, 80, 33) + lantern)


def person(skin, coat, behind, front):
    face = box(skin, 55, 76, 73, 100, 6) + box(skin, 40, 30, 88, 88, 22) + circle(DARK, 54, 60, 2.6) + circle(DARK, 74, 60, 2.6)
    mouth = box("#00000055", 58, 74, 70, 75.5, 1)
    return behind + polygon(coat, "14,128 24,102 52,92 76,92 104,102 114,128") + face + mouth + front


def draw_portraits():
    goggles = box("#4A3524", 38, 38, 90, 46, 2) + "".join(circle("#4A3524", x, 41, 10) + circle("#9BE8FF", x, 41, 6.5) for x in (52, 76))
    glasses = f"fill none stroke '{DARK}' stroke-width 1.6 circle 54,60 62,60 circle 74,60 82,60 stroke none "
    portraits = {
        "keeper": ("#1D4544", person("#D9A07B", "#2FB5A6", box("#D5DAE0", 33, 28, 95, 86, 24),
                                     box("#1B2B38", 36, 18, 92, 42, 12) + box("#10161C", 32, 40, 96, 47, 3) + circle("#9BE8FF", 64, 30, 4.5))),
        "engineer": ("#54471F", person("#8D5A3B", "#C9A23F", "", box("#2B2019", 42, 70, 86, 94, 14) + box("#8D5A3B", 56, 74, 72, 78, 2) + goggles)),
        "scout": ("#2C4656", person("#E8BE9A", "#6F98AB", box("#6F98AB", 30, 18, 98, 100, 32),
                                    polygon("#7A3B22", "40,52 44,32 64,26 84,32 88,46 62,40") + polygon("#F3E6CF", "38,70 90,70 80,98 64,106 48,98"))),
        "caravan": ("#5A3524", person("#B97A50", "#8E4A2E", "", box("#F3E6CF", 33, 14, 95, 47, 17) + polygon("#E08A5B", "34,34 92,22 95,31 35,43") +
                                      polygon("#3A2A20", "46,77 56,68 72,68 82,77 64,73"))),
        "archivist": ("#3A3158", person("#C98F6B", "#8672C4", circle("#2A2233", 64, 18, 13) + box("#2A2233", 35, 24, 93, 78, 26),
                                        polygon("#2A2233", "39,54 44,30 64,25 84,30 89,54 64,36") + glasses)),
        "rival": ("#57391A", person("#E3B08C", "#F2A33C", "", box("#7A2E1A", 54, 79, 74, 94, 7) + box("#2B2019", 36, 18, 92, 42, 12) +
                                    box("#10161C", 32, 40, 96, 47, 3) + circle("#F2A33C", 64, 30, 4.5))),
        "station": ("#2B2F55", circle("#9BE8FF30", 64, 48, 42) + circle("#9BE8FF40", 64, 48, 28) + polygon("#8E8778", "44,128 53,68 75,68 84,128") +
                    box("#D9F7FF", 52, 36, 76, 62, 2) + box(SLATE, 44, 62, 84, 69, 2) + polygon(SLATE, "45,37 64,18 83,37")),
        "drifter": ("#331A2C", polygon("#8A3A68", "12,122 24,78 36,84 22,122") + polygon("#8A3A68", "116,122 104,78 92,84 106,122") +
                    box("#8A3A68", 26, 56, 102, 104, 22) + "fill '#D9A7C0' path 'M 18,72 A 46,46 0 0 1 110,72 Z' " +
                    "".join(circle("#9BE8FF", x, y, 5) for x, y in ((46, 84), (64, 89), (82, 84)))),
    }
    for name, (background, commands) in portraits.items():
        draw(f"UI/Game/Images/Missions/character-{name}.tga.png", 128, 128, box(background, 0, 0, 128, 128, 12) + commands)


def draw_icons():
    draw("UI/Game/Images/sell.tga.png", 128, 128, polygon("#F2C14E", "64,18 104,41 104,87 64,110 24,87 24,41") +
         polygon("#5C4713", "64,42 83,53 83,75 64,86 45,75 45,53") + circle(DARK, 98, 96, 27) + circle("#2FB5A6", 98, 96, 22) +
         box(DARK, 85, 93, 111, 99, 2) + box(DARK, 95, 83, 101, 109, 2))
    draw("UI/Game/Images/key.tga.png", 128, 128, "fill none stroke '#9BE8FF' stroke-width 11 circle 36,64 55,64 stroke none " +
         box("#9BE8FF", 56, 58, 116, 69, 3) + box("#9BE8FF", 88, 64, 96, 84, 2) + box("#9BE8FF", 106, 64, 116, 88, 2))
    # The middle of the cursor's picture is its point.
    draw("Textures/cursor01.cursor.png", 64, 64,
         f"stroke '{DARK}' stroke-width 1.5 stroke-linejoin round " + polygon(INK, "32,32 49,48 40.5,49 33,55"))


draw_glyphs()
draw_medals()
draw_portraits()
draw_icons()
