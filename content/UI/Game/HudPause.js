// The pause menu: what happens to the mission on the left, and the screens to read on the right.

var scene = this;

function addButton(callback, label, description) {
    scene.callbacks(callback);
    return scene.Menu.add(Object.assign({type: 'Button', width: 280, label: label,
        onClick: function () { scene[callback](); }}, description));
}

this.callbacks('OnPressedWorkshop');
this.defaultFocus = addButton('OnPressedResume', '$RESUME', {x: 24, y: 80, isPrimary: true});
var restart = addButton('OnPressedRestart', '$RESTART', {x: 24, y: 128});
// The game calls this in a match, which does not stop for a menu.
this.DisableRestart = function () {
    restart.enabled = false;
    scene.Menu.title = '$MATCH_GOES_ON';
};
addButton('OnPressedExitToChapter', '$PAUSE_EXIT_TO_CHAPTER', {x: 24, y: 224});
addButton('OnPressedExitToMainMenu', '$PAUSE_EXIT_TO_MAIN_MENU', {x: 24, y: 272});
addButton('OnPressedExitToDesktop', '$MENU_LEAVE', {x: 24, y: 320});

[
    ['OnPressedHowToPlay', '$MENU_HOW_TO_PLAY'],
    ['OnPressedControls', '$MENU_CONTROLS'],
    ['OnPressedTowerEncyclopedia', '$MENU_TOWERS'],
    ['OnPressedAlienEncyclopedia', '$MENU_DRIFTERS'],
    ['OnPressedLeaderboards', '$MENU_LEADERBOARDS'],
    ['OnPressedAchievements', '$MENU_ACHIEVEMENTS'],
    ['OnPressedSettings', '$MENU_SETTINGS'],
    ['OnPressedCredits', '$MENU_CREDITS'],
    ['OnPressedReportABug', '$MENU_REPORT_A_BUG']
].forEach(function (entry, index) { addButton(entry[0], entry[1], {x: 320, y: 80 + 39 * index, height: 32}); });

var missionId = game.GetSelectedMissionId();
if (missionId)
    this.Menu.Mission.text = game.GetMissionDetails(missionId).name;
