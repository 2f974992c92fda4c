# Sourced by the scripts that need Debian's packages.
compilers=(g++ cmake ninja-build ccache lld pkg-config)
# Libraries that the library links, and programs that a node runs.
needed=(zlib1g-dev liblz4-dev liblzma-dev libminizip-dev libcrypt-dev libssl-dev libcap-dev libcurl4-openssl-dev
        libpcap-dev libsctp-dev
        iproute2 util-linux procps psmisc xz-utils tzdata netcat-openbsd python3)
# Libraries and programs that only the tests need.
for_tests=(libgtest-dev unzip zip openssl curl tcpdump)
# Servers and clients for the tests. They are only unpacked, because installing would start the servers.
peers=(vsftpd tftp-hpa tftpd-hpa openssh-server openssh-sftp-server openssh-client ntpsec rsyslog)
[ "$(uname -m)" != x86_64 ] || peers+=(user-mode-linux) # Debian has it only there

# Runs apt-get as root. Waits while another program uses it, because a new cloud machine first updates itself.
apt_get() {
    local errors result waits= root=()
    [ "$(id -u)" = 0 ] || root=(sudo)
    while result=0
          errors=$("${root[@]}" env LC_ALL=C DEBIAN_FRONTEND=noninteractive apt-get -q "$@" 2>&1 >/dev/null) || result=$?
          [[ $errors = *"Could not get lock"* ]]; do
        [ "$waits" ] || echo "waiting for another program that uses apt:"$'\n'"$errors" >&2
        waits=1
        sleep 1
    done
    [ -z "$errors" ] || echo "$errors" >&2
    return "$result"
}

install_packages() {
    local package missing=()
    for package in "$@"; do
        dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    if [ "$(id -u)" != 0 ] && ! command -v sudo >/dev/null; then
        echo "missing packages, to be installed by root: ${missing[*]}" >&2
        exit 1
    fi
    echo "installing ${missing[*]}" >&2
    apt_get update && apt_get install -y --no-install-recommends "${missing[@]}"
}

# unpack_packages FOLDER PACKAGE...: unpacks the packages, and the libraries that they need and the machine lacks.
unpack_packages() {
    local folder=$1 libraries package
    shift
    [ "$(cat "$folder/.packages" 2>/dev/null)" != "$*" ] || return 0
    echo "unpacking $* into $folder" >&2
    apt-cache show "$@" >/dev/null 2>&1 || apt_get update
    libraries=$(apt-get install -s --no-install-recommends "$@" | awk '$1 == "Inst" && $2 ~ /^lib/ { print $2 }')
    rm -rf "$folder"
    mkdir -p "$folder/archives"
    (cd "$folder/archives" && apt-get download -q -o APT::Sandbox::User=root "$@" $libraries >/dev/null)
    for package in "$folder"/archives/*.deb; do
        dpkg-deb -x "$package" "$folder"
    done
    rm -r "$folder/archives"
    echo "$*" >"$folder/.packages"
}
