#!/bin/sh
# Sample crash handler. The kernel runs it for every crashed process, the core on standard input; a station installs
# it as /opt/QOX/crashHandler.sh. The core goes to FOLDER as <node>_<process>_<pid>_<signal>_<time>core.xz, and the
# node's daemon is told when it starts and when it is complete.
#
# crashHandler.sh NODE EXECUTABLE PID SIGNAL TIME CORE_LIMIT KIB FOLDER SEVERAL_AT_ONCE TIMEOUT
#   EXECUTABLE: its path with '!' for '/'; CORE_LIMIT: 13 for a process that shall leave no core; KIB: how much of the
#   core is kept
set -eu
[ "$6" != 13 ] || exit 0
node=$1 executable=$2 pid=$3 signal=$4 time=$5 kib=$7 folder=$8 several=$9
shift 9
timeout=$1
name=$(printf %s "${executable##*!}" | tr -c 'A-Za-z0-9.-' '-' | cut -c1-16)
core=$folder/${node#0x}_${name}_${pid}_${signal}_${time}core.xz

tell() { # a record of the message id and what is known of the core
    perl -MSocket -e '
        alarm 5; # a stranger may have the address
        my ($id, $node, $name, $pid, $signal, $time, $folder) = @ARGV;
        socket(my $s, AF_UNIX, SOCK_STREAM, 0) or exit;
        connect($s, pack("S a108", AF_UNIX, "\0core_notifier_aaerror")) or exit;
        syswrite $s, pack("S x2 L a256 L L L Z256 L", $id, hex $node, $name, $pid, $signal, $time, $folder, 1);
    ' "$1" "$node" "$name" "$pid" "$signal" "$time" "$folder" || true
}

mkdir -p "$folder"
umask 077 # a core holds keys and passwords
if [ "$several" = 0 ]; then
    exec 9>"/run/crashHandler-$node.lock" # who may read the folder could keep that locked
    flock -w "$timeout" 9 || exit 1
fi
tell 4503 # started
trap 'rm -f "$core.part"' EXIT # a full disk leaves no half core
head -c "${kib}K" | xz -1 >"$core.part"
mv "$core.part" "$core"
tell 4504 # complete
