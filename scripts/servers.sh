#!/usr/bin/env bash
# Unpacks the servers that tests talk to into build/servers/NAME. Nothing is installed or started, and root is
# not needed. Arguments select servers; the default is all of tests/servers.txt. The exit code is 1 if one of
# them is unavailable.
set -u
cd "$(dirname "$0")/.." || exit 1
top=$PWD/build/servers
mkdir -p "$top"

# download FOLDER PACKAGE...: fetches the packages, and those of their dependencies that the system lacks.
download() {
    local folder=$1 missing
    shift
    missing=$(apt-get "${apt[@]}" --simulate --no-install-recommends install "$@" | awk '$1 == "Inst" { print $2 }')
    # shellcheck disable=SC2046,SC2086
    (cd "$folder" && apt-get "${apt[@]}" download $(printf '%s\n' "$@" $missing | sort -u))
}

unpack() {
    local folder=$top/$1 package part apt=()
    shift
    rm -rf "$folder"
    mkdir -p "$folder/packages" "$folder/usr"
    if ! download "$folder/packages" "$@"; then
        # The system's package lists are missing or stale. Use private ones.
        apt=(-o "Dir::State::Lists=$top/lists" -o Dir::Cache::pkgcache= -o Dir::Cache::srcpkgcache=)
        mkdir -p "$top/lists/partial"
        apt-get "${apt[@]}" update && download "$folder/packages" "$@" || return 1
    fi
    for package in "$folder"/packages/*.deb; do dpkg -x "$package" "$folder" || return 1; done
    for part in bin sbin lib; do
        [ ! -d "$folder/$part" ] || cp -a --remove-destination "$folder/$part" "$folder/usr/"
    done
    rm -rf "$folder/packages"
    chmod -R a+rX,ug-s "$folder"
    echo "$*" >"$folder/unpacked"
}

status=0
while read -r name packages; do
    [ $# -eq 0 ] || [[ " $* " == *" $name "* ]] || continue
    rm -f "$top/$name/ready"
    # shellcheck disable=SC2086
    if [ "$(cat "$top/$name/unpacked" 2>/dev/null)" != "$packages" ] &&
        ! unpack "$name" $packages >"$top/$name.log" 2>&1 </dev/null; then
        echo "Tests with $name are skipped: it could not be downloaded (see build/servers/$name.log)"
        status=1
    elif ! scripts/with-server.sh "$top/$name" true 2>"$top/$name.log" </dev/null; then
        echo "Tests with $name are skipped: they need user namespaces and overlay mounts (see build/servers/$name.log)"
        status=1
    else
        touch "$top/$name/ready"
    fi
done < <(grep -vE '^(#|$)' tests/servers.txt)
exit $status
