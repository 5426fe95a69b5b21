/*
 * Decides which tools a session's subagents may get, and checks a started subagent against its
 * policy. `toolsToHandOn` filters the parent's tools by the fixed set of names and by those of the
 * engine's session tools. `checkedSubagentTools` compares what the child reports in its state with
 * the policy, and throws at the first difference in model, tools or effort, in that order.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { childToolPolicy } from "../../harness/child/command/tool-policy.ts";
import type { SubagentChildPolicy } from "../../runners/session-runner.ts";
import { SUBAGENT_TOOL_NAMES } from "../../tools/delegation/subagents.ts";
import { WORKFLOW_TOOL_NAMES } from "../../tools/delegation/workflows.ts";
import { ASK_USER_QUESTION_HOST_TOOL } from "../../tools/question.ts";
import { READ_SESSION_CONTEXT_HOST_TOOL } from "../../tools/session-context.ts";
import { subagentModelUnavailable } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

const QUESTION_TOOL = ASK_USER_QUESTION_HOST_TOOL.name;

/** Tools that subagents never get. */
const NOT_HANDED_ON: ReadonlySet<string> = new Set([
  ...SUBAGENT_TOOL_NAMES,
  ...WORKFLOW_TOOL_NAMES,
  READ_SESSION_CONTEXT_HOST_TOOL.name,
  QUESTION_TOOL,
  "task",
]);

/** The tools of a session's agent that its subagents may get. */
export const toolsToHandOn = ({ sessionTools = [] }: Engine, available: readonly string[]) =>
  available.filter((name) => !NOT_HANDED_ON.has(name) && !sessionTools.some(({ names }) => names.has(name)));

/** Checks that a subagent has exactly the model, effort and tools of its policy; throws otherwise. */
export function checkedSubagentTools(
  { prepared, mode }: LiveSession,
  policy: SubagentChildPolicy,
  state: JsonRecord,
  available: readonly string[] | undefined,
): string[] {
  // The model is compared only if the state holds a record for it; then both the id and the
  // provider must match.
  const model = asRecord(state.model);
  if (model && (model.id !== prepared.providerModelId || model.provider !== prepared.providerId)) {
    throw new Error(subagentModelUnavailable());
  }
  const expected = childToolPolicy(policy.tools, mode);
  // The question tool always comes with the harness's own, so it is not compared.
  const tools = available?.filter((name) => name !== QUESTION_TOOL);
  // Sorting makes the order irrelevant, but duplicates count: "read, grep" and "grep, read" both
  // become "grep,read", while a second "read" would fail. An unknown list stays undefined, which
  // differs even from the empty string of a policy without tools, so it is refused and reported as
  // "unknown".
  if (tools?.toSorted().join() !== expected.toSorted().join()) {
    throw new Error(unexpectedTools(expected.join(", "), tools?.join(", ") ?? "unknown"));
  }
  // A policy that names no effort accepts whichever one the child reports.
  if (policy.thoughtLevel && state.thinkingLevel !== policy.thoughtLevel) {
    throw new Error(
      t(
        "O modelo não aceitou o esforço de raciocínio do subagente.",
        "The model did not accept the subagent reasoning effort.",
      ),
    );
  }
  // `toSorted` works on copies, so the names keep the order in which they were available, without
  // the question tool.
  return tools;
}

const unexpectedTools = (expected: string, available: string) =>
  t(
    `As ferramentas disponíveis não correspondem à política do subagente. Esperadas: ${expected}. Disponíveis: ${available}.`,
    `Available tools do not match the subagent policy. Expected: ${expected}. Available: ${available}.`,
  );
