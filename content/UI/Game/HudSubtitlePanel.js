// The line that is being spoken. The panel grows upwards for a long one.

var scene = this;
var box = this.Pin.Box;
var secondsToRead = 0;

this.SetSubtitleData = function (portrait, speaker, text) {
    box.stopTweens(); // a new line cancels the delayed close
    box.Portrait.source = textureSource(portrait);
    box.Speaker.x = box.Line.x = portrait ? 88 : 16;
    box.Speaker.text = speaker;
    box.Line.y = translate(speaker) ? 30 : 12;
    box.Line.width = box.width - box.Line.x - 16;
    box.Line.text = text;
    box.resize(box.width, Math.max(Math.ceil(box.Line.y + box.Line.textHeight) + 12, portrait ? 88 : 0));
    box.y = 704 - box.height;
    box.visible = translate(text) !== '';
    secondsToRead = 1 + translate(text).length / 60;
};

this.StartCloseWithDelay = function () {
    box.tween({}, secondsToRead, function () { scene.Close(); });
};
