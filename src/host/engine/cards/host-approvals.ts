import { createHash, randomUUID } from "node:crypto";
import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { mcpArgsDescription } from "../../permissions/approval-request.ts";
import { browserActionNeedsPermission } from "../../tools/browser.ts";
import { type BrowserAction, changesPage } from "../../tools/browser-action.ts";
import type { WorkflowReconciliation } from "../../tools/delegation/workflows.ts";
import type { Engine } from "../state/engine.ts";
import type { PermissionAsk } from "../state/sessions/card-table.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";
import { govern } from "./governance.ts";
import { declinePermission, showPermission } from "./open-cards.ts";

// The host carries out these actions for the child, whose own approvals don't cover them.

/** Settles when the action may run, and fails when it may not. */
export async function authorizeBrowserAction(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  action: BrowserAction,
  signal: AbortSignal,
): Promise<void> {
  if (!isLive(session, run) || signal.aborted) throw new Error("Browser action was cancelled.");
  const { permissionMode } = session;
  if (!browserActionNeedsPermission(action, permissionMode)) return;
  const element = await engine.browser?.nameOf(action, signal);
  const site = await engine.browser?.siteOf(action, signal);
  if (!isLive(session, run) || signal.aborted) throw new Error("Browser action was cancelled.");
  // With the site, since a permission to press Enter on one site must not count on another.
  const content = createHash("sha256")
    .update(JSON.stringify({ ...action, element, site }, null, 2))
    .digest("hex");
  const grantKey = `browser:${content}`;
  if (permissionMode !== "always-ask" && session.grants.has(grantKey)) return;
  ensureRoom(session);
  // The id of the browser session means nothing to the person.
  const { sessionId: _, ...args } = action;
  const request: PermissionRequest = {
    id: `browser-${randomUUID()}`,
    sessionID: session.id,
    tool: "browser_use",
    title: t(`Permitir ação do navegador: ${action.action}`, `Allow browser action: ${action.action}`),
    description: mcpArgsDescription(args),
    resources: "tabId" in action && action.tabId ? [action.tabId] : [],
    ...(element && { element }),
    ...(site && { site }),
    grantKey,
  };
  const { decision, ...offered } = govern(engine, session, {
    request,
    allowRule: session.mode !== "plan",
    offerable: true,
  });
  if (decision === "allow") return;
  const approved =
    decision === "prompt" && (await askPermission(engine, session, run, { request, ...offered }, signal));
  if (!approved) throw new Error("Browser action permission was rejected or cancelled.");
  // A key and a click by the picture also work on what has taken the place of the page or frame on the card.
  if (changesPage(action) && (await engine.browser?.siteOf(action, signal)) !== site) {
    throw new Error("The tab shows another site now; read the page again.");
  }
}

/** Always asks the person: no mode, rule or earlier answer replaces this question. */
export async function authorizeWorkflowReconciliation(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  input: { runId: string; reconciliation: WorkflowReconciliation[] },
  signal: AbortSignal,
): Promise<void> {
  if (!isLive(session, run) || signal.aborted) throw new Error("Workflow reconciliation was cancelled.");
  ensureRoom(session);
  const id = `workflow-${randomUUID()}`;
  const request: PermissionRequest = {
    id,
    sessionID: session.id,
    tool: "workflow_resume",
    title: t(
      "Repetir etapas do workflow após conferir seus efeitos?",
      "Retry workflow steps after checking their effects?",
    ),
    description: `${retryWarning()}\n\n${JSON.stringify(input, null, 2)}`,
    resources: [input.runId, ...input.reconciliation.map(({ stepId }) => stepId)],
    grantKey: id,
  };
  if (!(await askPermission(engine, session, run, { request }, signal))) {
    throw new Error("Workflow reconciliation permission was rejected or cancelled.");
  }
}

function ensureRoom({ cards }: LiveSession): void {
  if (cards.full) throw new Error("Too many pending action permissions.");
}

/** Asks the person about an action. The answer counts only while the turn still waits for the action. */
export function askPermission(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  card: Pick<PermissionAsk, "request" | "rule" | "offer">,
  signal: AbortSignal,
): Promise<boolean> {
  return new Promise((resolve) => {
    const decline = () => void declinePermission(engine, session, card.request.id);
    const respond = (approved: boolean) => {
      signal.removeEventListener("abort", decline);
      resolve(approved && isLive(session, run) && !signal.aborted);
    };
    signal.addEventListener("abort", decline, { once: true });
    showPermission(engine, session, run, { ...card, method: "confirm", turnId: run.turnId, respond });
  });
}

const retryWarning = () =>
  t(
    "Uma tentativa anterior pode ter alterado arquivos ou serviços externos. Confira as evidências antes de autorizar outra tentativa. A repetição pode duplicar efeitos.",
    "An earlier attempt may have changed files or external services. Check the evidence before authorizing another attempt. Retrying can duplicate effects.",
  );
