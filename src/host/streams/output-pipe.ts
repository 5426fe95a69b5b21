import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { closeSync, constants, openSync, rmSync } from "node:fs";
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
 * Pipes for what scripts of the person write. Node.js connects programs with sockets, which can't be opened by name, so
 * every script that writes to "/dev/stderr" would fail. Empty where the system has no such pipes.
 */
export async function openOutputPipes(count: number): Promise<OutputPipe[]> {
  if (process.platform === "win32") return [];
  const places = Array.from({ length: count }, () => join(tmpdir(), `output-${randomUUID()}`));
  const pipes: OutputPipe[] = [];
  try {
    await promisify(execFile)("mkfifo", ["-m", "600", ...places]);
    for (const place of places) {
      // Opening the first end would otherwise wait for the second.
      const fd = openSync(place, constants.O_RDONLY | constants.O_NONBLOCK);
      const output = new Socket({ fd, readable: true, writable: false });
      pipes.push({ output, end: openSync(place, constants.O_WRONLY) });
    }
    return pipes;
  } catch {
    for (const { output, end } of pipes) {
      output.destroy();
      closeSync(end);
    }
    return [];
  } finally {
    for (const place of places) rmSync(place, { force: true });
  }
}
