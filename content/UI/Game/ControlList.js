// The default bindings of engine/deviceio/kzbindings.inc: each action's keys, and its buttons on a gamepad.

var controls = {
    MOVE: ['mouse key_w key_a key_s key_d', 'pad_ls'],
    ZOOM: ['mouse_wheel key_pgup key_pgdn', 'pad_rs'],
    TURN: ['key_q key_e', 'pad_rs'],
    SELECT: ['mouse_left key_space', 'pad_a'],
    HOT_KEYS: ['key_0 – key_9', ''],
    INSPECT: ['mouse_right', 'pad_b'],
    WEAPON: ['key_l', 'pad_lt pad_rt'],
    SPEED: ['key_f', 'pad_lb pad_rb'],
    CHECKPOINT: ['key_backspace', 'pad_back'],
    PAUSE: ['key_esc', 'pad_start'],
    PATHS: ['key_p', 'pad_y'],
    HEAT_MAP: ['key_t', 'pad_dpad →'],
    HEALTH_BARS: ['key_slash', 'pad_x'],
    HIDE: ['key_home', ''],
    SCREENSHOT: ['key_f11', ''],
    RIVAL: ['key_k', ''],
    RIVAL_WINDOW: ['key_n key_j', ''],
    CHAT: ['key_grave', ''],
    MENU_MOVE: ['key_left key_up key_down key_right', 'pad_dpad pad_ls'],
    MENU_SELECT: ['mouse_left key_enter', 'pad_a'],
    MENU_BACK: ['key_esc', 'pad_b']
};

function toGlyphs(names) {
    return names.split(' ').map(function (name) { return /^[a-z]/.test(name) ? glyph(name) : name; }).join(' ');
}

global.controlActions = Object.keys(controls);

// A row for a table: what the action does, its keys, and its buttons.
global.describeControl = function (action) { return ['$CONTROL_' + action].concat(controls[action].map(toGlyphs)); };
