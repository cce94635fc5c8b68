// The pause menu: what happens to the mission on the left, and the screens to read on the right.

var scene = this;

function addButton(callback, label, description) {
    scene.callbacks(callback);
    return scene.Menu.add(Object.assign({type: 'Button', width: 280, label: label,
        onClick: function () { scene[callback](); }}, description));
}

this.callbacks('OnPressedWorkshop');
this.defaultFocus = addButton('OnPressedResume', '$RESUME', {x: 24, y: 80, isPrimary: true});
addButton('OnPressedRestart', '$RESTART', {x: 24, y: 128});
addButton('OnPressedExitToChapter', '$PAUSE_EXIT_TO_CHAPTER', {x: 24, y: 224});
addButton('OnPressedExitToMainMenu', '$PAUSE_EXIT_TO_MAIN_MENU', {x: 24, y: 272});
addButton('OnPressedExitToDesktop', '$PAUSE_EXIT_TO_DESKTOP', {x: 24, y: 320});

[
    ['OnPressedHowToPlay', '$PAUSE_HOW_TO_PLAY'],
    ['OnPressedControls', '$PAUSE_CONTROLS'],
    ['OnPressedTowerEncyclopedia', '$PAUSE_TOWERS'],
    ['OnPressedAlienEncyclopedia', '$PAUSE_DRIFTERS'],
    ['OnPressedLeaderboards', '$PAUSE_LEADERBOARDS'],
    ['OnPressedAchievements', '$PAUSE_ACHIEVEMENTS'],
    ['OnPressedSettings', '$PAUSE_SETTINGS'],
    ['OnPressedCredits', '$PAUSE_CREDITS'],
    ['OnPressedReportABug', '$PAUSE_REPORT_A_BUG']
].forEach(function (entry, index) { addButton(entry[0], entry[1], {x: 320, y: 80 + 39 * index, height: 32}); });

var missionId = game.GetSelectedMissionId();
if (missionId)
    this.Menu.Mission.text = game.GetMissionDetails(missionId).name;
