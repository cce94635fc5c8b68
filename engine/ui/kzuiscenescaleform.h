#pragma once

// The native half of one screen. The UI manager creates it by its class name, binds it to its clip once the
// movie has loaded, and deletes it when the movie is gone; a scene never deletes itself. In between, its input
// layer offers it the player's input. Scenes belong to the Update job.
//     void Credits::RegisterCallbacks(const KZSceneParams& params) {
//         KZUISceneScaleform::RegisterCallbacks(params);
//         RegisterCallback("OnPressedPage", &Credits::OnPressedPage, {"page"});
//         Invoke("ShowPage", 0);
//     }

#include "engine/messages/kzmessagetarget.h"
#include "engine/ui/kzflash.h"

// What the opener of a scene tells it: a number, or a record. A record that was made for the scene is deleted
// after RegisterCallbacks, or with the scene if its movie never loads. A description stays its asset's.
struct KZSceneParams {
    KZSceneParams(u32 value = 0) : mValue(value) {}
    explicit KZSceneParams(KZTypedClass* record) : mRecord(record) {}

    template <class Record>
    Record* GetRecord() const {
        return dynamic_cast<Record*>(mRecord.Get());
    }

    void DeleteRecord() const;

    u32 mValue = 0;
    KZSafePtr<KZTypedClass> mRecord;
};

class KZUISceneScaleform : public KZMessageTarget {
public:
    // From the input layer. Each returns whether the scene has taken the input.
    virtual bool HandleNavigation(u32 /*direction*/, bool /*isPressed*/) { return false; }
    virtual bool HandleButton(u32 /*inputCode*/, bool /*isPressed*/) { return false; }
    virtual bool HandleClick(u32 /*button*/, bool /*isPressed*/) { return false; }
    // False also in a hidden layer.
    virtual bool IsVisible() const { return mMovie.IsShown(); }
    virtual bool IsBlockingDebugLayer() const { return false; }
    // Once a frame, visible or not.
    virtual void OnNotify(f32 /*deltaTime*/) {}
    virtual bool IsForPlayer(u32 playerMask) const { return (mPlayerFilter & playerMask) != 0; }

    // The movie has loaded. An override calls the inherited function, which opens the scene.
    virtual void RegisterCallbacks(const KZSceneParams& params);
    virtual void Unload();
    // The movie is about to be unloaded, and can still be invoked.
    virtual void Close();
    virtual void RemoveFromUI();

    // Whether the movie has loaded and is not yet unloaded.
    bool IsOpen() const { return mIsOpen; }
    // The mask of the players whose input the scene takes; all of them at first.
    i32 GetPlayerFilter() const { return static_cast<i32>(mPlayerFilter); }
    void SetPlayerFilter(u32 filter);
    // A corner or edge of the screen, numbered like the keys of a numeric keypad.
    void SetPinPosition(i32 place) const { Invoke("SetPinPosition", place); }
    // The asset name of the movie.
    const KZString& GetFilePath() const { return mFilePath; }

    template <class... Arguments>
    KZFlashValue Invoke(const char* method, const Arguments&... arguments) const {
        return KZInvoke(mMovie, method, arguments...);
    }

    // Makes the value refer to a member of the clip, such as "Score.Graph", until the scene is unloaded. The
    // value must live that long.
    void BindDataMember(const KZString& path, KZFlashValue* value);

protected:
    // The method is one of this scene's class. kzflash.h explains which kinds there are.
    template <class Result, class Class, class... Parameters>
    void RegisterCallback(const char* name, Result (Class::*method)(Parameters...),
                          std::array<const char*, sizeof...(Parameters)> parameterNames = {}) {
        KZRegisterCallback(mMovie, name, static_cast<Class*>(this), method, parameterNames);
    }
    template <class Result, class Class, class... Parameters>
    void RegisterCallback(const char* name, Result (Class::*method)(Parameters...) const,
                          std::array<const char*, sizeof...(Parameters)> parameterNames = {}) {
        KZRegisterCallback(mMovie, name, static_cast<Class*>(this), method, parameterNames);
    }
    // For a callback that needs nothing of the scene.
    void RegisterCallback(const char* name, std::function<void()> function);

    KZString mFilePath;

private:
    friend class KZUIManagerScaleform;

    void Bind(const KZFlashValue& movie, const KZString& filePath);
    void DeleteParams();

    KZFlashValue mMovie;
    KZSceneParams mParams; // until the movie has loaded
    bool mIsOpen = false;
    u32 mPlayerFilter = 0xFFFFFFFF;
    KZArray<KZFlashValue*> mBoundValues;

    KZ_CLASS(KZUISceneScaleform, KZMessageTarget)
};
