// What a stored scene consists of, in the order in which it is written. Each room defines its own function; they are declared
// where they are listed.
#include "files/native/order.h"

void hpfStoreActiveObjects(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreControlHangers(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreEnvironmentSettings(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreUnits(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreLayers(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreClouds(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreCategories(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreActiveLooks(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreRenderOptions(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreShaders(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreWornShaders(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreSceneGraph(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreSubdivs(hpfWriteInterface& out, VO_Universe& universe);
void hpfStorePatchworks(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreCrossSections(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreClusters(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreSkeletons(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreDisplayables(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreWindows(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreBookmarkGroups(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreBookmarks(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreHardwareShading(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreHistory(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreImagePlanes(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreCanvases(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreSets(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreAnimation(hpfWriteInterface& out, VO_Universe& universe);
void hpfStorePlayback(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreSceneHangers(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreUniverse(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreAttachments(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreLightHandles(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreReferences(hpfWriteInterface& out, VO_Universe& universe);
void hpfStoreMetadata(hpfWriteInterface& out, VO_Universe& universe);
void hpfStorePrintPreviews(hpfWriteInterface& out, VO_Universe& universe);
void hpfStorePluginData(hpfWriteInterface& out, VO_Universe& universe);

static constinit const hpfStoreRow rows[] = {
    {hpfStep::ActiveObjects, hpfStoreActiveObjects},
    {hpfStep::ActiveObjects, hpfStoreActiveLooks},
    {hpfStep::KernelObjects, hpfStoreControlHangers},
    {hpfStep::EnvironmentSettings, hpfStoreEnvironmentSettings},
    {hpfStep::UnitsTolerances, hpfStoreUnits},
    {hpfStep::Layers, hpfStoreLayers},
    {hpfStep::Categories, hpfStoreCategories},
    {hpfStep::RenderGlobals, hpfStoreRenderOptions},
    {hpfStep::SceneGraph, hpfStoreSceneGraph},
    {hpfStep::SceneGraph, hpfStoreSubdivs},
    {hpfStep::SceneGraph, hpfStorePatchworks},
    {hpfStep::Clusters, hpfStoreClusters},
    {hpfStep::Skeletons, hpfStoreSkeletons},
    {hpfStep::Shaders, hpfStoreShaders},
    {hpfStep::WornShaders, hpfStoreWornShaders},
    {hpfStep::References, hpfStoreReferences},
    {hpfStep::CrossSections, hpfStoreCrossSections},
    {hpfStep::Clouds, hpfStoreClouds},  // before what measures them
    {hpfStep::Displayables, hpfStoreDisplayables},
    {hpfStep::Windows, hpfStoreWindows},
    {hpfStep::Sets, hpfStoreSets},
    {hpfStep::Animation, hpfStoreAnimation},
    {hpfStep::History, hpfStoreHistory},
    {hpfStep::ViewBookmarkGroups, hpfStoreBookmarkGroups},
    {hpfStep::ViewBookmarks, hpfStoreBookmarks},
    {hpfStep::PrintPreviewBookmarks, hpfStorePrintPreviews},
    {hpfStep::HardwareRendering, hpfStoreHardwareShading},
    {hpfStep::PlaybackParameters, hpfStorePlayback},
    {hpfStep::Hangers, hpfStoreSceneHangers},
    {hpfStep::Universe, hpfStoreUniverse},
    {hpfStep::ClusterDeformations, hpfStoreAttachments},
    {hpfStep::Cameras, hpfStoreLightHandles},
    {hpfStep::ImagePlanes, hpfStoreImagePlanes},
    {hpfStep::Canvases, hpfStoreCanvases},
    {hpfStep::NodeObjects, hpfStoreMetadata},
    {hpfStep::PluginData, hpfStorePluginData},
};
constinit const std::span<const hpfStoreRow> hpfStoreRows = rows;
