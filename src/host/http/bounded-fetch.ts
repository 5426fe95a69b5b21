import { Readable } from "node:stream";
import { readBoundedText } from "./bounded-text.ts";
import { exchange } from "./http-exchange.ts";

/**
 * An `exchange` in the form of the platform's `fetch`, for libraries that need one. Answers have the usual size
 * limit, except files: their size has to be checked by the caller.
 */
export async function boundedFetch(input: string | Request, options?: RequestInit): Promise<Response> {
  const request = new Request(input, options);
  const content = Buffer.from(await request.arrayBuffer());
  const { status, headers, body } = await exchange(request.url, {
    method: request.method,
    headers: Object.fromEntries(request.headers),
    // The signal of a `Request` object ends together with it, so the caller's own counts.
    signal: options?.signal ?? (typeof input === "string" ? request : input).signal,
    ...(content.length > 0 && { body: content }),
  });
  const isFile = status === 200 && /^application\/(?:octet-stream|zip)\b/.test(headers["content-type"] ?? "");
  const answer = isFile ? (Readable.toWeb(body) as ReadableStream) : await readBoundedText(body);
  const lines = Object.entries(headers).map(([name, value]): [string, string] => [name, String(value)]);
  return new Response(answer || null, { status, headers: lines });
}
