#!/bin/sh
# Sample crash handler. A station installs it as /opt/QOX/crashHandler.sh. The kernel runs it for every crashed process,
# with the core on standard input. The core is stored as FOLDER/<node>_<process>_<pid>_<signal>_<time>core.xz, and the
# node's daemon is notified when this starts and when the core is complete.
#
# crashHandler.sh NODE EXECUTABLE PID SIGNAL TIME CORE_LIMIT KIB FOLDER SEVERAL_AT_ONCE TIMEOUT
#   EXECUTABLE: its path, with '!' instead of '/'; CORE_LIMIT: 13 if no core is wanted; KIB: the size at which the core
#   is cut off
set -eu
[ "$6" != 13 ] || exit 0
node=$1 executable=$2 pid=$3 signal=$4 time=$5 kib=$7 folder=$8 several=$9
shift 9
timeout=$1
name=$(printf %s "${executable##*!}" | tr -c 'A-Za-z0-9.-' '-' | cut -c1-16)
core=$folder/${node#0x}_${name}_${pid}_${signal}_${time}core.xz

notify() { # sends the message id and the core's properties to the daemon
    perl -MSocket -e '
        alarm 5; # another program may have taken the address, and never read
        my ($id, $node, $name, $pid, $signal, $time, $folder) = @ARGV;
        socket(my $s, AF_UNIX, SOCK_STREAM, 0) or exit;
        connect($s, pack("S a108", AF_UNIX, "\0core_notifier_aaerror")) or exit;
        syswrite $s, pack("S x2 L a256 L L L Z256 L", $id, hex $node, $name, $pid, $signal, $time, $folder, 1);
    ' "$1" "$node" "$name" "$pid" "$signal" "$time" "$folder" || true
}

mkdir -p "$folder"
umask 077 # a core holds keys and passwords
if [ "$several" = 0 ]; then
    exec 9>"/run/crashHandler-$node.lock" # in FOLDER, anyone who can read it could lock it forever
    flock -w "$timeout" 9 || exit 1
fi
notify 4503 # started
# A snapshot takes and deletes every file whose name contains "core.xz", so an incomplete core has another name.
part=${core%core.xz}.part
find "$folder" -name '*.part' -mmin +60 -delete || true # left by killed handlers
trap 'rm -f "$part"' EXIT # a full disk leaves no incomplete core
head -c "${kib}K" | xz -1 -T1 >"$part"
mv "$part" "$core"
notify 4504 # complete
