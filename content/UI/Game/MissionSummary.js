// The end of a mission: the verdict, the figures of one or two players, and the graph that the game draws.

var scene = this;
var exit = this.Choices.Exit;
var again = this.Choices.Again;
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
    scene['SetPlayerColor' + side] = function (color) { player.color = '#' + (0x1000000 + brighten(color)).toString(16).slice(1); };
    Object.keys(statistics).forEach(function (subject) {
        scene['Set' + subject + 'Stats' + side] = function () {
            for (var i = 0; i < arguments.length; ++i)
                player[statistics[subject][i]] = arguments[i];
        };
    });
});

this.callbacks('GetVictoryStatus', 'GetMedalScores', 'TakeEarned', 'OnPressedPlayAgain', 'OnPressedExit');
this.SetButtonExitLabel = function (label) { exit.label = label; };
exit.onClick = function () { scene.OnPressedExit(); };
again.onClick = function () { scene.OnPressedPlayAgain(); };

// Nobody can play again with a rival who has left.
this.SetRivalsAnswer = function (answer, isThere) {
    this.Answer.text = answer;
    again.enabled = isThere;
    if (isThere)
        return;
    this.defaultFocus = exit;
    if (getFocus(1) === again)
        this.focus(exit);
};

function showFigures(shown) {
    var table = scene.Figures.Table;
    var isForTwo = shown.length > 1;
    table.rowHeight = isForTwo ? 33 : 40;
    table.columns = [{}].concat(shown.map(function (player) {
        return {width: 112, align: 'end',
            title: isForTwo ? '<font color="' + player.color + '">' + translate(player.name) + '</font>' : ''};
    }));
    // Partners at one machine face the same drifters, which the game counts for the first of them.
    var areShared = isForTwo && shown[1].spawned === 0;
    table.rows = (isForTwo ? [['$SUMMARY_SCORE', 'score']] : []).concat(rows).map(function (row) {
        return [row[0]].concat(shown.map(function (player) {
            return formatNumber((areShared && row[1] === 'spawned' ? shown[0] : player)[row[1]]);
        }));
    });
}

// Names the medal that a victory has earned, and the score that the next one takes.
function showMedal(score) {
    var medals = ['bronze', 'silver', 'gold'];
    var scores = scene.GetMedalScores();
    var earned = scores.filter(function (needed) { return needed <= score; }).length;
    var medal = medals[earned - 1];
    var words = medal ? ['<b>' + translate('$MEDAL_' + medal.toUpperCase()) + '</b>'] : [];
    if (earned < scores.length)
        words.push(formatText('$MEDAL_NEXT_' + medals[earned].toUpperCase(), formatNumber(scores[earned])));
    scene.Figures.Medal.source = textureSource(medal && 'UI/Game/Images/Awards/' + medal + '.tga');
    scene.Figures.Award.text = words.join(' ');
}

// Names the items that the player has earned, tells below them what they do, and then names the achievements.
function showEarned(earned) {
    function join(entries, member, separator) {
        return entries.map(function (entry) { return translate(entry[member]); }).filter(Boolean).join(separator);
    }
    function makeLines(heading, areItems) {
        var entries = earned.filter(function (entry) { return entry.isItem === areItems; });
        return entries.length === 0 ? [] : ['<font color="#F2C14E" size="18"><b>' +
            formatText(heading, join(entries, 'name', ', ')) + '</b></font>', join(entries, 'desc', ' ')];
    }
    scene.Earned.text = makeLines('$SUMMARY_ITEMS', true).concat(makeLines('$SUMMARY_ACHIEVEMENTS', false))
        .filter(Boolean).join('<br>');
}

this.onOpen = function () {
    var verdict = this.GetVictoryStatus();
    var missionId = game.GetSelectedMissionId();
    this.Mission.text = missionId ? translate(game.GetMissionDetails(missionId).name).toUpperCase() : '';
    this.Verdict.text = verdict;
    this.Verdict.color = {$VICTORY: style.accent, $DEFEAT: style.warning}[verdict] || style.ink;
    this.Figures.Score.text = formatNumber(players.Local.score);
    if (verdict !== '$DEFEAT') {
        showMedal(players.Local.score);
    } else if (this.GetMedalScores().length > 0) {
        this.Figures.Award.text = '$MEDAL_NOT_FOR_DEFEAT';
        this.Answer.text = '$SUMMARY_GO_ON';
    }
    if (game.IsSceneOpen('MultiplayerChat')) { // It takes the corner.
        this.Earned.x = 304;
        this.Earned.width = 536;
    }
    showEarned(this.TakeEarned());
    showFigures([players.Local, players.Remote].filter(function (player) { return player.name; }));
    fadeInButtons(this.Choices, 2); // Whoever is still building as the mission ends must not miss the result.
    this.defaultFocus = verdict === '$DEFEAT' || players.Remote.name ? again : exit;
};
