// Every action with its keys and buttons, in two columns.

var half = Math.ceil(controlActions.length / 2);

[controlActions.slice(0, half), controlActions.slice(half)].forEach(function (actions, side) {
    this.Box.add({type: 'Table', x: 24 + 564 * side, y: 12, width: 540, rowHeight: 36,
        columns: [{}, {title: '$CONTROLS_KEYS', width: 168}, {title: '$CONTROLS_PAD', width: 80}],
        rows: actions.map(describeControl)});
}, this);
