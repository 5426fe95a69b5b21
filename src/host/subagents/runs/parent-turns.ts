import { realpath } from "node:fs/promises";
import { t } from "../../../shared/language/ui-language.ts";
import type { SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import type { ManagerState, SubagentParent } from "./manager-state.ts";

/** The data that a new turn provides; the rest is looked up. */
export type ParentTurnCapture = Omit<SubagentParent, "definitions" | "instructions"> &
  Partial<Pick<SubagentParent, "definitions" | "instructions">>;

/** Stores what the subagents of a turn start with, so that later changes of settings and files don't affect them. */
export async function captureParent(manager: ManagerState, turn: ParentTurnCapture): Promise<void> {
  ensureAvailable(manager, turn.sessionId);
  const [cwd, definitions, instructions] = await Promise.all([
    realpath(turn.cwd),
    turn.definitions ?? manager.discover(turn.cwd).then(({ resolved }) => resolved),
    turn.instructions ?? manager.loadInstructions(turn.cwd),
  ]);
  ensureAvailable(manager, turn.sessionId);
  manager.parents.set(turn.sessionId, {
    ...turn,
    cwd,
    tools: [...turn.tools],
    definitions: structuredClone(definitions),
    instructions,
  });
  manager.stoppedParents.delete(turn.sessionId);
}

export function ensureAvailable(manager: ManagerState, sessionId: string): void {
  if (manager.disposed) {
    throw new Error(
      t("O gerenciador de subagentes foi encerrado.", "The subagent manager has been disposed."),
    );
  }
  if (isGone(manager, sessionId)) {
    throw new Error(t("A sessão principal não existe mais.", "The parent session no longer exists."));
  }
}

export const isGone = ({ deletedParents, options }: ManagerState, sessionId: string) =>
  deletedParents.has(sessionId) || options.parentExists?.(sessionId) === false;

/** Whether results can be delivered to the parent. */
export const canDeliver = (manager: ManagerState, sessionId: string) =>
  !manager.disposed && !manager.stoppedParents.has(sessionId) && !isGone(manager, sessionId);

/** The parent's last turn. */
export function parentOf(manager: ManagerState, sessionId: string): SubagentParent {
  ensureAvailable(manager, sessionId);
  const parent = manager.parents.get(sessionId);
  if (parent) return parent;
  throw new Error(
    t(
      "O turno principal ainda não capturou a política de subagentes.",
      "The parent turn has not captured its subagent policy.",
    ),
  );
}

/**
 * The same, but throws unless `turnId` is still that turn and hasn't been cancelled. Call it again after every await.
 */
export function continuationParent(
  manager: ManagerState,
  sessionId: string,
  turnId?: string,
  signal?: AbortSignal,
): SubagentParent {
  const parent = parentOf(manager, sessionId);
  if (turnId !== undefined && turnId !== parent.turnId) {
    throw new Error(
      t(
        "O turno principal de origem não está mais ativo.",
        "The originating parent turn is no longer active.",
      ),
    );
  }
  assertNotStopped(manager, sessionId, signal);
  return parent;
}

export function assertNotStopped(manager: ManagerState, sessionId: string, signal?: AbortSignal): void {
  if (canDeliver(manager, sessionId) && !signal?.aborted) return;
  throw new Error(t("O turno principal foi cancelado.", "The parent turn was cancelled."));
}

/**
 * Throws if a plugin has changed since the turn began, since its agent would differ from what the turn was offered.
 */
export async function assertPluginCurrent(
  manager: ManagerState,
  cwd: string,
  definition: SubagentInfo,
): Promise<void> {
  const { id, name, source, revision } = definition;
  if (source.scope !== "plugin") return;
  const { agents } = await manager.discover(cwd);
  const isCurrent = agents.some(
    (agent) =>
      agent.id === id &&
      agent.name === name &&
      agent.source.scope === source.scope &&
      agent.source.path === source.path &&
      agent.source.pluginId === source.pluginId &&
      agent.enabled &&
      agent.effective &&
      agent.revision === revision,
  );
  if (isCurrent) return;
  throw new Error(
    t(
      "O agente do plugin foi alterado, desativado ou removido. Atualize o catálogo antes de executá-lo.",
      "The plugin agent changed, was disabled or was removed. Refresh the catalogue before running it.",
    ),
  );
}
