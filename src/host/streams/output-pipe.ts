import { type ChildProcess, execFile, type SpawnOptions, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { closeSync, constants, openSync } from "node:fs";
import { rm } from "node:fs/promises";
import { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { promisify } from "node:util";

interface OutputPipe {
  output: Readable;
  /** The file descriptor that the program gets. */
  end: number;
}

/**
 * Pipes for what scripts of the person write. Node.js connects programs with sockets, which can't be opened by name, so
 * every script that writes to "/dev/stderr" would fail. Empty where the system has no such pipes. `startWithPipes` has
 * to take them, or their outputs never end.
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
    // There may be nothing to remove: the folder for such files can be gone, or belong to somebody else.
    await Promise.allSettled(places.map((place) => rm(place, { force: true })));
  }
}

interface Started {
  child: ChildProcess;
  /** What the program writes and its errors, in one stream if there was one pipe for both. */
  outputs: Readable[];
  /** Settles when all outputs have ended. */
  closed: Promise<unknown>;
}

/** Starts a program that writes into the pipes, or without any into those of Node.js. Throws when it can't be started. */
export function startWithPipes(
  pipes: readonly OutputPipe[],
  program: string,
  args: readonly string[],
  { stdin, ...options }: Omit<SpawnOptions, "stdio"> & { stdin: "ignore" | "pipe" },
): Started {
  const [first, second = first] = pipes;
  try {
    const child = spawn(program, args, {
      ...options,
      stdio: [stdin, first?.end ?? "pipe", second?.end ?? "pipe"],
    });
    const outputs = [...pipes.map(({ output }) => output), child.stdout, child.stderr].filter((one) => !!one);
    const closed = Promise.all(outputs.map((output) => new Promise((done) => output.on("close", done))));
    return { child, outputs, closed };
  } catch (error) {
    for (const { output } of pipes) output.destroy();
    throw error;
  } finally {
    for (const { end } of pipes) closeSync(end);
  }
}
