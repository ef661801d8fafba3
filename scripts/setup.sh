#!/usr/bin/env bash
# Installs what the project builds with, where it is missing. Debian 12.
set -euo pipefail

packages=(
    g++ cmake ninja-build ccache mold pkg-config
    libdeflate-dev libjpeg-dev libpng-dev libtiff-dev libfmt-dev libeigen3-dev libosd-dev
    libocct-foundation-dev libocct-modeling-data-dev libocct-modeling-algorithms-dev libocct-visualization-dev
    libocct-data-exchange-dev libtbb-dev
    libgtest-dev libgmock-dev libbenchmark-dev
)

missing=()
for package in "${packages[@]}"; do
    dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null | grep -qx installed || missing+=("$package")
done
[ ${#missing[@]} -eq 0 ] && exit 0

as_root=()
[ "$(id -u)" -eq 0 ] || as_root=(sudo)
echo "Installing: ${missing[*]}"
"${as_root[@]}" apt-get update -q
"${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends "${missing[@]}"
