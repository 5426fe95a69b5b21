/*
 * Merges the handler tables of the request modules into one lookup by method name and returns a
 * single function that answers from it. The services are handed out once, when the handler is
 * created, and the tables keep what they need in closures. An answer is passed on as it comes, a
 * value or a promise, so the caller has to cope with both.
 */
import { notOffered } from "../../host/bridge/not-offered.ts";
import { type AppMethod, isAppMethod } from "../../shared/protocol/method-tables.ts";
import type { RequestHandlers } from "../../shared/protocol/requests.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import { type AttachmentServices, attachmentRequests } from "./attachments.ts";
import { budgetRequests } from "./budgets.ts";
import { executionTraceRequests } from "./execution-traces.ts";
import { folderRequests } from "./folders.ts";
import { type LinkServices, linkRequests } from "./links.ts";
import { sessionRequests } from "./sessions.ts";
import { type SettingsServices, settingsRequests } from "./settings.ts";
import { usageRequests } from "./usage.ts";

/** Answers the requests that the desktop carries out itself. Those of subsystems it lacks say so. */
export function createAppRequestHandler(services: SettingsServices & LinkServices & AttachmentServices) {
  // Partial, because a method can lack a handler here. If two tables named the same method, the
  // later spread would win silently.
  const handlers: Partial<RequestHandlers<AppMethod>> = {
    ...settingsRequests(services),
    ...sessionRequests(),
    ...linkRequests(services),
    ...attachmentRequests(services),
    ...budgetRequests(),
    ...usageRequests(services),
    ...executionTraceRequests(services),
    ...folderRequests(),
  };
  // The name must pass isAppMethod before it serves as a key. Params that aren't a record become
  // {}, so handlers can destructure them without a check.
  return (method: string, params: unknown): unknown =>
    ((isAppMethod(method) && handlers[method]) || notOffered)(asRecord(params) ?? {});
}
