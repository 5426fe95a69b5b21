import type { PermissionReply, QuestionAnswers } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import { isSubagentRunTerminal } from "../../../shared/prompts/subagent-names.ts";
import type { RuleAnswer, SubagentDetails } from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { countKnown, type KnownEntries } from "../../../shared/timeline/known-entries.ts";
import { withSubagentUsage } from "../../models/token-usage.ts";
import type { PermissionAnswerOptions } from "../../runners/session-runner.ts";
import type { ChildInteraction, ManagerState, SubagentRunner } from "./manager-state.ts";

/** The run, if it belongs to this parent: sessions can't see or control each other's subagents. */
export function ownedRun(manager: ManagerState, parentSessionId: string, runId: string): SubagentRun {
  const run = manager.store.read(runId);
  if (run?.parentSessionId === parentSessionId) return run;
  throw new Error(
    t(
      "Execução de subagente não encontrada para esta sessão principal.",
      "Subagent run not found for this parent session.",
    ),
  );
}

/** Settles when the run has ended. `signal` is aborted if the parent's agent no longer waits for that. */
export async function waitForRun(
  manager: ManagerState,
  parentSessionId: string,
  runId: string,
  signal: AbortSignal,
): Promise<SubagentRun> {
  const run = ownedRun(manager, parentSessionId, runId);
  if (isSubagentRunTerminal(run.status)) return withoutDelivery(manager, run);
  const live = manager.live.get(runId);
  if (live) {
    live.waits.add(signal);
    return live.done.promise;
  }
  throw new Error(runsElsewhere());
}

/** The agent gets the result as the answer to its call: a message that still waits would only repeat it. */
function withoutDelivery({ store }: ManagerState, run: SubagentRun): SubagentRun {
  const suppress = (stored: SubagentRun) =>
    stored.delivery.state === "pending"
      ? { ...stored, updatedAt: Date.now(), delivery: { ...stored.delivery, state: "suppressed" as const } }
      : undefined;
  return store.update(run.id, suppress) ?? run;
}

/** The run with its conversation, from the first entry on that the asker doesn't have. */
export async function runDetails(
  manager: ManagerState,
  parentSessionId: string,
  runId: string,
  asked?: KnownEntries,
): Promise<SubagentDetails> {
  const run = ownedRun(manager, parentSessionId, runId);
  const { childSessionId } = run;
  if (childSessionId === undefined) return { run, entries: [] };
  // Ask the child itself while it works, since a second harness on its conversation would disturb it.
  const live = manager.live.get(runId)?.harness;
  const reader = live ?? readerOf(manager);
  try {
    const { entries, questions, permissions } = await reader.timeline(childSessionId);
    const known = countKnown(entries, asked);
    return {
      run,
      entries: entries.slice(known),
      ...(known > 0 && { known }),
      ...(questions && { questions }),
      ...(permissions && { permissions }),
    };
  } finally {
    if (reader !== live) reader.dispose();
  }
}

/** A harness for reading stored conversations. */
export const readerOf = ({ options }: ManagerState): SubagentRunner =>
  options.createChild({
    event: () => undefined,
    sessionEvent: () => undefined,
    adopted: () => {},
    sessionsChanged: () => {},
  });

/** The parent's token usage plus that of its subagents. Runs that share a conversation count once. */
export function withChildUsage(
  manager: ManagerState,
  parentSessionId: string,
  usage: TokenUsage,
): TokenUsage {
  if (usage.totalTokens === undefined) return usage;
  const totals = new Map<string, number>();
  for (const { id, childSessionId = id, usage } of manager.store.list(parentSessionId)) {
    totals.set(childSessionId, Math.max(totals.get(childSessionId) ?? 0, usage?.totalTokens ?? 0));
  }
  let sum = 0;
  for (const total of totals.values()) sum += total;
  return withSubagentUsage(usage, sum);
}

/** The open questions and approvals of the parent's subagents. */
export function pendingInteractions(manager: ManagerState, parentSessionId: string) {
  const open = liveRuns(manager, parentSessionId)
    .filter(({ run }) => !isSubagentRunTerminal(run.status))
    .flatMap(({ interactions }) => [...interactions.values()]);
  return {
    questions: open.flatMap((card) => (card.kind === "question" ? card.request : [])),
    permissions: open.flatMap((card) => (card.kind === "permission" ? card.request : [])),
  };
}

export async function replyChildQuestion(
  manager: ManagerState,
  parentSessionId: string,
  requestId: string,
  answers: QuestionAnswers | "reject",
): Promise<boolean> {
  const card = openCard(manager, parentSessionId, requestId, "question");
  if (!card) return false;
  const { harness, sessionId, childRequestId } = card;
  if (answers === "reject") await harness.rejectQuestion(sessionId, childRequestId);
  else await harness.replyQuestion(sessionId, childRequestId, answers);
  return true;
}

export async function replyChildPermission(
  manager: ManagerState,
  parentSessionId: string,
  requestId: string,
  reply: PermissionReply,
  options: PermissionAnswerOptions,
): Promise<false | { result: RuleAnswer | undefined }> {
  const card = openCard(manager, parentSessionId, requestId, "permission");
  if (!card) return false;
  const { harness, sessionId, childRequestId } = card;
  return {
    result:
      reply === "reject"
        ? await harness.rejectPermission(sessionId, childRequestId, options)
        : await harness.replyPermission(sessionId, childRequestId, reply, options),
  };
}

export const runsElsewhere = () =>
  t(
    "Este subagente está em execução em outro processo do aplicativo.",
    "This subagent is running in another app process.",
  );

const liveRuns = ({ live }: ManagerState, parentSessionId: string) =>
  [...live.values()].filter(({ run }) => run.parentSessionId === parentSessionId);

/** The run and request that a card belongs to; undefined when it is not from one of the parent's subagents. */
function openCard(
  manager: ManagerState,
  parentSessionId: string,
  requestId: string,
  kind: ChildInteraction["kind"],
): { harness: SubagentRunner; sessionId: string; childRequestId: string } | undefined {
  const isOwner = (cards: ReadonlyMap<string, ChildInteraction>) => cards.get(requestId)?.kind === kind;
  const live = liveRuns(manager, parentSessionId).find(({ interactions }) => isOwner(interactions));
  const childRequestId = live?.interactions.get(requestId)?.childRequestId;
  if (!live || childRequestId === undefined) return undefined;
  const { harness, run } = live;
  if (harness && run.childSessionId !== undefined && !isSubagentRunTerminal(run.status)) {
    return { harness, sessionId: run.childSessionId, childRequestId };
  }
  throw new Error(
    t("A solicitação do subagente não está mais ativa.", "The subagent request is no longer active."),
  );
}
