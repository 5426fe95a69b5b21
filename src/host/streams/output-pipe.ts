import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { constants, openSync, rmSync } from "node:fs";
import { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { promisify } from "node:util";

interface OutputPipe {
  output: Readable;
  /** The file descriptor to give to the program. Close it afterwards, or the output never ends. */
  end: number;
}

/**
 * A pipe for what scripts of the person write. Node.js connects programs with sockets, which can't be opened by name, so
 * every script that writes to "/dev/stderr" would fail. Undefined where the system has no such pipes.
 */
export async function openOutputPipe(): Promise<OutputPipe | undefined> {
  if (process.platform === "win32") return undefined;
  const place = join(tmpdir(), `output-${randomUUID()}`);
  try {
    await promisify(execFile)("mkfifo", ["-m", "600", place]);
    // Opening the first end would otherwise wait for the second.
    const fd = openSync(place, constants.O_RDONLY | constants.O_NONBLOCK);
    const output = new Socket({ fd, readable: true, writable: false });
    return { output, end: openSync(place, constants.O_WRONLY) };
  } catch {
    return undefined;
  } finally {
    rmSync(place, { force: true });
  }
}
