/*
 * Builds two shell scripts for a host: one installs a release, the other stops an installation
 * whose client is gone. They share the alive function, which takes a process for an installation
 * only if its number is in use and its command line contains the nonce. The installer writes its
 * process number to a marker named after the release and the nonce, and the stopping script finds
 * it there. Both must therefore get the same directory and nonce.
 */
import { REMOTE_NODE_MAJOR } from "../../../host/remote/protocol/versions.ts";
import { quotePosix } from "../connection/target-command.ts";
import type { PinnedFile, RuntimePins } from "./runtime-pins.ts";

export interface InstallSpecification {
  /** The release's folder on the host. */
  directory: string;
  /**
   * Digest that the program must have, both as it arrives over standard input and in a release
   * that is already there.
   */
  runtimeHash: string;
  harness: PinnedFile;
  interpreter: RuntimePins["interpreter"];
  /** An interpreter that the host has already; otherwise one is installed. */
  externalNode: string | null;
  /** Tells this installation from others, also in the list of processes. */
  nonce: string;
}

/**
 * The installer writes and verifies the program under this name, and deploy.ts builds its path
 * from it, so the two can't drift apart.
 */
export const RUNTIME_FILE = "server.cjs";

/** How to tell whether the process of an installation still runs: a number is soon given to another process. */
const ALIVE = `
command_line() {
  if [ -r "/proc/$1/cmdline" ]; then tr '\\0' ' ' < "/proc/$1/cmdline"; else ps -ww -o command= -p "$1"; fi 2>/dev/null || :
}
alive() {
  case $1 in ''|*[!0-9]*) return 1 ;; esac
  kill -0 "$1" 2>/dev/null || return 1
  case $(command_line "$1") in *"$2"*) return 0 ;; esac
  return 1
}`;

/**
 * Installs a release, or finds that it is there and whole. The program comes over standard input, so nothing that is
 * started before it is stored may read from there. Runs in any POSIX shell.
 */
export function remoteInstallScript(specification: InstallSpecification): string {
  // One installation per release works at a time, because mkdir succeeds for one process only. The
  // holder puts its process number into an owner file named after its nonce. Those who wait look
  // once a second, remove owners that are no longer alive together with their staging folders, and
  // give up at attempt 120. A lock without an owner goes after 600 seconds; rmdir can't remove one
  // that still holds an owner file.
  const { directory, runtimeHash, harness, interpreter, externalNode, nonce } = specification;
  const values = {
    release: directory,
    nonce,
    runtime_hash: runtimeHash,
    harness_hash: harness.sha256,
    harness_url: harness.url,
    node_hash: interpreter.sha256,
    node_url: interpreter.url,
    archive: interpreter.archive,
    external: externalNode ?? "",
  };
  // Quoting keeps a value one word, even a folder such as "it's here". The names on the left are
  // the shell variables that the script reads.
  const settings = Object.entries(values).map(([name, value]) => `${name}=${quotePosix(value)}`);
  // Under "set -eu" a failing step ends the script, and the exit trap cleans up. A release that is
  // already valid needs no work, but the program is still read from standard input to its end.
  // Otherwise everything is verified in a staging folder beside the release, so the last mv is a
  // rename and a half-written release never bears the final name. Downloads run in the background
  // because a shell handles a signal during wait at once, but during a foreground command only
  // after that has ended.
  return `set -eu
umask 077
${settings.join("\n")}
stage=$release.staging-$nonce
marker=$stage.pid
lock=$release.lock
owner=$lock/owner-$nonce
owned=0
download=

finish() {
  status=$?
  trap - EXIT
  if [ -n "$download" ]; then
    kill "$download" 2>/dev/null || :
    wait "$download" 2>/dev/null || :
  fi
  rm -f "$marker"
  if [ "$owned" = 1 ]; then
    rm -rf "$stage"
    if [ "$(cat "$owner" 2>/dev/null || :)" = "$$" ]; then
      rm -f "$owner"
      rmdir "$lock" 2>/dev/null || :
    fi
  fi
  exit "$status"
}
trap finish EXIT
trap 'exit 130' HUP INT TERM

fail() {
  printf '%s\\n' "$1" >&2
  exit 1
}
if command -v sha256sum >/dev/null 2>&1; then
  digest() { sha256sum | cut -d ' ' -f 1; }
elif command -v shasum >/dev/null 2>&1; then
  digest() { shasum -a 256 | cut -d ' ' -f 1; }
else
  fail 'Install sha256sum or shasum on this host before connecting.'
fi
verifies() {
  [ -f "$1" ] && [ ! -L "$1" ] && [ "$(digest < "$1")" = "$2" ]
}
fetch() {
  curl --fail --silent --show-error --location --proto =https --proto-redir =https \\
    --connect-timeout 15 --max-time 600 --retry 2 --output "$1" "$2" &
  download=$!
  wait "$download"
  download=
}
valid() {
  [ -d "$release" ] && [ ! -L "$release" ] || return 1
  verifies "$release/${RUNTIME_FILE}" "$runtime_hash" || return 1
  verifies "$release/omp" "$harness_hash" && [ -x "$release/omp" ] || return 1
  if [ -n "$external" ]; then
    [ -x "$external" ]
    return
  fi
  verifies "$release/node.tar.gz" "$node_hash" || return 1
  [ -f "$release/node" ] && [ ! -L "$release/node" ] && [ -x "$release/node" ] || return 1
  [ "$(digest < "$release/node")" = "$(tar -xzOf "$release/node.tar.gz" "$archive/bin/node" | digest)" ]
}
${ALIVE}

mkdir -p "\${release%/*}"
printf '%s\\n' "$$" > "$marker"
attempt=0
while [ "$owned" = 0 ]; do
  attempt=$((attempt + 1))
  if mkdir "$lock" 2>/dev/null; then
    printf '%s\\n' "$$" > "$owner"
    set -- "$lock"/owner-*
    if [ "$#" = 1 ] && [ "$1" = "$owner" ]; then
      owned=1
      break
    fi
    rm -f "$owner"
  else
    for other in "$lock"/owner-*; do
      [ -f "$other" ] || continue
      its_nonce=\${other##*/owner-}
      case $its_nonce in ''|*[!A-Za-z0-9-]*) continue ;; esac
      if alive "$(cat "$other" 2>/dev/null || :)" "$its_nonce"; then continue; fi
      rm "$other" 2>/dev/null || continue
      rmdir "$lock" 2>/dev/null || :
      rm -rf "$release.staging-$its_nonce" "$release.staging-$its_nonce.pid"
    done
    changed=$(stat -c %Y "$lock" 2>/dev/null || stat -f %m "$lock" 2>/dev/null || :)
    case $changed in
      ''|0|*[!0-9]*) ;;
      *) [ $(($(date +%s) - changed)) -lt 600 ] || rmdir "$lock" 2>/dev/null || : ;;
    esac
  fi
  [ "$attempt" -lt 120 ] ||
    fail 'Remote runtime deployment is locked by another connection. Retry after that connection completes.'
  sleep 1
done

if valid; then
  cat > /dev/null
  exit 0
fi
mkdir "$stage"
cat > "$stage/${RUNTIME_FILE}"
verifies "$stage/${RUNTIME_FILE}" "$runtime_hash" || fail 'Runtime upload checksum mismatch'
command -v curl >/dev/null 2>&1 || fail 'Install curl on this host before connecting.'
fetch "$stage/omp" "$harness_url"
verifies "$stage/omp" "$harness_hash" || fail 'Harness download checksum mismatch'
chmod 700 "$stage/omp"
interpreter=$external
if [ -z "$external" ]; then
  fetch "$stage/node.tar.gz" "$node_url"
  verifies "$stage/node.tar.gz" "$node_hash" || fail 'Node download checksum mismatch'
  tar -xzf "$stage/node.tar.gz" -C "$stage" "$archive/bin/node"
  mv "$stage/$archive/bin/node" "$stage/node"
  rm -rf "$stage/$archive"
  chmod 700 "$stage/node"
  interpreter=$stage/node
fi
"$interpreter" -e 'process.exit(process.versions.node.split(".")[0] === "${REMOTE_NODE_MAJOR}" ? 0 : 1)'
if [ -e "$release" ] || [ -L "$release" ]; then mv "$release" "$release.previous-$nonce"; fi
mv "$stage" "$release"
valid || fail 'Installed remote runtime failed verification'
`;
}

/** Ends an installation that goes on without the client that began it. */
export const stopInstallScript = (directory: string, nonce: string) => `${ALIVE}
marker=${quotePosix(`${directory}.staging-${nonce}.pid`)}
if [ -f "$marker" ]; then
  pid=$(cat "$marker")
  if alive "$pid" ${quotePosix(nonce)}; then kill "$pid"; fi
fi`;
