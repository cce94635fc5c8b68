// The message box and the ready check.

var scene = this;
var dialog = this.Dialog;

this.callbacks('OnPressedButton', 'OnTimerExpired');
dialog.onChoose = function (index) { scene.OnPressedButton(index); };

// A key that was meant for what the player saw before must not answer.
this.PressBack = function () {
    if (!dialog.row.takesPresses)
        return;
    if (dialog.buttons.length > 0)
        dialog.onChoose(dialog.buttons.length - 1);
    else
        scene.Close();
};

function countDown(field, seconds) {
    field.text = formatTime(seconds);
    if (scene.isClosing)
        return;
    if (seconds > 0)
        field.tween({}, Math.min(seconds, 1), function () { countDown(field, seconds - 1); });
    else
        scene.OnTimerExpired();
}

this.InitializeMessageBox = function (title, text, labels, milliseconds) {
    dialog.show(title, text, labels);
    if (milliseconds >= 0) {
        countDown(dialog.box.add({type: 'text', x: 416, y: 16, width: 80, height: 32, size: 20, bold: true, align: 'end',
            verticalAlign: 'center', color: style.players[1]}), milliseconds / 1000);
    }
};
