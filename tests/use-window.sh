# shellcheck shell=bash disable=SC2154
# What tests/try-installed and tests/try-sound have in common: they use the program in a window, as somebody
# would. Such a script has a folder $work with a log, and begins to complain with $complaint.

fail() {
    echo "$complaint: $1" >&2
    cat "$work/log" >&2
    exit 1
}

# await WHAT COMMAND...: gives the command a minute to succeed.
await() {
    local what=$1 end=$((SECONDS + 60))
    shift
    until "$@" >/dev/null 2>&1; do
        [ $SECONDS -lt $end ] || fail "$what"
        sleep 0.1
    done
}

window() { xdotool search --onlyvisible --name "$1"; }

# No window manager runs there, so the keyboard is given by hand.
focus() {
    await "no window \"$1\" appears" window "$1"
    xdotool windowfocus --sync "$(window "$1" | head -1)"
    sleep 0.5
}
