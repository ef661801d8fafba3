// Locators that show how far scans and the surfaces laid onto them are apart at least and at most.
#pragma once

struct FitScan;

/// One for each scan and each surface that `fit` has made of it; with `onlyMissing` not for those that have one.
void MO_show_scan_distances(const FitScan& fit, bool onlyMissing = false);
void MO_hide_scan_distances(const FitScan& fit);
