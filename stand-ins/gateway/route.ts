import type { IncomingHttpHeaders } from "node:http";
import { asRecord, type JsonRecord } from "../../src/shared/text/json-values.ts";
import { badRequest } from "./refusal.ts";

/** A request as routes see it. */
export interface Exchange {
  method: string;
  url: URL;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  json?: unknown;
  html?: string;
  /** Their type is in `headers`. */
  bytes?: Uint8Array;
  /** A complete event stream, one piece for each event. */
  events?: Iterable<StreamPiece>;
  /** An event stream that continues until the client disconnects. */
  live?: (signal: AbortSignal) => AsyncIterable<string>;
}

export interface StreamPiece {
  text: string;
  /** Whether this is a part of a growing text. */
  delta: boolean;
}

export interface Route {
  /** The credential that a request needs: a session or key, the analytics key, or none. */
  credential: "account" | "capture" | "none";
  answer(exchange: Exchange): Answer;
}

/** Routes by "METHOD /path"; "*" stands for any single part of a path. */
export type Routes = Record<string, Route>;

export function routeFor(routes: Routes, method: string, path: string): Route | undefined {
  const asked = `${method} ${path}`;
  const pieces = asked.split("/");
  const isMeant = (route: string) => {
    const wanted = route.split("/");
    return (
      wanted.length === pieces.length &&
      wanted.every((piece, index) => piece === "*" || piece === pieces[index])
    );
  };
  return routes[asked] ?? routes[Object.keys(routes).find(isMeant) ?? ""];
}

export function jsonBody({ body }: Exchange): JsonRecord {
  try {
    const record = asRecord(JSON.parse(body.toString("utf8")));
    if (record) return record;
  } catch {
    // Refused below.
  }
  throw badRequest("the body is no JSON object");
}
