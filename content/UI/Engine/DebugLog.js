// The developers' view of the log. Its controls are made when it is first shown.

var scene = this;
var colors = {Error: style.warning, Warning: style.players[1], Info: style.ink, Verbose: style.quiet};
var mostLines = 1000;
var shownLines = 38;
var categories = [];
var checked = {};
var boxes = null;
var lines = [];
var linesBelow = 0; // the newest lines that are scrolled out of view

this.visible = false;
this.Lines.Hide.onClick = function () { scene.visible = false; };

this.FinishUpdate = function () {
    var wanted = lines.filter(function (line) { return checked[line.category]; });
    linesBelow = Math.max(0, Math.min(linesBelow, wanted.length - shownLines));
    this.Lines.Text.text = wanted.slice(0, wanted.length - linesBelow).slice(-shownLines).map(function (line) {
        return '<font color="' + colors[line.level] + '">' + line.category + ': ' +
            escapeMarkup(line.text.replace(/\n/g, ' ')) + '</font>';
    }).join('<br>');
};

this.AddString = function (text, level, category) {
    if (lines.push({text: text, level: level, category: category}) > mostLines)
        lines.shift();
};

this.AddCategories = function (names) { categories = names; };

this.SetCategoryChecked = function (name, isChecked) {
    checked[name] = isChecked;
    if (boxes && boxes[name])
        boxes[name].checked = isChecked;
};

this.SetCheckedCategories = function (names) {
    categories.forEach(function (name) { scene.SetCategoryChecked(name, names.indexOf(name) >= 0); });
};

this.GetCheckedCategories = function () { return categories.filter(function (name) { return checked[name]; }); };

this.SetInteractive = function (isInteractive) {
    this.Categories.visible = this.Lines.Hide.visible = this.Lines.interactive = isInteractive;
};

this.OnMouseWheelUp = function () {
    linesBelow += 2;
    this.FinishUpdate();
};

this.OnMouseWheelDown = function () {
    linesBelow -= 2;
    this.FinishUpdate();
};

function addBox(name, index) {
    boxes[name] = scene.Categories.add({type: 'CheckBox', x: 16 + Math.floor(index / 25) * 184, y: 16 + index % 25 * 26,
        width: 216, scaleX: 0.8, scaleY: 0.8, label: name, checked: !!checked[name], onChange: function (isChecked) {
            checked[name] = isChecked;
            scene.FinishUpdate();
        }});
    boxes[name].focusable = false; // the keys and the wheel belong to the game and the lines
}

this.Lines.Hide.focusable = false;

this.Show = function () {
    this.visible = true;
    if (!boxes) {
        boxes = {};
        categories.forEach(addBox);
    }
};
