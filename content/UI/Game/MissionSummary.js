// The end of a mission: the verdict, the figures of one or two players, and the graph that the game draws.

var scene = this;
var players = {};

// What each of the game's methods sends, in order. An empty name is a value that another method sends too.
var statistics = {
    Player: ['name', 'score', 'coresLeft'],
    General: ['resources', '', ''],
    Tower: ['built', 'sold', 'upgraded'],
    Alien: ['spawned', 'destroyed', 'damage'],
    PowerCore: ['coresAtStart', '', 'coresLost']
};

var rows = [['$SUMMARY_CORES_LEFT', 'coresLeft'], ['$SUMMARY_CORES_LOST', 'coresLost'], ['$SUMMARY_RESOURCES', 'resources'],
    ['$SUMMARY_BUILT', 'built'], ['$SUMMARY_UPGRADED', 'upgraded'], ['$SUMMARY_SOLD', 'sold'],
    ['$SUMMARY_SPAWNED', 'spawned'], ['$SUMMARY_DESTROYED', 'destroyed'], ['$SUMMARY_DAMAGE', 'damage']];

['Local', 'Remote'].forEach(function (side) {
    var player = players[side] = {};
    scene['SetPlayerColor' + side] = function (color) { player.color = '#' + (0x1000000 + color).toString(16).slice(1); };
    Object.keys(statistics).forEach(function (subject) {
        scene['Set' + subject + 'Stats' + side] = function () {
            for (var i = 0; i < arguments.length; ++i)
                player[statistics[subject][i]] = arguments[i];
        };
    });
});

this.callbacks('GetVictoryStatus', 'OnPressedPlayAgain', 'OnPressedExit');
this.SetButtonExitLabel = function (label) { this.Exit.label = label; };
this.Exit.onClick = function () { scene.OnPressedExit(); };
this.Again.onClick = function () { scene.OnPressedPlayAgain(); };

function showFigures(shown) {
    var table = scene.Figures.Table;
    var isForTwo = shown.length > 1;
    table.rowHeight = isForTwo ? 35 : 42;
    table.columns = [{}].concat(shown.map(function (player) {
        return {width: 112, align: 'end',
            title: isForTwo ? '<font color="' + player.color + '">' + translate(player.name) + '</font>' : ''};
    }));
    table.rows = (isForTwo ? [['$SUMMARY_SCORE', 'score']] : []).concat(rows).map(function (row) {
        return [row[0]].concat(shown.map(function (player) { return formatNumber(player[row[1]]); }));
    });
}

// The best of the graph's medals that the score has reached.
function findMedal(score) {
    return scene.Panel.Graph.interests.reduce(function (best, mark) {
        return mark.image && mark.y <= score ? mark.image : best;
    }, '');
}

this.onOpen = function () {
    var verdict = this.GetVictoryStatus();
    var missionId = game.GetSelectedMissionId();
    this.Mission.text = missionId ? translate(game.GetMissionDetails(missionId).name).toUpperCase() : '';
    this.Verdict.text = verdict;
    this.Verdict.color = {$VICTORY: style.accent, $DEFEAT: style.warning}[verdict] || style.ink;
    this.Figures.Score.text = formatNumber(players.Local.score);
    this.Figures.Medal.source = textureSource(verdict === '$DEFEAT' ? '' : findMedal(players.Local.score));
    showFigures([players.Local, players.Remote].filter(function (player) { return player.name; }));
    this.defaultFocus = verdict === '$DEFEAT' ? this.Again : this.Exit;
};
