import { readEventLines } from "../../host/streams/server-events.ts";
import type { CodingHarnessSession } from "../../shared/cloud/cloud-session.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";
import { askSandbox, openSandbox, type SandboxRequest, sessionPath } from "./sandbox-client.ts";
import { SandboxError } from "./sandbox-error.ts";
import { readSandboxSession } from "./sandbox-sessions.ts";

const AGENT_REQUEST_TIMEOUT_MS = 60_000;
/** The service sends something at least this often, if only a sign of life. */
const STREAM_IDLE_TIMEOUT_MS = 300_000;

const agentPath = (sessionId: string, path: string) => sessionPath(sessionId, `/coding-harness${path}`);

/** Asks the agent on the session's computer; its path comes encoded. */
export const askAgent = (sessionId: string, path: string, request: SandboxRequest = {}): Promise<unknown> =>
  askSandbox(agentPath(sessionId, path), { timeoutMs: AGENT_REQUEST_TIMEOUT_MS, ...request });

/** Wakes a stopped session. */
export async function resumeSandboxSession(sessionId: string): Promise<void> {
  try {
    await askAgent(sessionId, "/resume", { method: "POST" });
  } catch (error) {
    if (!isNotFound(error)) throw error;
    // An older service wakes it with the grant of a connection.
    await askAgent(sessionId, "/connection-grants", { method: "POST" }).catch((other) => {
      // The first answer says why there is nothing to wake.
      throw isNotFound(other) ? error : other;
    });
  }
}

export async function resumeAndRead(sessionId: string): Promise<CodingHarnessSession> {
  await resumeSandboxSession(sessionId);
  return readSandboxSession(sessionId);
}

const isRefusedWith = (error: unknown, ...statuses: number[]) =>
  error instanceof SandboxError && statuses.includes(error.status);

export const isNotFound = (error: unknown) => isRefusedWith(error, 404);
/** The session's computer is stopped, but could run. */
export const isResumable = (error: unknown) => isRefusedWith(error, 409);
/** The session's computer is stopped or gone. */
export const isUnavailable = (error: unknown) => isRefusedWith(error, 409, 410);
/** The service reached the agent, and that one failed. */
export const isUpstreamFailure = (error: unknown) =>
  isRefusedWith(error, 502) && (error as SandboxError).refusalCode === "coding_harness_upstream_error";
/** The agent may have got the request, although no answer of it has come. */
export const isAnswerLost = (error: unknown) =>
  error instanceof SandboxError &&
  (error.code === "unreachable" || isRefusedWith(error, 500, 502, 504)) &&
  !isUpstreamFailure(error);

interface AgentStream {
  sessionId: string;
  signal: AbortSignal;
  onConnected(): void;
  onEvent(event: JsonRecord): void;
  /** Reading waits until this settles. */
  room?(): Promise<void> | undefined;
}

/**
 * Follows what happens on the session's computer over one connection. Ends when the service ends it or the caller
 * gives up; any other end is a failure.
 */
export async function streamAgentEvents({ sessionId, signal, onConnected, onEvent, room }: AgentStream) {
  const silence = new AbortController();
  const watchdog = setTimeout(() => silence.abort(), STREAM_IDLE_TIMEOUT_MS);
  const either = AbortSignal.any([signal, silence.signal]);
  try {
    const { body } = await openSandbox(agentPath(sessionId, "/event"), {
      headers: { accept: "text/event-stream" },
      signal: either,
    });
    onConnected();
    for await (const lines of readEventLines(body)) {
      for (const line of lines) {
        const event = readEvent(line);
        if (event) onEvent(event);
        await room?.();
        either.throwIfAborted();
      }
      watchdog.refresh();
    }
  } catch (error) {
    if (signal.aborted) return;
    if (!silence.signal.aborted) throw error;
    throw new Error(t("O fluxo de eventos ficou em silêncio.", "The event stream fell silent."));
  } finally {
    clearTimeout(watchdog);
    silence.abort();
  }
}

/** Every `data:` line is an event by itself; other lines are ignored. */
function readEvent(line: string): JsonRecord | null {
  return line.startsWith("data:") ? asRecord(parseJson(line.slice("data:".length))) : null;
}
