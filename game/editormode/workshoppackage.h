#pragma once

// Publishes a package that the editor's tool has made: stores it and its preview image in the user's online
// storage, publishes them once both have arrived, and tells the tool each result. It belongs to the Update job.

#include "engine/fileio/kzfilename.h"

class KZMessage;

class WorkshopPackage {
public:
    // Once both have been set, the tool is asked for the files.
    void SetTitle(const KZString& title);
    void SetDescription(const KZString& description);
    // An empty image path means no image.
    void Upload(const KZFileName& packagePath, const KZFileName& imagePath);
    // Takes the results of storing and publishing, and ignores other messages.
    void HandleMessage(const KZMessage* message);

    // A package without either tag is stored but not published.
    bool mTagSingleplayer = false;
    bool mTagMultiplayer = false;

private:
    struct File {
        bool Store(const KZFileName& path, const char* kind);
        bool HasName(const KZString& name) const;

        KZString mName;
        bool mIsPending = false;
    };

    void RequestUploadPathsIfReady();
    void OnStored(const KZString& name);
    void Finish(bool success);

    File mPackage, mImage;
    KZString mTitle, mDescription;
    bool mIsTitleSet = false, mIsDescriptionSet = false;
};
