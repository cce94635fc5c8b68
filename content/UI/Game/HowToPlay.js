// The rules in six cards. They name the buttons of the devices in use.

var cards = this.Box.add({x: 24, y: 24});
var rules = [
    ['CORES', 'img://UI/Game/Images/Missions/character-station.tga'],
    ['BUILD', 'img://Towers/Icons/gun_0.png', 'mouse_left key_space', 'pad_a'],
    ['UPGRADE', 'img://Towers/Icons/gun_2.png'],
    ['DRIFTERS', 'img://Mobs/Icons/brute.png', 'mouse_right', 'pad_b'],
    ['WEAPON', 'img://UI/Game/Images/Missions/character-keeper.tga', 'key_l', 'pad_rt'],
    ['SCORE', 'img://UI/Game/Images/Awards/gold.tga', 'key_backspace', 'pad_back']
];

this.adapt = function () {
    cards.clear();
    rules.forEach(function (rule, index) {
        var choices = pickInUse(rule.slice(2));
        if (rule[0] === 'SCORE') // Two players cannot go back, and there is no room for both buttons.
            choices.length = 1;
        var buttons = choices.join(' ').split(' ').filter(Boolean).map(glyph).join(' ' + translate('$OR') + ' ');
        cards.add({x: index % 2 * 564, y: Math.floor(index / 2) * 152, children: [
            {type: 'text', x: 112, width: 420, size: 20, bold: true, color: style.ink, text: '$HOW_' + rule[0] + '_TITLE'},
            {type: 'text', x: 112, y: 30, width: 420, size: 16, wrap: true, color: '#C5CDD6',
                text: formatText('$HOW_' + rule[0], buttons)},
            {type: 'image', y: 4, width: 96, height: 96, source: rule[1]}
        ]});
    });
};
screen.watch(this);
