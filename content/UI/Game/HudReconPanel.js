// The wave that is under way and the two that follow it, and the special weapon.

var box = this.Top.Waves;
var weapon = this.Corner.Weapon;
var rival = this.Rival;
var cardsWidth = 384;
var gap = 6;
var rivalsShot = '';
var refusal = '';
var waves, current, total, shownCountdown, shownShare, shownPace, shownRival, shownWeapon;

function addCard(wave, x, width, isCurrent) {
    box.Cards.add({type: 'shape', draw: [{rect: [x, 0, width, 58], radius: 4, fill: '#3D4955', fillEnd: '#66727E',
        stroke: isCurrent ? '#D9A7C0' : '#FFFFFF00', strokeWidth: 2}]});
    box.Cards.add({type: 'text', x: x + 6, y: 3, size: 12, bold: true, color: isCurrent ? '#F7D7E6' : '#C5CDD6',
        text: isCurrent ? '$HUD_WAVE_NOW' : formatText('$HUD_WAVE_NUMBER', wave.number)});
    // The icons lie above all cards, so that the cards are drawn in one batch.
    var step = Math.min(38, (width - 46) / Math.max(wave.icons.length - 1, 1));
    wave.icons.forEach(function (icon, index) {
        box.Icons.add({type: 'image', x: x + 4 + index * step, y: 18, width: 38, height: 38, source: textureSource(icon)});
    });
}

function showWaves() {
    var first = Math.max(current, 0);
    box.visible = waves.length > 0;
    box.Count.text = (current < 0 ? '–' : waves[current].number) +
        '<font size="16" color="' + style.quiet + '"> / ' + total + '</font>';
    box.Cards.clear();
    box.Icons.clear();
    // The last waves bring the most kinds of drifters, and share the room of those that are over.
    var shown = waves.slice(first, first + 3);
    var step = (cardsWidth + gap) / Math.max(shown.length, 1);
    shown.forEach(function (wave, place) { addCard(wave, place * step, step - gap, first + place === current); });
    box.Countdown.x = box.Cards.x + (current + 2 - first) * step - gap - 70;
    box.Countdown.visible = box.Wait.visible = current + 1 < waves.length;
    shownCountdown = shownShare = -1;
}

this.Reset = function () {
    waves = [];
    current = -1;
    total = 0;
    refusal = rivalsShot = ''; // They were said before the player went back to a checkpoint.
    showWaves();
};

this.PushWaveIcons = function (startTime, number, icons) {
    waves.push({startTime: startTime, number: number, icons: icons});
};

this.AdvanceWave = function () {
    current = Math.min(current + 1, waves.length - 1);
    showWaves();
};

// After a checkpoint the list begins in the middle of the mission, so the last number tells the total.
this.SetWaveStatus = function (wave, count) {
    total = Math.max(count, waves.length ? Number(waves[waves.length - 1].number) || 0 : 0);
    showWaves();
};

this.SetWaveTime = function (time) {
    var next = waves[current + 1];
    if (!next)
        return;
    var from = current < 0 ? 0 : waves[current].startTime;
    var countdown = Math.ceil(next.startTime - time);
    var share = Math.round(128 * (time - from) / (next.startTime - from));
    if (countdown !== shownCountdown)
        box.Countdown.text = formatTime(shownCountdown = countdown);
    if (share !== shownShare)
        box.Wait.value = (shownShare = share) / 128;
};

function showLine(panel, text, y) {
    panel.Text.text = text;
    panel.visible = text !== '';
    panel.resize(Math.ceil(panel.Text.textWidth) + 32, 36);
    panel.x = Math.max(Math.round(640 - panel.width / 2), 368); // beside the panel of a tower
    panel.y = y;
}

this.SetPace = function (missingTowers, isWayBlocked, isRivalSilent, canUndoDefeat, gameSpeed) {
    var speed = gameSpeed > 1 ? '$HUD_FAST_FORWARD' : '';
    var hint = isRivalSilent ? '$HUD_RIVAL_SILENT' :
        rivalsShot ? rivalsShot :
        canUndoDefeat ? formatText('$HUD_UNDO_DEFEAT', actionGlyph('checkpoint')) :
        refusal ? refusal :
        isWayBlocked ? '$HUD_WAY_BLOCKED' :
        missingTowers > 0 ? formatText('$HUD_WAITING_FOR_TOWERS', missingTowers, actionGlyph('build')) : '';
    if (speed + hint === shownPace)
        return;
    shownPace = speed + hint;
    showLine(this.Top.Speed, speed, 112);
    showLine(this.Top.Hint, hint, speed ? 152 : 112);
};

// Says why a button has just done nothing.
this.ShowRefusal = function (reason) {
    refusal = reason;
    box.stopTweens();
    box.tween({}, Math.max(3, 1 + translate(reason).length / 15), function () { refusal = ''; }); // time to read it
};

// Both players share one special weapon, which now recharges.
this.ShowRivalsShot = function (weaponName) {
    rivalsShot = formatText('$HUD_RIVAL_FIRED', translate(weaponName));
    weapon.stopTweens();
    weapon.tween({}, 6, function () { rivalsShot = ''; });
};

// Frames the small picture of the rival's side. Its place is given in fractions of the window.
this.SetRivalView = function (x, y, width, height) {
    var state = [x, y, width, height, root.width, root.height].join();
    if (state === shownRival)
        return;
    shownRival = state;
    rival.visible = width > 0;
    rival.x = x * root.width - screen.spareX;
    rival.y = y * root.height - screen.spareY;
    rival.Frame.draw([{rect: [-3, -22, width * root.width + 6, 22], fill: '#10161C'},
        {rect: [-3, -3, width * root.width + 6, height * root.height + 6], stroke: '#10161C', strokeWidth: 4}]);
};

this.SetSpecialWeapon = function (icon) {
    weapon.visible = true;
    weapon.Icon.source = textureSource(icon);
};

// A weapon that is idle may still be recharging.
this.SetSpecialWeaponStatus = function (isIdle, charge, time) {
    var isReady = isIdle && charge >= 1;
    var degrees = 6 * Math.round(charge * 60);
    var state = isReady ? actionGlyph('special') : [isIdle, degrees, time].join();
    if (state === shownWeapon)
        return;
    shownWeapon = state;
    var color = isReady ? style.accent : style.players[1];
    weapon.Ring.draw([{arc: [0, 0, 26, 0, 360], stroke: '#FFFFFF26', strokeWidth: 4},
        {arc: [0, 0, 26, 0, degrees], stroke: color, strokeWidth: 4}]);
    weapon.Icon.alpha = isReady ? 1 : 0.5;
    weapon.State.color = color;
    weapon.State.text = isReady ? formatText('$HUD_READY', actionGlyph('special')) : isIdle ? time : '$HUD_FIRING';
};

this.Reset();
