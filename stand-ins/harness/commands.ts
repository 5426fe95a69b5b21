/*
 * Answers the frames that the host sends and changes the session accordingly. takeFrame first
 * passes on replies to the session's own requests; for a command it picks a scripted rule, checks
 * the fields, carries the command out and sends a response with the frame's id, unless the rule is
 * silent. Commands refuse by throwing, which becomes a failed response. They coordinate through
 * session.run: while it is set, those that start work or replace the conversation are refused.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { t } from "../../src/shared/language/ui-language.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../src/shared/text/json-values.ts";
import { Conversation } from "./conversation/conversation.ts";
import { sendFrame } from "./output.ts";
import { type AnswerRule, type HostTool, type Session, thinkingLevel } from "./session.ts";
import { isNativeTool } from "./tools/native-tools.ts";
import { contextTokens } from "./turn/rounds.ts";
import { speakAs, startRun } from "./turn/run.ts";
import { shorten } from "./turn/shorten.ts";

/** The answer to a command that is refused; the host reads message and code. */
class Refusal extends Error {
  readonly code: string | undefined;
  constructor(message: string, code?: string) {
    super(message);
    this.code = code;
  }
}

interface Command {
  /** The payload's fields; those ending in "?" may be absent. */
  fields: string[];
  /**
   * A command that returns a plain record finishes before takeFrame handles anything else; a
   * promise lets other frames in between.
   */
  carryOut(session: Session, frame: JsonRecord): JsonRecord | Promise<JsonRecord>;
  /** Called after the answer was sent. */
  afterwards?(session: Session, frame: JsonRecord): void;
}

const COMMANDS: Record<string, Command> = {
  prompt: {
    fields: ["message"],
    carryOut(session, frame) {
      refuseDuringRun(session);
      // Called only for its check, so that a bad message is refused before the host is told that
      // the agent was invoked.
      text(frame, "message");
      return { agentInvoked: true };
    },
    // The run starts after the response, so the host learns that its prompt was accepted before
    // the run begins.
    afterwards: (session, frame) => startRun(session, text(frame, "message")),
  },
  steer: {
    fields: ["message"],
    carryOut(session, frame) {
      session.steers.push(text(frame, "message"));
      return {};
    },
  },
  abort: {
    fields: [],
    async carryOut(session) {
      const { run } = session;
      // Waiting steers are dropped before the abort, and the answer waits for the run's end, so a
      // prompt sent after it isn't refused because of this run. Without a run, both optional calls
      // do nothing.
      session.steers = [];
      run?.controller.abort();
      await run?.ended;
      return {};
    },
  },
  compact: {
    fields: [],
    async carryOut(session) {
      refuseDuringRun(session);
      speakAs(session.conversation);
      const messages = session.conversation.modelMessages();
      // A summary is itself a user message, so a conversation with nothing but a summary and
      // requests is refused too.
      if (messages.every(({ role }) => role === "user"))
        throw new Refusal(t("Não há nada para compactar.", "There is nothing to compact."));
      const controller = new AbortController();
      const work = shorten(session, controller.signal);
      // Settles without an error whether the work succeeds or fails, so abort can wait for it. The
      // failure still reaches the host through the later "await work", by which time session.run
      // is cleared.
      const ended = work.then(noted, noted);
      session.run = { controller, ended };
      await ended;
      session.run = undefined;
      return { tokensBefore: await work };
    },
  },
  get_state: { fields: [], carryOut: stateOf },
  set_host_tools: {
    fields: ["tools"],
    carryOut(session, frame) {
      session.hostTools = readHostTools(frame.tools);
      return {};
    },
  },
  switch_session: {
    fields: ["sessionPath"],
    carryOut(session, frame) {
      refuseDuringRun(session);
      // If opening throws, the assignment doesn't happen and the session keeps its present
      // conversation.
      session.conversation = Conversation.open(text(frame, "sessionPath"));
      return { cancelled: false };
    },
  },
  set_model: {
    fields: ["provider", "modelId"],
    carryOut(session, frame) {
      const [provider, id] = [text(frame, "provider"), text(frame, "modelId")];
      const model = session.start.models.find((one) => one.provider === provider && one.id === id);
      if (!model) throw new Refusal(`There is no model ${provider}/${id}.`);
      // Choosing the current model again must not abort what listens to modelReplaced.
      if (model === session.model) return {};
      session.model = model;
      session.modelReplaced.abort();
      // An aborted controller stays aborted, so the next change of model needs a new one.
      session.modelReplaced = new AbortController();
      return {};
    },
  },
  get_branch_messages: {
    fields: [],
    carryOut: ({ conversation }) => ({
      messages: conversation
        .userMessages()
        .map(({ id, message }) => ({ entryId: id, text: message.content })),
    }),
  },
  branch: {
    fields: ["entryId"],
    carryOut(session, frame) {
      refuseDuringRun(session);
      const { conversation, start } = session;
      const branch = conversation.branch(start.sessionDirectory, text(frame, "entryId"));
      if (!branch) throw new Refusal("No message of the person has this entryId.");
      session.conversation = branch;
      return { cancelled: false };
    },
  },
  get_messages_page: {
    fields: ["limit", "cursor?"],
    carryOut({ conversation }, frame) {
      // A limit that is no number becomes 0 and is refused by the same check as 0, -1 or 2.5.
      const limit = asNumber(frame.limit) ?? 0;
      if (!Number.isInteger(limit) || limit < 1) throw new Refusal("limit must be a whole number above 0.");
      const page = conversation.page(limit, frame.cursor === undefined ? undefined : text(frame, "cursor"));
      if (!page) throw new Refusal("The conversation has changed since that page.", "stale_cursor");
      return { ...page };
    },
  },
};

/** Handles one frame from the host. */
export async function takeFrame(session: Session, frame: JsonRecord): Promise<void> {
  const type = asString(frame.type) ?? "";
  // These frames answer requests from this side, so they get no response; a fault is only
  // reported.
  if (type === "extension_ui_response" || type === "host_tool_result") {
    const fault = session.requests.take(frame);
    if (fault) reportFault(session, fault);
    return;
  }
  const id = asString(frame.id);
  if (!id) return reportFault(session, `${type || "a frame"} without an id`);
  // Object.hasOwn keeps a type such as "constructor" from finding an inherited member instead of a
  // command.
  const command = Object.hasOwn(COMMANDS, type) ? COMMANDS[type] : undefined;
  const rule = ruleFor(session, type);
  if (rule?.delay) await sleep(rule.delay);
  // A silent rule also keeps the command from being carried out.
  if (rule?.silent) return;
  const answer = { type: "response", id };
  try {
    if (!command) throw new Refusal(`There is no command "${type}".`);
    if (rule?.refuse !== undefined) {
      const error = rule.refuse === true ? {} : { error: rule.refuse };
      sendFrame({ ...answer, success: false, ...error, ...(rule.code ? { code: rule.code } : {}) });
      return;
    }
    checkFields(command, type, frame);
    // Only awaited if needed: a second prompt in the same read must find the first one running.
    const result = rule?.data ? undisturbed(command, session, frame) : command.carryOut(session, frame);
    const data = withRule(result instanceof Promise ? await result : result, rule);
    sendFrame({ ...answer, success: true, data });
    // A rule's data can set agentInvoked to false, and then the accepted prompt starts no run.
    // Commands without this field pass the test.
    if (data.agentInvoked !== false) command.afterwards?.(session, frame);
  } catch (error) {
    const { message, code } = error as Refusal;
    session.journal.write("refused", { command: type, reason: message });
    // Any error ends here, but only a Refusal passes on its code, so a file error's "ENOENT" isn't
    // sent as one of the protocol's codes.
    sendFrame({
      ...answer,
      success: false,
      error: message,
      ...(error instanceof Refusal && code ? { code } : {}),
    });
  }
}

/** Carries out a command whose answer a script replaces, so an error doesn't matter. */
async function undisturbed(command: Command, session: Session, frame: JsonRecord): Promise<JsonRecord> {
  try {
    return await command.carryOut(session, frame);
  } catch {
    // The rule's data is merged into this empty record, so the host sees a success.
    return {};
  }
}

export function reportFault(session: Session, message: string): void {
  session.journal.write("error", { message });
  process.stderr.write(`protocol error: ${message}\n`);
}

function checkFields({ fields }: Command, type: string, frame: JsonRecord): void {
  // "cursor?" is known as "cursor". Only undefined counts as missing below, so a null passes here
  // and is left to the command's own check.
  const known = new Set(["id", "type", ...fields.map((field) => field.replace("?", ""))]);
  const strange = Object.keys(frame).find((field) => !known.has(field));
  if (strange) throw new Refusal(`${type} has no field "${strange}".`);
  const missing = fields.find((field) => !field.endsWith("?") && frame[field] === undefined);
  if (missing) throw new Refusal(`${type} needs "${missing}".`);
}

const noted = () => {};

function refuseDuringRun({ run }: Session): void {
  if (run) throw new Refusal("The agent is at work.");
}

function text(frame: JsonRecord, field: string): string {
  const value = frame[field];
  if (typeof value !== "string" || value === "") throw new Refusal(`"${field}" must be a text.`);
  return value;
}

function stateOf(session: Session): JsonRecord {
  const { start, model, conversation, hostTools, run } = session;
  const native = start.tools.filter((name) => isNativeTool(name) && !start.config.switchedOff.has(name));
  // Hidden tools stay in session.hostTools but aren't reported to the host.
  const host = hostTools.filter(({ hidden }) => !hidden).map(({ name }) => name);
  return {
    sessionId: conversation.id,
    sessionFile: conversation.file,
    isStreaming: run !== undefined,
    thinkingLevel: thinkingLevel(session),
    dumpTools: [...native, ...host].map((name) => ({ name })),
    model: { id: model.id, provider: model.provider, api: model.api, input: model.input },
    contextUsage: { tokens: contextTokens(session), contextWindow: model.contextWindow },
  };
}

function readHostTools(value: unknown): HostTool[] {
  const tools = asArray(value);
  if (!tools) throw new Refusal('"tools" must be a list.');
  const names = new Set<string>();
  // One bad entry throws before set_host_tools assigns anything, so the earlier list stays whole.
  // Messages count from 1: the entry at index 0 is "Tool 1".
  return tools.map((entry, index) => {
    const tool = asRecord(entry);
    const name = asString(tool?.name);
    const parameters = asRecord(tool?.parameters);
    if (!name) throw new Refusal(`Tool ${index + 1} has no name.`);
    if (names.has(name)) throw new Refusal(`Two tools are named ${name}.`);
    if (!parameters) throw new Refusal(`The parameters of ${name} must be an object.`);
    if (tool?.loadMode !== "full" || !asString(tool.label)) {
      throw new Refusal(`${name} needs a label and the loadMode "full".`);
    }
    names.add(name);
    const description = asString(tool.description) ?? "";
    return { name, description, parameters, hidden: tool.hidden === true };
  });
}

/** The first scripted answer that applies to this request. */
function ruleFor({ rules }: Session, type: string): AnswerRule | undefined {
  let found: AnswerRule | undefined;
  for (const rule of rules) {
    if (rule.answer !== type) continue;
    // Counts down on each request of this type, even when an earlier rule was found; hence the
    // loop has no early exit. With from 3, the values are 2, 1 and 0, so the third request is the
    // first to match.
    rule.from = (rule.from ?? 1) - 1;
    if (found || rule.from > 0 || rule.times === 0) continue;
    found = rule;
    // Without times a rule applies without limit; with times 2 it falls to 0 after two uses and is
    // then skipped.
    if (rule.times) rule.times--;
  }
  return found;
}

function withRule(data: JsonRecord, rule: AnswerRule | undefined): JsonRecord {
  const tools = asArray(data.dumpTools);
  if (rule?.without && tools) {
    const kept = tools.filter((tool) => !rule.without?.includes(String(asRecord(tool)?.name)));
    // The rule's data comes last, so a dumpTools in it replaces even the filtered list.
    return { ...data, dumpTools: kept, ...rule.data };
  }
  return { ...data, ...rule?.data };
}
