// A slider for each of the game's volumes.

var scene = this;

this.callbacks('GetVolumes', 'SetVolume', 'PlaySample');

this.onOpen = function () {
    var volumes = this.GetVolumes();
    var sliders = ['$VOLUME_MASTER', '$VOLUME_MUSIC', '$VOLUME_EFFECTS', '$VOLUME_DIALOGUE'].map(function (label, index) {
        var y = 80 + 52 * index;
        scene.Sound.add({type: 'text', x: 24, y: y, width: 152, height: 32, size: 16, verticalAlign: 'center',
            color: style.ink, text: label});
        var figure = scene.Sound.add({type: 'text', x: 584, y: y, width: 64, height: 32, size: 16, bold: true, align: 'end',
            verticalAlign: 'center', color: style.ink});
        function show(value) { figure.text = value + ' %'; }
        var slider = scene.Sound.add({type: 'Slider', x: 184, y: y, width: 392, step: 5, sound: '',
            value: Math.round(100 * volumes[index]), onChange: function (value) {
                show(value);
                scene.SetVolume(uint(index), num(value / 100));
            }, activate: function () { scene.PlaySample(uint(index)); }});
        show(slider.value);
        return slider;
    });
    this.defaultFocus = sliders[0];
};
