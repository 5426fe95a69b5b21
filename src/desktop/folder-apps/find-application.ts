/*
 * Finds out whether an application of the catalogue is installed, and by which path it can be
 * opened. On macOS the bundles come first, through the system's index and then the usual folders;
 * elsewhere, or when that finds nothing, the search path decides. The machine is passed in, so the
 * outcome follows its platform and environment.
 */
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { join, posix, win32 } from "node:path";
import { promisify } from "node:util";
import { isExecutable } from "../../host/harness/child/command/executable.ts";
import { FILE_MANAGER, type FolderAppEntry } from "./catalogue.ts";

export interface Machine {
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  home: string;
  /** How long the system's index may take to find an application. */
  searchLimitMs?: number;
}

/** How to open a folder with an application. */
export type Launcher = { kind: "system" } | { kind: "bundle" | "program"; path: string };

/**
 * Holds for one query, not for the whole search: the four bundles of `vscode` may take 8 seconds
 * together.
 */
const SEARCH_LIMIT_MS = 2000;
const DEFAULT_EXTENSIONS = ".COM;.EXE;.BAT;.CMD";

/** Undefined when the application is not installed. */
export async function findApplication(
  { id, name, bundles = [], programs = [] }: FolderAppEntry,
  machine: Machine,
): Promise<Launcher | undefined> {
  if (id === FILE_MANAGER) return { kind: "system" };
  const bundle = machine.platform === "darwin" ? await findBundle(bundles, name, machine) : undefined;
  if (bundle) return { kind: "bundle", path: bundle };
  const program = findProgram(programs, machine);
  return program ? { kind: "program", path: program } : undefined;
}

async function findBundle(
  bundles: string[],
  name: string | undefined,
  { environment, home, searchLimitMs = SEARCH_LIMIT_MS }: Machine,
): Promise<string | undefined> {
  for (const bundle of bundles) {
    const query = `kMDItemCFBundleIdentifier == "${bundle}"`;
    const options = { timeout: searchLimitMs, env: environment };
    // A query that fails or runs out of time counts as nothing found, and the next bundle is
    // tried.
    const found = await promisify(execFile)("mdfind", ["-onlyin", "/", query], options).catch(
      () => undefined,
    );
    const path = found?.stdout.split("\n", 1)[0]?.trim();
    // The index may still name an application that is gone.
    if (path && existsSync(path)) return path;
  }
  return ["/Applications", join(home, "Applications")]
    .map((folder) => join(folder, `${name}.app`))
    .find((path) => existsSync(path));
}

function findProgram(names: string[], { platform, environment }: Machine): string | undefined {
  const isWindows = platform === "win32";
  const { delimiter, join: joinPath } = isWindows ? win32 : posix;
  const folders = (environment.PATH ?? "").split(delimiter).filter(Boolean);
  const extensions = isWindows
    ? (environment.PATHEXT ?? DEFAULT_EXTENSIONS).split(";").filter(Boolean)
    : [""];
  // The name weighs more than the folder: `code` in the last folder wins over `codium` in the
  // first. On Windows each pair is tried with every extension, in their order.
  return names
    .flatMap((name) => folders.flatMap((folder) => extensions.map((end) => joinPath(folder, name + end))))
    .find(isExecutable);
}
