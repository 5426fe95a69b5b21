import { notOffered } from "../../host/bridge/not-offered.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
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
  const handlers: Record<string, (params: JsonRecord) => unknown> = {
    ...settingsRequests(services),
    ...sessionRequests(),
    ...linkRequests(services),
    ...attachmentRequests(services),
    ...budgetRequests(),
    ...usageRequests(services),
    ...executionTraceRequests(services),
    ...folderRequests(),
  };
  return (method: string, params: unknown): unknown =>
    (handlers[method] ?? notOffered)(asRecord(params) ?? {});
}
