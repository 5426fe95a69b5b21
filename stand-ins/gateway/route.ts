import type { IncomingHttpHeaders } from "node:http";
import { asRecord, type JsonRecord } from "../../src/shared/text/json-values.ts";
import { badRequest } from "./refusal.ts";

/** A request as a route sees it. */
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
  /** Of the type that `headers` name. */
  bytes?: Uint8Array;
  /** An event stream, one finished event each. */
  events?: Iterable<StreamPiece>;
  /** An event stream of what happens from now on, until the client leaves. */
  live?: (signal: AbortSignal) => AsyncIterable<string>;
}

export interface StreamPiece {
  text: string;
  /** A piece of running text, which a person sees grow. */
  delta: boolean;
}

export interface Route {
  /** Who may ask: somebody signed in or with a key, the analytics key alone, or anybody. */
  credential: "account" | "capture" | "none";
  answer(exchange: Exchange): Answer;
}

/** Routes by "METHOD /path"; "*" stands for any one piece of a path. */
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
