// The version of the mission, its mode and its difficulty.

var scene = this;
var container = this.ContainerInstance;
var nextY = 24;

this.callbacks('OnPressedChapterChange', 'OnPressedLaunch', 'OnUpdatedLeaderboard');

// A chooser with the description of its choice below it.
function addChoice(label, onChange) {
    var group = container.Choices.add({x: 24, y: nextY});
    group.add({type: 'Caption', label: label});
    var chooser = group.add({type: 'Chooser', y: 24, width: 624});
    var text = group.add({type: 'text', y: 76, width: 624, height: 68, size: 16, wrap: true, color: style.quiet});
    var choice = {
        entries: [],
        get id() { return (this.entries[chooser.selected] || {id: ''}).id; },
        fill: function (entries, selectedId) {
            this.entries = entries;
            chooser.items = namesOf(entries);
            chooser.selected = indexOfId(entries, selectedId);
            describe();
        }
    };
    function describe() { text.text = (choice.entries[chooser.selected] || {desc: ''}).desc; }
    chooser.onChange = function () {
        describe();
        onChange();
    };
    nextY += 160;
    return choice;
}

function showLeaderboard() { scene.OnUpdatedLeaderboard(version.id, mode.id, difficulty.id); }

function showModes() {
    mode.fill(game.GetLoadoutsInMission(version.id), mode.id || game.GetSelectedModeLoadoutId());
    showLeaderboard();
}

var version = addChoice('$MISSION_CAPTION', showModes);
var mode = addChoice('$MODE_CAPTION', showLeaderboard);
var difficulty = addChoice('$DIFFICULTY_CAPTION', showLeaderboard);

this.OnLaunchPressed = this.Next.onClick = function () { scene.OnPressedLaunch(version.id, mode.id, difficulty.id); };
this.defaultFocus = this.Next;

this.onOpen = function () {
    // On the way back from the loadout, the selected mission may be another version of the chapter's mission.
    var selected = game.GetMissionDetails(game.GetSelectedMissionId());
    var isVersion = selected.id && selected.chapterid !== game.GetSelectedChapterId();
    var versions = versionsOf(isVersion ? selected.chapterid : selected.id);
    this.Frame.title = versions[0].name;
    container.Picture.source = textureSource(versions[0].image);
    version.fill(versions, selected.id);
    difficulty.fill(game.GetAllDifficulties(), game.GetSelectedDifficultyId());
    showModes();
};
