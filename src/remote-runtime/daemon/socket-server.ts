import type { Socket } from "node:net";
import {
  CANCEL_METHOD,
  type RemoteResponseFrame,
  type RemoteRuntimeEvent,
} from "../../host/remote/protocol/frames.ts";
import { OwnTurnError } from "../../host/runners/turn-errors.ts";
import { LineReader } from "../../host/streams/line-reader.ts";
import { REMOTE_MAX_FRAME_BYTES } from "../../shared/sessions/remote-target.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";

/** The runtime's functions for a connection. */
interface ServedRuntime {
  subscribe(listener: (event: RemoteRuntimeEvent) => void): () => void;
  request(method: string, params: unknown, signal: AbortSignal): Promise<unknown>;
}

const MAX_REQUESTS = 128;
/** The lengths to which texts are cut in a frame that is too long, tried in this order. */
const TEXT_LENGTHS = [100_000, 10_000, 1000];

/** Serves one connection until it closes. A violation of the protocol ends only this connection. */
export function serveRemoteSocket(socket: Socket, runtime: ServedRuntime): void {
  const running = new Map<string, AbortController>();
  const lines = new LineReader(REMOTE_MAX_FRAME_BYTES);

  const write = (frame: RemoteResponseFrame | { event: RemoteRuntimeEvent }) => {
    if (socket.destroyed) return;
    const line = lineOf(frame);
    // A desktop that is this far behind is disconnected, and reads everything again after reconnecting.
    if (!line || socket.writableLength > REMOTE_MAX_FRAME_BYTES) socket.destroy();
    else socket.write(line);
  };
  const answer = async (id: string, method: string, params: unknown) => {
    const controller = new AbortController();
    running.set(id, controller);
    try {
      write({ id, ok: true, result: (await runtime.request(method, params, controller.signal)) ?? {} });
    } catch (error) {
      const message = error instanceof Error ? error.message : "";
      const refusal = { id, ok: false, error: message || "The remote request failed." } as const;
      write(error instanceof OwnTurnError ? { ...refusal, isAtWork: true } : refusal);
    } finally {
      running.delete(id);
    }
  };
  const take = ({ id, method, params }: JsonRecord) => {
    if (method === CANCEL_METHOD) {
      running.get(String(asRecord(params)?.id))?.abort();
      return;
    }
    const isSound =
      typeof id === "string" &&
      id !== "" &&
      id.length <= 256 &&
      !running.has(id) &&
      typeof method === "string" &&
      method.length <= 128;
    if (!isSound) throw new Error("This is no request.");
    if (running.size >= MAX_REQUESTS) {
      write({ id, ok: false, error: "Too many concurrent remote requests." });
    } else void answer(id, method, params);
  };

  const unsubscribe = runtime.subscribe((event) => write({ event }));
  socket.on("data", (chunk) => {
    try {
      const fits = lines.read(chunk, (line) => {
        const frame = asRecord(JSON.parse(line));
        if (!frame) throw new Error("This is no frame.");
        take(frame);
        return true;
      });
      if (!fits) socket.destroy();
    } catch {
      socket.destroy();
    }
  });
  // "close" follows.
  socket.on("error", () => {});
  // Running requests are finished; only their answers are lost.
  socket.on("close", unsubscribe);
}

/**
 * Encodes a frame. A long conversation may exceed the limit: then the ends of its longest texts are cut, since
 * without an answer the desktop would lose the connection at every try.
 */
function lineOf(frame: object): Buffer | undefined {
  const written = Buffer.from(`${JSON.stringify(frame)}\n`);
  if (written.length <= REMOTE_MAX_FRAME_BYTES) return written;
  for (const most of TEXT_LENGTHS) {
    const shorten = (_: string, value: unknown) =>
      typeof value === "string" && value.length > most ? `${cutText(value, most)}…` : value;
    const shorter = Buffer.from(`${JSON.stringify(frame, shorten)}\n`);
    if (shorter.length <= REMOTE_MAX_FRAME_BYTES) return shorter;
  }
  return undefined;
}
