import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { dirname, resolve, sep } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { linkTarget, MAX_LINKS } from "./link-target.ts";

// Reading a folder on a network drive that doesn't answer would block this whole process, even its end, until the
// server is back. So a separate process tries first.

/** A healthy drive answers in milliseconds, but a busy machine takes a while to start the program that asks. */
const PATIENCE_MS = 2000;
/**
 * After an answer a drive is not checked again for this long, since searching for a file checks it at every letter.
 */
const TRUST_MS = 3000;
/** The list of mounted drives is read again after this time. */
const MOUNTS_MS = 1000;
const NETWORK_TYPES = /^(nfs4?|cifs|smb3|smbfs|afs|ceph|autofs|davfs|glusterfs|lustre|fuse(\..*)?)$/;

/** Leaves out folders on network drives that don't answer. */
export async function onAnsweringDrives(
  folders: readonly string[],
  patience = PATIENCE_MS,
): Promise<string[]> {
  const driveOf = new Map(folders.map((folder) => [folder, driveBehind(folder)]));
  const drives = [...new Set(driveOf.values())].filter((drive) => drive !== undefined);
  const answers = await Promise.all(drives.map((drive) => isTrusted(drive) || look(drive, patience)));
  const silent = drives.filter((_, index) => !answers[index]);
  return folders.filter((folder) => !silent.includes(driveOf.get(folder) ?? ""));
}

export async function assertAnswering(folder: string): Promise<void> {
  if ((await onAnsweringDrives([folder])).length > 0) return;
  throw new Error(
    t(
      `A unidade de rede desta pasta não responde: ${folder}`,
      `The network drive of this folder does not answer: ${folder}`,
    ),
  );
}

/**
 * Whether the path, which may lead through links, is on a network drive that doesn't answer. For code that can't wait:
 * when the drive was not asked lately, this stops the whole process for up to `PATIENCE_MS`.
 */
export const isSilent = (path: string) => doesNotAnswer(driveBehind(path));

/** The same for a path without links. */
export const isSilentPlace = (place: string) => doesNotAnswer(driveAt(place));

function doesNotAnswer(drive: string | undefined): boolean {
  if (drive === undefined) return false;
  const last = looks.get(drive);
  if (!last || (last.answered && !isTrusted(drive))) return !lookNow(drive);
  // Asks in time, so that nothing has to stop for the next answer.
  if (performance.now() - last.at > TRUST_MS / 2) void look(drive, PATIENCE_MS);
  return !last.answered;
}

/** The network drive to which a path leads, found without reading anything on it. */
function driveBehind(path: string, links = 0): string | undefined {
  const drive = driveAt(path);
  if (drive !== undefined || links === MAX_LINKS || !mayHaveDrives()) return drive;
  const parts = path.split(sep);
  for (let count = 2; count <= parts.length; count += 1) {
    const reached = parts.slice(0, count).join(sep);
    const target = linkTarget(reached);
    if (target !== null) {
      return driveBehind(resolve(dirname(reached), target, ...parts.slice(count)), links + 1);
    }
  }
  return undefined;
}

function driveAt(place: string): string | undefined {
  if (process.platform === "win32") return /^\\\\[^\\]+\\[^\\]+/.exec(place)?.[0];
  if (process.platform === "darwin") return /^\/Volumes\/[^/]+/.exec(place)?.[0];
  return mountedDrives().find(
    (drive) => place.startsWith(drive) && [undefined, "/"].includes(place[drive.length]),
  );
}

const mayHaveDrives = () => process.platform !== "linux" || mountedDrives().length > 0;

let mounted: { drives: string[]; at: number } | undefined;

/** Where network drives are mounted, the deepest first. */
function mountedDrives(): string[] {
  if (mounted && performance.now() - mounted.at < MOUNTS_MS) return mounted.drives;
  const drives = mountTable()
    .split("\n")
    .filter((line) => NETWORK_TYPES.test(/ - (\S+)/.exec(line)?.[1] ?? ""))
    .map((line) => line.split(" ")[4] ?? "")
    .map((place) => place.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8))))
    // Without an answer of the whole system's drive, nothing here would run.
    .filter((place) => place !== "/")
    .sort((one, other) => other.length - one.length);
  mounted = { drives, at: performance.now() };
  return drives;
}

function mountTable(): string {
  try {
    return readFileSync("/proc/self/mountinfo", "utf8");
  } catch {
    return "";
  }
}

/** When each drive was last asked, and whether it answered. */
const looks = new Map<string, { at: number; answered: boolean }>();
const looking = new Map<string, Promise<boolean>>();

function isTrusted(drive: string): boolean {
  const last = looks.get(drive);
  return last?.answered === true && performance.now() - last.at < TRUST_MS;
}

function told(drive: string, answered: boolean): boolean {
  looks.set(drive, { at: performance.now(), answered });
  return answered;
}

/** The free space is asked of the server itself; whether a folder exists may be answered from memory. */
const question = (drive: string): [string, string[]] =>
  process.platform === "win32"
    ? [process.execPath, ["-e", "fs.statSync(process.argv[1])", drive]]
    : ["df", [drive]];

function look(drive: string, patience: number): Promise<boolean> {
  const answer = looking.get(drive) ?? ask(drive, patience).finally(() => looking.delete(drive));
  looking.set(drive, answer);
  return answer;
}

async function ask(drive: string, patience: number): Promise<boolean> {
  const asking = spawn(...question(drive), { stdio: "ignore", windowsHide: true });
  // The process may hang until the drive is back, whatever signal it gets.
  asking.unref();
  try {
    await once(asking, "exit", { signal: AbortSignal.timeout(patience) });
    return told(drive, true);
  } catch (error) {
    asking.kill("SIGKILL");
    // If the process could not start, that says nothing about the drive.
    return (error as Error).name !== "AbortError" || told(drive, false);
  }
}

function lookNow(drive: string): boolean {
  const { error } = spawnSync(...question(drive), {
    stdio: "ignore",
    windowsHide: true,
    timeout: PATIENCE_MS,
    killSignal: "SIGKILL",
  });
  return told(drive, (error as NodeJS.ErrnoException | undefined)?.code !== "ETIMEDOUT");
}
