/*
 * Describes a GET call passed on to a port of a session, whose 200 answer is taken as json with no
 * more specific schema, so callers must check its shape themselves.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, json, nullable, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The first three fields fill the path and are required, for example port 8080 and subpath status
 * give /ports/8080/status.
 */
export const ProxyBrowserPortRequestRequest = object({
  session_id: string,
  port: integer,
  subpath: string,
  session_token: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
});
export interface ProxyBrowserPortRequestRequest extends InputOf<typeof ProxyBrowserPortRequestRequest> {}

/** Asks a port inside a browser session; the answer is its JSON. */
export const sandboxProxyBrowserPortRequest = endpoint({
  id: "proxyBrowserPortRequest",
  at: "GET /api/v1/sandbox/sessions/{session_id}/ports/{port}/{subpath}",
  request: ProxyBrowserPortRequestRequest,
  answers: answer(200, json),
  errors: typed([422], errors.HTTPValidationError),
});
