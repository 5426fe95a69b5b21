/*
 * Decides whether parsed JSON can serve as a run record, which the store requires before it caches
 * or returns one. The top-level test hands each nested object to its own check, where null fails
 * at the first text test. Fields not tested here, such as `result` or `error`, pass unexamined.
 */
import { isAgentPluginId } from "../../../../shared/prompts/subagent-names.ts";
import { PERMISSION_MODES } from "../../../../shared/settings/settings.ts";
import { DELIVERY_STATES, RUN_STATES, type SubagentRun } from "../../../../shared/subagents/subagent-run.ts";
import { asRecord, type JsonRecord } from "../../../../shared/text/json-values.ts";

const SCOPES = ["preset", "personal", "project", "plugin"];
const MAX_SCHEDULED_RUN_ID = 512;

/** Whether a stored value is the record of this run, as far as the code relies on it. */
export function isRunRecord(value: unknown, id: string): value is SubagentRun {
  const run = asRecord(value);
  // The id must equal the one the caller looked up, so a record copied under another file name is
  // refused. A null value fails here too.
  return (
    run?.id === id &&
    [run.systemPrompt, run.childSessionId].every((text) => text === undefined || isText(text)) &&
    [run.parentSessionId, run.parentTurnId, run.assignment, run.ownerId].every(isText) &&
    [run.ownerPid, run.createdAt, run.updatedAt].every(Number.isFinite) &&
    isOneOf(run.status, RUN_STATES) &&
    (run.continuation === undefined || isContinuation(asRecord(run.continuation))) &&
    isPolicy(asRecord(run.policy)) &&
    isDefinition(asRecord(run.definition)) &&
    isDelivery(asRecord(run.delivery))
  );
}

const isText = (value: unknown) => typeof value === "string";
const isOneOf = (value: unknown, known: readonly string[]) => (known as readonly unknown[]).includes(value);

/**
 * A first resumption has generation 1 and the next one 2, so 0, fractions and numeric strings are
 * refused.
 */
function isContinuation(link: JsonRecord | null): boolean {
  return (
    isText(link?.rootRunId) &&
    isText(link?.previousRunId) &&
    Number.isSafeInteger(link?.generation) &&
    Number(link?.generation) > 0
  );
}

function isPolicy(policy: JsonRecord | null): boolean {
  // May be absent, but an empty string or one over 512 characters makes the whole record invalid.
  const scheduled = policy?.scheduledRunId;
  return (
    isText(policy?.cwd) &&
    isText(policy?.model) &&
    isOneOf(policy?.mode, ["build", "plan"]) &&
    isOneOf(policy?.permissionMode, PERMISSION_MODES) &&
    Array.isArray(policy?.tools) &&
    policy.tools.every(isText) &&
    (scheduled === undefined ||
      (typeof scheduled === "string" && scheduled !== "" && scheduled.length <= MAX_SCHEDULED_RUN_ID))
  );
}

/**
 * Only the "plugin" scope needs a valid plugin id; for other scopes it is ignored.
 */
function isDefinition(definition: JsonRecord | null): boolean {
  const source = asRecord(definition?.source);
  return (
    isText(definition?.name) &&
    isText(definition?.systemPrompt) &&
    isText(source?.path) &&
    isOneOf(source?.scope, SCOPES) &&
    (source?.scope !== "plugin" || isAgentPluginId(source.pluginId))
  );
}

const isDelivery = (delivery: JsonRecord | null) =>
  isText(delivery?.id) && isOneOf(delivery?.state, DELIVERY_STATES);
