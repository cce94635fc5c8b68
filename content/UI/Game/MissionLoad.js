// Shows the mission's journal while it loads, and then asks the player to begin.

this.hidesLevel = true;

var journal = this.Journal;
var description = '';
var missionId = game.GetSelectedMissionId();

if (missionId) {
    var mission = game.GetMissionDetails(missionId);
    journal.visible = !!mission.id;
    journal.Title.text = mission.name;
    if (game.GetSelectedChapterId())
        journal.Chapter.text = translate(game.GetChapterDetails(game.GetSelectedChapterId()).name).toUpperCase();
    journal.Picture.source = textureSource(mission.image);
    description = mission.desc;
}

// What a new player must know to begin.
var actions = ['MOVE', 'SELECT', 'SPEED', 'PAUSE'];
this.adapt = function () {
    journal.Controls.rows = actions.map(function (action) {
        var row = describeControl(action);
        return [row[0], pickInUse(row.slice(1)).join(' / ')];
    });
};
screen.watch(this);

// A match has no fast forward.
this.ShowMatchControls = function () {
    actions[2] = 'WEAPON';
    this.adapt();
};

// The drifters' script is written with the Tifinagh letters of its font.
function toDrifterScript(tag, letters) {
    return '<font color="#D9A7C0" face="VU2 Alien">' + letters.replace(/[a-z]/g, function (letter) {
        return String.fromCharCode(0x2D30 + 2 * (letter.charCodeAt(0) - 97));
    });
}

this.ShowInfoText = this.SetInfoText = function (text) {
    journal.Page.Text.text = text.replace(/<font size="28" face="VU2 Alien">([^<]*)/g, toDrifterScript);
};

this.ShowNoText = function () { journal.Page.Text.text = description; };

this.OnReadyToPlay = function (prompt) {
    var field = this.State.Prompt;
    field.text = prompt;
    if (prompt === '$PRESS_TO_CONTINUE' && this.State.Spinner) {
        this.State.Spinner.remove();
        field.x = 32;
        field.color = style.accent;
    }
};
