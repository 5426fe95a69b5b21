import { MAX_SUBAGENT_NAME_LENGTH, validSubagentInvocationName } from "../prompts/subagent-names.ts";
import { asRecord, type JsonRecord } from "../text/json-values.ts";
import { boundedUtf8Size } from "../text/utf8-size.ts";

/** Marks a card that a subagent raised on behalf of its parent session. */
interface InteractionSubagent {
  runId: string;
  name: string;
}

interface QuestionOption {
  label: string;
  description: string;
}

export interface Question {
  question: string;
  header: string;
  options: QuestionOption[];
  /** Several options may be chosen. */
  multiple?: true;
  /** The person may enter a text; always true when there are no options. */
  custom?: true;
}

/** The short header, unless it is only the beginning of the question. */
export function questionTitle({ header, question }: Question): string {
  const isBeginning = question.startsWith(header.replace(/(…|\.{3})$/, "").trimEnd());
  return header && !isBeginning ? header : question || header;
}

/** A card with one to eight questions to the person. */
export interface QuestionRequest {
  id: string;
  sessionID: string;
  questions: Question[];
  subagent?: InteractionSubagent;
  tool?: { messageID: string; callID: string };
}

/** A card that asks for consent to what a tool wants to do. */
export interface PermissionRequest {
  id: string;
  sessionID: string;
  tool: string;
  title: string;
  description: string;
  /** How many of the description's last lines are the workbench's own: the agent's command may contain the same words. */
  notes?: number;
  resources: string[];
  /** The target element's name on the web page, which comes from the page. */
  element?: string;
  /** The site of that page, which may not be the one in sight. */
  site?: string;
  /** The folder's settings make git start programs that the command doesn't name, or read another repository. */
  startsPrograms?: true;
  /**
   * The key under which a permission for the rest of the session is stored. If it is the card's own id, the
   * permission is never reused.
   */
  grantKey: string;
  /** "view": the card belongs to an open app view and stays when the turn ends. */
  lifetime?: "view";
  subagent?: InteractionSubagent;
  call?: { messageID?: string; callID?: string };
}

export type PermissionReply = "once" | "session" | "reject";
/** For each question, a list of the chosen texts. */
export type QuestionAnswers = string[][];

/** Sizes are UTF-8 bytes. */
export const INTERACTION_LIMITS = Object.freeze({
  identityBytes: 512,
  questionCount: 8,
  optionsPerQuestion: 32,
  resourceCount: 32,
  /** The limit for all open cards of a session, enforced by the code that stores them. */
  pendingRequestCount: 256,
  headerBytes: 256,
  questionBytes: 8192,
  optionLabelBytes: 512,
  optionDescriptionBytes: 2048,
  permissionToolBytes: 256,
  permissionTitleBytes: 2048,
  permissionDescriptionBytes: 16_384,
  resourceBytes: 4096,
  grantKeyBytes: 4096,
  /** All texts of one request, ids included. */
  aggregateBytes: 65_536,
});

interface InteractionIdentity {
  id: string;
  sessionID: string;
}

type NormalizedInteraction<Request> =
  | { ok: true; identity: InteractionIdentity; value: Request }
  | { ok: false; reason: RefusalReason; identity?: InteractionIdentity };

type RefusalReason = "invalid" | "limit";

/** A checked question card, or the reason why the value is not valid. */
export function normalizeQuestionRequest(candidate: unknown): NormalizedInteraction<QuestionRequest> {
  return normalize(candidate, readQuestionRequest);
}

/** A checked permission card, or the reason why the value is not valid. */
export function normalizePermissionRequest(candidate: unknown): NormalizedInteraction<PermissionRequest> {
  return normalize(candidate, readPermissionRequest);
}

class Refusal {
  readonly reason: RefusalReason;
  constructor(reason: RefusalReason) {
    this.reason = reason;
  }
}

type Reader<Request> = (candidate: JsonRecord, identity: InteractionIdentity, budget: TextBudget) => Request;

function normalize<Request>(candidate: unknown, read: Reader<Request>): NormalizedInteraction<Request> {
  let identity: InteractionIdentity | undefined;
  try {
    const record = recordOrRefuse(candidate);
    const budget = new TextBudget(INTERACTION_LIMITS.aggregateBytes);
    const id = budget.take(record.id, INTERACTION_LIMITS.identityBytes);
    const sessionID = budget.take(record.sessionID, INTERACTION_LIMITS.identityBytes);
    if (!id || !sessionID) return { ok: false, reason: "invalid" };
    identity = { id, sessionID };
    return { ok: true, identity, value: read(record, identity, budget) };
  } catch (error) {
    // Even reading a field of an unchecked value may throw.
    const reason = error instanceof Refusal ? error.reason : "invalid";
    return identity ? { ok: false, reason, identity } : { ok: false, reason };
  }
}

/** The number of bytes left for all texts of one request. */
class TextBudget {
  remaining: number;

  constructor(bytes: number) {
    this.remaining = bytes;
  }

  /** The text, possibly empty, if it is within its own limit and the remaining bytes. */
  takeAny(value: unknown, limit: number): string | null {
    if (typeof value !== "string") return null;
    const size = boundedUtf8Size(value, Math.min(limit, this.remaining));
    if (size === null) return null;
    this.remaining -= size;
    return value;
  }

  take(value: unknown, limit: number): string | null {
    return this.takeAny(value, limit) || null;
  }
}

function readQuestionRequest(
  candidate: JsonRecord,
  identity: InteractionIdentity,
  budget: TextBudget,
): QuestionRequest {
  const questions = listOrRefuse(candidate.questions, INTERACTION_LIMITS.questionCount);
  if (questions.length === 0) throw new Refusal("invalid");
  const value: QuestionRequest = {
    ...identity,
    questions: questions.map((question) => readQuestion(question, budget)),
  };
  const tool = readQuestionTool(candidate.tool, budget);
  const subagent = readSubagent(candidate.subagent, budget);
  if (subagent) value.subagent = subagent;
  if (tool) value.tool = tool;
  return value;
}

function readQuestion(candidate: unknown, budget: TextBudget): Question {
  const record = recordOrRefuse(candidate);
  const choices = listOrRefuse(record.options, INTERACTION_LIMITS.optionsPerQuestion);
  const refuse = () => new Refusal(budget.remaining === 0 ? "limit" : "invalid");

  const question = budget.takeAny(record.question, INTERACTION_LIMITS.questionBytes);
  const header = budget.takeAny(record.header, INTERACTION_LIMITS.headerBytes);
  if (question === null || header === null) throw refuse();
  const options = choices.map((choice) => {
    const option = asRecord(choice);
    const label = budget.take(option?.label, INTERACTION_LIMITS.optionLabelBytes);
    const description = budget.takeAny(option?.description, INTERACTION_LIMITS.optionDescriptionBytes);
    if (label === null || description === null) throw refuse();
    return { label, description };
  });
  const { multiple, custom } = record;
  if (!isOptionalBoolean(multiple) || !isOptionalBoolean(custom)) throw refuse();
  if (question === "" && header === "" && options.length === 0) throw refuse();

  return {
    question,
    header,
    options,
    ...(multiple ? { multiple } : {}),
    ...(custom || options.length === 0 ? { custom: true } : {}),
  };
}

function readQuestionTool(candidate: unknown, budget: TextBudget): QuestionRequest["tool"] {
  if (candidate === undefined) return undefined;
  const record = recordOrRefuse(candidate);
  const messageID = budget.takeAny(record.messageID, INTERACTION_LIMITS.identityBytes);
  const callID = budget.take(record.callID, INTERACTION_LIMITS.identityBytes);
  if (messageID === null || callID === null) throw new Refusal("limit");
  return { messageID, callID };
}

function readPermissionRequest(
  candidate: JsonRecord,
  identity: InteractionIdentity,
  budget: TextBudget,
): PermissionRequest {
  const { lifetime } = candidate;
  if (lifetime !== undefined && lifetime !== "view") throw new Refusal("invalid");
  const listed = listOrRefuse(candidate.resources, INTERACTION_LIMITS.resourceCount);

  const tool = budget.take(candidate.tool, INTERACTION_LIMITS.permissionToolBytes);
  const title = budget.takeAny(candidate.title, INTERACTION_LIMITS.permissionTitleBytes);
  const description = budget.takeAny(candidate.description, INTERACTION_LIMITS.permissionDescriptionBytes);
  const grantKey = budget.take(candidate.grantKey, INTERACTION_LIMITS.grantKeyBytes);
  if (tool === null || title === null || description === null || grantKey === null) {
    throw new Refusal("limit");
  }
  if (title === "" && description === "") throw new Refusal("invalid");
  const resources = listed.map((resource) => {
    const text = budget.take(resource, INTERACTION_LIMITS.resourceBytes);
    if (text === null) throw new Refusal("limit");
    return text;
  });

  const value: PermissionRequest = { ...identity, tool, title, description, resources, grantKey };
  const call = readPermissionCall(candidate.call, budget);
  const subagent = readSubagent(candidate.subagent, budget);
  if (lifetime) value.lifetime = lifetime;
  if (subagent) value.subagent = subagent;
  if (call) value.call = call;
  return value;
}

function readPermissionCall(candidate: unknown, budget: TextBudget): PermissionRequest["call"] {
  if (candidate === undefined) return undefined;
  const record = recordOrRefuse(candidate);
  const call: NonNullable<PermissionRequest["call"]> = {};
  for (const key of ["messageID", "callID"] as const) {
    const value = record[key];
    if (value === undefined) continue;
    const id = budget.take(value, INTERACTION_LIMITS.identityBytes);
    if (id === null) throw new Refusal("limit");
    call[key] = id;
  }
  return call;
}

function readSubagent(candidate: unknown, budget: TextBudget): InteractionSubagent | undefined {
  if (candidate === undefined) return undefined;
  const record = recordOrRefuse(candidate);
  const runId = budget.take(record.runId, INTERACTION_LIMITS.identityBytes);
  // An agent from a plugin has the plugin and its marketplace in its name.
  const name = budget.take(record.name, MAX_SUBAGENT_NAME_LENGTH);
  if (!runId || !name || !validSubagentInvocationName(name)) throw new Refusal("invalid");
  return { runId, name };
}

function recordOrRefuse(value: unknown): JsonRecord {
  const record = asRecord(value);
  if (!record) throw new Refusal("invalid");
  return record;
}

function listOrRefuse(value: unknown, maximum: number): unknown[] {
  if (!Array.isArray(value)) throw new Refusal("invalid");
  if (value.length > maximum) throw new Refusal("limit");
  // Fills holes in the array with undefined, so that no check skips them.
  return Array.from(value);
}

const isOptionalBoolean = (value: unknown): value is boolean | undefined =>
  value === undefined || typeof value === "boolean";
