import { setTimeout as sleep } from "node:timers/promises";
import { t } from "../../../src/shared/language/ui-language.ts";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { estimatedTokens } from "../conversation/conversation.ts";
import type { Message, ModelUsage, ToolDefinition } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";
import { askCompletions } from "./completions.ts";
import type { MessageDraft } from "./draft.ts";
import { ModelFailure } from "./event-stream.ts";
import { type HistoryForm, milderForms, sendable } from "./history.ts";
import { answerLimit } from "./limits.ts";
import { askMessages } from "./messages.ts";
import { exceedsMinute, isTooLong, learnFrom } from "./refusals.ts";
import { askResponses } from "./responses.ts";
import { withoutSchema, withShortDescriptions } from "./tool-schemas.ts";

export interface Question {
  model: Model;
  key: string | undefined;
  /** The thinking level, unless the model has none or it is "off". */
  effort: string | undefined;
  instructions: string;
  messages: readonly Message[];
  tools: readonly ToolDefinition[];
  /** Members that are added to the request's body or replace others. */
  body?: JsonRecord;
  /** Aborted when the person chooses another model, so that nobody waits for this one. */
  replaced: AbortSignal;
}

export interface Outcome {
  usage: ModelUsage;
  /** Whether the answer ended at the model's limit. */
  cut: boolean;
}

const PROTOCOLS = {
  "openai-responses": askResponses,
  "openai-completions": askCompletions,
  "anthropic-messages": askMessages,
};

/**
 * The pauses before a refused request is repeated to a busy server: about twenty minutes in total, as long as many
 * disturbances take, since nobody may be there to go on with the work. A server may ask for longer ones, and for a
 * shorter one only the first time, since others may come first again.
 */
const PAUSES = [0, 2, 4, 8, 15, 30, ...Array<number>(19).fill(60)].map((seconds) => seconds * 1000);
/** While the person waits for a summary, they can't go on and don't see why: it is given up after four minutes. */
const UNSEEN_PAUSES = 9;
const FIRST_PAUSE_MS = 1000;
/** If a server asks for a longer wait, the request fails at once. */
const MAX_PAUSE_MS = 10 * 60_000;
const MINUTE_MS = 60_000;
/** A shorter wait isn't shown. */
const QUIET_MS = 2500;

/**
 * Sends a request in the provider's protocol. Repeats it when the server is busy, and in other forms when the server
 * refuses it. The answer is collected in `draft`.
 */
export async function askModel(
  question: Question,
  draft: MessageDraft,
  signal: AbortSignal,
): Promise<Outcome> {
  const { model } = question;
  draft.model = model;
  const forms = milderForms(question.messages, model);
  let form: HistoryForm = {};
  let waited = 0;
  for (let attempt = 0; ; attempt++) {
    const request = requestOf(question, form);
    try {
      const outcome = await PROTOCOLS[model.api](request, draft, signal);
      draft.closeAll();
      Object.assign(model, form);
      return outcome;
    } catch (failure) {
      if (signal.aborted || !(failure instanceof ModelFailure)) throw failure;
      // Parts that the server still has from before don't count everywhere, so a shorter wait often helps.
      const error = waited < MINUTE_MS ? failure : withSize(failure, request);
      if (!draft.isSeen) draft.clear();
      const isShown = draft.content.length > 0;
      if (!isShown && error.refused && learnFrom(error.message, question)) continue;
      const milder = nextForm(forms, error, isShown);
      // If the person has already seen a part of the answer, the next attempt is another message.
      if (isShown && !milder) throw error;
      if (isShown) {
        Object.assign(model, milder);
        throw new ModelFailure(error.message, {}, error.refused);
      }
      if (milder) {
        form = milder;
        continue;
      }
      const wait = waitAfter(error, attempt, draft.isSeen);
      if (wait === undefined) throw error;
      waited += wait;
      const ended = AbortSignal.any([signal, question.replaced]);
      await pauseAloud(draft, error.message, wait, ended, waited > QUIET_MS).catch((aborted) => {
        throw signal.aborted ? aborted : error;
      });
    }
  }
}

/** Waits before the next attempt, and tells the person why if it takes long. */
export function pauseAloud(
  draft: MessageDraft,
  reason: string,
  wait: number,
  signal: AbortSignal,
  isLong = wait > QUIET_MS,
): Promise<void> {
  const seconds = Math.ceil(wait / 1000);
  const next = t(`(nova tentativa em ${seconds} s)`, `(trying again in ${seconds} s)`);
  if (isLong) draft.showWait(`${reason} ${next}`);
  return sleep(wait, undefined, { signal });
}

/** The same error, as a refusal if the request is longer than what the person's account can send in a minute. */
function withSize(error: ModelFailure, { instructions, messages, tools }: Question): ModelFailure {
  const isTooLong = exceedsMinute(error.message, estimatedTokens([instructions, ...messages, ...tools]));
  return isTooLong ? new ModelFailure(error.message, undefined, "conversation") : error;
}

/** The form of the conversation to try after this error, if another one may help. */
function nextForm(
  forms: HistoryForm[],
  { refused, message }: ModelFailure,
  isShown: boolean,
): HistoryForm | undefined {
  const isOdd = refused === "conversation" && !isTooLong(message);
  if (isOdd && !isShown) return forms.shift();
  if (!isOdd && refused !== "answer") return undefined;
  // A model means what it refuses, and a server what it stops in the middle. But it may be an earlier request that
  // stands in the way of this one.
  const others = forms.splice(0);
  return others.find(({ refusedUntil }) => refusedUntil) ?? (isOdd ? others[0] : undefined);
}

/** The question as this model's server accepts it, as far as known. */
function requestOf(question: Question, form: HistoryForm): Question {
  const model = { ...question.model, ...form };
  const simple = question.tools.map((tool) =>
    model.simpleTools.has(tool.name) ? withoutSchema(tool) : tool,
  );
  const { tools, moved } = withShortDescriptions(simple, model.longestDescription);
  const instructions = question.instructions + moved;
  return {
    ...question,
    instructions,
    tools,
    effort: model.leftOut.has("effort") ? undefined : question.effort,
    model: { ...model, maxTokens: answerLimit(model, estimatedTokens([instructions, ...tools])) },
    messages: sendable(question.messages, model),
  };
}

/** The pause before the next attempt; undefined if it wouldn't help. */
export function waitAfter(error: unknown, attempt: number, isSeen = true): number | undefined {
  const pause = isSeen || attempt < UNSEEN_PAUSES ? PAUSES[attempt] : undefined;
  if (!(error instanceof ModelFailure) || !error.passes || pause === undefined) return undefined;
  const wait = Math.max(error.passes.after ?? FIRST_PAUSE_MS, pause);
  return wait <= MAX_PAUSE_MS ? wait : undefined;
}
