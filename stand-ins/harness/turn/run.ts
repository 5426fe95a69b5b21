import { sendFrame } from "../output.ts";
import type { Session } from "../session.ts";
import { closeMessage, modelRound, openMessage, takeUserMessage } from "./rounds.ts";
import { playScript, scriptOf } from "./script.ts";
import { isNearlyFull, shortenAloud, wasTooLong } from "./shorten.ts";

/** Large tasks take hundreds; only a model that turns in circles gets here. */
const MAX_ROUNDS = 2000;

/** Answers one prompt: by the script it names, else as a real agent. */
export function startRun(session: Session, prompt: string): void {
  const controller = new AbortController();
  const { signal } = controller;
  const work = async () => {
    takeUserMessage(session, prompt, false);
    const script = scriptOf(prompt);
    const silent = script ? await perform(session, script, signal) : await converse(session, signal);
    session.run = undefined;
    if (!silent) sendFrame({ type: "agent_end" });
  };
  session.run = { controller, ended: work() };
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
  for (let round = 0; round < MAX_ROUNDS; round++) {
    if (isNearlyFull(session)) await shortenAloud(session, signal);
    let stop = await modelRound(session, signal);
    if (stop === "error" && wasTooLong(session)) {
      await shortenAloud(session, signal);
      stop = await modelRound(session, signal);
    }
    if (signal.aborted) {
      if (stop !== "aborted") closeMessage(session, openMessage(session), "aborted");
      return false;
    }
    if (stop !== "toolUse" && session.steers.length === 0) return false;
  }
  const reason = `The agent stopped after ${MAX_ROUNDS} answers without coming to an end.`;
  closeMessage(session, openMessage(session), "error", undefined, reason);
  return false;
}
