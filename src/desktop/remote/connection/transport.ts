import { randomUUID } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  CANCEL_METHOD,
  type RemoteRequestFrame,
  type RemoteRuntimeEvent,
  readRuntimeEvent,
} from "../../../host/remote/protocol/frames.ts";
import { LineReader } from "../../../host/streams/line-reader.ts";
import { Pace } from "../../../host/streams/pace.ts";
import { deferred } from "../../../host/waiting/deferred.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { REMOTE_MAX_FRAME_BYTES } from "../../../shared/sessions/remote-target.ts";
import { asRecord } from "../../../shared/text/json-values.ts";
import { type ClientProcess, remoteCancelled, stopProcess } from "./client-process.ts";

/** The host answered, and refused. After any other failure it is unknown whether it carried the request out. */
export class RemoteRpcError extends Error {
  override name = "RemoteRpcError";
  /** The host itself has a turn in the session. */
  readonly isAtWork: boolean;

  constructor(message: string, isAtWork = false) {
    super(message);
    this.isAtWork = isAtWork;
  }
}

export interface RemoteTransport {
  /** Settles when the connection has ended, for whatever reason; never rejects. */
  readonly closed: Promise<void>;
  close(): void;
  /** Events wait while a promise that the listener answered is pending. */
  subscribe(listener: (event: RemoteRuntimeEvent) => unknown): () => void;
  request(method: string, params?: unknown, signal?: AbortSignal): Promise<unknown>;
}

interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The host gives each program that it asks two minutes, and may need several for one answer. */
const REQUEST_TIMEOUT_MS = 300_000;
/** What the ssh client ends with when it failed itself, and not the command. */
export const SSH_FAILED = 255;
const KEPT_ERROR_CHARACTERS = 4096;
/** How long output from one host is processed without a pause, so that other work isn't delayed. */
const TURN_MS = 30;

/** The longest delay that a timer takes. */
const WITHOUT_END_MS = 2 ** 31 - 1;
/** Most of these may rightly take longer than others: work that gets done must not be reported as failed. */
const OWN_TIMEOUTS_MS: Record<string, number> = {
  // The host answers it at once, and the person waits for the connection.
  "remote/hello": 60_000,
  "agent/compact": 660_000,
  "agent/restoreTurn": 660_000,
  "agent/rewindTurn": 660_000,
  "remote/provision": 600_000,
  // The repository's hooks take as long as they need; the person can stop them. A start may check out a branch.
  "agent/start": WITHOUT_END_MS,
  "app/git/commit": WITHOUT_END_MS,
  "app/git/push": WITHOUT_END_MS,
};

/** Talks with a remote host over the streams of a client, which it owns from now on. */
export function createRemoteTransport(
  child: ClientProcess,
  requestTimeoutMs = REQUEST_TIMEOUT_MS,
): RemoteTransport {
  const pending = new Map<string, PendingRequest>();
  const listeners = new Set<(event: RemoteRuntimeEvent) => unknown>();
  const lines = new LineReader(REMOTE_MAX_FRAME_BYTES);
  const pace = new Pace();
  const { promise: closed, resolve: settleClosed } = deferred();
  let errors = "";
  let ended: Error | undefined;
  let hasBegun = false;
  let hasComplained = false;

  const close = (error: Error) => {
    if (ended) return;
    ended = error;
    for (const { reject } of pending.values()) reject(error);
    listeners.clear();
    stopProcess(child);
    settleClosed();
  };

  const send = (frame: RemoteRequestFrame) => {
    const line = `${JSON.stringify(frame)}\n`;
    if (Buffer.byteLength(line) > REMOTE_MAX_FRAME_BYTES) {
      throw new Error("Remote request exceeded the frame limit");
    }
    child.stdin.write(line);
  };
  const giveUp = (id: string) => {
    if (!ended) send({ id: randomUUID(), method: CANCEL_METHOD, params: { id } });
  };

  /** A listener that fails must not keep the event from the others. */
  const deliver = (event: RemoteRuntimeEvent, listener: (event: RemoteRuntimeEvent) => unknown): unknown => {
    try {
      return listener(event);
    } catch (error) {
      // Where the log is a file, a host that sends nothing else would fill the disk.
      if (!hasComplained) console.error("[remote] an event was not taken:", error);
      hasComplained = true;
      return undefined;
    }
  };

  const receive = (line: string) => {
    const value = parseFrame(line);
    const frame = asRecord(value);
    if (frame?.event !== undefined) {
      const event = readRuntimeEvent(frame.event);
      if (!event) throw new Error("Invalid remote runtime event");
      for (const listener of [...listeners]) pace.note(deliver(event, listener), line.length);
      return;
    }
    if (typeof frame?.id !== "string" || typeof frame.ok !== "boolean") {
      throw new Error("Invalid remote runtime response");
    }
    // The request may have timed out or been given up meanwhile.
    const request = pending.get(frame.id);
    if (frame.ok) request?.resolve(frame.result);
    else {
      const { error, isAtWork } = frame;
      const message = typeof error === "string" ? error : "Remote request failed";
      request?.reject(new RemoteRpcError(message, isAtWork === true));
    }
  };

  /** The start-up files of the person's shell may print something before the first frame. */
  const take = (line: string) => {
    if (line.length === 0) return;
    try {
      receive(line);
      hasBegun = true;
    } catch (error) {
      if (hasBegun) throw error;
    }
  };

  child.stdout.on("data", (chunk: Buffer) => {
    if (ended) return;
    const until = performance.now() + TURN_MS;
    let read = chunk.length;
    try {
      const fits = lines.read(chunk, (line, next) => {
        take(line);
        // A listener may have closed it.
        const goesOn = !ended && !pace.room() && performance.now() < until;
        if (!goesOn) read = next;
        return goesOn;
      });
      if (!fits) close(new Error("Remote response exceeded the frame limit"));
      const room = pace.room();
      if (ended || (read === chunk.length && !room)) return;
      // Puts the rest back into the stream, which ends only after that.
      child.stdout.pause();
      child.stdout.unshift(chunk.subarray(read));
      void (room ?? nextTurn()).then(() => child.stdout.resume());
    } catch (error) {
      close(error as Error);
    }
  });
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors = (errors + text).slice(-KEPT_ERROR_CHARACTERS);
  });
  child.on("error", close);
  // The client's end says more than a failed write: wait for it.
  child.stdin.on("error", () => stopProcess(child));
  child.on("close", (code) => {
    // For every other failure the client prints the reason itself.
    const silence =
      hasBegun && code === SSH_FAILED ? t("o host parou de responder", "the host stopped responding") : "";
    const reason = errors.trim() || silence;
    close(new Error(`Remote connection closed (${code ?? "disconnected"})${reason && `: ${reason}`}`));
  });

  return {
    closed,
    close: () => close(new Error("Remote connection closed")),
    subscribe(listener) {
      if (!ended) listeners.add(listener);
      return () => listeners.delete(listener);
    },
    request(method, params, signal) {
      if (ended) return Promise.reject(ended);
      if (signal?.aborted) return Promise.reject(remoteCancelled());
      const id = randomUUID();
      return new Promise((resolve, reject) => {
        const end = (settle: () => void) => {
          if (!pending.delete(id)) return;
          clearTimeout(timer);
          signal?.removeEventListener("abort", cancel);
          settle();
        };
        const cancel = () => {
          end(() => reject(remoteCancelled()));
          giveUp(id);
        };
        const timer = setTimeout(() => {
          end(() => reject(new Error(`Remote request timed out: ${method}`)));
          giveUp(id);
        }, ownTimeout(method, params) ?? requestTimeoutMs).unref();
        signal?.addEventListener("abort", cancel, { once: true });
        pending.set(id, {
          resolve: (result) => end(() => resolve(result)),
          reject: (error) => end(() => reject(error)),
        });
        try {
          send({ id, method, ...(params !== undefined && { params }) });
        } catch (error) {
          end(() => reject(error));
        }
      });
    },
  };
}

/** Requests about a folder travel inside "workspace/request". */
function ownTimeout(method: string, params: unknown): number | undefined {
  const carriedOut = method === "workspace/request" ? asRecord(params)?.method : method;
  return OWN_TIMEOUTS_MS[String(carriedOut)];
}

function parseFrame(line: string): object {
  let value: unknown;
  try {
    value = JSON.parse(line);
  } catch {
    throw new Error("Invalid JSON from remote runtime");
  }
  if (typeof value !== "object" || value === null) throw new Error("Invalid remote runtime frame");
  return value;
}
