/*
 * Decides whether a tool call from an app's view may go ahead. A call is checked against its abort
 * signal and plan mode, then against the grants of the session, then against the rules; what is
 * still undecided becomes a card, and the card's callback settles the promise that the view waits
 * on. An abort declines the card.
 */
import { createHash, randomUUID } from "node:crypto";
import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { appToolDenied, type McpAppToolCall } from "../../connectors/apps/app-registry.ts";
import { mcpArgsDescription } from "../../permissions/approval-request.ts";
import { storedMode, storedPermissionMode } from "../records/stored-modes.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { govern } from "./governance.ts";
import { declinePermission, showPermission } from "./open-cards.ts";

/**
 * Asks the person whether an app's view may call a tool, or fails when that is refused unasked. The card belongs to the
 * view, so it stays when the turn ends. The modes that the person has chosen count, not those of the last turn.
 */
export function authorizeAppTool(engine: Engine, session: LiveSession) {
  // Looked up anew at each use, so a mode that is changed while a card is open counts when the
  // answer arrives.
  const chosen = () => engine.registry.getEntry(session.id);
  return async (call: McpAppToolCall): Promise<boolean> => {
    const { signal } = call;
    if (signal.aborted || storedMode(chosen()) === "plan") throw appToolDenied();
    const request = appRequest(session.id, call);
    const permissionMode = storedPermissionMode(chosen());
    const isGranted = permissionMode === "bypass" || session.grants.has(request.grantKey);
    // Under always-ask, a grant that the session already holds doesn't let the call pass here.
    if (permissionMode !== "always-ask" && isGranted) return true;
    if (session.cards.full) throw new Error("Too many pending action permissions.");
    const verdict = govern(engine, session, { request, allowRule: true, offerable: true });
    if (verdict.decision === "allow") return true;
    if (verdict.decision === "deny") throw appToolDenied();

    const { decision: _prompt, ...offered } = verdict;
    return new Promise((resolve) => {
      const decline = () => void declinePermission(engine, session, request.id);
      const respond = (approved: boolean) => {
        signal.removeEventListener("abort", decline);
        // Time has passed since the card appeared, so an approval is checked again: after an abort
        // or a switch to plan mode it resolves to false.
        const isWanted = approved && !signal.aborted && storedMode(chosen()) !== "plan";
        resolve(isWanted && session.child.alive && engine.table.isCurrent(session));
      };
      signal.addEventListener("abort", decline, { once: true });
      const card = { request, ...offered, method: "confirm", lifetime: "view", respond } as const;
      showPermission(engine, session, undefined, card);
    });
  };
}

function appRequest(
  sessionID: string,
  { serverId, toolName, modelToolName, input }: McpAppToolCall,
): PermissionRequest {
  // The input is left out, so a permission for the session covers later calls of this tool with
  // other arguments. JSON keeps the parts apart: server "a" with tool "b" can't give the same text
  // as server "ab" with an empty tool name.
  const identity = JSON.stringify(["mcp-app", serverId, toolName]);
  return {
    id: `mcp-app-${randomUUID()}`,
    sessionID,
    tool: modelToolName,
    title: t(`Permitir chamada do aplicativo: ${toolName}`, `Allow app tool call: ${toolName}`),
    description: mcpArgsDescription(input),
    resources: [],
    grantKey: `provider:sha256:${createHash("sha256").update(identity).digest("hex")}`,
    lifetime: "view",
  };
}
