#pragma once

// Runs the user interface: one root movie, into whose layers every screen ("scene") is loaded as a child movie.
// The scene lists name each scene's movie and native class. content/UI/README.md describes the movies' side.
//
// Use it only in the Update job, unless a comment says otherwise. If the content has no scene list, the
// program runs without a root movie and shows no user interface.

#include "engine/core/kzmanager.h"
#include "engine/fileio/kzfilename.h"
#include "engine/ui/kzuiscenescaleform.h"
#include "engine/utilities/kzringbuffer.h"

class KZGraphicsDeviceContext;
class KZScaleformImageCreator;
class KZUIRenderer;
struct KZUISceneListItem;
namespace host::movies {
class Display;
class Movie;
struct InputEvent;
struct Services;
} // namespace host::movies
namespace host::window {
struct Point;
}

// The game's part of the user interface. It is registered with the object manager and owned by the UI
// manager.
class KZUIHub {
public:
    virtual ~KZUIHub() = default;
    // The argument is the root movie's class KZW.KZGameSpecificInterface.
    virtual void OnRootMovieCreated(const KZFlashValue& gameInterface) = 0;
    virtual void Update(f32 deltaTime) = 0;
    // The movie of a scene has changed, and this one takes the place of the scene that was open.
    virtual void OnSceneReopened(KZUISceneScaleform* scene) = 0;
    // Files have changed. A scene that should be open may be missing, because its movie was broken until now.
    virtual void OpenMissingScenes() = 0;
    // Releases the hub's assets and queues it for deletion.
    virtual void Destroy() = 0;

    // The game sets this before the managers start.
    static inline KZUIHub* (*sCreate)() = nullptr;
};

class KZUIManagerScaleform : public KZManager {
public:
    KZUIManagerScaleform();
    ~KZUIManagerScaleform() override;

    // Returns true once scenes can be loaded. GetRootMovie returns the movie slightly earlier.
    bool HasRootMovie() const { return mIsRootMovieReady; }
    host::movies::Movie* GetRootMovie() const { return mRootMovie.get(); }

    // Returns the new scene, or null. Its movie loads in a later Update, and RegisterCallbacks follows then.
    // The name may also be the asset name of the movie.
    KZUISceneScaleform* LoadScene(const KZString& sceneName, const KZString& layerName,
                                  const KZSceneParams& params = {});
    const KZUISceneListItem* FindSceneListItem(const KZString& name) const;

    // These are thread-safe. Calls from outside the Update job take effect in the next Update.
    void PopScene(const KZString& sceneName, bool flag);
    void PopAllMovies();
    void RemoveSceneByHandle(RuntimeHandle handle);
    void RemoveAllScenesByName(const KZString& sceneName);
    void SetLayerVisible(const KZString& layerName, bool isVisible);
    void ToggleFocusDisplay();
    // Calls a function of the root movie. Other threads may pass only plain values.
    void QueueCommand(const char* function, KZArray<KZFlashValue> arguments = {});

    // Returns true while the player is typing into a text field, which then receives all keys.
    virtual bool IsTyping() const;
    virtual void StopTyping();
    // Returns true if a text field may have received the keys that were pressed since the last Update.
    bool HasTakenText() const { return mHasTakenText || IsTyping(); }
    // These offer the root movie any input that no scene of the layer has consumed.
    virtual bool SendNavigationToLayer(u32 player, u32 direction, const KZString& layerName, bool isPressed);
    virtual bool SendClickToLayer(u32 button, const KZString& layerName, bool isPressed);
    void SetTitleSafeMargins(f32 left, f32 top, f32 right, f32 bottom);
    void SetIsBeta(bool isBeta);

    // The main thread calls this.
    void QueueKeyboardMessage(u32 message, u32 wParam, u32 lParam);
    // Tells the movies where the cursor is.
    void UpdateCursor();
    // Converts stage units to pixels of the window's client area.
    host::window::Point MovieToClientPoint(f32 x, f32 y) const;

    // Runs the named event of the events system, such as a sound.
    void PostTriggerObjectEvent(const KZString& eventName);

    // Call these on the render thread. A frame first asks whether the screens hide everything behind them, and then draws
    // the same picture of them.
    bool HidesScene();
    void Render(KZGraphicsDeviceContext* context);
    void PrepareDeviceReset();
    void RestoreDeviceReset() {} // the next Render creates what it needs
    void ReleaseRenderer();
    // False hides everything while no screen takes the player's input.
    std::atomic<bool> mIsRenderingEnabled = true;
    bool IsDrawn() const { return mIsDrawn; }

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    // Removes all scenes.
    void Reset() override;
    void Shutdown() override;

private:
    struct UICommand {
        KZString mFunction;
        KZArray<KZFlashValue> mArguments;
    };
    struct KeyboardMessage {
        u32 mMessage = 0;
        u32 mWParam = 0;
        u32 mLParam = 0;
    };
    struct PendingSceneLoad {
        KZString mSceneName;
        KZString mLayerName;
        KZSceneParams mParams;
    };

    // These are defined in kzuimanagerscaleform.cpp.
    void InitializeEmbeddedFonts(host::movies::Services* services) const;
    void CreateRootMovie(const KZString& sceneName);
    void RegisterGlobalCallbacks();
    void UpdateViewport();
    void ReleaseAssets();
    bool CallRoot(const char* function, std::initializer_list<KZFlashValue> arguments) const;

    // These are defined in kzuiscenes.cpp.
    std::string GetMoviePath(const KZUISceneListItem& item) const;
    void OnMovieLoadComplete(const KZFlashParams& params);
    void OnPreMovieUnload(const KZFlashParams& params);
    void OnMovieUnloadComplete(const KZFlashParams& params);
    void ReloadScene(KZFileName fileName);
    void LoadPendingScenes();

    // These are defined in kzuiinput.cpp.
    void ProcessInput();
    bool IsTakingInput() const;
    void HandleKeyboardMessage(const KeyboardMessage& message);
    void UpdateMouse();
    void SendMouseEvent(u8 type, f32 wheelDelta = 0.0f);
    void OnActiveInputChanged();

    KZUIHub* mHub = nullptr;
    KZArray<KZAsset*> mSceneListAssets; // the engine's list comes first
    KZAsset* mFontListAsset = nullptr;
    KZAsset* mEffectAsset = nullptr;

    std::unique_ptr<host::movies::Movie> mRootMovie;
    std::atomic<bool> mIsRootMovieReady = false;
    KZFileName mRootFolder;
    KZFlashValue mRootObject;
    KZFlashValue mGameApi;
    std::shared_ptr<KZScaleformImageCreator> mImageCreator;

    KZRingBuffer<UICommand> mCommands;
    KZRingBuffer<KeyboardMessage> mKeyboardMessages;
    KZArray<PendingSceneLoad> mPendingSceneLoads;
    u32 mReloadCountdown = 0; // in Updates
    i32 mLastInputDevice = -1;
    bool mHasSecondPlayer = false;                  // at this machine
    bool mHasTakenText = false, mWasTyping = false; // before and after the last input was processed
    bool mWasMouseCaptured = false;

    std::atomic<bool> mIsDrawn = true;
    std::unique_ptr<KZUIRenderer> mRenderer; // the render thread may use it once the root movie is ready

    KZ_CLASS(KZUIManagerScaleform, KZManager)
};

extern KZUIManagerScaleform* gpUIManager;
