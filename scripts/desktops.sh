#!/usr/bin/env bash
# Runs a command on a desktop of its own, without a screen, and ends both together.
#   scripts/desktops.sh DESKTOP COMMAND...       DESKTOP is one of those below, or "all" for each in turn
#   scripts/desktops.sh sway build/release/velora
# Everything runs inside Xvfb, so xdotool and "import -window root" work with $OUTER_DISPLAY on every desktop.
# Exits with the command's code, or with 77 if the desktop is not installed.
set -u
x11="openbox xfwm4 metacity icewm" wayland="sway kwin mutter"

if [ $# -lt 2 ]; then
    sed -n '2,6s/^# //p' "$0"
    echo "Desktops: $x11 $wayland"
    exit 1
fi
desktop=$1
shift
if [ "$desktop" = all ]; then
    for each in $x11 $wayland; do
        echo "== $each"
        "$0" "$each" "$@"
        code=$?
        [ $code -eq 0 ] || echo "== $each: exit code $code"
        [ $code -eq 0 ] || [ $code -eq 77 ] || failed=1
    done
    exit ${failed:-0}
fi

program=$desktop
[ "$desktop" = kwin ] && program=kwin_wayland
for needed in Xvfb dbus-run-session "$program"; do
    command -v $needed >/dev/null || { echo "$needed is not installed"; exit 77; }
done
# Everything below has a session bus of its own, so that it never talks to the user's desktop.
if [ -z "${DESKTOPS_SESSION:-}" ]; then
    DESKTOPS_SESSION=1 exec dbus-run-session -- "$0" "$desktop" "$@"
fi

place=$(mktemp -d) started=()
finish() {
    for ((i = ${#started[@]} - 1; i >= 0; --i)); do
        kill "${started[i]}" 2>/dev/null
        wait "${started[i]}" 2>/dev/null
    done
    rm -rf "$place"
}
trap finish EXIT
trap 'exit 130' INT TERM
start() {
    "$@" >>"$place/log" 2>&1 &
    started+=($!)
}
# Waits until a command succeeds.
await() {
    for ((i = 0; i < 200; ++i)); do
        "$@" >/dev/null 2>&1 && return
        read -rt 0.1 <> <(:)
    done
    echo "$desktop has not started:" && cat "$place/log"
    exit 1
}

Xvfb -displayfd 3 -screen 0 "${SCREEN:-1400x900x24}" -nolisten tcp -ac 3>"$place/display" 2>>"$place/log" &
started+=($!)
await test -s "$place/display"
export DISPLAY=:$(cat "$place/display") OUTER_DISPLAY XDG_RUNTIME_DIR=$place/run
OUTER_DISPLAY=$DISPLAY
mkdir -m 700 "$XDG_RUNTIME_DIR"
unset WAYLAND_DISPLAY XDG_SESSION_TYPE
has_manager() { xprop -root _NET_SUPPORTING_WM_CHECK | grep -q "window id"; }

case $desktop in
    sway)
        printf 'output * bg #406080 solid_color\nfocus_follows_mouse no\n%s\n' "${SWAY_CONFIG:-}" >"$place/sway"
        as_user=()
        if [ "$(id -u)" -eq 0 ]; then # It refuses to run as root.
            as_user=(setpriv --reuid=65534 --regid=65534 --clear-groups)
            chmod 755 "$place" && chown 65534 "$XDG_RUNTIME_DIR"
        fi
        start env WLR_BACKENDS=x11 WLR_RENDERER=pixman "${as_user[@]}" sway -c "$place/sway"
        ;;
    kwin)
        # The copy has no file capabilities, which containers refuse.
        cp "$(command -v kwin_wayland)" "$place"
        start "$place/kwin_wayland" --x11-display "$DISPLAY" --width 1300 --height 820 --socket wayland-1 --no-lockscreen
        ;;
    mutter)
        start env MUTTER_DEBUG_DUMMY_MODE_SPECS=1300x820 mutter --wayland --nested --wayland-display=wayland-1
        ;;
    *)
        start "$program"
        await has_manager
        command -v trayer >/dev/null && start trayer --edge top --align right --widthtype request --height 24
        QT_QPA_PLATFORM=xcb "$@"
        exit
        ;;
esac
# No panel runs here, so this stands in for its tray.
if /usr/bin/python3 -c 'import dbus, gi' 2>/dev/null; then
    /usr/bin/python3 - <<'PYTHON' >>"$place/log" 2>&1 &
import dbus, dbus.service
from dbus.mainloop.glib import DBusGMainLoop
from gi.repository import GLib

NAME = "org.kde.StatusNotifierWatcher"

class Tray(dbus.service.Object):
    items = []

    # Qt reads only properties that are listed here.
    @dbus.service.method("org.freedesktop.DBus.Introspectable", out_signature="s")
    def Introspect(self):
        return ('<node><interface name="%s"><method name="RegisterStatusNotifierItem">'
                '<arg direction="in" type="s"/></method>'
                '<property name="IsStatusNotifierHostRegistered" type="b" access="read"/>'
                '</interface></node>' % NAME)

    @dbus.service.method(NAME, in_signature="s", sender_keyword="sender")
    def RegisterStatusNotifierItem(self, service, sender=None):
        self.items.append(sender + service if service.startswith("/") else service)

    @dbus.service.method(dbus.PROPERTIES_IFACE, in_signature="ss", out_signature="v")
    def Get(self, interface, name):
        return self.GetAll(interface)[name]

    @dbus.service.method(dbus.PROPERTIES_IFACE, in_signature="s", out_signature="a{sv}")
    def GetAll(self, interface):
        return {"IsStatusNotifierHostRegistered": True, "ProtocolVersion": dbus.Int32(0),
                "RegisteredStatusNotifierItems": dbus.Array(self.items, signature="s")}

DBusGMainLoop(set_as_default=True)
bus = dbus.SessionBus()
name = dbus.service.BusName(NAME, bus)
tray = Tray(bus, "/StatusNotifierWatcher")
GLib.MainLoop().run()
PYTHON
    started+=($!)
    await dbus-send --session --print-reply --dest=org.kde.StatusNotifierWatcher /StatusNotifierWatcher \
        org.freedesktop.DBus.Properties.GetAll string:org.kde.StatusNotifierWatcher
fi
socket() { export WAYLAND_DISPLAY=$(cd "$XDG_RUNTIME_DIR" && ls -d wayland-? 2>/dev/null | head -n 1); [ -n "$WAYLAND_DISPLAY" ]; }
await socket
[ "$desktop" = sway ] && export SWAYSOCK=$(ls "$XDG_RUNTIME_DIR"/sway-ipc.*)
env -u DISPLAY QT_QPA_PLATFORM=wayland "$@"
