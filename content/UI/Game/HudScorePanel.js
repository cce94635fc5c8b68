// The scores and their graph. The second row shows only in a game of two.

var panel = this.Score;
var shown = [];

function showScore(index, score) {
    if (score !== shown[index])
        panel['Score' + index].text = (shown[index] = score) && formatNumber(score);
}

this.SetPlayerNames = function (local, other) {
    var isForTwo = other !== '';
    panel.Name0.text = isForTwo ? translate(local).toUpperCase() : '$HUD_SCORE';
    panel.Name0.color = isForTwo ? '#2BAFD5' : style.quiet;
    panel.Name1.text = translate(other).toUpperCase();
    panel.Name1.visible = panel.Score1.visible = isForTwo;
    panel.Graph.y = isForTwo ? 88 : 64;
    panel.Box.resize(panel.Box.width, panel.Graph.y + 80);
};

this.SetPlayerScore0 = function (score) { showScore(0, score); };
this.SetPlayerScore1 = function (score) { showScore(1, score); };

this.SetPlayerScores = function (local, other) {
    showScore(0, local);
    showScore(1, other);
};
