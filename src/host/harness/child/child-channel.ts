import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { log } from "../../diagnostics/log.ts";
import { LineReader } from "../../streams/line-reader.ts";
import {
  childGone,
  exitMessage,
  frameTooLarge,
  noReadyFrame,
  ompUnavailable,
  startupStopped,
} from "./child-failures.ts";
import { harnessSpawnArgs } from "./command/command-line.ts";
import { harnessChildEnv } from "./command/environment.ts";
import { ProductHarnessResolutionError, resolveBinary } from "./command/executable.ts";
import type { HarnessChild, HarnessEventFrame } from "./harness-child.ts";
import { HostToolRegistrationTimeoutError, registerRuntimeHostTools } from "./host-tool-registration.ts";
import { PendingCommands } from "./pending-commands.ts";
import type { HarnessSpawn } from "./preparation/prepared-spawn.ts";
import { discardHarnessSpawn } from "./preparation/runtime-directory.ts";

const READY_TIMEOUT_MS = 60_000;
const MAX_LINE_BYTES = 16 * 1024 * 1024;
/** How many characters of a child's error output are logged. */
const MAX_COMPLAINTS = 1_048_576;
/** How long a pipe may outlive its process: a program that the child started can hold it open. */
const LAST_OUTPUT_MS = 250;

interface Startup {
  complete(): void;
  fail(message: string): void;
}

/** One harness process and the only channel to it: JSON objects, one a line, both ways. */
export class HarnessProcess implements HarnessChild {
  readonly #onFrame: (frame: HarnessEventFrame) => void;
  readonly #onExit: (reason: string) => void;
  readonly #commands = new PendingCommands();
  readonly #lines = new LineReader(MAX_LINE_BYTES, (start) => this.#commands.refuseAnswer(start));
  #process: ChildProcessWithoutNullStreams | undefined;
  /** Set until the child is ready. */
  #startup: Startup | undefined;
  #ended = false;
  /** Why the process is being ended, if that is known before its exit. */
  #failure: string | undefined;
  #registration: Promise<unknown> = Promise.resolve();

  #holds = 0;
  #heldSince = 0;
  #heldTime = 0;

  private constructor(onFrame: (frame: HarnessEventFrame) => void, onExit: (reason: string) => void) {
    this.#onFrame = onFrame;
    this.#onExit = onExit;
  }

  /**
   * Settles once the child is ready. `onFrame` gets all events, also those from before it was ready. `onExit` is
   * called once when the channel ends, but not when the process could not be started. `signal` stops a start, not a
   * running child.
   */
  static async start(
    cwd: string,
    mode: AgentMode,
    permissionMode: PermissionMode,
    prepared: HarnessSpawn,
    onFrame: (frame: HarnessEventFrame) => void,
    onExit: (reason: string) => void,
    signal?: AbortSignal,
  ): Promise<HarnessProcess> {
    const child = new HarnessProcess(onFrame, onExit);
    let process: ChildProcessWithoutNullStreams | undefined;
    try {
      if (signal?.aborted) throw new Error(startupStopped());
      process = spawnHarness(cwd, mode, permissionMode, prepared);
      child.#own(process);
      await child.#ready(signal);
      return child;
    } catch (error) {
      // The process may still write to its folder until it has ended.
      if (process && isRunning(process)) process.once("exit", () => discardHarnessSpawn(prepared));
      else discardHarnessSpawn(prepared);
      throw error;
    }
  }

  get alive(): boolean {
    return this.#process !== undefined && !this.#ended;
  }

  /** Like `requestRaw`, but waits until registered host tools are really active, and registers one list at a time. */
  request(type: string, payload: JsonRecord = {}): Promise<JsonRecord> {
    const tools = type === "set_host_tools" ? asArray(payload.tools)?.map(asRecord) : undefined;
    if (!tools?.every((tool) => tool !== null)) return this.requestRaw(type, payload);
    const registration = this.#registration.then(() => this.#register(tools, payload));
    this.#registration = registration.catch(() => undefined);
    return registration;
  }

  requestRaw(type: string, payload: JsonRecord = {}): Promise<JsonRecord> {
    if (!this.alive) return Promise.reject(new Error(childGone()));
    return this.#commands.ask(type, (id) => this.send({ ...payload, id, type }));
  }

  send(frame: JsonRecord): boolean {
    if (!this.#process || this.#ended) return false;
    try {
      this.#process.stdin.write(`${JSON.stringify(frame)}\n`);
      return true;
    } catch (error) {
      log("omp", "falha ao escrever no filho:", errorMessage(error));
      this.#terminate(childGone());
      return false;
    }
  }

  /**
   * Stops reading the child's output until `resumeOutput` is called as many times; the full pipe then stops the
   * child.
   */
  pauseOutput(): void {
    if (!this.alive) return;
    this.#holds++;
    if (this.#holds > 1) return;
    this.#heldSince = performance.now();
    // The remaining output of a dead child is still read, so that its last frames are not lost.
    if (this.#process && isRunning(this.#process)) this.#process.stdout.pause();
  }

  resumeOutput(): void {
    if (this.#holds === 0) return;
    this.#holds--;
    if (this.#holds > 0) return;
    this.#heldTime += performance.now() - this.#heldSince;
    this.#process?.stdout.resume();
  }

  kill(): void {
    this.#terminate(childGone());
  }

  #own(process: ChildProcessWithoutNullStreams): void {
    this.#process = process;
    process.stdin.on("error", (error) => {
      if (!this.alive) return;
      log("omp", "falha assíncrona ao escrever no filho:", errorMessage(error));
      // A dying child closes its input first: its last output is read before the channel ends.
      this.#failure ??= childGone();
      process.kill("SIGKILL");
    });
    process.stdout.on("data", (chunk: Buffer) => this.#absorb(chunk));
    let complaints = 0;
    process.stderr.setEncoding("utf8").on("data", (text: string) => {
      // Limited, since endless errors would fill the disk.
      complaints += text.length;
      if (complaints <= MAX_COMPLAINTS) log("omp", "stderr:", text.trimEnd());
    });
    process.on("error", (error) => {
      log("omp", "falha no processo do binário:", errorMessage(error));
      this.#fail(ompUnavailable());
    });
    // "exit" comes before the last output, "close" after it.
    process.on("exit", () => {
      setTimeout(() => setImmediate(() => closeOutput(process)), LAST_OUTPUT_MS).unref();
    });
    process.on("close", (code, signal) => this.#fail(this.#failure ?? exitMessage(code, signal)));
  }

  #ready(signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.#fail(noReadyFrame()), READY_TIMEOUT_MS).unref();
      const stop = () => this.#fail(startupStopped());
      const settle = () => {
        this.#startup = undefined;
        clearTimeout(timer);
        signal?.removeEventListener("abort", stop);
      };
      signal?.addEventListener("abort", stop);
      this.#startup = {
        complete: () => {
          settle();
          resolve();
        },
        fail: (message) => {
          settle();
          this.kill();
          reject(new Error(message));
        },
      };
    });
  }

  #fail(message: string): void {
    if (this.#startup) this.#startup.fail(message);
    else this.#terminate(message);
  }

  #absorb(chunk: Buffer): void {
    if (this.#ended) return;
    const withinLimit = this.#lines.read(chunk, (line) => {
      this.#take(line);
      // The handler may have ended the child.
      return !this.#ended;
    });
    if (withinLimit) return;
    log("omp", "frame excedeu o limite de recepção; encerrando o processo.");
    this.#terminate(frameTooLarge());
  }

  #take(line: string): void {
    const frame = readFrame(line);
    if (!frame) return;
    if (frame.type === "response") this.#commands.settle(frame);
    else if (frame.type === "ready") this.#startup?.complete();
    else this.#onFrame(frame);
  }

  async #register(tools: JsonRecord[], payload: JsonRecord): Promise<JsonRecord> {
    const request = (type: string, own: JsonRecord) =>
      this.requestRaw(type, type === "set_host_tools" ? { ...payload, ...own } : own);
    try {
      return await registerRuntimeHostTools(request, tools, { now: () => this.#listeningTime() });
    } catch (error) {
      if (error instanceof HostToolRegistrationTimeoutError) this.kill();
      throw error;
    }
  }

  /**
   * The time during which output was read: while it is paused, the child's answers can't arrive and time limits must
   * not run.
   */
  #listeningTime(): number {
    return (this.#holds > 0 ? this.#heldSince : performance.now()) - this.#heldTime;
  }

  /**
   * Closing the input lets the harness end by itself; the signal right after makes sure that the process ends in any
   * case.
   */
  #terminate(reason: string): void {
    const process = this.#process;
    this.#process = undefined;
    this.#holds = 0;
    if (process) {
      process.stdin.end();
      process.kill("SIGKILL");
      process.stdout.destroy();
    }
    this.#die(reason);
  }

  #die(reason: string): void {
    if (this.#ended) return;
    this.#ended = true;
    this.#commands.failAll(reason);
    this.#onExit(reason);
  }
}

function spawnHarness(
  cwd: string,
  mode: AgentMode,
  permissionMode: PermissionMode,
  prepared: HarnessSpawn,
): ChildProcessWithoutNullStreams {
  try {
    const words = ["--mode", "rpc-ui", ...harnessSpawnArgs(mode, permissionMode, prepared)];
    const env = { ...harnessChildEnv(prepared), ...prepared.environment };
    const process = spawn(resolveBinary(), words, { cwd, env, windowsHide: true });
    if (process.stdin) return process;
    // Without free file descriptors there are no pipes, and the error comes later as an event.
    process.on("error", () => undefined);
    throw new Error("No pipes for the process");
  } catch (error) {
    log("omp", "falha ao executar o binário:", errorMessage(error));
    throw error instanceof ProductHarnessResolutionError ? error : new Error(ompUnavailable());
  }
}

/** The record in a line of output, or undefined when the line holds none. */
function readFrame(line: string): HarnessEventFrame | undefined {
  const text = line.trim();
  if (text === "") return undefined;
  try {
    const frame = asRecord(JSON.parse(text));
    return typeof frame?.type === "string" ? (frame as HarnessEventFrame) : undefined;
  } catch {
    log("omp", "linha ilegível na saída:", text.slice(0, 200));
    return undefined;
  }
}

const isRunning = (process: ChildProcessWithoutNullStreams) =>
  process.exitCode === null && process.signalCode === null;

function closeOutput(process: ChildProcessWithoutNullStreams): void {
  process.stdout.destroy();
  process.stderr.destroy();
}
