import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import type { StopReason, ToolCallPart, ToolResult } from "../conversation/records.ts";
import type { MessageDraft } from "../models/draft.ts";
import { sendFrame, writeWhole } from "../output.ts";
import type { AnswerRule, Session } from "../session.ts";
import { carryOut } from "./calls.ts";
import { closeMessage, modelRound, openMessage } from "./rounds.ts";

/**
 * The steps of a script, with the optional fields of each. `say` and `think` write in the open assistant message.
 * `tool` and `host` end the message with a call and carry it out; with an `output` the tool is only simulated,
 * without one it really runs. `together` is a list of such calls in one message, carried out at the same time. `end`
 * closes the message with a stop reason; "silence" ends the run without a last frame. `wait` takes milliseconds or
 * "steer". `frame` and `line` write anything to the host, valid or not. `answer` names a command and its answer from
 * now on, `ui` sends a request to the host, and `model` sends one request to the real model, with additional members.
 */
const STEPS: Record<string, string[]> = {
  say: ["pieces"],
  think: [],
  tool: ["args", "id", "output", "isError", "details", "updates", "ask"],
  host: ["args", "id"],
  together: [],
  ui: [],
  end: ["message", "usage"],
  wait: [],
  stderr: [],
  exit: [],
  frame: [],
  line: ["base64"],
  answer: ["data", "without", "refuse", "code", "delay", "silent", "from", "times"],
  model: [],
};

/** The script that a mark in the prompt names. Without a folder for scripts, the mark is plain text. */
export function scriptOf(prompt: string): string | undefined {
  if (!process.env.STANDIN_SCRIPTS) return undefined;
  return /\[\[play:([\w-]+)\]\]/.exec(prompt)?.[1];
}

/** Runs a script to its end; true when the run must end without a last frame. Throws when the script is invalid. */
export async function playScript(session: Session, name: string, signal: AbortSignal): Promise<boolean> {
  const stage: Stage = { session, signal, draft: undefined, silent: false };
  for (const step of readScript(name)) {
    if (signal.aborted) break;
    await playStep(stage, step);
  }
  close(stage, signal.aborted ? "aborted" : "stop");
  // A run must not end while a message waits.
  while (session.steers.length > 0 && !signal.aborted) {
    draftOf(stage).text("", "ok");
    close(stage, "stop");
  }
  return stage.silent;
}

interface Stage {
  session: Session;
  signal: AbortSignal;
  /** The assistant message that is still open. */
  draft: MessageDraft | undefined;
  silent: boolean;
}

function readScript(name: string): JsonRecord[] {
  const folder = process.env.STANDIN_SCRIPTS;
  if (!folder) throw new Error("STANDIN_SCRIPTS names no folder");
  const steps = asArray(JSON.parse(readFileSync(join(folder, `${name}.json`), "utf8")));
  if (!steps) throw new Error("a script is a list of steps");
  return steps.map((value, index) => {
    const step = asRecord(value) ?? {};
    const kind = kindOf(step);
    const known = kind && [kind, ...(STEPS[kind] ?? [])];
    const strange = known ? Object.keys(step).find((field) => !known.includes(field)) : "its kind";
    if (strange) throw new Error(`step ${index + 1}: ${strange} is not known`);
    return step;
  });
}

function kindOf(step: JsonRecord): string | undefined {
  return Object.keys(STEPS).find((kind) => step[kind] !== undefined);
}

async function playStep(stage: Stage, step: JsonRecord): Promise<void> {
  const { session, signal } = stage;
  switch (kindOf(step)) {
    case "say": {
      const draft = draftOf(stage);
      const pieces = asArray(step.pieces) ?? [step.say];
      const key = `say ${draft.content.length}`;
      for (const piece of pieces) draft.text(key, str(piece));
      return draft.close(key);
    }
    case "think": {
      const draft = draftOf(stage);
      const key = `think ${draft.content.length}`;
      draft.thinking(key, str(step.think));
      return draft.close(key);
    }
    case "tool":
    case "host":
      return playCalls(stage, [step]);
    case "together":
      return playCalls(
        stage,
        (asArray(step.together) ?? []).map((call) => asRecord(call) ?? {}),
      );
    case "ui":
      await session.requests.ask({ type: "extension_ui_request", ...asRecord(step.ui) }, signal);
      return;
    case "end":
      if (step.end === "silence") stage.silent = true;
      else close(stage, step.end as StopReason, asString(step.message) ?? undefined, step.usage);
      return;
    case "wait":
      if (step.wait === "steer") return waitForSteer(stage);
      // An abort ends the wait, and the script then stops.
      return sleep(Number(step.wait), undefined, { signal }).catch(() => {});
    case "stderr":
      process.stderr.write(str(step.stderr));
      return;
    case "exit":
      return process.exit(Number(step.exit));
    case "frame":
      return sendFrame(asRecord(step.frame) ?? {});
    case "line":
      return writeWhole(step.base64 === true ? Buffer.from(str(step.line), "base64") : str(step.line));
    case "answer":
      session.rules.push(step as unknown as AnswerRule);
      return;
    case "model":
      close(stage, "stop");
      await modelRound(session, signal, asRecord(step.model) ?? undefined);
  }
}

function draftOf(stage: Stage): MessageDraft {
  stage.draft ??= openMessage(stage.session);
  return stage.draft;
}

function close(stage: Stage, reason: StopReason, message?: string, usage?: unknown): void {
  const { session, draft } = stage;
  if (!draft && reason === "stop") return;
  const counts = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, ...asRecord(usage) };
  closeMessage(session, draft ?? openMessage(session), reason, counts, message);
  stage.draft = undefined;
}

async function playCalls(stage: Stage, steps: JsonRecord[]): Promise<void> {
  const draft = draftOf(stage);
  const calls = steps.map((step) => {
    const id = asString(step.id) ?? `call_${randomUUID()}`;
    const key = `call ${draft.content.length}`;
    draft.call(key, id, str(step.tool) || str(step.host));
    draft.callArguments(key, JSON.stringify(step.args ?? {}));
    draft.close(key);
    return { step, call: draft.content.at(-1) as ToolCallPart };
  });
  close(stage, "toolUse");
  await Promise.all(
    calls.map(({ step, call }) =>
      carryOut(stage.session, call, stage.signal, {
        approval: step.ask === "select" || step.ask === "confirm" ? step.ask : undefined,
        run: step.output === undefined ? undefined : (report) => scriptedResult(step, report),
      }),
    ),
  );
}

function scriptedResult(step: JsonRecord, report: (output: string) => void): ToolResult {
  for (const update of asArray(step.updates) ?? []) report(str(update));
  const details = asRecord(step.details);
  return {
    content: [{ type: "text", text: str(step.output) }],
    isError: step.isError === true,
    ...(details ? { details } : {}),
  };
}

async function waitForSteer({ session, signal }: Stage): Promise<void> {
  while (session.steers.length === 0 && !signal.aborted) await sleep(5);
}
