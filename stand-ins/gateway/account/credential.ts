/*
 * Decides whether the headers of a request satisfy the credential its route needs, and returns the
 * refusal or undefined when they do. Contradictory credentials are refused with badRequest before
 * validity is judged, so the 401 is left for a missing, wrong or revoked one.
 */
import type { IncomingHttpHeaders } from "node:http";
import { badRequest, Refusal } from "../refusal.ts";
import type { Route } from "../route.ts";

const COOKIE = /(?:^|;\s*)better-auth\.session_token=([^;]+)/;

/**
 * Checks the credential of a request. A 401 is a normal answer; any other refusal means that the client made a
 * mistake.
 */
export function credentialFault(
  needed: Route["credential"],
  headers: IncomingHttpHeaders,
  revoked: ReadonlySet<string>,
): Refusal | undefined {
  const key = /^Bearer (.+)$/.exec(headers.authorization ?? "")?.[1];
  const session = COOKIE.exec(headers.cookie ?? "")?.[1];
  if (needed === "none") return undefined;
  if (needed === "capture") {
    if (key || session) return badRequest("a capture request must carry no credential");
    return headers["x-analytics-key"]
      ? undefined
      : new Refusal(401, "unauthorized", "x-analytics-key is missing");
  }
  if (key && session) return badRequest("a key and a session came together");
  if (key === "use-gate") return badRequest("the agent's placeholder arrived in place of a key");
  // A key passes unless it is "wrong"; a session must start with the prefix that sign-in.ts gives
  // its tokens. With neither, good is undefined and the 401 follows.
  const good = key ? key !== "wrong" : session?.startsWith("practice-");
  if (good && !revoked.has(key ?? session ?? "")) return undefined;
  return new Refusal(
    401,
    "unauthorized",
    key || session ? "the credential is not valid" : "no credential was sent",
  );
}
