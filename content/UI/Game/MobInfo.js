// The drifter that a player has picked. The panel follows it five times a second, and closes once it is gone.

var scene = this;
var box = this.Pin.Box;
var noWayOut = 1e6; // seconds

this.callbacks('GetMobDetails');
makePlayerPanel(this);

function showFigures(mob) {
    var isAlive = mob.state === 'alive' && mob.health > 0; // The game lets it die one step later.
    var health = formatText('$MOB_INFO_HEALTH', Math.ceil(Math.max(mob.health, 0)), Math.ceil(mob.maxhealth));
    var shield = mob.shield > 0 ? '   ' + formatText('$MOB_INFO_SHIELD', Math.ceil(mob.shield)) : '';
    box.Health.text = isAlive ? health + shield : '$MOB_INFO_DEAD';
    box.HealthBar.value = isAlive ? mob.health / mob.maxhealth : 0;
    box.ShieldBar.value = mob.shield / mob.maxhealth;
    box.ShieldBar.visible = isAlive && mob.shield > 0;
    box.Cores.text = formatText('$MOB_INFO_CORES', mob.numcores, mob.maxcores);
    box.Cores.color = mob.numcores > 0 ? style.core : style.quiet;
    box.Exit.text = isAlive && mob.timetoexit < noWayOut ? formatText('$MOB_INFO_EXIT', formatTime(mob.timetoexit)) : '';
    box.Picture.alpha = isAlive ? 1 : 0.4;
}

this.Update = function (isNewMob) {
    var mob = this.GetMobDetails();
    box.stopTweens();
    if (mob.state === 'invalid')
        return this.Close();
    if (isNewMob) {
        box.Name.text = mob.name;
        box.Text.text = mob.desc;
        box.Picture.source = textureSource(mob.largeicon || mob.reconicon);
        box.resize(box.width, box.Text.y + Math.ceil(box.Text.textHeight) + 14);
    }
    showFigures(mob);
    box.tween({}, 0.2, function () { scene.Update(false); });
};
