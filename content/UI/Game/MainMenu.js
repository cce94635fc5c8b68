// The main menu. It offers the campaign of players' missions only when that has missions.

var scene = this;
var menu = this.MainMenuContainer.Menu;
var y = 24;

global.chosenMission = null; // The mission list begins with the next one again.

this.callbacks('OnPressedUCC', 'OnPressedMultiplayer', 'OnPressedStore', 'OnPressedWorkshop', 'OnPressedBack');

// The menu is made anew whenever the player comes back to it, and the focus is where it was.
function addButton(callback, label, description) {
    scene.callbacks(callback);
    var button = menu.add(Object.assign({type: 'Button', x: 24, y: y, width: 208, label: label,
        onHighlight: function () { global.lastMenuButton = label; },
        onClick: function () { scene[callback](); }}, description));
    if (label === (global.lastMenuButton || '$MENU_PLAY'))
        scene.defaultFocus = button;
}

addButton('OnPressedStory', '$MENU_PLAY', {width: 432, height: 56, isPrimary: true});
y += 64;
if (game.GetChaptersInCampaign('campaign_ucc').length > 0) {
    addButton('OnPressedUCC', '$MENU_PLAYERS_MISSIONS', {width: 432});
    y += 48;
}
['$MP_MENU_QUEUE', '$MP_MENU_FRIEND'].forEach(function (label, index) {
    addButton('OnPressedMultiplayer', label, {x: index ? 248 : 24, onClick: function () { scene.OnPressedMultiplayer(index === 1); }});
});
y += 64;
[
    ['OnPressedHowToPlay', '$MENU_HOW_TO_PLAY'], ['OnPressedControls', '$MENU_CONTROLS'],
    ['OnPressedTowerEncyclopedia', '$MENU_TOWERS'], ['OnPressedAlienEncyclopedia', '$MENU_DRIFTERS'],
    ['OnPressedLeaderboards', '$MENU_LEADERBOARDS'], ['OnPressedAchievements', '$MENU_ACHIEVEMENTS'],
    ['OnPressedSettings', '$MENU_SETTINGS'], ['OnPressedCredits', '$MENU_CREDITS'],
    ['OnPressedReportABug', '$MENU_REPORT_A_BUG'], ['OnPressedExit', '$MENU_LEAVE']
].forEach(function (entry, index) {
    addButton(entry[0], entry[1], {x: index % 2 ? 248 : 24});
    y += index % 2 ? 48 : 0;
});
menu.resize(menu.width, y + 16);

// The beacon in a hexagon.
this.MainMenuContainer.Emblem.draw([
    {polygon: [0, -46, 40, -23, 40, 23, 0, 46, -40, 23, -40, -23], fill: '#10161C', stroke: style.accent, strokeWidth: 3},
    {polygon: [0, -10, -33, -19, -33, -1], fill: '#9BE8FF66'}, {polygon: [0, -10, 33, -19, 33, -1], fill: '#9BE8FF66'},
    {polygon: [-11, 31, -6, 1, 6, 1, 11, 31], fill: style.ink},
    {rect: [-7, -17, 14, 15], radius: 2, fill: style.core},
    {polygon: [-11, -19, 0, -31, 11, -19], fill: style.ink}
]);
