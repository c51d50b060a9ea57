# Shared by ./run and ./test: installs missing packages, configures and builds.
# Every function ends the script with one clear line when it can't do its job.

fail() {
    echo "$(basename "$0"): $*" >&2
    exit 1
}

# install_packages GROUP...: installs what packages.txt lists under these groups and dpkg doesn't know.
install_packages() {
    local package file missing=() late=()
    command -v dpkg-query >/dev/null || fail "this needs Debian or a system derived from it (dpkg is missing)"
    while read -r package file; do
        if [ -n "$file" ]; then late+=("$package $file"); else missing+=("$package"); fi
    done < <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | awk -v groups=" $* " '
        NR == FNR { if ($1 == "installed") installed[$2] = 1; next }
        /^#/ || NF == 0 { next }
        /^\[/ { group = substr($1, 2, length($1) - 2); next }
        index(groups, " " group " ") && !($1 in installed)' - packages.txt)
    install_missing "${missing[@]}"
    missing=()
    for package in "${late[@]}"; do
        compgen -G "${package#* }" >/dev/null || missing+=("${package%% *}")
    done
    install_missing "${missing[@]}"
}

install_missing() {
    local missing=("$@") root=()
    [ ${#missing[@]} -eq 0 ] && return
    if [ "$(id -u)" -ne 0 ]; then
        command -v sudo >/dev/null || fail "please install these packages first: ${missing[*]}"
        root=(sudo)
    fi
    echo "Installing ${missing[*]}"
    local apt=("${root[@]}" env LC_ALL=C DEBIAN_FRONTEND=noninteractive apt-get)
    local log tries=0
    log=$(mktemp)
    until { "${apt[@]}" update &&
            "${apt[@]}" install -y --no-remove --no-install-recommends "${missing[@]}"; } >"$log" 2>&1 </dev/null; do
        # The system may be updating itself, above all when it is new.
        if grep -q 'Could not get lock' "$log" && [ $((++tries)) -le 180 ]; then
            [ "$tries" -gt 1 ] || echo "Another program is installing packages; waiting for it"
            sleep 10
            continue
        fi
        tail -n 15 "$log" >&2
        rm -f "$log"
        fail "these packages could not be installed: ${missing[*]}"
    done
    rm -f "$log"
}

# Reads ninja's output and shows how far the build is: in place on a terminal, otherwise a line for every tenth.
show_progress() {
    local line percent shown=0 step=10 format='  %d %% built\n'
    [ -t 1 ] && step=1 format='\r  %d %% built'
    while IFS= read -r line; do
        [[ $line =~ ^\[([0-9]+)/([0-9]+)\] ]] || continue
        percent=$((BASH_REMATCH[1] * 100 / BASH_REMATCH[2]))
        [ $((percent - shown)) -lt "$step" ] && continue
        shown=$((percent - percent % step))
        # shellcheck disable=SC2059
        printf "$format" "$shown"
    done
    [ "$step" -gt 1 ] || [ "$shown" -eq 0 ] || echo
}

# build PRESET [TARGET...]: configures and builds incrementally into build/PRESET. MAILER_WERROR is passed on only if it
# is set, because another value than before would compile everything again.
build() {
    local preset=$1 log=build/$1/last-build.log
    shift
    [ -e "build/$preset/build.ninja" ] || echo "Building build/$preset; the first time takes some minutes"
    mkdir -p "build/$preset"
    cmake --preset "$preset" ${MAILER_WERROR:+-DMAILER_WERROR="$MAILER_WERROR"} >"$log" 2>&1 ||
        { tail -n 30 "$log" >&2; fail "configuring the build failed; the lines above say why"; }
    cmake --build "build/$preset" --target "${@:-all}" 2>&1 | tee "$log" | show_progress
    [ "${PIPESTATUS[0]}" -eq 0 ] ||
        { grep -E -A6 'error|FAILED' "$log" | head -n 80 >&2; fail "the build failed; all its output is in $log"; }
}
