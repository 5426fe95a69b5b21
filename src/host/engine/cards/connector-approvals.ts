import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { asksBeforeTool } from "../../harness/child/preparation/config-documents.ts";
import { mcpArgsDescription, normalizeProviderPermission } from "../../permissions/approval-request.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { govern } from "./governance.ts";
import { askPermission } from "./host-approvals.ts";

/**
 * Settles when a connector's tool may be called, and fails when it may not. The child itself asks only about tools
 * that were known when it started; this asks about those that a connector has added since.
 */
export async function authorizeConnectorTool(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  tool: string,
  args: JsonRecord,
  signal: AbortSignal,
): Promise<void> {
  const { permissionMode, prepared, grants, mode } = session;
  const isLeftToTools = permissionMode === "auto" || permissionMode === "accept-files";
  if (!isLeftToTools || asksBeforeTool(readFileSync(prepared.configFile, "utf8"), tool)) return;
  const card = {
    id: `connector-${randomUUID()}`,
    sessionID: session.id,
    tool,
    title: t(`Permitir ferramenta: ${tool}`, `Allow tool: ${tool}`),
    description: mcpArgsDescription(args),
    resources: [],
  };
  // The same key as in the child's own requests, so that one answer for the session covers both.
  const request = normalizeProviderPermission(card, JSON.stringify([tool]));
  if (request && grants.has(request.grantKey)) return;
  const verdict =
    request && govern(engine, session, { request, allowRule: mode !== "plan", offerable: true });
  if (verdict?.decision === "allow") return;
  if (request && verdict?.decision === "prompt") {
    const { decision: _prompt, ...offered } = verdict;
    if (await askPermission(engine, session, run, { request, ...offered }, signal)) return;
  }
  throw new Error("The person refused this tool call.");
}
