import { randomUUID } from "node:crypto";
import {
  CANCEL_METHOD,
  type RemoteRequestFrame,
  type RemoteRuntimeEvent,
  readRuntimeEvent,
} from "../../../host/remote/protocol/frames.ts";
import { LineReader } from "../../../host/streams/line-reader.ts";
import { REMOTE_MAX_FRAME_BYTES } from "../../../shared/sessions/remote-target.ts";
import { asRecord } from "../../../shared/text/json-values.ts";
import { type ClientProcess, remoteCancelled, stopProcess } from "./client-process.ts";

/** The host answered, and refused. Every other failure of a request leaves open what has become of it. */
export class RemoteRpcError extends Error {
  override name = "RemoteRpcError";
}

export interface RemoteTransport {
  /** Settles when the connection has ended, for whatever reason; never rejects. */
  readonly closed: Promise<void>;
  close(): void;
  /** A listener that answers promises is told no more than it can take. */
  subscribe(listener: (event: RemoteRuntimeEvent) => unknown): () => void;
  request(method: string, params?: unknown, signal?: AbortSignal): Promise<unknown>;
}

interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const REQUEST_TIMEOUT_MS = 60_000;
const KEPT_ERROR_CHARACTERS = 4096;
/** Events on their way to the windows, until the host has to wait. */
const MOST_UNTAKEN = 32;

/** What may rightly take longer than other requests: work that is done must not be told as failed. */
const LONGER_TIMEOUTS_MS: Record<string, number> = {
  "agent/start": 300_000,
  "agent/compact": 660_000,
  "remote/provision": 600_000,
  "app/git/commit": 660_000,
  "app/git/push": 300_000,
};

/** Talks with a remote host over the streams of a client, which it owns from now on. */
export function createRemoteTransport(
  child: ClientProcess,
  requestTimeoutMs = REQUEST_TIMEOUT_MS,
): RemoteTransport {
  const pending = new Map<string, PendingRequest>();
  const listeners = new Set<(event: RemoteRuntimeEvent) => unknown>();
  const lines = new LineReader(REMOTE_MAX_FRAME_BYTES);
  let settleClosed = () => {};
  const closed = new Promise<void>((settle) => {
    settleClosed = settle;
  });
  let errors = "";
  let ended: Error | undefined;
  let hasBegun = false;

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

  let untaken = 0;
  const pace = (taken: unknown) => {
    if (!(taken instanceof Promise)) return;
    if (++untaken >= MOST_UNTAKEN) child.stdout.pause();
    const settled = () => {
      if (--untaken < MOST_UNTAKEN) child.stdout.resume();
    };
    taken.then(settled, settled);
  };

  const receive = (line: string) => {
    const value = parseFrame(line);
    const frame = asRecord(value);
    if (frame?.event !== undefined) {
      const event = readRuntimeEvent(frame.event);
      if (!event) throw new Error("Invalid remote runtime event");
      for (const listener of [...listeners]) pace(deliver(event, listener));
      return;
    }
    if (typeof frame?.id !== "string" || typeof frame.ok !== "boolean") {
      throw new Error("Invalid remote runtime response");
    }
    // One that nobody waits for any more has ended in time or was given up.
    const request = pending.get(frame.id);
    if (frame.ok) request?.resolve(frame.result);
    else {
      const { error } = frame;
      request?.reject(new RemoteRpcError(typeof error === "string" ? error : "Remote request failed"));
    }
  };

  /** What the files of the person's shell print there comes before the first frame. */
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
    try {
      const fits = lines.read(chunk, (line) => {
        take(line);
        // A listener may have closed it.
        return !ended;
      });
      if (!fits) close(new Error("Remote response exceeded the frame limit"));
    } catch (error) {
      close(error as Error);
    }
  });
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors = (errors + text).slice(-KEPT_ERROR_CHARACTERS);
  });
  child.on("error", close);
  // Its end says more than that nothing can be written to it.
  child.stdin.on("error", () => stopProcess(child));
  child.on("close", (code) => {
    const reason = errors.trim();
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
        const timer = setTimeout(
          () => {
            end(() => reject(new Error(`Remote request timed out: ${method}`)));
            giveUp(id);
          },
          Math.max(requestTimeoutMs, longerTimeout(method, params)),
        ).unref();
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

/** A folder's requests travel inside one common method. */
function longerTimeout(method: string, params: unknown): number {
  const carriedOut = method === "workspace/request" ? asRecord(params)?.method : method;
  return LONGER_TIMEOUTS_MS[String(carriedOut)] ?? 0;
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

/** What one listener makes of an event is none of the others' business. */
function deliver(event: RemoteRuntimeEvent, listener: (event: RemoteRuntimeEvent) => unknown): unknown {
  try {
    return listener(event);
  } catch (error) {
    console.error("[remote] an event was not taken:", error);
    return undefined;
  }
}
