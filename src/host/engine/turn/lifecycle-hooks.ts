/*
 * Finds the hooks that apply to a session's folder and runs them at the start and the completion
 * of a turn. For each turn, `pluginHooks` returns the refusals not yet told and, if there are
 * hooks, an object through which the engine starts, completes or aborts them. Each hook needs an
 * approval, from a grant of the session or from a permission card, and its result is shown as a
 * tool call. A failing hook rejects the dispatch, unless the turn is over or aborted by then.
 */
import { createHash, randomUUID } from "node:crypto";
import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import {
  discoverLifecycleHooks,
  type LifecycleHookDefinition,
  type LifecycleHookSnapshot,
} from "../../hooks/discovery.ts";
import type { HookEvent } from "../../hooks/hook-declaration.ts";
import { type LifecycleHookResult, runLifecycleHooks } from "../../hooks/runner.ts";
import { askPermission } from "../cards/host-approvals.ts";
import { keepItem } from "../records/told.ts";
import type { Engine, FindHooks } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, noteOutput, type TurnHooks, type TurnRun } from "../state/turns/turn-run.ts";

type Status = LifecycleHookResult["status"];

/** These results make the turn fail; all others are only shown. */
const FAILURES: readonly Status[] = ["failed", "timeout", "output-limit"];
/**
 * A status in neither list is shown as an error but doesn't make the turn fail.
 */
const QUIET: readonly Status[] = ["success", "untrusted"];

/** Ties the hooks of the person's plugins to the turns of an engine. */
export function pluginHooks(engine: Engine, runHooks = runLifecycleHooks): FindHooks {
  /** Many plugins have hooks that are refused, which the person wants to hear once in a session, not at each request. */
  const told = new Set<string>();
  // Discovery runs anew on each call, so hooks that were added or changed count from the next call
  // on.
  return async (session, run) => {
    const { hooks, diagnostics } = discoverLifecycleHooks(session.cwd);
    const isNew = (diagnostic: string) => {
      const key = `${session.id} ${diagnostic}`;
      // `add` returns the set, never undefined, so this both notes the key and answers true; the
      // second time, `has` makes it false.
      return !told.has(key) && told.add(key) !== undefined;
    };
    return {
      hooks: hooks.length > 0 ? hooksOfTurn(engine, session, run, runHooks) : undefined,
      diagnostics: diagnostics.filter(isNew),
    };
  };
}

function hooksOfTurn(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  runHooks: typeof runLifecycleHooks,
): TurnHooks {
  // One controller serves both events of the turn: after an abort, a later dispatch gets a signal
  // that is already aborted.
  const stop = new AbortController();
  const { signal } = stop;
  // The latest dispatch with its error swallowed, so that `abort` can wait for it without
  // throwing; the error itself reaches whoever called the dispatch.
  let work: Promise<unknown> = Promise.resolve();
  const dispatch = async (event: HookEvent) => {
    const running = runHooks({
      event,
      workspaceRoot: session.cwd,
      mode: session.mode,
      signal,
      approve: (hook, snapshot) => approveHook(engine, session, run, hook, snapshot, signal),
      onResult(result) {
        if (isLive(session, run)) showResult(engine, session, run, result);
      },
    });
    // Set before the first wait, or an abort in the meantime would find the old promise and return
    // while hooks still run.
    work = running.catch(() => undefined);
    // With several failures, the first in the list of results names the error.
    const failed = (await running).find(({ status }) => FAILURES.includes(status));
    if (!failed || signal.aborted || !isLive(session, run)) return;
    const { pluginId, status } = failed;
    throw new Error(
      t(
        `O hook ${event} de ${pluginId} falhou (${status}).`,
        `The ${event} hook from ${pluginId} failed (${status}).`,
      ),
    );
  };
  return {
    start: () => dispatch("TurnStart"),
    complete: () => dispatch("TurnComplete"),
    async abort() {
      // The signal has to come before the wait: otherwise this would sit through the full run of a
      // hook, or through a question nobody answers.
      stop.abort();
      await work;
    },
  };
}

/** Always asks the person, unless they have allowed the hook for the rest of the session; no mode replaces this. */
async function approveHook(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  { id, pluginId, event, command, timeoutMs, source, declarationDigest }: LifecycleHookDefinition,
  { workspaceRoot, workspaceIdentity }: LifecycleHookSnapshot,
  signal: AbortSignal,
): Promise<boolean> {
  if (!isLive(session, run) || signal.aborted) return false;
  // Changing any of these four parts gives another key, and so a new question. As a JSON array the
  // parts stay apart: "ab", "c" can't be mistaken for "a", "bc".
  const subject = JSON.stringify([workspaceIdentity, pluginId, id, declarationDigest]);
  const grantKey = `plugin-hook:${createHash("sha256").update(subject).digest("hex")}`;
  // In the mode `always-ask` even a stored grant is passed over.
  if (session.permissionMode !== "always-ask" && session.grants.has(grantKey)) return true;
  // With no room for another card the hook counts as not approved, without a question.
  if (session.cards.full) return false;
  const seconds = timeoutMs / 1000;
  const request: PermissionRequest = {
    id: `plugin-hook-${randomUUID()}`,
    sessionID: session.id,
    tool: "plugin_hook",
    title: t(`Permitir hook de ${pluginId}`, `Allow hook from ${pluginId}`),
    description: t(
      `Executar ${event} neste projeto: ${command}\nLimite: ${seconds}s. A permissão vale somente para esta declaração e os arquivos atuais do plugin.`,
      `Run ${event} in this workspace: ${command}\nTimeout: ${seconds}s. Approval covers only this declaration and the current plugin files.`,
    ),
    resources: [workspaceRoot, source],
    grantKey,
  };
  // The signal goes along so that an aborted turn doesn't leave its question open.
  return askPermission(engine, session, run, { request }, signal);
}

function showResult(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  { pluginId, event, status, output }: LifecycleHookResult,
): void {
  // The same id joins the start, the end and the kept item into one call.
  const callId = `plugin-hook-${randomUUID()}`;
  const name = "plugin_hook";
  const summary = `${pluginId} (${event}): ${status}`;
  noteOutput(run, "tool");
  const args = { plugin: pluginId, event };
  engine.emit(session.id, { type: "tool-start", callId, name, args }, run.turnId);
  // A hook that prints "tidied" gives "tidy@shop (TurnComplete): success", a line break and then
  // its output; without output only the summary stays.
  const end = { output: output ? `${summary}\n${output}` : summary, isError: !QUIET.includes(status) };
  engine.emit(session.id, { type: "tool-end", callId, name, ...end }, run.turnId);
  keepItem(engine, session.id, (partId) => ({ kind: "tool", tool: { callId, name, args, ...end }, partId }));
}
