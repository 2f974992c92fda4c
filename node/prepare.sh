# Sourced by run and test: installs what is missing from Debian's packages and builds.
# Afterwards $build names the build folder. BUILD_DIR and AA_SANITIZE may be set by the caller.
set -euo pipefail
top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
build=${BUILD_DIR:-$top/build}

. "$top/node/packages.sh"
install_packages "${compilers[@]}" "${needed[@]}"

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
