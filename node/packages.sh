# Sourced by the scripts that need Debian's packages.
compilers=(g++ cmake ninja-build ccache lld)
# What the library links, and what a node and its tests run.
needed=(libgtest-dev zlib1g-dev liblz4-dev liblzma-dev libcrypt-dev libcap-dev
        iproute2 util-linux procps psmisc xz-utils netcat-openbsd python3)

install_packages() {
    local package missing=() root=()
    for package in "$@"; do
        dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    [ "$(id -u)" = 0 ] || root=(sudo)
    if [ "$(id -u)" != 0 ] && ! command -v sudo >/dev/null; then
        echo "missing packages, to be installed by root: ${missing[*]}" >&2
        exit 1
    fi
    echo "installing ${missing[*]}" >&2
    "${root[@]}" apt-get update -q >/dev/null
    DEBIAN_FRONTEND=noninteractive "${root[@]}" apt-get install -y -q --no-install-recommends "${missing[@]}" >/dev/null
}
