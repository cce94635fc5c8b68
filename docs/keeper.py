"""Builds the sample character, a keeper of the station, in Blender and exports it for the game.

    blender --background --python docs/keeper.py -- content/Samples/keeper.glb

It is an ordinary rig: one armature, one skinned mesh and three actions. Like every mob, it faces -Y.
"""
import math
import sys

import bmesh
import bpy
from mathutils import Matrix

# The column and row of each colour in palette.png.
COLOURS = {"metal": (5, 0), "light": (6, 0), "team": (0, 2), "trim": (2, 2), "lamp": (1, 4)}

# Each bone has a name, a parent, a head and a tail.
BONES = [
    ("b_root", None, (0, 0, 0), (0, 0, 4)),
    ("hips", "b_root", (0, 0, 18), (0, 0, 22)),
    ("chest", "hips", (0, 0, 22), (0, 0, 31)),
    ("head", "chest", (0, 0, 31), (0, 0, 39)),
    ("l_hiteffect", "chest", (0, 0, 26), (0, 0, 28)),
    ("l_core_01", "head", (0, 0, 41), (0, 0, 43)),
]
# Each box has a colour, a middle, a size, and the bones that move its bottom and its top.
BOXES = [
    ("team", (0, 0, 24.5), (14, 9, 14), "hips", "chest"),
    ("metal", (0, 6.5, 26), (10, 5, 10), "chest", "chest"),
    ("trim", (0, 0, 35.5), (10, 9, 8), "head", "head"),
    ("lamp", (0, -4.6, 36), (7, 1.5, 2.5), "head", "head"),
]
for side, x in (("left", 1), ("right", -1)):
    BONES += [
        (f"thigh_{side}", "hips", (4 * x, 0, 18), (4 * x, 0, 9)),
        (f"shin_{side}", f"thigh_{side}", (4 * x, 0, 9), (4 * x, 0, 0)),
        (f"arm_{side}", "chest", (9.5 * x, 0, 30), (9.5 * x, 0, 17)),
    ]
    BOXES += [
        ("metal", (4 * x, 0, 13.5), (5, 5, 9), f"shin_{side}", f"thigh_{side}"),
        ("light", (4 * x, 0, 5.5), (5, 5, 7), f"shin_{side}", f"shin_{side}"),
        ("metal", (4 * x, -1.5, 1.2), (6, 9, 2.4), f"shin_{side}", f"shin_{side}"),
        ("light", (9.5 * x, 0, 24), (4, 4.5, 14), f"arm_{side}", f"arm_{side}"),
    ]


def make_armature():
    armature = bpy.data.objects.new("keeper", bpy.data.armatures.new("keeper"))
    bpy.context.collection.objects.link(armature)
    bpy.context.view_layer.objects.active = armature
    bpy.ops.object.mode_set(mode="EDIT")
    for name, parent, head, tail in BONES:
        bone = armature.data.edit_bones.new(name)
        bone.head, bone.tail = head, tail
        bone.parent = armature.data.edit_bones.get(parent or "")
    bpy.ops.object.mode_set(mode="OBJECT")
    return armature


def make_body(armature):
    body = bpy.data.objects.new("body", bpy.data.meshes.new("body"))
    bpy.context.collection.objects.link(body)
    groups = {name: body.vertex_groups.new(name=name).index for name, *_ in BONES}
    mesh = bmesh.new()
    weights, coordinates = mesh.verts.layers.deform.new(), mesh.loops.layers.uv.new()
    for colour, middle, size, bottom, top in BOXES:
        column, row = COLOURS[colour]
        place = Matrix.Translation(middle) @ Matrix.Diagonal((*size, 1))
        for vertex in bmesh.ops.create_cube(mesh, size=1, matrix=place)["verts"]:
            vertex[weights][groups[top if vertex.co.z > middle[2] else bottom]] = 1
            for corner in vertex.link_loops:
                corner[coordinates].uv = ((column + 0.5) / 8, 1 - (row + 0.5) / 5)
    mesh.to_mesh(body.data)
    body.data.materials.append(bpy.data.materials.new("palette"))
    body.parent = armature
    body.modifiers.new("skin", "ARMATURE").object = armature


def add_action(armature, name, frames, swing, lean):
    """Adds a cycle in which the limbs swing, and the chest leans, by so many degrees."""
    action = armature.animation_data_create().action = bpy.data.actions.new(name)
    for frame in range(frames + 1):
        phase = 2 * math.pi * frame / frames
        angles = {"chest": lean + 2 * math.sin(2 * phase)}
        for side, sign in (("left", 1), ("right", -1)):
            angles[f"thigh_{side}"] = sign * swing * math.sin(phase)
            angles[f"shin_{side}"] = swing * max(0, sign * math.cos(phase))
            angles[f"arm_{side}"] = -sign * swing * math.sin(phase)
        for bone_name, degrees in angles.items():
            bone = armature.pose.bones[bone_name]
            bone.rotation_mode = "XYZ"
            bone.rotation_euler.x = math.radians(degrees)
            bone.keyframe_insert("rotation_euler", frame=frame)
    armature.animation_data.nla_tracks.new().name = name
    armature.animation_data.nla_tracks[name].strips.new(name, 0, action)
    armature.animation_data.action = None
    return action


bpy.ops.wm.read_factory_settings(use_empty=True)
bpy.context.scene.render.fps = 30
keeper = make_armature()
make_body(keeper)
add_action(keeper, "idle", 60, 2, 0)
add_action(keeper, "walk", 24, 30, 4)["event_step"] = [0.2, 0.6]
add_action(keeper, "charge", 14, 50, 18)
bpy.ops.export_scene.gltf(filepath=sys.argv[-1], export_format="GLB", export_extras=True)
