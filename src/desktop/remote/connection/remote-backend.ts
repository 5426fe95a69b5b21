/*
 * Turns a saved target into a backend that can run commands on it, and reads what the host reports
 * about itself. The target is resolved once, when the backend is made; spawn, exec and detect then
 * share that fixed result and start a new client per call. For a container this means its name is
 * exchanged for its id, and it must be running at that moment. Detection runs one shell script
 * there and picks its answers by line position, so script and reader have to change together.
 */
import { parseRemoteTarget, type RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, str } from "../../../shared/text/json-values.ts";
import {
  type ClientProcess,
  collectProcess,
  type ExecOptions,
  remoteCancelled,
  spawnCommand,
} from "./client-process.ts";
import { buildRemoteCommand, dockerContext } from "./target-command.ts";

/** Runs commands on one target. Holds no connection: each command is a client of its own. */
export interface RemoteBackend {
  /** A container by its identity, which stays when its name moves. */
  readonly target: RemoteTarget;
  /**
   * Returns at once with the running client, which the caller then has to close or collect; exec
   * starts the same client and collects its output instead.
   */
  spawn(argv: readonly string[]): ClientProcess;
  exec(argv: readonly string[], options?: ExecOptions): Promise<string>;
  detect(signal?: AbortSignal): Promise<RemoteEnvironment>;
}

export interface RemoteEnvironment {
  platform: "linux" | "darwin";
  arch: "x64" | "arm64";
  home: string;
  /** An interpreter of the right version that the host has already. */
  node: string | null;
}

type DockerTarget = Extract<RemoteTarget, { kind: "docker" }>;

/**
 * A Go template that has Docker print two fields, each encoded as JSON, so that the whole line can
 * be parsed as one object.
 */
const INSPECTED = '{"Id":{{json .Id}},"State":{"Running":{{json .State.Running}}}}';
/** Marks where our output begins: the start-up files of the person's shell may print something before it. */
const BEGINNING = "=== host ===";
/**
 * Prints system, machine, home, node and C library, in this order, after the marker. The line feed
 * before the marker ends a greeting that lacks its own. Under "set -e" a missing node or getconf
 * would end the script, hence each "|| true". The empty echo keeps the place of node, so that the
 * library stays fifth.
 */
const DETECTION = `set -eu
printf '\\n%s\\n' '${BEGINNING}'
uname -s
uname -m
printf '%s\\n' "$HOME"
found=$(command -v node || true)
if [ -n "$found" ] && [ "$("$found" -p 'process.versions.node.split(".")[0]' 2>/dev/null || true)" = 24 ]
then printf '%s\\n' "$found"
else echo
fi
getconf GNU_LIBC_VERSION 2>/dev/null || true`;
/**
 * Major and minor number, compared one after the other.
 */
const OLDEST_GLIBC = [2, 28] as const;

export async function createRemoteBackend(wanted: unknown, signal?: AbortSignal): Promise<RemoteBackend> {
  if (signal?.aborted) throw remoteCancelled();
  const parsed = parseRemoteTarget(wanted);
  if (parsed.kind === "wsl" && process.platform !== "win32") {
    throw new Error("WSL attachment requires Windows");
  }
  // Done once: later commands go to the container found here, even if its name passes to another.
  const target = await resolveTarget(parsed, signal);
  const start = (argv: readonly string[]) => spawnCommand(buildRemoteCommand(target, argv));
  const exec = async (argv: readonly string[], options?: ExecOptions) => collectProcess(start(argv), options);
  return {
    target,
    spawn: start,
    exec,
    detect: async (detecting) => readEnvironment(await exec(["sh", "-c", DETECTION], { signal: detecting })),
  };
}

/** What the target means at this moment: a container's name may have passed to another container. */
export const resolveTarget = async (target: RemoteTarget, signal?: AbortSignal): Promise<RemoteTarget> =>
  target.kind === "docker" ? resolveContainer(target, signal) : target;

/** Whether a container was removed, with all that was in it. No other container gets its identity. */
export const isGone = (target: RemoteTarget, reason: unknown): boolean =>
  target.kind === "docker" && errorMessage(reason).includes(`No such container: ${target.container}`);

/**
 * Asks the local Docker client which container the name means now. The context is written into the
 * result too, so a later change of the current context doesn't lead a reconnect to another engine.
 */
async function resolveContainer(named: DockerTarget, signal: AbortSignal | undefined): Promise<RemoteTarget> {
  const docker = (args: string[]) => collectProcess(spawnCommand({ command: "docker", args }), { signal });
  const { DOCKER_HOST, DOCKER_CONTEXT } = process.env;
  // DOCKER_HOST overrides the current context of the client, so a context name read now wouldn't
  // stand for the endpoint in use. DOCKER_CONTEXT or a context in the target settles the choice.
  if (named.context === undefined && DOCKER_HOST && !DOCKER_CONTEXT) {
    throw new Error(
      "Choose a named Docker context when DOCKER_HOST is set so reconnects retain the same endpoint",
    );
  }
  const context = named.context ?? (await docker(["context", "show"])).trim();
  const target = parseRemoteTarget({ ...named, context }) as DockerTarget;
  const printed = await docker([
    ...dockerContext(target),
    ...["inspect", "--type", "container", "--format", INSPECTED, target.container],
  ]);
  const found = asRecord(JSON.parse(printed));
  const container = str(found?.Id);
  if (!/^[0-9a-f]{64}$/.test(container)) throw new Error("Docker returned an invalid container identity");
  if (asRecord(found?.State)?.Running !== true) throw new Error("The Docker container is not running");
  // The order of the spreads matters. "web" without a name becomes the name "web" with the id as
  // container; a target that was resolved before keeps its name, though its container is an id by
  // now.
  return parseRemoteTarget({ name: named.container, ...target, container });
}

export function readEnvironment(printed: string): RemoteEnvironment {
  const lines = printed
    .trimEnd()
    .split("\n")
    .map((line) => line.replace(/\r$/, ""));
  // Without a marker lastIndexOf gives -1, so the slice starts at 0 and takes the whole output.
  const answer = lines.slice(lines.lastIndexOf(BEGINNING) + 1);
  // trimEnd has removed empty lines at the end, so a Mac without node yields three lines; the
  // defaults fill in the rest.
  const [system = "", machine = "", home = "", node = "", library = ""] = answer;
  const platform = ({ Linux: "linux", Darwin: "darwin" } as const)[system];
  const arch = ({ x86_64: "x64", amd64: "x64", aarch64: "arm64", arm64: "arm64" } as const)[machine];
  if (!platform || !arch) {
    throw new Error(
      `Unsupported remote platform: ${system}/${machine}. Linux and macOS on x64 or arm64 are supported`,
    );
  }
  // An empty library line, as from a system without glibc, counts as 0.0 and is refused here.
  if (platform === "linux" && !isNewEnough(library)) {
    throw new Error(
      "The remote Linux runtime requires glibc 2.28 or later. musl/Alpine containers are not supported",
    );
  }
  if (!home.startsWith("/") || home.includes("\0")) throw new Error("The remote home directory is invalid");
  return { platform, arch, home, node: node.startsWith("/") ? node : null };
}

/**
 * Compares whole numbers, not decimals: 2.4 is refused since 4 is less than 28, 2.28 just passes,
 * and 3.0 passes by its major number alone.
 */
function isNewEnough(library: string): boolean {
  const [, major = "0", minor = "0"] = /^glibc (\d+)\.(\d+)/.exec(library) ?? [];
  const [oldestMajor, oldestMinor] = OLDEST_GLIBC;
  return Number(major) > oldestMajor || (Number(major) === oldestMajor && Number(minor) >= oldestMinor);
}
