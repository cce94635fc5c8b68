// Functions with which the tests look at the stage.

function findShown(isWanted, object, found) {
    object = object || root;
    found = found || [];
    if (object.visible && object.alpha > 0) {
        if (isWanted(object))
            found.push(object);
        (object.children || []).forEach(function (child) { findShown(isWanted, child, found); });
    }
    return found;
}

function findScene(name) {
    return findShown(function (object) { return object.sceneName === name; }).pop();
}

// The scene has faded in, and its buttons can be pressed.
function isShown(name) {
    var scene = findScene(name);
    return !!scene && scene.alpha === 1 && !scene.isClosing &&
        !findShown(function (object) { return object.takesPresses === false; }, scene).length;
}

// A text that is shown as it is counts as markup-free, whatever it holds.
function readText(field) { return translate(field.text).replace(/<[^>]*>/g, ''); }

function findTexts(within) {
    return findShown(function (object) { return object.textWidth > 0 && readText(object).trim(); }, within);
}

// The newest control whose label, or else whose picture, contains the text.
function findControl(label) {
    return findShown(function (control) {
        return control.focusable && findShown(function (part) {
            return (part.textWidth > 0 ? readText(part) : part.source || '').indexOf(translate(label)) >= 0;
        }, control).length > 0;
    }).pop();
}

function middleOf(object) { return object.toStage(object.width / 2, object.height / 2); }

// The direction that leads from the focus to the control, or 4 (select) when it is there.
function findWay(control) {
    var focus = getFocus(1);
    if (!focus || focus === control)
        return focus ? 4 : 1;
    var from = middleOf(focus);
    var to = middleOf(control);
    var gap = Math.abs(to.x - from.x);
    if (gap > (focus.width + control.width) / 2 && gap > Math.abs(to.y - from.y))
        return to.x < from.x ? 2 : 3;
    return to.y < from.y ? 0 : 1;
}

function boundsOf(field) {
    var shares = {center: 0.5, end: 1};
    var x = (field.width ? field.width - field.textWidth : 0) * (shares[field.align] || 0);
    var y = (field.height ? field.height - field.textHeight : 0) * (shares[field.verticalAlign] || 0);
    var from = field.toStage(x, y);
    var to = field.toStage(x + field.textWidth, y + field.textHeight);
    return {left: from.x, top: from.y, right: to.x, bottom: to.y};
}

// The panels of a battle show side by side, each in a scene of its own.
function findCoveredPanels() {
    var panels = findShown(function (object) {
        var scene = sceneOf(object);
        return object.resize && object.face && scene && /^(HUD|UI|Overlay)$/.test(scene.layerName);
    }).map(function (panel) {
        var from = panel.toStage(0, 0);
        var to = panel.toStage(panel.width, panel.height);
        return {left: from.x, top: from.y, right: to.x, bottom: to.y, name: sceneOf(panel).sceneName};
    });
    var faults = [];
    panels.forEach(function (panel, index) {
        panels.slice(index + 1).forEach(function (other) {
            if (panel.left < other.right && other.left < panel.right && panel.top < other.bottom && other.top < panel.bottom)
                faults.push('covered: ' + panel.name + ' | ' + other.name);
        });
    });
    return faults;
}

function isMasked(object) { return !!object && (!!object.mask || isMasked(object.parent)); }

// Lines are a little taller than their letters.
var leeway = 3;

// A picture covers what has been drawn before it.
function findTextsUnderPictures() {
    var faults = [];
    var texts = [];
    findShown(function (object) { return object.textWidth > 0 || object.source; }).forEach(function (object) {
        if (object.textWidth > 0) {
            texts.push(object);
            return;
        }
        var from = object.toStage(0, 0);
        var to = object.toStage(object.width, object.height);
        texts.forEach(function (field) {
            var box = boundsOf(field);
            if (sceneOf(field) === sceneOf(object) && !isMasked(field) && box.left < to.x && from.x < box.right &&
                box.top + leeway < to.y && from.y + leeway < box.bottom)
                faults.push('under a picture: ' + readText(field));
        });
    });
    return faults;
}

function findFaults() {
    var faults = findKeys().map(function (key) { return 'a key: ' + key; }).concat(findCoveredPanels(),
        findTextsUnderPictures());
    var placed = [];
    findTexts().forEach(function (field) {
        var text = readText(field);
        var box = boundsOf(field);
        if (/undefined|NaN|null|\$[A-Za-z]|\{\d\}|%[sdf]/.test(text))
            faults.push('unfinished: ' + text);
        if (field.width && field.textWidth > field.width + 1)
            faults.push('too wide: ' + text);
        if (isMasked(field))
            return;
        if (box.left < 0 || box.top < 0 || box.right > root.width || box.bottom > root.height)
            faults.push('off the screen: ' + text);
        placed.forEach(function (other) {
            if (other.scene === sceneOf(field) && box.left < other.right && other.left < box.right &&
                box.top + leeway < other.bottom && other.top + leeway < box.bottom)
                faults.push('overlap: ' + text + ' | ' + other.text);
        });
        placed.push(Object.assign(box, {text: text, scene: sceneOf(field)}));
    });
    return faults.join('\n');
}

// Everything that a text shows passes through here: a key that no string table has shows as nothing, and one that
// lacks its "$" shows as it is.
function findKeys(within) {
    return findShown(function (object) { return object.textWidth !== undefined; }, within).map(function (field) {
        var isMissing = /^\$\w/.test(field.text) && readText(field) === '';
        return isMissing ? field.text : (/\b[A-Z0-9]+(_[A-Z0-9]+)+\b/.exec(readText(field)) || [''])[0];
    }).filter(Boolean);
}

// Gives the control the focus, as a player does who reads everything. None of the fields may stay empty.
function readControl(control, fields) {
    setFocus(1, control);
    var faults = fields.filter(function (field) { return !readText(field).trim(); }).map(function () { return 'an empty text'; });
    return faults.concat(findFaults() || []).join('\n');
}

// Follows each direction from each control of the scene that has the focus. The keys must lead from any of them to all.
function findDeadEnds() {
    var focus = getFocus(1);
    var scene = sceneOf(focus);
    var controls = scene ? findShown(function (object) { return object.focusable; }, scene) : [];
    var ways = controls.map(function (control) {
        var directions = control.change ? [0, 1] : [0, 1, 2, 3]; // Left and right may change a value instead.
        return directions.map(function (direction) {
            setFocusSilently(1, control);
            [true, false].forEach(function (isDown) { navigate(1, direction, isDown, scene); });
            return controls.indexOf(getFocus(1));
        });
    });
    setFocusSilently(1, focus);
    function follow(reached, index) {
        if (index >= 0 && reached.indexOf(index) < 0) {
            reached.push(index);
            ways[index].forEach(function (next) { follow(reached, next); });
        }
        return reached;
    }
    return controls.filter(function (control, index) { return follow([], index).length < controls.length; })
        .map(function (control) { return 'a dead end: ' + findTexts(control).map(readText).join(' '); }).join('\n');
}
