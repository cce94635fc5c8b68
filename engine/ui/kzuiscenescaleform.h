#pragma once

// The native half of one screen. The UI manager creates it by its class name, binds it to its clip once the
// movie has loaded, and deletes it when the movie is unloaded. A scene never deletes itself. While it lives,
// its input layer offers it the player's input. Use scenes only in the Update job.
//     void Credits::RegisterCallbacks(const KZSceneParams& params) {
//         KZUISceneScaleform::RegisterCallbacks(params);
//         RegisterCallback("OnPressedPage", &Credits::OnPressedPage, {"page"});
//         Invoke("ShowPage", 0);
//     }

#include "engine/messages/kzmessagetarget.h"
#include "engine/ui/kzflash.h"

// The parameter with which a scene is opened, which is a number or a record. A record that was created for
// the scene is deleted when the movie is unloaded, or with the scene if its movie never loads. A description
// remains owned by its asset.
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
    // The input layer calls these. Each returns true if the scene consumed the input.
    virtual bool HandleNavigation(u32 /*direction*/, bool /*isPressed*/) { return false; }
    virtual bool HandleButton(u32 /*inputCode*/, bool /*isPressed*/) { return false; }
    virtual bool HandleClick(u32 /*button*/, bool /*isPressed*/) { return false; }
    // Also returns false if the scene is in a hidden layer.
    virtual bool IsVisible() const { return mMovie.IsShown(); }
    virtual bool IsBlockingDebugLayer() const { return false; }
    // Called once per frame, even if the scene is hidden.
    virtual void OnNotify(f32 /*deltaTime*/) {}
    virtual bool IsForPlayer(u32 playerMask) const { return (mPlayerFilter & playerMask) != 0; }

    // Called when the movie has loaded. An override must call the base class, which opens the scene.
    virtual void RegisterCallbacks(const KZSceneParams& params);
    virtual void Unload();
    // Called just before the movie is unloaded, while it can still be invoked.
    virtual void Close();
    virtual void RemoveFromUI();

    // Returns true from when the movie has loaded until it is unloaded.
    bool IsOpen() const { return mIsOpen; }
    const KZSceneParams& GetParams() const { return mParams; }
    // The filter is the mask of players whose input the scene accepts. The default is all players.
    i32 GetPlayerFilter() const { return static_cast<i32>(mPlayerFilter); }
    void SetPlayerFilter(u32 filter);
    // Pins the scene to a corner or edge of the screen. The positions are numbered like the keys of a numeric
    // keypad.
    void SetPinPosition(i32 place) const { Invoke("SetPinPosition", place); }
    // Returns the asset name of the movie.
    const KZString& GetFilePath() const { return mFilePath; }

    template <class... Arguments>
    KZFlashValue Invoke(const char* method, const Arguments&... arguments) const {
        return KZInvoke(mMovie, method, arguments...);
    }

    // Makes the value refer to a member of the clip, such as "Score.Graph", until the scene is unloaded. The
    // value must live that long.
    void BindDataMember(const KZString& path, KZFlashValue* value);

protected:
    // The method must belong to this scene's class. kzflash.h lists the supported parameter types.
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
    // This overload is for a callback that does not need the scene.
    void RegisterCallback(const char* name, std::function<void()> function);

    KZString mFilePath;

private:
    friend class KZUIManagerScaleform;

    void Bind(const KZFlashValue& movie, const KZString& filePath);
    void DeleteParams();

    KZFlashValue mMovie;
    KZSceneParams mParams;
    bool mIsOpen = false;
    u32 mPlayerFilter = 0xFFFFFFFF;
    KZArray<KZFlashValue*> mBoundValues;

    KZ_CLASS(KZUISceneScaleform, KZMessageTarget)
};
