import { isRegistryId } from "../../../host/sessions/registry-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asNumber, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import {
  askAgent,
  isAnswerLost,
  isNotFound,
  isResumable,
  isUpstreamFailure,
  resumeSandboxSession,
} from "../agent-client.ts";
import type { Sleep } from "./event-follower.ts";
import { spokenText } from "./parts.ts";
import {
  type CloudSession,
  forgetConversation,
  type TurnRun,
  useConversation,
  withdraw,
} from "./session-state.ts";

/** The path of a conversation on the agent, and of what lies below it. */
export const conversationPath = (id: string, below: string) => `/session/${encodeURIComponent(id)}${below}`;

/** The agent's conversations, the latest used first. */
async function listConversations({ id }: CloudSession): Promise<string[]> {
  const rows = asArray(await askAgent(id, "/session"))?.map(asRecord);
  if (!rows?.every((row) => isRegistryId(row?.id))) {
    throw new Error(
      t(
        "A sessão na nuvem retornou uma lista inválida de conversas do agente.",
        "The cloud session returned an invalid agent conversation list.",
      ),
    );
  }
  const usedAt = (row: JsonRecord | null) => asNumber(Number(asRecord(row?.time)?.updated ?? 0)) ?? 0;
  return rows.toSorted((a, b) => usedAt(b) - usedAt(a)).map((row) => String(row?.id));
}

interface Search {
  /** Asks the agent although the conversation in use was confirmed before. */
  again?: true;
  /** Begins a new one without looking. */
  anew?: true;
}

/** The conversation that the session goes on in: the known one, else the latest of the agent's, else a new one. */
async function conversationOf(session: CloudSession, search: Search = {}): Promise<string> {
  if (session.finding) return session.finding;
  if (!search.again && session.conversationId && session.isConfirmed) return session.conversationId;
  const finding = findConversation(session, search).finally(() => {
    if (session.finding === finding) delete session.finding;
  });
  session.finding = finding;
  return finding;
}

async function findConversation(session: CloudSession, { anew }: Search): Promise<string> {
  const known = session.conversationId;
  const listed = anew ? [] : await listConversations(session);
  const kept = known !== null && listed.includes(known) ? known : listed[0];
  if (!anew && known !== null && kept !== known) forgetConversation(session);
  const id = kept ?? (await beginConversation(session));
  useConversation(session, id);
  return id;
}

async function beginConversation(session: CloudSession): Promise<string> {
  const answer = await askAgent(session.id, "/session", { method: "POST", body: {} });
  const id = asRecord(answer)?.id;
  if (!isRegistryId(id)) {
    throw new Error(
      t(
        "A sessão na nuvem não informou a conversa do agente.",
        "The cloud session didn't provide the agent conversation.",
      ),
    );
  }
  // A new conversation has used nothing yet.
  session.view.isUsageWhole = true;
  return id;
}

/** Turns the session's computer on, if it is off. */
export async function wake(session: CloudSession): Promise<void> {
  session.waking ??= resumeSandboxSession(session.id).finally(() => {
    delete session.waking;
  });
  await session.waking;
}

/** Asked before every prompt: a prompt's own answer does not tell that its conversation is gone. */
export async function conversationForPrompt(session: CloudSession): Promise<string> {
  const ask = () => conversationOf(session, { again: true });
  try {
    return await ask().catch(async (error) => {
      if (!isResumable(error)) throw error;
      await wake(session);
      return ask();
    });
  } catch (error) {
    // While its computer starts, the service can't confirm the conversation.
    if (!isResumable(error)) throw error;
    return session.conversationId ?? conversationOf(session, { anew: true });
  }
}

/** Puts another conversation in place of one that was found gone, unless that has happened already. */
async function replaceConversation(
  session: CloudSession,
  gone: string,
  replacement?: string,
): Promise<string> {
  if (session.conversationId !== gone || session.finding) return conversationOf(session);
  forgetConversation(session);
  if (!replacement) return conversationOf(session, { anew: true });
  useConversation(session, replacement);
  return replacement;
}

/** Reads something of the conversation, after one attempt with another one when it is gone. */
export async function readConversation(session: CloudSession, below: string) {
  const read = async (id: string) => ({
    id,
    answer: await askAgent(session.id, conversationPath(id, below)),
  });
  const id = await conversationOf(session);
  try {
    return await read(id);
  } catch (error) {
    if (!isNotFound(error)) throw error;
    return read(await replaceConversation(session, id));
  }
}

/** When the agent is asked whether it has a prompt, after the answer to that was lost. */
const LOOKS_MS = [500, 1000, 2000, 4000, 8000];

/** The agent may have the prompt, and can't be asked: only the person can decide whether to send it again. */
export class PromptInDoubt extends Error {}

/** Whether the agent has a prompt that it did not have before. `known`: the messages from before. */
async function hasArrived(
  session: CloudSession,
  { id, text, known, sleep }: { id: string; text: string; known: ReadonlySet<string>; sleep: Sleep },
  failure: unknown,
): Promise<boolean> {
  for (const delay of LOOKS_MS) {
    await sleep(delay, new AbortController().signal);
    if (!session.isCurrent()) throw failure;
    const answer = await askAgent(session.id, conversationPath(id, "/message")).catch(() => null);
    const rows = asArray(answer)?.map(asRecord);
    if (!rows) continue;
    return rows.some((row) => {
      const message = asRecord(row?.info);
      const said = (asArray(row?.parts) ?? []).map((part) => spokenText(asRecord(part) ?? {}));
      return message?.role === "user" && !known.has(String(message.id)) && said.includes(text);
    });
  }
  throw new PromptInDoubt(errorMessage(failure));
}

/**
 * Hands a prompt over; once more, to another conversation, when this one is gone. A prompt that may have arrived is not
 * sent again. Answers false when the turn was stopped or overtaken meanwhile.
 */
export async function sendPrompt(
  session: CloudSession,
  run: TurnRun,
  { id, text, model }: { id: string; text: string; model: string },
  sleep: Sleep,
): Promise<boolean> {
  const body = { parts: [{ type: "text", text }], model };
  const known = new Set(session.view.requests);
  const send = (to: string) =>
    askAgent(session.id, conversationPath(to, "/prompt_async"), { method: "POST", body });
  try {
    await send(id);
    return true;
  } catch (failure) {
    if (isAnswerLost(failure) && (await hasArrived(session, { id, text, known, sleep }, failure)))
      return true;
    if (!isUpstreamFailure(failure)) throw failure;
    const listed = await listConversations(session).catch(() => {
      throw failure;
    });
    if (!isStillWanted(session, run, failure)) return false;
    if (listed.includes(id)) throw failure;
    const replacement = await replaceConversation(session, id, listed[0]);
    if (!isStillWanted(session, run, failure)) return false;
    if (replacement === id) throw failure;
    await send(replacement);
    return true;
  }
}

function isStillWanted(session: CloudSession, run: TurnRun, failure: unknown): boolean {
  if (!session.isCurrent()) throw failure;
  if (session.run === run && !run.cancelled) return true;
  withdraw(session, run);
  return false;
}
