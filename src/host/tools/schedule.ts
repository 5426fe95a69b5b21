/*
 * Lets the agent create, list and cancel schedules for its conversation. scheduleTools bundles the
 * definitions with an executor bound to one ScheduleToolHost. scheduleHostTools decides what a
 * turn is offered, and executeScheduleTool applies the same limits again when a call arrives, then
 * checks the arguments and hands them to the host. The definitions serve both sides: their schemas
 * go to the model, and their property names are the arguments that a call may have.
 */
import { t } from "../../shared/language/ui-language.ts";
import { MAX_SCHEDULE_INTERVAL_MINUTES, MAX_SCHEDULE_RUNS } from "../../shared/schedules/scheduled-tasks.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { typedPrompt } from "../harness/history/timeline.ts";
import { argumentsWith, filledText, isIntegerBetween } from "./arguments.ts";
import type { HostToolDefinition } from "./host-tool-definition.ts";
import type { SessionTools, ToolContext } from "./session-tools.ts";
import { integerSchema, objectSchema, textSchema } from "./tool-schema.ts";

/**
 * The keys are also argument names: text looks up its limit by them and puts them into its error.
 */
const TEXT_LIMITS = { prompt: 65_536, title: 160, timezone: 128, id: 512 };

/**
 * Either one run after a delay or a limited repetition. An interval without maxRuns does not fit
 * the type, so no schedule can run without end.
 */
export type ScheduleToolInput = { prompt: string; title?: string; timezone?: string } & (
  | { delayMinutes: number }
  | { intervalMinutes: number; maxRuns: number }
);

/** The scheduler's functions for the tools. The answers are sent to the model unchanged. */
export interface ScheduleToolHost {
  create(input: ScheduleToolInput, context: ToolContext, signal: AbortSignal): Promise<object>;
  list(context: ToolContext, signal: AbortSignal): Promise<object>;
  cancel(id: string, context: ToolContext, signal: AbortSignal): Promise<object>;
}

/**
 * A property added to a schema here is also accepted by executeScheduleTool, but it has no effect
 * until readScheduleInput reads it.
 */
const SCHEDULE_HOST_TOOLS: readonly HostToolDefinition[] = [
  {
    name: "schedule_create",
    label: "Schedule a follow-up",
    loadMode: "full",
    description:
      "Schedule a prompt to resume this conversation while the desktop app is running. Use delayMinutes for one follow-up, or intervalMinutes and maxRuns for a finite repetition. Time is measured by the host clock. The host preserves the current working directory, model and permission policy. Scheduled runs cannot create further schedules.",
    parameters: objectSchema(
      {
        prompt: textSchema(1, TEXT_LIMITS.prompt),
        title: textSchema(1, TEXT_LIMITS.title),
        timezone: textSchema(1, TEXT_LIMITS.timezone),
        delayMinutes: integerSchema(1, MAX_SCHEDULE_INTERVAL_MINUTES),
        intervalMinutes: integerSchema(1, MAX_SCHEDULE_INTERVAL_MINUTES),
        maxRuns: integerSchema(1, MAX_SCHEDULE_RUNS),
      },
      ["prompt"],
    ),
  },
  {
    name: "schedule_list",
    label: "List conversation schedules",
    loadMode: "full",
    description: "List schedules and their run history owned by this conversation.",
    parameters: objectSchema(),
  },
  {
    name: "schedule_cancel",
    label: "Cancel a conversation schedule",
    loadMode: "full",
    description:
      "Cancel an owned schedule, preventing further runs and stopping its active run if it is still the same turn.",
    parameters: objectSchema({ id: textSchema(1, TEXT_LIMITS.id) }, ["id"]),
  },
];
/**
 * Holds all three names whatever the mode, so schedule_create is still known in a turn that is not
 * offered it.
 */
const SCHEDULE_TOOL_NAMES: ReadonlySet<string> = new Set(SCHEDULE_HOST_TOOLS.map(({ name }) => name));

export const scheduleTools = (host: ScheduleToolHost): SessionTools => ({
  subject: "schedule",
  names: SCHEDULE_TOOL_NAMES,
  offered: scheduleHostTools,
  execute: (name, args, context, signal) => executeScheduleTool(name, args, host, context, signal),
});

/** The tools that a turn may use. In plan mode and in scheduled runs, no schedules can be created. */
export function scheduleHostTools({ mode, scheduledRunId }: ToolContext): HostToolDefinition[] {
  const mayCreate = mode !== "plan" && scheduledRunId === undefined;
  // A deep copy, so a caller that changes a definition does not alter the shared constant for
  // later turns.
  return structuredClone(SCHEDULE_HOST_TOOLS.filter(({ name }) => mayCreate || name !== "schedule_create"));
}

/**
 * As the function is async, each refusal reaches the caller as a rejected promise and not as a
 * direct throw.
 */
export async function executeScheduleTool(
  name: string,
  rawArgs: unknown,
  host: ScheduleToolHost,
  context: ToolContext,
  signal: AbortSignal,
): Promise<object> {
  // Checked before the host is called, so a call that was already given up changes nothing.
  if (signal.aborted) throw new Error("The schedule tool was cancelled.");
  const tool = SCHEDULE_HOST_TOOLS.find((definition) => definition.name === name);
  if (!tool) throw new Error("Unknown schedule tool.");
  // The allowed keys come from the tool's own schema. schedule_list has no properties, so any
  // argument to it is refused.
  const args = argumentsWith(rawArgs, Object.keys(asRecord(tool.parameters.properties) ?? {}), {
    notAnObject: "Invalid schedule tool arguments.",
    unknownKey: "Unknown schedule argument.",
  });
  // Listing and cancelling come before the checks below, because plan mode and scheduled runs may
  // still use them.
  if (name === "schedule_list") return host.list(context, signal);
  if (name === "schedule_cancel") return host.cancel(text(args, "id"), context, signal);
  // The tool is not offered in such a run, but the model can still name it. Without this check, a
  // scheduled run could keep creating new ones.
  if (context.scheduledRunId !== undefined) {
    throw new Error(
      t(
        "Execuções agendadas não podem criar outros agendamentos.",
        "Scheduled runs cannot create further schedules.",
      ),
    );
  }
  if (context.mode === "plan") {
    throw new Error(
      t("O modo de planejamento não pode criar agendamentos.", "Plan mode cannot create schedules."),
    );
  }
  return host.create(readScheduleInput(args), context, signal);
}

function readScheduleInput(args: JsonRecord): ScheduleToolInput {
  // The presence of the key counts, not its value: a null delay is still a one-shot and fails
  // later as an invalid number.
  const isOneShot = "delayMinutes" in args;
  // The two are equal when both keys are given or neither is; both cases are refused.
  if (isOneShot === "intervalMinutes" in args) {
    throw new Error("Specify exactly one of delayMinutes or intervalMinutes.");
  }
  // An optional text is read when its key is there, so a blank title is an error and is not
  // dropped silently.
  const task = {
    prompt: text(args, "prompt"),
    ...("title" in args ? { title: text(args, "title") } : {}),
    ...("timezone" in args ? { timezone: text(args, "timezone") } : {}),
  };
  // In a form that the host uses itself, the person would read other words in the conversation than the agent gets.
  if (typedPrompt(task.prompt).text !== task.prompt)
    throw new Error("A schedule's prompt must be plain text.");
  if (isOneShot) {
    // Refused rather than ignored, so that the model does not expect repetitions that will not
    // happen.
    if ("maxRuns" in args) throw new Error("A one-shot schedule cannot specify maxRuns.");
    return { ...task, delayMinutes: integer(args, "delayMinutes", MAX_SCHEDULE_INTERVAL_MINUTES) };
  }
  const intervalMinutes = integer(args, "intervalMinutes", MAX_SCHEDULE_INTERVAL_MINUTES);
  return { ...task, intervalMinutes, maxRuns: integer(args, "maxRuns", MAX_SCHEDULE_RUNS) };
}

/**
 * The text comes back trimmed, " 7 " as "7". Missing, blank and overlong values all give null and
 * the same error.
 */
function text(args: JsonRecord, key: keyof typeof TEXT_LIMITS): string {
  const value = filledText(args[key], TEXT_LIMITS[key]);
  if (value === null) throw new Error(`Invalid schedule ${key}.`);
  return value;
}

/**
 * The lower bound is 1 for each number here. Values such as 1.5 or null are refused, not rounded
 * or converted.
 */
function integer(args: JsonRecord, key: string, maximum: number): number {
  const value = args[key];
  if (!isIntegerBetween(value, 1, maximum)) throw new Error(`Invalid schedule ${key}.`);
  return value;
}
