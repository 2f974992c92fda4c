# Sourced by run and test. $build names the build folder; BUILD_DIR and AA_SANITIZE may be set by the caller.
set -euo pipefail

# Ctrl-C also counts if it meets a program that ends as usual, such as ninja. A loop in the caller's shell ends only if a
# signal has ended this script.
trap 'trap - INT; kill -INT $$' INT

top=$(CDPATH= cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
build=${BUILD_DIR:-$top/build}

# CMake takes the part before a semicolon for a folder of its own and empties it. Commands and search paths misread others.
unusable='][;$=:,|<>"\'
if [[ $top$build = *["$unusable"]* ]]; then
    echo "no folder with one of $unusable in its path can be built: $top, $build" >&2
    exit 1
fi

. "$top/node/packages.sh"

# A build that one user continues for another would end with files that neither can replace.
for made in "$build/include" "$build/.lock"; do
    if [ -e "$made" ] && [ ! -O "$made" ]; then
        owner=$(stat -c %U "$made")
        echo "$owner has built in $build: continue as $owner, remove it with sudo, or set BUILD_DIR to another folder" >&2
        exit 1
    fi
done

# Only one process at a time may change the build folder. The function build releases this lock.
mkdir -p "$build"
exec 9>"$build/.lock"
flock -w 3 9 || { echo "waiting for another build in $build" >&2; flock 9; }

# build node|all: builds what a node needs, or also the tests.
build() {
    local options=(${AA_SANITIZE:+-DAA_SANITIZE=$AA_SANITIZE})
    if [ "$1" = all ]; then
        options+=(-DAA_TESTS=ON)
    elif [ ! -e "$build/CMakeCache.txt" ]; then
        options+=(-DAA_TESTS=OFF)
    fi
    [ -e "$build/libQOX.so" ] || echo "building in $build; the first time takes a few minutes" >&2
    cmake -S "$top" -B "$build" -G Ninja "${options[@]}" >/dev/null
    if ! ninja -C "$build" "$1" >"$build/build.log" 2>&1; then
        grep -E 'error|undefined|FAILED' "$build/build.log" | head -40 >&2 || true
        echo "the build failed: $build/build.log" >&2
        exit 1
    fi
    exec 9>&-
}
