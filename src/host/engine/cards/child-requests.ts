import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import { log } from "../../diagnostics/log.ts";
import { TALKING_TOOLS } from "../../harness/child/command/tool-policy.ts";
import type { HarnessEventFrame } from "../../harness/child/harness-child.ts";
import { askMethod, questionFromRequest, uiCancel } from "../../harness/child/question-frames.ts";
import { type ApprovalAsk, readApprovalAsk } from "../../permissions/approval-ask.ts";
import { ompFrameToolName, permissionFromOmpRequest } from "../../permissions/approval-request.ts";
import { asksRepository, mayRunGit, programStarters } from "../../permissions/repository-programs.ts";
import { stopChild } from "../children/child-exit.ts";
import type { Engine } from "../state/engine.ts";
import type { PermissionAsk, QuestionAsk } from "../state/sessions/card-table.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";
import { finishTurn } from "../turn/finish-turn.ts";
import { govern, ruleDenies } from "./governance.ts";
import { readsHandedOver } from "./handed-over.ts";
import { permissionResponse, showPermission, showQuestion } from "./open-cards.ts";

// The matched word has to end there, in any script: "não" must not match "noção".
const APPROVE_OPTION = /^(?:approve|allow|permit|yes|autorizar|permitir)(?![\p{L}\p{N}_])/iu;
const DENY_OPTION = /^(?:deny|reject|no|n[aã]o|negar|recusar)(?![\p{L}\p{N}_])/iu;

/** Handles a request for which the child waits: answers it at once, or shows the person a card. */
export function handleUiRequest(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  frame: HarnessEventFrame,
): void {
  const id = asString(frame.id);
  if (id === null || boundedUtf8Size(id, INTERACTION_LIMITS.identityBytes) === null) {
    failInteractiveBoundary(engine, session, run);
    return;
  }
  const answer = (response: JsonRecord) => {
    // Without the answer the child would wait for ever.
    if (!session.child.send(response)) failInteractiveBoundary(engine, session, run);
  };
  const method = askMethod(frame);
  if (!method) {
    log("omp", "pedido de UI respondido automaticamente:", asString(frame.method) ?? "(sem método)");
    answer(uiCancel(id));
    return;
  }
  if (asksItself(session, run, ompFrameToolName(frame))) {
    const request = permissionFromOmpRequest(frame, session.id);
    if (request) {
      answer(permissionResponse(permissionAsk(frame, request, run), true));
      return;
    }
  }
  const approval = readApprovalAsk(frame, {
    sessionId: session.id,
    sessionCwd: session.cwd,
    callsInFlight: session.tools.all(),
    lastToolCalls: session.lastToolCalls,
    knownServers: () => {
      const server = engine.children.of(session.child)?.connectors?.serverOf?.(ompFrameToolName(frame));
      return server === undefined ? (engine.connectorNames?.() ?? []) : [server];
    },
  });
  if (approval && approval !== "unreadable") {
    // A request that only the person may approve is asked each time: the unique key keeps an earlier permission from
    // matching.
    const request = approval.plain ? approval.request : { ...approval.request, grantKey: id };
    const ask = permissionAsk(frame, request, run);
    const decide = (onlyAsked: boolean, startsPrograms = false) => {
      const shown = startsPrograms ? { ...request, startsPrograms } : request;
      const asked = { ...approval, request: shown, onlyAsked };
      handleApproval(engine, session, run, asked, { ...ask, request: shown }, answer);
    };
    const { command } = approval;
    if (!mayRunGit(command)) {
      decide(true);
      return;
    }
    void programStarters(session.cwd).then(async (mayStart) => {
      const onlyAsked = !asksRepository(command) || !(await mayStart(command));
      // What even this command starts, nobody expects. Commits rightly run hooks.
      const startsPrograms = await mayStart("git status");
      if (isLive(session, run)) decide(onlyAsked, startsPrograms);
      else answer(permissionResponse(ask, false));
    });
    return;
  }
  // An approval that can't be read must not be shown as an ordinary question.
  const question = approval ? null : questionFromRequest(frame, method, session.id);
  if (!question) {
    // In a subagent's session an error would make its work count as failed.
    if (approval && !session.subagentChild) {
      const message = t(
        "Uma ação do agente foi recusada: é longa demais para um pedido de permissão.",
        "An action of the agent was refused: it is too long for a permission request.",
      );
      engine.emit(session.id, { type: "error", message }, run.turnId);
    }
    answer(uiCancel(id));
    return;
  }
  const ask: QuestionAsk = { method, request: question, turnId: run.turnId };
  if (isNewAsk(engine, session, run, id, ask)) showQuestion(engine, session, run, ask);
}

/**
 * Whether the request is about a host's tool that asks the person itself. The name alone does not tell, since a path
 * in the message may contain it.
 */
function asksItself({ tools }: LiveSession, { hostTools }: TurnRun, toolName: string): boolean {
  const inFlight = tools.all();
  const isMeant = inFlight.length === 0 || inFlight.some(({ name }) => name === toolName);
  return isMeant && hostTools.approvesItself(toolName);
}

/** `onlyAsked`: the command starts nothing beside what it names. */
function handleApproval(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  { request, call, command, plain, onlyAsked, ...approval }: ApprovalAsk & { onlyAsked: boolean },
  ask: PermissionAsk,
  answer: (response: JsonRecord) => void,
): void {
  const { permissionMode } = session;
  const readOnly = approval.readOnly && onlyAsked;
  const isHandedOver = plain && call !== undefined && readsHandedOver(session, call);
  const onlyTalks =
    plain && TALKING_TOOLS.includes(request.tool) && request.title === `Allow tool ${request.tool}?`;
  const mayApprove = session.mode !== "plan" || readOnly || isHandedOver || onlyTalks;
  const approvedAlready =
    permissionMode === "bypass" ||
    onlyTalks ||
    (permissionMode !== "always-ask" && (isHandedOver || (plain && session.grants.has(request.grantKey)))) ||
    (permissionMode === "auto" && readOnly);
  if (mayApprove && approvedAlready) {
    answer(permissionResponse(ask, !ruleDenies(engine, session, { request, command })));
    return;
  }
  if (!isNewAsk(engine, session, run, request.id, ask)) return;
  // A rule made in one repository must not approve programs that another repository names.
  const allowRule = mayApprove && plain && onlyAsked;
  const verdict = govern(engine, session, { request, command, allowRule, offerable: plain });
  if (verdict.decision !== "prompt") {
    answer(permissionResponse(ask, verdict.decision === "allow"));
    return;
  }
  const { decision: _prompt, ...offered } = verdict;
  showPermission(engine, session, run, { ...ask, ...offered });
}

/** False when a card already shows the request, and when none can be shown: then the turn ends. */
function isNewAsk(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  id: string,
  ask: QuestionAsk | PermissionAsk,
): boolean {
  const { questions, permissions, full } = session.cards;
  const open = questions.get(id) ?? permissions.get(id);
  if (!open && !full) return true;
  if (!open || identityOf(open) !== identityOf(ask)) failInteractiveBoundary(engine, session, run);
  return false;
}

function identityOf(ask: QuestionAsk | PermissionAsk): string {
  const { method, turnId, request } = ask;
  const values = "approveValue" in ask || "denyValue" in ask ? [ask.approveValue, ask.denyValue] : [];
  return JSON.stringify([method, turnId, request, ...values]);
}

function failInteractiveBoundary(engine: Engine, session: LiveSession, run: TurnRun): void {
  if (!isLive(session, run)) return;
  const message = t(
    "O agente enviou solicitações interativas inválidas ou em excesso.",
    "The agent sent invalid or excessive interactive requests.",
  );
  finishTurn(engine, session, "error", message);
  stopChild(engine, session.child);
}

function permissionAsk(
  frame: HarnessEventFrame,
  request: PermissionAsk["request"],
  run: TurnRun,
): PermissionAsk {
  const { turnId } = run;
  if (frame.method !== "select") return { request, method: "confirm", turnId };
  const options = (asArray(frame.options) ?? []).flatMap((option) => asString(option) ?? []);
  const approveValue = onlyOption(options, APPROVE_OPTION);
  const denyValue = onlyOption(options, DENY_OPTION);
  return {
    request,
    method: "select",
    turnId,
    ...(approveValue !== undefined && { approveValue }),
    ...(denyValue !== undefined && { denyValue }),
  };
}

/** The one option that matches; undefined when several do, since the choice would be a guess. */
function onlyOption(options: readonly string[], pattern: RegExp): string | undefined {
  const matching = options.filter((option) => pattern.test(option.trim()));
  return matching.length === 1 ? matching[0] : undefined;
}
