/*
 * Finds out what is on the screen by running small scripts inside the user interface's movie. The
 * constructor compiles two functions once, and each reading calls one of them and parses the text
 * it returns. The fields are separated by blanks, so none of them may be empty or contain one.
 */
#include "tests/play/random/screenreader.h"

#include "engine/ui/kzuimanagerscaleform.h"
#include "host/movies/movie.h"

#include <sstream>

namespace {

// Put in front of both scripts below. Scenes that are closing are left out, and a hidden layer or
// one without children counts as empty.
constexpr const char* cFindScenes = R"(
    var scenes = [];
    root.children.forEach(function (layer) {
        (layer.visible && layer.children || []).forEach(function (scene) {
            if (scene.isBound && scene.visible && !scene.isClosing)
                scenes.push(scene);
        });
    });)";

constexpr const char* cListScenes = R"(
    return scenes.map(function (scene) { return scene.sceneName + ' ' + scene.layerName; }).join('\n');)";

// Of several scenes with the name, the last is taken. If there is none, visit gets undefined and
// the list is empty. A hidden object hides its children too, and the point lies at half the
// height.
constexpr const char* cListControls = R"(
    var name = arguments[0], place = arguments[1], lines = [];
    var scene = scenes.filter(function (each) { return each.sceneName === name; }).pop();
    (function visit(object) {
        if (!object || !object.visible)
            return;
        if (object.focusable) {
            var point = object.toStage(object.width * place, object.height / 2);
            var label = /^\$\w+$/.test(object.label) ? object.label : '-';
            lines.push([point.x, point.y, label, object === scene.defaultFocus ? 1 : 0].join(' '));
        }
        (object.children || []).forEach(visit);
    })(scene);
    return lines.join('\n');)";

KZFlashValue Compile(const char* body) {
    // The functions have no named parameters, which is why the scripts read from arguments.
    const KZFlashValue source = std::string(cFindScenes) + body;
    KZFlashValue function;
    KZ_ASSERT(gpUIManager->GetRootMovie()->Invoke("Function", {&source, 1}, &function), "%s", body);
    return function;
}

std::istringstream Read(const KZFlashValue& function, std::span<const KZFlashValue> arguments) {
    KZFlashValue result;
    KZ_ASSERT(function.Call(arguments, &result), "The screen cannot be read.");
    return std::istringstream(result.GetString());
}

} // namespace

ScreenReader::ScreenReader() : mListScenes(Compile(cListScenes)), mListControls(Compile(cListControls)) {}

std::vector<ShownScene> ScreenReader::GetScenes() const {
    std::istringstream text = Read(mListScenes, {});
    std::vector<ShownScene> scenes;
    for (ShownScene scene; text >> scene.mName >> scene.mLayer;)
        scenes.push_back(scene);
    return scenes;
}

std::vector<ShownControl> ScreenReader::GetControls(const std::string& sceneName, f32 place) const {
    const KZFlashValue arguments[] = {sceneName, static_cast<f64>(place)};
    std::istringstream text = Read(mListControls, arguments);
    std::vector<ShownControl> controls;
    ShownControl control;
    for (f32 x = 0.0f, y = 0.0f; text >> x >> y >> control.mLabel >> control.mIsDefault;) {
        // The script gives points on the movie's stage, while clicks need pixels of the window.
        control.mPixel = gpUIManager->MovieToClientPoint(x, y);
        controls.push_back(control);
    }
    return controls;
}
