import { randomUUID } from "node:crypto";
import { closeSync, fstatSync, writeSync } from "node:fs";
import {
  EXECUTION_TRACE_LIMITS,
  EXECUTION_TRACE_VERSION,
  type ExecutionTraceInput,
  type ExecutionTraceOwner,
  type ExecutionTraceSummary,
} from "../../shared/traces/execution-trace.ts";
import { storeRoot } from "../state/state-directory.ts";
import { executionTraceMemoryOwner, traceSessions } from "./access.ts";
import { BufferedTraceWriter } from "./buffered-writer.ts";
import { type ExecutionTraceConfig, readConfig, registerWriter } from "./configuration.ts";
import { ExecutionTraceBusyError, locked } from "./directory-lock.ts";
import { eventLogFile, MAX_METADATA_BYTES, prune, summaryFile } from "./retention.ts";
import {
  type FileIdentity,
  isPlainFile,
  isSameFile,
  openEventLog,
  readBounded,
  regularFile,
  traceDirectory,
  writeAtomic,
} from "./trace-directory.ts";
import { copyOwner, identifier, parseSummary, present, sanitize, validMemoryOwner } from "./trace-records.ts";

export interface ExecutionTraceOptions {
  sessionId: string;
  turnId: string;
  model?: string;
  /** Set for a subagent's turn. */
  parentSessionId?: string;
  parentTurnId?: string;
  /** The project memory to which the turn belongs now; called for every event. */
  projectMemory?: () => ExecutionTraceOwner | null | undefined;
}

/** Records one turn. Never fails and never waits, even if nothing can be recorded. */
export interface ExecutionTraceWriter {
  readonly traceId: string;
  write(event: ExecutionTraceInput): void;
  close(): void;
}

/** Opens a writer; undefined when recording is off or the trace can't be opened. */
export function openExecutionTraceWriter(
  options: ExecutionTraceOptions,
  root = storeRoot,
): ExecutionTraceWriter | undefined {
  try {
    const directory = traceDirectory(root);
    const config = readConfig(directory);
    const sessionId = identifier(options.sessionId);
    const turnId = identifier(options.turnId);
    if (!config.enabled || !sessionId || !turnId) return undefined;
    const parentSessionId = identifier(options.parentSessionId);
    const session = traceSessions(root);
    const owner =
      options.projectMemory ?? (() => executionTraceMemoryOwner(sessionId, parentSessionId, session));
    const firstOwner = owner() ?? null;
    if (firstOwner && !validMemoryOwner(firstOwner)) return undefined;
    const now = new Date().toISOString();
    const summary: ExecutionTraceSummary = {
      traceId: randomUUID(),
      sessionId,
      turnId,
      ...present({
        parentSessionId,
        parentTurnId: identifier(options.parentTurnId),
        model: identifier(options.model),
      }),
      projectMemory: firstOwner && copyOwner(firstOwner),
      startedAt: now,
      updatedAt: now,
      eventCount: 0,
      bytes: 0,
    };
    return new TraceRecording(directory, config, owner, summary);
  } catch {
    return undefined;
  }
}

class TraceRecording implements ExecutionTraceWriter {
  readonly #directory: string;
  readonly #config: ExecutionTraceConfig;
  readonly #owner: () => ExecutionTraceOwner | null | undefined;
  readonly #summary: ExecutionTraceSummary;
  readonly #started = performance.now();
  readonly #buffer: BufferedTraceWriter;
  readonly #unregister: () => void;
  /** Identifies the event log once it exists. */
  #file: FileIdentity | undefined;

  constructor(
    directory: string,
    config: ExecutionTraceConfig,
    owner: () => ExecutionTraceOwner | null | undefined,
    summary: ExecutionTraceSummary,
  ) {
    this.#directory = directory;
    this.#config = config;
    this.#owner = owner;
    this.#summary = summary;
    this.#buffer = new BufferedTraceWriter({
      append: (text, count) => this.#append(text, count),
      maxEntries: EXECUTION_TRACE_LIMITS.eventsPerTrace,
      maxEntryBytes: EXECUTION_TRACE_LIMITS.eventBytes,
      flushEntries: 32,
      flushAfterMs: 250,
      onDrop: () => {
        if (summary.truncated) return;
        summary.truncated = true;
        this.#persistSummary();
      },
      onError: () => {
        summary.truncated = true;
        summary.recordingStopped = true;
        this.#persistSummary();
      },
    });
    // Called under the lock, by the function that changes the configuration.
    this.#unregister = registerWriter(directory, () => {
      this.#buffer.discard();
      summary.recordingStopped = true;
      quietly(() => this.#persistSummaryLocked());
    });
  }

  get traceId(): string {
    return this.#summary.traceId;
  }

  write(input: ExecutionTraceInput): void {
    try {
      this.#checkOwner();
      const event = sanitize(input, this.#config);
      if (!event) return;
      const { traceId, sessionId, turnId, parentSessionId, parentTurnId, model } = this.#summary;
      if (event.kind === "turn" && event.phase === "completed") {
        delete this.#summary.outcome;
        delete this.#summary.durationMs;
        Object.assign(this.#summary, present({ outcome: event.outcome, durationMs: event.durationMs }));
      }
      this.#buffer.write({
        ...event,
        v: EXECUTION_TRACE_VERSION,
        traceId,
        sessionId,
        turnId,
        parentSessionId,
        parentTurnId,
        model: event.model ?? model,
        timestamp: new Date().toISOString(),
        elapsedMs: performance.now() - this.#started,
      });
    } catch {
      this.#buffer.discard();
    }
  }

  close(): void {
    this.#summary.recordingStopped = true;
    this.#buffer.close();
    this.#persistSummary();
    this.#unregister();
  }

  /** Stops recording when the turn's project memory has changed: a trace belongs to one alone. */
  #checkOwner(): void {
    const owner = this.#owner();
    if (!owner) return;
    const known = this.#summary.projectMemory ?? owner;
    const isSame = owner.scopeId === known.scopeId && owner.workspace === known.workspace;
    if (!validMemoryOwner(owner) || !isSame) throw new Error("Execution trace ownership changed");
    this.#summary.projectMemory = copyOwner(owner);
  }

  /** Stores events; false while another process uses the traces. */
  #append(text: string, count: number): boolean {
    try {
      locked(this.#directory, () => this.#appendLocked(Buffer.from(text), count));
      return true;
    } catch (error) {
      if (error instanceof ExecutionTraceBusyError) return false;
      throw error;
    }
  }

  #appendLocked(batch: Buffer, count: number): void {
    const { traceId } = this.#summary;
    const { enabled, generation } = readConfig(this.#directory);
    if (!enabled || generation !== this.#config.generation)
      throw new Error("Execution trace recording stopped");
    prune(this.#directory, batch.length + MAX_METADATA_BYTES, traceId);
    const path = eventLogFile(this.#directory, traceId);
    if (this.#file && !isSameFile(regularFile(path), this.#file)) throw new Error("Unsafe trace file");
    const descriptor = openEventLog(path, this.#file === undefined);
    try {
      const opened = fstatSync(descriptor, { bigint: true });
      this.#file ??= opened;
      if (!isSameFile(opened, this.#file)) throw new Error("Trace file changed while opening");
      const size = Number(opened.size);
      if (!isPlainFile(opened) || size + batch.length > EXECUTION_TRACE_LIMITS.fileBytes) {
        throw new Error("Execution trace file limit reached");
      }
      writeAll(descriptor, batch, size);
      this.#summary.bytes = size + batch.length;
      this.#summary.eventCount += count;
      this.#summary.updatedAt = new Date().toISOString();
      writeAtomic(summaryFile(this.#directory, traceId), this.#summary);
      prune(this.#directory, 0, traceId);
    } finally {
      closeSync(descriptor);
    }
  }

  #persistSummary(): void {
    quietly(() => locked(this.#directory, () => this.#persistSummaryLocked()));
  }

  #persistSummaryLocked(): void {
    const { traceId, sessionId, turnId, truncated } = this.#summary;
    if (!this.#file || !isSameFile(regularFile(eventLogFile(this.#directory, traceId)), this.#file)) return;
    const path = summaryFile(this.#directory, traceId);
    if (readConfig(this.#directory).generation === this.#config.generation) {
      writeAtomic(path, this.#summary);
      return;
    }
    // Take the stored summary: events counted since then may never have been written.
    const stored = parseSummary(JSON.parse(readBounded(path, MAX_METADATA_BYTES)), traceId);
    if (stored?.sessionId !== sessionId || stored.turnId !== turnId) return;
    writeAtomic(path, { ...stored, ...(truncated ? { truncated } : {}), recordingStopped: true });
  }
}

function writeAll(descriptor: number, bytes: Buffer, position: number): void {
  for (let done = 0; done < bytes.length; ) {
    const written = writeSync(descriptor, bytes, done, bytes.length - done, position + done);
    if (written === 0) throw new Error("Execution trace append made no progress");
    done += written;
  }
}

/** Ignores errors: a summary that can't be written now is written with the next events, or stays as it is. */
function quietly(action: () => void): void {
  try {
    action();
  } catch {
    // Ignored, as said above.
  }
}
