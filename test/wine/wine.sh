# For setup.sh and run.sh: Wine, with the Windows that lies in $lab.
export WINEPREFIX=$lab/wine WINEDEBUG=-all WINEDLLOVERRIDES="mscoree,mshtml="
export XDG_RUNTIME_DIR=$lab # without one Wine complains
unset DISPLAY NODE_OPTIONS QUILLMERE_BROWSER

# Wine of Debian 13 sees that system's /usr in place of this one's. Nobody else does, and the mount ends with it.
with_wine() {
  if [ -d "$lab/debian" ]; then
    unshare --mount sh -c 'mount --bind "$0" /usr; exec "$@"' "$lab/debian/usr" "$@"
  else
    "$@"
  fi
}
