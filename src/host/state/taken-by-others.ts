import { readdirSync, readFileSync, readlinkSync, statSync } from "node:fs";
import { binaryName } from "../../shared/brand/brand-record.ts";

/**
 * Whether another user's program listens at the name of a lock. The system shows these names to everybody, and anybody
 * may take one that is free at the moment. Only Linux tells who has it.
 */
export function isTakenByOthers(name: string | number): boolean {
  if (process.platform !== "linux" || typeof name === "number") return false;
  try {
    const user = process.getuid?.();
    // An interpreter with special rights doesn't even show its own user what it has open.
    if (statSync("/proc/self/").uid !== user) return false;
    const sockets = socketsAt(name);
    if (sockets.size === 0 || isOpenHere(sockets, user)) return false;
    // One that has been closed meanwhile may have been ours.
    return [...socketsAt(name)].some((socket) => sockets.has(socket));
  } catch {
    return false;
  }
}

/** As the links of the processes that have them open name them. */
function socketsAt(name: string): Set<string> {
  // Names may contain line feeds, but are too short for a whole line like this.
  const line = `^[0-9a-f]{16}:(?: [0-9A-F]{8}){3} [0-9A-F]{4} [0-9A-F]{2} +(\\d+) @${name.slice(1)}@*$`;
  const known = readFileSync("/proc/net/unix", "latin1").matchAll(new RegExp(line, "gm"));
  return new Set(Array.from(known, ([, inode]) => `socket:[${inode}]`));
}

function isOpenHere(sockets: ReadonlySet<string>, user: number | undefined): boolean {
  return readdirSync("/proc").some((id) => {
    const files = `/proc/${id}/fd`;
    try {
      if (!/^\d+$/.test(id) || statSync(files).uid !== user) return false;
      return readdirSync(files).some((file) => sockets.has(linkAt(`${files}/${file}`)));
    } catch (error) {
      // One of our own programs may have the lock where the system keeps this one from looking.
      return isRefused(error) && readFileSync(`/proc/${id}/comm`, "utf8").startsWith(binaryName());
    }
  });
}

function linkAt(path: string): string {
  try {
    return readlinkSync(path);
  } catch (error) {
    if (isRefused(error)) throw error;
    // It has been closed.
    return "";
  }
}

const isRefused = (error: unknown) => (error as NodeJS.ErrnoException).code === "EACCES";
