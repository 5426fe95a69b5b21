import { setMaxListeners } from "node:events";
import { isUiLanguage, setLanguage, t } from "../../../src/shared/language/ui-language.ts";
import { languageOf } from "../../gateway/practice/language.ts";
import { requestText } from "../../gateway/practice/request-text.ts";
import type { Conversation } from "../conversation/conversation.ts";
import { sendFrame } from "../output.ts";
import type { Session } from "../session.ts";
import { closeMessage, modelRound, openMessage, repeatedAnswers, takeUserMessage } from "./rounds.ts";
import { playScript, scriptOf } from "./script.ts";
import { isNearlyFull, prepareRetry, shortenAloud } from "./shorten.ts";

/** Large tasks take hundreds of answers, so only a model that goes round in circles reaches this limit. */
const MAX_ROUNDS = 2000;
/** A model that goes on to make the same call after it was told so several times doesn't find out by itself. */
const MAX_REPEATED = 20;
/**
 * How often a refused conversation is tried again in another form within so many answers. A model might ask for the same
 * again.
 */
const MAX_REFUSALS = 3;
const REFUSAL_ROUNDS = 20;

/** Answers one prompt: with the script that it names, or else with the model. */
export function startRun(session: Session, prompt: string): void {
  const controller = new AbortController();
  const { signal } = controller;
  // A search starts a program for each repository in the folder.
  setMaxListeners(0, signal);
  const work = async () => {
    takeUserMessage(session, prompt, false);
    speakAs(session.conversation);
    const script = scriptOf(prompt);
    const silent = script ? await perform(session, script, signal) : await converse(session, signal);
    session.run = undefined;
    if (!silent) sendFrame({ type: "agent_end" });
  };
  session.run = { controller, ended: work() };
}

/** Uses the host's language, or that of the person's messages when the host doesn't tell its own. */
export function speakAs(conversation: Conversation): void {
  const { UI_LANGUAGE: told } = process.env;
  if (isUiLanguage(told)) {
    setLanguage(told);
    return;
  }
  const words = conversation
    .userMessages()
    .slice(-20)
    .map(({ message }) => requestText(message.content));
  setLanguage(languageOf(words.join("\n")) === "en" ? "en" : "pt-BR");
}

async function perform(session: Session, script: string, signal: AbortSignal): Promise<boolean> {
  try {
    return await playScript(session, script, signal);
  } catch (error) {
    const reason = `Script ${script}: ${error instanceof Error ? error.message : error}`;
    closeMessage(session, openMessage(session), "error", undefined, reason);
    return false;
  }
}

async function converse(session: Session, signal: AbortSignal): Promise<false> {
  let refused = 0;
  for (let round = 0; round < MAX_ROUNDS; round++) {
    if (isNearlyFull(session)) await shortenAloud(session, signal);
    let stop = await modelRound(session, signal);
    if (round % REFUSAL_ROUNDS === 0) refused = 0;
    if (stop === "refused" && refused++ < MAX_REFUSALS && (await prepareRetry(session, signal))) {
      stop = await modelRound(session, signal);
    }
    if (signal.aborted) {
      if (stop !== "aborted") closeMessage(session, openMessage(session), "aborted");
      return false;
    }
    if (session.steers.length > 0) continue;
    if (stop !== "toolUse" && stop !== "broken") return false;
    if (repeatedAnswers(session.conversation.entries) < MAX_REPEATED) continue;
    const reason = t(
      `O agente parou: o modelo fez ${MAX_REPEATED} vezes seguidas a mesma chamada, com o mesmo resultado.`,
      `The agent stopped: the model made the same call ${MAX_REPEATED} times in a row, with the same result.`,
    );
    closeMessage(session, openMessage(session), "error", undefined, reason);
    return false;
  }
  const reason = t(
    `O agente parou depois de ${MAX_ROUNDS} respostas sem chegar ao fim.`,
    `The agent stopped after ${MAX_ROUNDS} answers without coming to an end.`,
  );
  closeMessage(session, openMessage(session), "error", undefined, reason);
  return false;
}
