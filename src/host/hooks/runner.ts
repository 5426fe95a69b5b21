import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import { storeRoot } from "../state/state-directory.ts";
import {
  discoverLifecycleHooks,
  type LifecycleHookDefinition,
  type LifecycleHookSnapshot,
} from "./discovery.ts";
import { type HookEvent, MAX_LIFECYCLE_HOOKS } from "./hook-declaration.ts";
import type { HookOutcome, HookRunStatus } from "./hook-process.ts";
import { runSandboxedHook } from "./sandbox.ts";
import { evaluateHookTrust } from "./trust.ts";

const MAX_EVENT_DURATION_MS = 60_000;
const MAX_EVENT_OUTPUT_BYTES = 262_144;
const RECHECK_MS = 250;
/** The event's names in the format that hooks expect. */
const EVENT_NAMES: Record<HookEvent, string> = { TurnStart: "UserPromptSubmit", TurnComplete: "Stop" };

export interface LifecycleHookRunOptions {
  event: HookEvent;
  workspaceRoot: string;
  mode: AgentMode;
  signal?: AbortSignal;
  /** Asks the person about a hook without a stored decision. Must settle when the turn is over. */
  approve?(hook: LifecycleHookDefinition, snapshot: LifecycleHookSnapshot): Promise<boolean>;
  /** Gets each result as soon as it is final. */
  onResult?(result: LifecycleHookResult): void;
  storeRoot?: string;
}

export interface LifecycleHookResult {
  hookId: string;
  pluginId: string;
  event: HookEvent;
  status: HookRunStatus | "untrusted" | "revoked";
  exitCode?: number;
  output?: string;
}

/** Why a hook may not run, or may not run on. */
type Lapse = Extract<LifecycleHookResult["status"], "changed" | "revoked" | "unavailable" | "untrusted">;

/**
 * Runs the hooks of one event in order, each only while it is exactly what the person agreed to. Stops after the
 * first one that fails.
 */
export async function runLifecycleHooks(options: LifecycleHookRunOptions): Promise<LifecycleHookResult[]> {
  const { event, workspaceRoot, mode, signal, approve, onResult, storeRoot: root = storeRoot() } = options;
  if (mode === "plan" || signal?.aborted) return [];
  const first = discoverLifecycleHooks(workspaceRoot, root);
  const results: LifecycleHookResult[] = [];
  const budget = { ms: MAX_EVENT_DURATION_MS, bytes: MAX_EVENT_OUTPUT_BYTES };

  for (const hook of first.hooks.filter((found) => found.event === event).slice(0, MAX_LIFECYCLE_HOOKS)) {
    const publish = (outcome: Omit<LifecycleHookResult, "hookId" | "pluginId" | "event">) => {
      const result = { hookId: hook.id, pluginId: hook.pluginId, event, ...outcome };
      results.push(result);
      onResult?.(result);
    };
    const look = () => lookAgain(first, hook, workspaceRoot, root);
    if (signal?.aborted) {
      publish({ status: "cancelled" });
      return results;
    }
    const before = look();
    if (before.lapse) {
      publish({ status: before.lapse });
      continue;
    }
    const approved = before.isTrusted || ((await approve?.(hook, before.snapshot)) ?? false);
    if (signal?.aborted) {
      publish({ status: "cancelled" });
      return results;
    }
    // Look again, since the person may have taken long to answer.
    const now = look();
    const lapse = now.lapse ?? (approved && (now.isTrusted || !before.isTrusted) ? undefined : "untrusted");
    if (lapse) {
      publish({ status: lapse });
      continue;
    }
    if (budget.ms <= 0 || budget.bytes <= 0) {
      publish({ status: budget.ms <= 0 ? "timeout" : "output-limit" });
      return results;
    }
    const lapseNow = () => {
      const { lapse, isTrusted } = look();
      return lapse ?? (before.isTrusted && !isTrusted ? "untrusted" : undefined);
    };
    const outcome = await runWatched(hook, now.snapshot, { root, signal, budget, lapseNow });
    publish(outcome);
    if (outcome.status !== "success") return results;
  }
  return results;
}

interface Look {
  snapshot: LifecycleHookSnapshot;
  isTrusted: boolean;
  lapse: Lapse | undefined;
}

/** Compares the hook with the one found at first, and reads the stored decisions about it. */
function lookAgain(
  first: LifecycleHookSnapshot,
  hook: LifecycleHookDefinition,
  workspaceRoot: string,
  root: string,
): Look {
  const snapshot = discoverLifecycleHooks(workspaceRoot, root);
  const isSame =
    snapshot.workspaceIdentity === first.workspaceIdentity &&
    snapshot.hooks.some(
      ({ id, declarationDigest }) => id === hook.id && declarationDigest === hook.declarationDigest,
    );
  if (!isSame) return { snapshot, isTrusted: false, lapse: "changed" };
  const state = evaluateHookTrust(snapshot, hook, root);
  const lapse = state === "revoked" || state === "unavailable" ? state : undefined;
  return { snapshot, isTrusted: state === "trusted", lapse };
}

interface Watch {
  root: string;
  signal: AbortSignal | undefined;
  budget: { ms: number; bytes: number };
  /** The reason to stop the running hook, if there is one. */
  lapseNow(): Lapse | undefined;
}

/** Runs an approved hook within the event's remaining time, and stops it when the approval no longer holds. */
async function runWatched(
  hook: LifecycleHookDefinition,
  { workspaceRoot, workspaceIdentity }: LifecycleHookSnapshot,
  { root, signal, budget, lapseNow }: Watch,
): Promise<Omit<HookOutcome, "status"> & { status: LifecycleHookResult["status"] }> {
  const stop = new AbortController();
  let lapse: Lapse | undefined;
  let timer: NodeJS.Timeout;
  const check = () => {
    lapse = lapseNow();
    if (lapse) stop.abort();
    else timer = setTimeout(check, RECHECK_MS).unref();
  };
  timer = setTimeout(check, RECHECK_MS).unref();
  const began = performance.now();
  const outcome = await runSandboxedHook({
    command: "/bin/sh",
    args: ["-c", hook.command],
    ...{ workspaceRoot, workspaceIdentity },
    pluginRoot: hook.pluginRoot,
    pluginContentDigest: hook.contentDigest,
    privateRoot: root,
    signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal,
    timeoutMs: Math.max(1, Math.min(hook.timeoutMs, Math.trunc(budget.ms))),
    maxOutputBytes: Math.min(hook.maxOutputBytes, budget.bytes),
    input: JSON.stringify({ hook_event_name: EVENT_NAMES[hook.event], cwd: workspaceRoot }),
  });
  clearTimeout(timer);
  budget.ms -= performance.now() - began;
  budget.bytes -= Buffer.byteLength(outcome.output ?? "");
  return lapse ? { ...outcome, status: lapse } : outcome;
}
