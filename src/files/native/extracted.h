// Files that came out of scene files. They lie in temporary folders, which go when the process ends; each universe keeps
// a list of those that its objects refer to.
#pragma once
#include <string>
#include <vector>

/// An entry for each reference.
struct EmbeddedFileList {
    std::vector<std::string> paths;
};

/// The file came out of a scene file in this process.
bool isExtractedFile(const std::string& path);
/// An object of the current universe refers to the file, or no longer does.
void noteReferencedFile(const std::string& path);
void releaseEmbeddedFileReference(const std::string& path);
/// One of its objects refers to the file, which came with the scene.
bool isEmbeddedFile(const std::string& path);

/// Objects of the current universe refer to files that came with it.
bool hasEmbeddedFiles();

/// Copies a file to a place of its own and tells every object that refers to it. False when it didn't come out of a scene
/// file or can't be copied.
bool extractFileReference(const std::string& target, const std::string& extractedPath);
/// The same for all that the current universe refers to. Answers how many were copied.
int extractFileReferences(const std::string& folder);

// ---- For the reader

/// An empty folder that goes with the process; empty when there can be none.
std::string makeExtractionFolder();
void removeExtractionFolder(const std::string& folder);
void recordExtractedFile(const std::string& path);
void forgetExtractedFile(const std::string& path);
/// Another one of the same name and content, as when a scene is read once more. Empty where there is none.
std::string findExtractedTwin(const std::string& path);
