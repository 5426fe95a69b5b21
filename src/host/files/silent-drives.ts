import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { t } from "../../shared/language/ui-language.ts";
import { isWithin } from "./path-containment.ts";

/** A healthy drive answers in milliseconds, but a busy machine takes a while to start the program that asks. */
const PATIENCE_MS = 2000;
/**
 * After an answer a drive is not checked again for this long, since searching for a file checks it at every letter.
 */
const TRUST_MS = 3000;
const NETWORK_TYPES = /^(nfs4?|cifs|smb3|smbfs|afs|ceph|autofs|davfs|glusterfs|lustre|fuse(\..*)?)$/;

/**
 * Leaves out folders on network drives that don't answer. Reading such a folder would block this whole process, even
 * its end, until the server is back; so a separate process tries first.
 */
export async function onAnsweringDrives(
  folders: readonly string[],
  patience = PATIENCE_MS,
): Promise<string[]> {
  const driveOf = new Map(folders.map((folder) => [folder, networkDrive(folder)]));
  const drives = [...new Set(driveOf.values())].filter((drive) => drive !== undefined);
  const answers = await Promise.all(drives.map((drive) => isAnswering(drive, patience)));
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

function networkDrive(folder: string): string | undefined {
  if (process.platform === "win32") return /^\\\\[^\\]+\\[^\\]+/.exec(folder)?.[0];
  if (process.platform === "darwin") return /^\/Volumes\/[^/]+/.exec(folder)?.[0];
  const mounts = mountsOf(folder).sort((one, other) => one.place.length - other.place.length);
  const last = mounts.at(-1);
  return last && NETWORK_TYPES.test(last.type) ? last.place : undefined;
}

/** Mounted places at or above the folder. */
function mountsOf(folder: string): { place: string; type: string }[] {
  return mountTable()
    .split("\n")
    .flatMap((line) => {
      const [, , , , written = ""] = line.split(" ");
      const place = written.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)));
      const type = / - (\S+)/.exec(line)?.[1] ?? "";
      return place !== "" && isWithin(place, folder) ? { place, type } : [];
    });
}

function mountTable(): string {
  try {
    return readFileSync("/proc/self/mountinfo", "utf8");
  } catch {
    return "";
  }
}

/** When each drive last answered. */
const answered = new Map<string, number>();

async function isAnswering(drive: string, patience: number): Promise<boolean> {
  if (performance.now() - (answered.get(drive) ?? Number.NEGATIVE_INFINITY) < TRUST_MS) return true;
  const [program, words] =
    process.platform === "win32"
      ? [process.execPath, ["-e", "fs.statSync(process.argv[1])", drive]]
      : ["ls", ["-d", drive]];
  const look = spawn(program, words, { stdio: "ignore", windowsHide: true });
  // The process may hang until the drive is back, whatever signal it gets.
  look.unref();
  try {
    await once(look, "exit", { signal: AbortSignal.timeout(patience) });
    answered.set(drive, performance.now());
    return true;
  } catch (error) {
    look.kill("SIGKILL");
    // If the process could not start, that says nothing about the drive.
    return (error as Error).name !== "AbortError";
  }
}
