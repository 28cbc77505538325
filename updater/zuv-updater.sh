#!/bin/sh
# Puts a new version in the place of the installed application. At every moment one whole application is there, and the
# next run repairs what a stop has left half done.
#
# The application runs this text as it ends, with the order `swap` in front. macOS runs it every four hours without one:
# then it also looks for a new version itself, so that a release that does not start is followed by one that does.
set -u

BUNDLE_NAME=Telvano.app
LEGACY_NAME=ZUV.app
LSREGISTER=/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister
MAX_ARCHIVE_KIB=614400

REOPEN=0
HELD=
WORK=

say() { echo "$(/bin/date '+%Y-%m-%d %H:%M:%S') $*"; }

stop() {
  say "$*"
  exit 1
}

is_there() { [ -e "$1" ] || [ -L "$1" ]; }

is_bundle() { [ -d "$1/Contents" ]; }

# A name may pass to another folder; this stays with the folder.
inode() { /bin/ls -di "$1" 2>/dev/null | { read -r number _ && echo "$number"; }; }

# Two minutes at most; false when they are over.
wait_while() {
  sleeps=0
  while "$@"; do
    [ "$sleeps" -lt 400 ] || return 1
    sleeps=$((sleeps + 1))
    sleep 0.3
  done
}

is_alive() { kill -0 "$1" 2>/dev/null; }

# Whether a command line holds this text. Each system spells accents there in its own way, so anything may stand for them.
in_use() {
  processes=$(/bin/ps axwwo command=) && [ -n "$processes" ] || return 0
  pattern=$(printf '%s' "$1" | LC_ALL=C /usr/bin/sed 's/[][\.*^$+?(){}|]/\\&/g; s/[^ -~][^ -~]*/.*/g')
  printf '%s\n' "$processes" | LC_ALL=C /usr/bin/grep -Eqe "$pattern"
  [ $? -ne 1 ]
}

is_running() { in_use "$CUR/Contents/MacOS/" || { [ "$DEST" != "$CUR" ] && in_use "$DEST/Contents/MacOS/"; }; }

# All names that a swap of CUR needs.
prepare() {
  BASE=${CUR%/*}
  DEST=$BASE/$BUNDLE_NAME
  FINAL=$CUR
  INC=$BASE/.ZUV.self-update-incoming
  OLD=$BASE/.ZUV.self-update-old
  PREV=$BASE/.ZUV.self-update-previous
  JOURNAL=$BASE/.ZUV.self-update-journal
  LOCK=$BASE/.ZUV.self-update-lock
  WAS=$(inode "$CUR")
}

### One at a time

is_script() {
  case $(/bin/ps -wwo command= -p "$1") in
    *zuv-apply-update.sh* | *zuv-updater.sh*) return 0 ;;
  esac
  return 1
}

# Gives the name $1 to this process, also when its holder is gone.
take() {
  until /bin/ln -sn $$ "$1" 2>/dev/null; do
    set -- "$1" "$(/usr/bin/readlink "$1")"
    [ -n "$2" ] || return 1
    [ "$2" != $$ ] && is_script "$2" && return 1
    # Only one may remove what that holder left, or a lock would go that another has taken since.
    take "$1.$2" || return 1
    [ "$(/usr/bin/readlink "$1")" != "$2" ] || /bin/rm -f "$1"
    removed=$?
    /bin/rm -f "$1.$2"
    # Another user's lock in a folder where only he may delete it.
    [ "$removed" = 0 ] || return 1
  done
}

cannot_take() { ! take "$LOCK"; }

hold() {
  [ -w "$BASE" ] && wait_while cannot_take || return 1
  HELD=1
  /bin/rm -f "$LOCK".*
  # What a killed run has started may still be copying.
  wait_while in_use "$INC"
}

let_go() {
  [ -z "$HELD" ] || /bin/rm -f "$LOCK"
  HELD=
}

finish() {
  let_go
  [ -z "$WORK" ] || /bin/rm -rf "$WORK"
  [ "$REOPEN" = 1 ] || return 0
  for app in "$FINAL" "$CUR" "$DEST"; do
    is_bundle "$app" && /usr/bin/open "$app" && return 0
  done
}

### The swap

journal() {
  printf '%s\n' "$@" >"$JOURNAL.tmp-$$" && /bin/sync && /bin/mv -f "$JOURNAL.tmp-$$" "$JOURNAL" && /bin/sync
}

# Leaves the new version when it stands in its place, for it may have been used since. Else the old one comes back.
recover() {
  phase= whole=
  [ ! -f "$JOURNAL" ] || { read -r phase && read -r whole; } <"$JOURNAL"
  if [ "$phase" != committed ]; then
    if is_bundle "$OLD"; then
      # Earlier versions have moved it there before all of it was on the disk.
      if [ "$phase" = prepared ] && [ -z "$whole" ] && is_there "$DEST"; then
        /bin/rm -rf "$INC" && /bin/mv "$DEST" "$INC" || return 1
      fi
      is_there "$CUR" || is_bundle "$DEST" || /bin/mv "$OLD" "$CUR" || return 1
    fi
    if is_bundle "$PREV" && ! is_there "$DEST"; then
      /bin/mv "$PREV" "$DEST" || return 1
    fi
  fi
  /bin/rm -rf "$INC" "$OLD" "$PREV" && /bin/rm -f "$JOURNAL" "$JOURNAL".tmp-* && /bin/sync
}

# The Finder and Launch Services look again at what has been touched.
announce() {
  is_bundle "$1" || return 0
  /usr/bin/touch "$1"
  "$LSREGISTER" -f "$1" || return 0
}

undo() {
  recover
  announce "$CUR"
  stop "$*"
}

check_place() {
  [ -w "$CUR/Contents" ] || stop 'the application belongs to another user'
  [ "$DEST" = "$CUR" ] || ! is_there "$DEST" || stop "$DEST is there already"
}

# Gives INC and CUR each other's name in one step, so that not even a power cut leaves CUR without an application. False
# when this disk or this macOS cannot do that.
exchange() {
  copy=$(inode "$INC")
  /usr/bin/osascript -l JavaScript -e 'ObjC.bindFunction("renamex_np", ["int", ["char *", "char *", "int"]])' \
    -e 'function run(names) { $.renamex_np(names[0], names[1], 2) }' "$INC" "$CUR" >/dev/null 2>&1
  [ "$(inode "$CUR")" = "$copy" ]
}

# Puts NEW in the place of CUR, or ends the script.
install() {
  hold || stop 'another update is under way, or this user may not change the folder of the application'
  # Its web server may still be saving, and must find the files of its own version.
  wait_while in_use "$CUR/Contents/Resources/web/" || stop 'the web server of the application still runs'
  ! is_running || stop 'the application is running'
  recover || stop 'an interrupted update could not be repaired'
  [ "$(inode "$CUR")" = "$WAS" ] || stop 'another version has been installed meanwhile'
  is_bundle "$NEW" || stop 'the new version is gone'
  check_place

  journal prepared whole || undo 'the journal could not be written'
  /bin/cp -R "$NEW" "$INC" || undo 'the new version could not be copied'
  /usr/bin/xattr -dr com.apple.quarantine "$INC" 2>/dev/null
  /bin/sync
  ! is_running || undo 'the application has been started'
  if exchange; then
    is_there "$DEST" || /bin/mv "$CUR" "$DEST"
  else
    /bin/mv "$CUR" "$OLD" && ! is_there "$DEST" && /bin/mv "$INC" "$DEST" ||
      undo 'the new version could not be moved into its place'
  fi
  journal committed
  recover
  FINAL=$DEST
  announce "$FINAL"
}

# NEW CUR REOPEN PID BUNDLE_NAME LEGACY_NAME: once the process PID has ended.
swap() {
  NEW=$1 CUR=$2 BUNDLE_NAME=$5 LEGACY_NAME=$6
  prepare
  wait_while is_alive "$4" || stop 'the application has not ended'
  case $CUR in
    */"$LEGACY_NAME" | */"$BUNDLE_NAME") ;;
    *) stop "$CUR is another application" ;;
  esac
  REOPEN=$3
  install
}

### Without the application

value() { /usr/bin/plutil -extract "$1" raw -o - "$2" 2>/dev/null; }

version_of() { value CFBundleShortVersionString "$1/Contents/Info.plist"; }

is_version() {
  case $1 in
    *[!0-9.]* | .* | *. | *..* | *.*.*.*) return 1 ;;
    *.*.*) return 0 ;;
  esac
  return 1
}

is_newer() {
  is_version "$1" && is_version "$2" || return 1
  set -- "$1." "$2."
  while [ -n "$1" ]; do
    [ "${1%%.*}" -eq "${2%%.*}" ] || break
    set -- "${1#*.}" "${2#*.}"
  done
  [ -n "$1" ] && [ "${1%%.*}" -gt "${2%%.*}" ]
}

is_real_folder() { [ -d "$1" ] && [ ! -L "$1" ]; }

is_real_file() { [ -f "$1" ] && [ ! -L "$1" ]; }

# No Mac knows the certificate of our builds: a complaint about trust alone counts for nothing when it is that one.
is_sealed() {
  complaint=$(/usr/bin/codesign --verify --deep "$1" 2>&1) && return 0
  complaint=$(echo "$complaint" | /usr/bin/tr '[:upper:]' '[:lower:]')
  case $complaint in
    *modified* | *'invalid signature'* | *'not signed at all'* | *unsealed* | *'no signature'* | *'sealed resource'* | \
      *'missing resource'* | *'resource envelope'* | *'code object is not signed'* | *'is missing or invalid'*) return 1 ;;
    *'not trusted'* | *cssmerr_tp_not_trusted*) ;;
    *) return 1 ;;
  esac
  /usr/bin/codesign -d --extract-certificates="$WORK/leaf" "$1" 2>/dev/null || return 1
  leaf=$(/usr/bin/openssl dgst -sha1 <"$WORK/leaf0") && [ "${leaf##* }" = "$SIGNING_LEAF" ]
}

# Our own signed bundle, whole, and of exactly the version $2.
is_genuine() {
  plist=$1/Contents/Info.plist
  [ -n "$BUNDLE_ID" ] && is_real_folder "$1" && is_real_folder "$1/Contents" && is_real_file "$plist" || return 1
  [ "$(value CFBundleIdentifier "$plist")" = "$BUNDLE_ID" ] && [ "$(version_of "$1")" = "$2" ] || return 1
  program=$(value CFBundleExecutable "$plist")
  case $program in
    Telvano | ZUV) program=$1/Contents/MacOS/$program ;;
    *) return 1 ;;
  esac
  is_real_folder "$1/Contents/MacOS" && is_real_file "$program" && [ -x "$program" ] && is_sealed "$1" || return 1
  case $(/usr/bin/codesign -dv "$1" 2>&1) in
    *"Identifier=$BUNDLE_ID" | *"Identifier=$BUNDLE_ID"[!A-Za-z0-9_]*) return 0 ;;
  esac
  return 1
}

# Installs the newer version that lies in the folder $1, if there is one, and ends the script. It may have to be $2.
install_from() {
  for NEW in "$1/$BUNDLE_NAME" "$1/$LEGACY_NAME"; do
    version=${2:-$(version_of "$NEW")} && is_newer "$version" "$INSTALLED" && is_genuine "$NEW" "$version" || continue
    install
    say "installed $version in the place of $INSTALLED"
    exit
  done
}

# URL FILE KIB SECONDS. Only a whole answer counts, and no redirect is followed.
fetch() {
  status=$(
    ulimit -f $(($3 * 2))
    /usr/bin/curl -q -gsS --proto '=http,https' --max-time "$4" --speed-time 120 --speed-limit 1 \
      -A "Telvano/$INSTALLED (macOS)" -o "$2" -w '%{http_code}' "$1"
  ) && [ "$status" = 200 ] && [ "$(/usr/bin/wc -c <"$2")" -le $(($3 * 1024)) ]
}

is_signed() {
  printf '%s' "$UPDATE_KEY" >"$WORK/key"
  printf '%s\n%s\n%s' "$version" "$url" "$sha512" >"$WORK/signed"
  sig=$(value sig "$WORK/manifest" | /usr/bin/tr -- '-_' '+/' | /usr/bin/tr -d '=')
  while [ $((${#sig} % 4)) -ne 0 ]; do sig=$sig=; done
  printf '%s' "$sig" | /usr/bin/openssl base64 -d -A >"$WORK/sig"
  /usr/bin/openssl dgst -sha256 -verify "$WORK/key" -signature "$WORK/sig" "$WORK/signed" >/dev/null 2>&1
}

is_from_host() {
  case $1 in
    *[[:space:]\"\']*) return 1 ;;
    "http://$UPDATE_HOST:8080/"?*.zip | "https://$UPDATE_HOST:8080/"?*.zip) return 0 ;;
  esac
  return 1
}

# Leaves a newer version unpacked in WORK. Silent without a network, and when there is nothing new.
fetch_newer() {
  [ -n "$UPDATE_HOST" ] && [ -n "$UPDATE_KEY" ] || return 1
  fetch "http://$UPDATE_HOST:8080/zuv-update-v2.json" "$WORK/manifest" 256 60 2>/dev/null || return 1
  version=$(value version "$WORK/manifest") url=$(value url "$WORK/manifest") sha512=$(value sha512 "$WORK/manifest")
  is_newer "$version" "$INSTALLED" || return 1
  is_from_host "$url" && is_signed || stop "the announcement of $version is not from the publisher"
  # Else the same archive would be fetched every four hours, for nothing.
  check_place
  # The archive, what it holds, and the copy beside the installed one.
  needed=$(/usr/bin/du -sk "$CUR" | /usr/bin/cut -f 1)
  free=$(/bin/df -Pk "$WORK" | /usr/bin/awk 'END { print $4 }')
  [ "$free" -gt $((needed * 3)) ] || stop "no room for $version"
  fetch "$url" "$WORK/update.zip" "$MAX_ARCHIVE_KIB" 1800 || stop "$version could not be fetched"
  digest=$(/usr/bin/openssl dgst -sha512 -binary "$WORK/update.zip" | /usr/bin/openssl base64 -A)
  [ "$digest" = "$sha512" ] || stop "the archive of $version is damaged"
  /usr/bin/ditto -x -k "$WORK/update.zip" "$WORK" || stop "the archive of $version cannot be unpacked"
  /bin/rm -f "$WORK/update.zip"
}

update() {
  folder=${0%/*}
  [ -f "$folder/application" ] || exit 0
  # CUR, UPDATE_HOST, UPDATE_KEY, BUNDLE_ID and SIGNING_LEAF, as the application left them when it last ran.
  . "$folder/application"
  prepare
  # Once more after the wait for another run.
  ! is_running && hold && ! is_running || exit 0
  recover || stop 'an interrupted update could not be repaired'
  let_go
  is_bundle "$CUR" || CUR=$DEST
  # Nobody gets an application back that he has thrown away.
  is_bundle "$CUR" || exit 0
  prepare
  INSTALLED=$(version_of "$CUR") || stop 'the version of the application cannot be read'
  WORK=$folder/work
  /bin/rm -rf "$WORK"
  /bin/mkdir -m 700 "$WORK" || exit 1
  install_from "${folder%/*}/update-stage"
  fetch_newer || exit 0
  install_from "$WORK" "$version"
  stop "the archive of $version holds something else"
}

trap finish EXIT
case ${1-} in
  swap)
    shift
    swap "$@"
    ;;
  *) update ;;
esac
