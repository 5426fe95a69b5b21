/*
 * Turns the command line of the remote runtime into checked settings, or throws. The words are
 * first collected as modes and values, then checked together, and the three paths are made
 * absolute last.
 */
import { homedir } from "node:os";
import { isAbsolute, join, normalize } from "node:path";

interface RuntimeArguments {
  isDaemon: boolean;
  root: string;
  workspaceId: string;
  store: string;
  ompPath: string;
}

const MODES = ["--daemon", "--connect"];
const KEYS = ["--root", "--workspace", "--store", "--omp"];

export function parseRuntimeArguments(
  argv: readonly string[],
  environment: NodeJS.ProcessEnv = process.env,
): RuntimeArguments {
  // A set, so that a repeated mode counts once, while --daemon together with --connect gives a
  // size of 2 and is refused below.
  const modes = new Set<string>();
  const values = new Map<string, string>();
  const words = [...argv];
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    if (MODES.includes(word)) modes.add(word);
    else if (!KEYS.includes(word)) throw new Error("Unsupported remote runtime argument.");
    else {
      const value = words.shift();
      // Without the check for dashes, "--root --store /s" would give a root named "--store".
      if (!value || value.startsWith("--") || values.has(word)) {
        throw new Error("Invalid remote runtime argument.");
      }
      values.set(word, value);
    }
  }
  const [root, store] = [values.get("--root"), values.get("--store")];
  const workspaceId = values.get("--workspace") ?? "";
  const ompPath = values.get("--omp") ?? environment.VORQ_OMP_BIN;
  if (modes.size !== 1 || !root || !store || !/^[0-9a-f]{32,64}$/.test(workspaceId) || !ompPath) {
    throw new Error("Remote runtime requires a mode, root, workspace identity, store, and agent executable.");
  }
  return {
    ...{ isDaemon: modes.has("--daemon"), workspaceId },
    ...{ root: absolute(root), store: absolute(store), ompPath: absolute(ompPath) },
  };
}

/**
 * With the home /home/a, "~/p" becomes /home/a/p, but "~b/p" stays relative and is refused.
 */
function absolute(path: string): string {
  const placed = path === "~" || path.startsWith("~/") ? join(homedir(), path.slice(1)) : path;
  if (isAbsolute(placed) && !/[\0\r\n]/.test(placed)) return normalize(placed);
  throw new Error("A remote runtime path must be absolute.");
}
