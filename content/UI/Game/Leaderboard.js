// The scores of one mission, mode and difficulty, ten at a time.

var scene = this;
var board = this.Board;
var pageSize = 10;
var firstRank = 1;
var total = 0;

this.callbacks('RequestLeaderboardEntries');

function addChooser(row, label, onChange) {
    scene.Choices.add({type: 'Caption', x: 24, y: 24 + 96 * row, label: label});
    var chooser = scene.Choices.add({type: 'Chooser', x: 24, y: 48 + 96 * row, width: 304, onChange: onChange});
    chooser.choices = [];
    chooser.getId = function () { return (this.choices[this.selected] || {id: ''}).id; };
    chooser.fill = function (choices, selectedId) {
        this.choices = choices;
        this.items = namesOf(choices);
        this.selected = indexOfId(choices, selectedId);
    };
    return chooser;
}

function requestRows() {
    scene.RequestLeaderboardEntries(mission.getId(), mode.getId(), difficulty.getId(), filter.getId(), uint(firstRank),
        uint(pageSize - 1));
}

function request(rank) {
    board.stopTweens();
    firstRank = rank;
    board.Table.rows = [];
    board.Message.text = mission.getId() ? '$LOADING' : '$NO_MISSIONS';
    board.Message.y = 224;
    if (mission.getId())
        requestRows();
}

// Only another request can tell that the server is back.
function requestRowsLater() {
    board.tween({}, 5, function () {
        if (!scene.isClosing)
            requestRows();
    });
}

function requestFirstPage() { request(1); }

function showModes() {
    mode.fill(mission.getId() ? game.GetLoadoutsInMission(mission.getId()) : [], mode.getId() || game.GetSelectedModeLoadoutId());
    requestFirstPage();
}

var mission = addChooser(0, '$MISSION_CAPTION', showModes);
var mode = addChooser(1, '$MODE_CAPTION', requestFirstPage);
var difficulty = addChooser(2, '$DIFFICULTY_CAPTION', requestFirstPage);
var filter = addChooser(3, '$FILTER_CAPTION', requestFirstPage);

this.defaultFocus = mission;
this.DoLeaderboardCycle = mission.step.bind(mission);
this.DoLoadoutCycle = mode.step.bind(mode);
this.DoModeCycle = difficulty.step.bind(difficulty);
this.DoFilterCycle = filter.step.bind(filter);

this.OnPressedPageUp = board.Up.onClick = function () {
    if (board.Up.visible)
        request(Math.max(firstRank - pageSize, 1));
};

this.OnPressedPageDown = board.Down.onClick = function () {
    if (board.Down.visible && firstRank + pageSize <= total)
        request(firstRank + pageSize);
};

this.OnLeaderboardEntriesReceived = function (result) {
    var hasPages = filter.getId() === 'overall';
    total = result.totalentries;
    board.Message.text = messageOf(result);
    board.Message.y = result.entries.length > 0 ? 448 : 224;
    board.Table.highlighted = ownIndexOf(result);
    board.Table.rows = result.entries.slice(0, pageSize).map(function (entry) {
        return [entry.rank, entry.user, entry.lost ? '$SCORE_LOST' : '', entry.score];
    });
    board.Up.visible = hasPages && firstRank > 1;
    board.Down.visible = hasPages && firstRank + pageSize <= total;
    var focus = getFocus(1);
    if (focus && !focus.visible)
        this.focus(board.Up.visible ? board.Up : board.Down.visible ? board.Down : mission);
    if (result.isServerSilent)
        requestRowsLater();
};

this.onOpen = function () {
    mission.fill(game.GetLeaderboardListAll().reduce(function (all, entry) {
        return all.concat(versionsOf(entry.missionid));
    }, []), game.GetSelectedMissionId());
    difficulty.fill(game.GetAllDifficulties(), game.GetSelectedDifficultyId());
    filter.fill([{id: 'overall', name: '$FILTER_OVERALL'}, {id: 'me', name: '$FILTER_ME'},
        {id: 'friends', name: '$FILTER_FRIENDS'}]);
    showModes();
};
