// The chat of a network game. Lines fade after a while, and the field shows only while the player types.

var scene = this;
var corner = this.Corner;
var field = corner.Talk.Field;
var lines = [];
var mostLines = 5;
var secondsShown = 12;
var top = 0; // where the room for lines begins

this.callbacks('SendChatText');

function fadeLater(object) {
    object.tween({}, secondsShown, function () { object.tween({alpha: 0}, 1); });
}

function hideLinesAbove() {
    lines.forEach(function (line) { line.visible = corner.Talk.y + line.y >= top; });
}

this.OnReceiveChatText = function (sender, text) {
    var line = corner.Talk.Lines.add({});
    var face = line.add({type: 'shape'});
    var words = line.add({type: 'text', x: 10, y: 4, width: 340, size: 15, wrap: true, color: style.ink,
        text: '<font color="' + style.accent + '"><b>' + escapeMarkup(sender) + '</b></font> ' + escapeMarkup(text)});
    var width = Math.min(words.textWidth, 340) + 20;
    var height = words.textHeight + 8;
    face.draw([{rect: [0, 0, width, height], radius: style.radius, fill: '#10161CD9'}]);
    line.x = 360 - width;
    lines.push(line);
    if (lines.length > mostLines)
        lines.shift().remove();
    lines.forEach(function (each) { each.y -= height + 4; });
    hideLinesAbove();
    fadeLater(line);
};

this.SetInputFieldFocus = function () {
    corner.Talk.Hint.visible = false;
    field.visible = true;
    field.input.typing = true;
};

field.input.onTyping = function () {
    field.paint();
    field.visible = field.input.typing;
};

field.onEnter = function (text) {
    if (text)
        scene.SendChatText(text);
    field.text = '';
    stopTyping();
};

// In a match the chat lies between the scores and the rival's picture, and over a menu beside the title.
this.adapt = function () {
    corner.Talk.x = screen.hasMenu ? 856 : 904;
    corner.Talk.y = screen.hasMenu ? 72 : 332;
    top = screen.hasMenu ? 4 : 188;
    hideLinesAbove();
};
screen.watch(this);

this.onOpen = function () { fadeLater(corner.Talk.Hint); };
