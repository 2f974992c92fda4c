# Sourced by run and test: installs what is missing from Debian's packages and builds.
# Afterwards $build names the build folder. BUILD_DIR and AA_SANITIZE may be set by the caller.
set -euo pipefail
top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
build=${BUILD_DIR:-$top/build}

packages=(g++ cmake ninja-build ccache lld libgtest-dev zlib1g-dev liblz4-dev liblzma-dev libcrypt-dev libcap-dev
          iproute2 util-linux psmisc xz-utils netcat-openbsd python3)

missing=()
for package in "${packages[@]}"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
if [ ${#missing[@]} -gt 0 ]; then
    root=()
    [ "$(id -u)" = 0 ] || root=(sudo)
    if [ "$(id -u)" != 0 ] && ! command -v sudo >/dev/null; then
        echo "missing packages, to be installed by root: ${missing[*]}" >&2
        exit 1
    fi
    echo "installing ${missing[*]}" >&2
    "${root[@]}" apt-get update -q >/dev/null
    DEBIAN_FRONTEND=noninteractive "${root[@]}" apt-get install -y -q --no-install-recommends "${missing[@]}" >/dev/null
fi

mkdir -p "$build"
exec 9>"$build/.lock" # one build at a time; released below
flock 9
cmake -S "$top" -B "$build" -G Ninja ${AA_SANITIZE:+-DAA_SANITIZE=$AA_SANITIZE} >/dev/null
if ! ninja -C "$build" >"$build/build.log" 2>&1; then
    grep -E 'error|undefined|FAILED' "$build/build.log" | head -40 >&2
    echo "the build failed: $build/build.log" >&2
    exit 1
fi
exec 9>&-
