// What the menus share: their frame and the small leaderboard.

// {type: 'MenuFrame', title, subtitle}: the title above a menu, and the way back below it. The menu's
// own panels go between y = 112 and y = 624.
define('MenuFrame', {
    create: function () {
        var scene = sceneOf(this);
        scene.callbacks('OnPressedBack');
        this.eyebrow = this.add({type: 'text', x: 64, y: 32, width: 1152, size: 14, bold: true, color: style.accent});
        this.heading = this.add({type: 'text', x: 64, y: 50, width: 1152, size: 36, bold: true, color: style.ink});
        this.back = this.add({type: 'Button', x: 64, y: 640, width: 160, label: '$BACK',
            onClick: function () { scene.OnPressedBack(); }});
        this.add({type: 'Prompts', x: 816, y: 648, width: 400, align: 'end', items: [['select', '$SELECT'], ['back', '$BACK']]});
        scene.defaultFocus = this.back;
    },
    get title() { return this.heading.text; },
    set title(text) { this.heading.text = text; },
    get subtitle() { return this.eyebrow.text; },
    set subtitle(text) { this.eyebrow.text = translate(text).toUpperCase(); }
});

// {type: 'Caption', label}: the small heading of a group of controls.
define('Caption', {
    create: function () { this.field = this.add({type: 'text', size: 13, bold: true, color: style.quiet}); },
    set label(text) { this.field.text = translate(text).toUpperCase(); }
});

global.namesOf = function (entries) { return entries.map(function (entry) { return entry.name; }); };

// The index of the entry with the id, or 0 if there is none.
global.indexOfId = function (entries, id) {
    return Math.max(entries.map(function (entry) { return entry.id; }).indexOf(id), 0);
};

// The mission itself, followed by its other versions.
global.versionsOf = function (missionId) {
    return [game.GetMissionDetails(missionId)].concat(game.GetMissionsUnderMission(missionId).filter(function (mission) {
        return !mission.disabled;
    }));
};

// What a leaderboard has to say besides its rows.
global.messageOf = function (result) { return result.isServerSilent ? '$LEADERBOARD_SERVER_SILENT' : result.message; };

// The index of the player's own row, or -1 if there is none.
global.ownIndexOf = function (result) { return result.entries.map(function (entry) { return entry.isOwn; }).indexOf(true); };

// {type: 'MiniLeaderboard', width}: the game fills it. It shows once it has something to say.
define('MiniLeaderboard', {
    hidesWhenEmpty: false,
    create: function () {
        var width = this.width;
        this.visible = false;
        this.box = this.add({type: 'Panel', width: width, height: 120, title: '$BEST_SCORES'});
        this.board = this.add({type: 'text', x: 160, y: 16, width: width - 184, height: 32, size: 14, align: 'end',
            verticalAlign: 'center', color: style.quiet});
        this.message = this.add({type: 'text', x: 24, y: 72, width: width - 48, size: 15, color: style.quiet});
        this.table = this.add({type: 'Table', x: 12, width: width - 24, columns: [{width: 48}, {isPlain: true},
            {width: 104}, {width: 88, align: 'end'}]});
    },
    OnLeaderboardEntriesReceived: function (result) {
        // The game sends no scores of players whom this one has not met.
        if (result.message === '$ERROR_LEADERBOARD_NO_ENTRIES')
            result.message = '$BEST_SCORES_NONE';
        var difficulties = game.GetAllDifficulties();
        function nameOf(id) { return translate(difficulties[indexOfId(difficulties, id)].name); }
        // The game looks at the other difficulties if the chosen one has too few scores.
        var hasChosen = result.entries.some(function (entry) { return entry.diff === result.difficulty; });
        // The mission has no name if its mod has been removed.
        this.visible = result.mapname !== '' && (result.entries.length > 0 || !this.hidesWhenEmpty);
        // There is room for one name. Another version of a mission has one of its own.
        var mission = result.mapmode && result.mapmode !== '$STORY' ? result.mapmode : result.mapname;
        this.board.text = [mission, result.maptype].filter(Boolean).map(translate).join(' · ');
        this.message.text = result.entries.length === 0 || hasChosen || result.isServerSilent ? messageOf(result)
            : formatText('$BEST_SCORES_ELSEWHERE', nameOf(result.difficulty));
        this.table.y = this.message.text ? 96 : 66;
        this.table.rowHeight = this.message.text ? 26 : 32; // There is no more room for five rows.
        this.table.highlighted = ownIndexOf(result);
        this.table.rows = result.entries.map(function (entry) {
            var difficulty = nameOf(entry.diff);
            return [entry.rank, entry.user, entry.lost ? formatText('$SCORE_LOST_AT', difficulty) : difficulty, entry.score];
        });
        this.box.resize(this.width, this.table.y + Math.max(12 + this.table.height, 14));
    }
});
