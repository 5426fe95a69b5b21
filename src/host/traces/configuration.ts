import { randomUUID } from "node:crypto";
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import type { ExecutionTraceFlags } from "../../shared/traces/execution-trace.ts";
import { storeRoot } from "../state/state-directory.ts";
import { locked } from "./directory-lock.ts";
import { isTraceId, MAX_METADATA_BYTES, prune } from "./retention.ts";
import { readBounded, traceDirectory, writeAtomic } from "./trace-directory.ts";

export const FLAGS = ["enabled", "capturePrompts", "captureBodies"] as const;
const TRACE_FILE = /^[0-9a-f-]{36}\.jsonl?$/i;

/**
 * The recording settings. Each change and each clearing creates a new generation, which ends all traces in progress.
 */
export interface ExecutionTraceConfig extends ExecutionTraceFlags {
  generation: string;
}

// Functions that stop the writers of this process at once; those in other processes notice the new generation.
const localWriters = new Map<string, Set<() => void>>();

/** Registers a writer's `stop`, which is called under the lock; answers how to remove it again. */
export function registerWriter(directory: string, stop: () => void): () => void {
  const writers = localWriters.get(directory) ?? new Set();
  localWriters.set(directory, writers.add(stop));
  return () => {
    writers.delete(stop);
    if (writers.size === 0 && localWriters.get(directory) === writers) localWriters.delete(directory);
  };
}

export function getExecutionTraceConfig(root = storeRoot): ExecutionTraceFlags {
  try {
    return flagsOf(readConfig(traceDirectory(root)));
  } catch {
    return { enabled: false, capturePrompts: false, captureBodies: false };
  }
}

/** Changes some flags and answers all. Without recording, capturing is off too. */
export function configureExecutionTrace(
  patch: Partial<ExecutionTraceFlags>,
  root = storeRoot,
): ExecutionTraceFlags {
  const isFlag = ([key, value]: [string, unknown]) =>
    (FLAGS as readonly string[]).includes(key) && typeof value === "boolean";
  if (!asRecord(patch) || !Object.entries(patch).every(isFlag)) {
    throw new Error("Invalid execution trace configuration");
  }
  const directory = traceDirectory(root);
  return locked(directory, () => {
    const config = { ...readConfig(directory), ...patch };
    if (!config.enabled) Object.assign(config, { capturePrompts: false, captureBodies: false });
    startGeneration(directory, config);
    prune(directory);
    return flagsOf(config);
  });
}

/** Deletes all traces, also those in progress. */
export function clearExecutionTraces(root = storeRoot): void {
  const directory = traceDirectory(root);
  locked(directory, () => {
    startGeneration(directory, readConfig(directory));
    for (const name of readdirSync(directory)) if (TRACE_FILE.test(name)) rmSync(join(directory, name));
  });
}

/** The stored settings; if they are missing or invalid, nothing is recorded. */
export function readConfig(directory: string): ExecutionTraceConfig {
  const stored = storedConfig(directory);
  const isValid = FLAGS.every((flag) => typeof stored?.[flag] === "boolean") && isTraceId(stored?.generation);
  if (isValid) return stored as unknown as ExecutionTraceConfig;
  return { enabled: false, capturePrompts: false, captureBodies: false, generation: "" };
}

function startGeneration(directory: string, config: ExecutionTraceConfig): void {
  writeAtomic(join(directory, "config.json"), { ...config, generation: randomUUID() });
  const writers = localWriters.get(directory);
  localWriters.delete(directory);
  for (const stop of writers ?? []) stop();
}

function storedConfig(directory: string): JsonRecord | null {
  try {
    return asRecord(JSON.parse(readBounded(join(directory, "config.json"), MAX_METADATA_BYTES)));
  } catch {
    return null;
  }
}

const flagsOf = ({ enabled, capturePrompts, captureBodies }: ExecutionTraceConfig): ExecutionTraceFlags => ({
  enabled,
  capturePrompts,
  captureBodies,
});
