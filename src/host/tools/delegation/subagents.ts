/*
 * Describes the subagent tools to the model and carries out the calls it makes to them. One fixed
 * table holds the names, texts and parameter schemas. subagentHostTools copies it for a turn and
 * writes the usable roles into the copy, while executeSubagentTool looks up the called name in the
 * same table, checks the arguments and hands a typed request to the executor. The schemas tell the
 * model what to send, and the read functions check the values again before the executor sees them.
 */
import {
  MAX_SUBAGENT_NAME_LENGTH,
  SUBAGENT_NAME_SOURCE,
  validSubagentInvocationName,
} from "../../../shared/prompts/subagent-names.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { argumentsWith, filledText } from "../arguments.ts";
import type { HostToolDefinition } from "../host-tool-definition.ts";
import { choiceSchema, objectSchema, textSchema } from "../tool-schema.ts";
import { PRESET_DELEGATION_HINTS, SUBAGENT_RUN_DESCRIPTION } from "./delegation-guidance.ts";

/**
 * These limits are used both in the schemas and in the checks at execution, so what the model is
 * told and what is accepted change together. MAX_MESSAGE covers assignments as well as follow-up
 * messages.
 */
const MAX_RUN_ID = 256;
const MAX_MESSAGE = 65_536;
const MAX_CONTEXT = 131_072;

export type SubagentExecutionMode = "foreground" | "background";

/** The parts of a role's definition that the model sees. */
interface SubagentRole {
  name: string;
  description: string;
  enabled: boolean;
  /** False when another definition with the same name takes precedence. */
  effective: boolean;
  source: { scope: string };
}

export interface SubagentRunRequest {
  agent: string;
  assignment: string;
  context?: string;
  /**
   * When the caller gave no mode the key is absent, so the choice of a default is left to the
   * executor.
   */
  mode?: SubagentExecutionMode;
}

export interface SubagentMessage {
  runId: string;
  message: string;
}

/** Carries out the subagent tools for a conversation's turn. The answers are sent to the model unchanged. */
export interface SubagentToolExecutor {
  /**
   * Neither this method nor cancel receives the turn's signal; the four others do.
   */
  list(): unknown;
  run(request: SubagentRunRequest, signal: AbortSignal): unknown;
  sendMessage(request: SubagentMessage, signal: AbortSignal): unknown;
  resume(request: SubagentMessage & { mode?: SubagentExecutionMode }, signal: AbortSignal): unknown;
  wait(runId: string, signal: AbortSignal): unknown;
  cancel(runId: string): unknown;
}

/**
 * A JSON Schema pattern may match anywhere in a text, so the anchors are needed to cover the whole
 * name. Workflow steps use this schema too.
 */
export const agentNameSchema = textSchema(1, MAX_SUBAGENT_NAME_LENGTH, {
  pattern: `^${SUBAGENT_NAME_SOURCE}$`,
});
/**
 * The constants below carry the names of the arguments, so the table can use them as shorthand
 * properties. Renaming one would rename the argument that the model has to send.
 */
const runId = textSchema(1, MAX_RUN_ID);
const message = textSchema(1, MAX_MESSAGE);
const mode = choiceSchema("foreground", "background");

/**
 * The property names in these schemas are also the list of arguments accepted at execution: a
 * property added here is let through by executeSubagentTool, but has no effect until a read
 * function picks it up.
 */
const SUBAGENT_HOST_TOOLS: readonly HostToolDefinition[] = [
  {
    name: "subagent_list",
    label: "List subagents",
    loadMode: "full",
    description:
      "List the enabled specialist agents for this working directory. Use their descriptions to match ordinary user requests to a role. Disabled and shadowed definitions are unavailable.",
    parameters: objectSchema(),
  },
  {
    name: "subagent_run",
    label: "Run subagent",
    loadMode: "full",
    description: SUBAGENT_RUN_DESCRIPTION,
    parameters: objectSchema(
      { agent: agentNameSchema, assignment: message, context: textSchema(1, MAX_CONTEXT), mode },
      ["agent", "assignment"],
    ),
  },
  {
    name: "subagent_send_message",
    label: "Message subagent",
    loadMode: "full",
    description:
      "Send a follow-up message to an owned active subagent, preserving its captured permissions and tool restrictions. Additional context and assignment corrections take effect at the next steering boundary. Inspect accepted in the result: if the child finished before receiving the message, use subagent_resume with its run ID and the message. This does not restart completed children or grant new tools.",
    parameters: objectSchema({ runId, message }, ["runId", "message"]),
  },
  {
    name: "subagent_resume",
    label: "Resume subagent",
    loadMode: "full",
    description:
      "Continue an owned completed subagent with a follow-up message in its stored conversation. Preserve its captured role, instructions, model, permissions and tool restrictions. Returns a new run ID for subsequent messages, waits, cancellation and resumes. Foreground is the default and waits for the result; background returns the new run ID and is available only for read-only children. Missing history or captured policy fails visibly. Use subagent_send_message for a child that is still active.",
    parameters: objectSchema({ runId, message, mode }, ["runId", "message"]),
  },
  {
    name: "subagent_wait",
    label: "Wait for subagent",
    loadMode: "full",
    description:
      "Wait for an owned subagent run and return its bounded result. The full transcript remains available in the conversation activity.",
    parameters: objectSchema({ runId }, ["runId"]),
  },
  {
    name: "subagent_cancel",
    label: "Cancel subagent",
    loadMode: "full",
    description: "Cancel an owned queued or running subagent.",
    parameters: objectSchema({ runId }, ["runId"]),
  },
];
/**
 * Holds the names of the whole table, including subagent_run in a turn where no role is available.
 */
export const SUBAGENT_TOOL_NAMES: ReadonlySet<string> = new Set(SUBAGENT_HOST_TOOLS.map(({ name }) => name));

/**
 * The subagent tools, with the roles that this turn may use. Without any role there is none for starting a subagent.
 */
export function subagentHostTools(definitions: readonly SubagentRole[]): HostToolDefinition[] {
  const roles = definitions.filter((role) => role.enabled && role.effective);
  // The copy is deep because the description and properties of subagent_run are changed below.
  // Without it each call would append another role list to the shared table, and roles of one turn
  // would show up in the next.
  const tools = structuredClone(
    SUBAGENT_HOST_TOOLS.filter(({ name }) => roles.length > 0 || name !== "subagent_run"),
  );
  const run = tools.find(({ name }) => name === "subagent_run");
  if (run) {
    run.description = `${run.description}\n\nAvailable roles. Use matching delegateWhen guidance by default for user tasks:\n${roles.map(catalogueLine).join("\n")}`;
    // A new object takes the enum, so the exported agentNameSchema stays free of this turn's
    // roles. The pattern and length limits remain beside the enum.
    const agent = { ...agentNameSchema, enum: roles.map((role) => role.name) };
    run.parameters.properties = { ...asRecord(run.parameters.properties), agent };
  }
  return tools;
}

export async function executeSubagentTool(
  name: string,
  rawArgs: unknown,
  executor: SubagentToolExecutor,
  signal: AbortSignal,
): Promise<unknown> {
  // Nothing is started for a turn that has already ended. As the function is async, this and the
  // later checks reach the caller as a rejected promise, not as a direct throw.
  if (signal.aborted) throw new Error("Subagent tool was cancelled.");
  const tool = SUBAGENT_HOST_TOOLS.find((definition) => definition.name === name);
  if (!tool) throw new Error("Unknown subagent host tool.");
  // The allowed keys come from the tool's own schema, so an argument of one tool is not accepted
  // by another: mode passes for subagent_resume but not for subagent_wait.
  const args = argumentsWith(rawArgs, Object.keys(asRecord(tool.parameters.properties) ?? {}), {
    notAnObject: "Invalid subagent tool arguments.",
    unknownKey: "Unknown subagent argument.",
  });
  switch (name) {
    case "subagent_list":
      return executor.list();
    case "subagent_run":
      return executor.run(readRunRequest(args), signal);
    case "subagent_send_message":
      return executor.sendMessage(readMessage(args), signal);
    case "subagent_resume":
      return executor.resume({ ...readMessage(args), ...readMode(args) }, signal);
    case "subagent_wait":
      // The signal only tells whether the agent still waits: a cancelled wait must not end the subagent's run.
      return executor.wait(requiredString(args, "runId", MAX_RUN_ID), signal);
    // Only subagent_cancel gets here, since the lookup above has refused unknown names. A tool
    // added to the table needs its own case, or its calls would cancel a run.
    default:
      return executor.cancel(requiredString(args, "runId", MAX_RUN_ID));
  }
}

function catalogueLine({ name, description, source }: SubagentRole): string {
  // The hint depends on the scope as well as the name, so a role from another scope that shares a
  // preset's name does not inherit the preset's hint.
  const delegateWhen = source.scope === "preset" ? PRESET_DELEGATION_HINTS.get(name) : undefined;
  // JSON escapes line breaks, which keeps each role on one line of the list whatever its
  // description contains. An undefined delegateWhen is left out of the output.
  return JSON.stringify({ name, description, delegateWhen });
}

function readRunRequest(args: JsonRecord): SubagentRunRequest {
  const agent = requiredString(args, "agent", MAX_SUBAGENT_NAME_LENGTH);
  // Only the form of the name is checked here. The roles offered in this turn are not known to
  // this function.
  if (!validSubagentInvocationName(agent)) throw new Error("Invalid subagent name.");
  const assignment = requiredString(args, "assignment", MAX_MESSAGE);
  const { context } = args;
  if (context === undefined) return { agent, assignment, ...readMode(args) };
  // Context may be left out, but an empty one is an error. The length counts UTF-16 units, so a
  // text of exactly 131,072 units still passes.
  if (typeof context !== "string" || context === "" || context.length > MAX_CONTEXT) {
    throw new Error("Invalid subagent context.");
  }
  return { agent, assignment, context, ...readMode(args) };
}

function readMessage(args: JsonRecord): SubagentMessage {
  return {
    runId: requiredString(args, "runId", MAX_RUN_ID),
    message: requiredString(args, "message", MAX_MESSAGE),
  };
}

function readMode({ mode }: JsonRecord): { mode?: SubagentExecutionMode } {
  // Returning an empty object lets callers spread the result without creating a mode key that
  // holds undefined. A null mode is not treated as missing and throws below.
  if (mode === undefined) return {};
  if (mode !== "foreground" && mode !== "background") throw new Error("Invalid subagent execution mode.");
  return { mode };
}

function requiredString(args: JsonRecord, key: string, maximum: number): string {
  const value = filledText(args[key], maximum);
  // The message names the argument but not its value, so the model learns which one to correct.
  if (value === null) throw new Error(`Invalid subagent ${key}.`);
  return value;
}
