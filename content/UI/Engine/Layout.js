// The parts that follow the window's shape and the player's input device: Pin, Backdrop and Prompts.
//
// A scene is laid out on 1280 × 720 units, in the middle of the window. A wider or taller window leaves room
// around that, into which only these parts reach.

var watchers = [];

global.screen = {
    // The room beside and above the scenes' area, and the title-safe margins; all in units of the stage.
    get spareX() { return (root.width - 1280) / 2; },
    get spareY() { return (root.height - 720) / 2; },
    margins: {left: 0, top: 0, right: 0, bottom: 0},
    hasMenu: false, // whether a menu covers the game

    // Calls the object's `adapt` now, and again after each change of the window, the input device or `hasMenu`.
    watch: function (object) {
        watchers = watchers.filter(function (each) { return each.onStage; }).concat(object);
        object.adapt();
    },
    changed: function () {
        watchers = watchers.filter(function (each) { return each.onStage; });
        watchers.forEach(function (each) { each.adapt(); });
    }
};

// {type: 'Pin', place, children}: its children keep their distance from an edge or a corner of the window. The
// places are numbered like a numeric keypad, from 1 at the lower left to 9 at the upper right.
define('Pin', {
    pinned: 5,
    create: function () { screen.watch(this); },
    get place() { return this.pinned; },
    set place(place) {
        this.pinned = place;
        this.adapt();
    },
    // With title-safe margins everything shrinks, or the panels along one edge would overlap.
    adapt: function () {
        var margins = screen.margins;
        var sides = margins.left + margins.right, ends = margins.top + margins.bottom;
        var scale = this.scaleX = this.scaleY = Math.min(1 - sides / root.width, 1 - ends / root.height);
        // The middle of a centred part is at 640, 360.
        this.x = [margins.left - screen.spareX, (margins.left - margins.right) / 2 + 640 * (1 - scale),
            screen.spareX - margins.right + 1280 * (1 - scale)][(this.pinned - 1) % 3];
        this.y = [screen.spareY - margins.bottom + 720 * (1 - scale), (margins.top - margins.bottom) / 2 + 360 * (1 - scale),
            margins.top - screen.spareY][Math.floor((this.pinned - 1) / 3)];
    }
});

// {type: 'Backdrop', color, colorEnd}: fills the whole window, and keeps the mouse from what lies below it.
define('Backdrop', addPainted({color: '#00000000', colorEnd: ''}, {
    create: function () {
        this.interactive = true;
        this.face = this.add({type: 'shape'});
        screen.watch(this);
    },
    adapt: function () {
        this.x = -screen.spareX;
        this.y = -screen.spareY;
        this.width = root.width;
        this.height = root.height;
        this.paint();
    },
    paint: function () {
        var isClear = this.color === '#00000000' && !this.colorEnd;
        this.face.draw(isClear ? [] : [{rect: [0, 0, this.width, this.height], fill: this.color,
            fillEnd: this.colorEnd || this.color}]);
    }
}));

// The markup for a picture of the folder Glyphs, such as 'key_esc' or 'pad_a'.
global.glyph = function (name) { return '<img src="img://UI/Engine/Glyphs/' + name + '.tga">'; };

// The glyphs of the default bindings, on the keyboard and on a pad.
var actions = {
    select: ['key_enter', 'pad_a'],
    back: ['key_esc', 'pad_b'],
    build: ['mouse_left', 'pad_a'],
    special: ['key_l', 'pad_rt'],
    checkpoint: ['key_backspace', 'pad_back']
};

// Picks from [for the keyboard, for a gamepad] what the scene's players use or, without a scene, all players at this machine.
global.pickInUse = function (choices, scene) {
    var usesKeys = input.device === 'keyboard' && (!scene || scene.isFor(1));
    var usesPad = !usesKeys || (input.hasSecondPlayer && (!scene || scene.isFor(2)));
    return choices.filter(function (choice, index) { return index === 0 ? usesKeys : usesPad; });
};

global.actionGlyph = function (action, scene) { return pickInUse(actions[action], scene).map(glyph).join(' / '); };

// {type: 'Prompts', width, align, items: [[action, label], ...]}: tells which button does what on the devices in use.
define('Prompts', {
    entries: [],
    create: function () {
        this.field = this.add({type: 'text', width: this.width, height: 24, size: 14, color: style.quiet,
            verticalAlign: 'center'});
        screen.watch(this);
    },
    get align() { return this.field.align; },
    set align(align) { this.field.align = align; },
    get items() { return this.entries; },
    set items(items) {
        this.entries = items;
        this.adapt();
    },
    adapt: function () {
        var scene = sceneOf(this);
        this.field.text = this.entries.map(function (entry) {
            return actionGlyph(entry[0], scene) + '  ' + translate(entry[1]);
        }).join('      ');
    }
});
