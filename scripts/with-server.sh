#!/usr/bin/env bash
# with-server.sh FOLDER COMMAND...
# Runs a command as if the packages unpacked in FOLDER were installed: in a private mount namespace, their
# usr/ is laid over /usr. The rest of the system sees no change. The command never runs as root (root becomes
# nobody), and it is terminated when the calling thread ends.
set -eu
if [ "${1-}" != --inside ]; then
    namespaces=(--mount)
    [ "$(id -u)" -eq 0 ] || namespaces+=(--map-current-user --keep-caps)
    exec unshare "${namespaces[@]}" "$0" --inside "$@"
fi
folder=$(realpath "$2")
shift 2
mount -t overlay overlay -o "lowerdir=$folder/usr:/usr" /usr

# Exim refuses to start unless the account that its package would create exists.
if [ -e "$folder/usr/sbin/exim4" ] && ! getent passwd Debian-exim >/dev/null; then
    for entry in passwd:Debian-exim:x:64001:64001::/nonexistent:/bin/false group:Debian-exim:x:64001:; do
        copy=$(mktemp)
        { cat "/etc/${entry%%:*}"; echo "${entry#*:}"; } >"$copy"
        chmod 644 "$copy"
        mount --bind "$copy" "/etc/${entry%%:*}"
        rm "$copy"
    done
fi

user=(--inh-caps=-all --ambient-caps=-all)
[ "$(id -u)" -ne 0 ] || user=(--reuid "$(id -u nobody)" --regid "$(id -g nobody)" --clear-groups)
cd /
exec setpriv "${user[@]}" --pdeathsig TERM "$@"
