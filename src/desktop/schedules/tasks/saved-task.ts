/*
 * Turns the input of a save into the task to store. `normalizeInput` checks the fields and gives
 * them one form; `savedTask` then merges them with the task that the draft holds under that id.
 * That task is first brought up to `now`, so the limits on changes and the count of used runs see
 * its present state. The result is returned and not put in the draft here.
 */
import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { scheduledWorkspaceIdentity } from "../../../host/bridge/request-params.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { ScheduledTask, ScheduledTaskInput } from "../../../shared/schedules/scheduled-tasks.ts";
import { isTaskInput } from "./task-file.ts";
import type { TaskFileDraft } from "./task-file-draft.ts";
import { advanced, nextUnusedTime, settled } from "./task-progress.ts";
import { validateSchedule } from "./task-schedule.ts";

type NormalInput = ScheduledTaskInput & { cron: string };

/** The input of a save, checked and in its one stored form. */
export function normalizeInput(input: unknown): NormalInput {
  if (!isTaskInput(input)) {
    throw new Error(t("Campos de agendamento inválidos.", "Invalid schedule fields."));
  }
  const { id, revision, targetSessionId, ownerSessionId, projectPath } = input;
  // Both or neither: with an id alone, `savedTask` would take the input for a new task.
  if ((id === undefined) !== (revision === undefined)) {
    throw new Error(t("Revisão do agendamento inválida.", "Invalid schedule revision."));
  }
  const { schedule, cron, timezone } = validateSchedule(input.schedule, input.timezone);
  const isOnce = schedule.frequency === "once";
  // A single time gets its limit of 1 by itself. An interval has no default and must bring one,
  // while the other frequencies may go without a limit.
  const maxRuns = input.maxRuns ?? (isOnce ? 1 : undefined);
  if ((isOnce && maxRuns !== 1) || (schedule.frequency === "interval" && maxRuns === undefined)) {
    throw new Error(t("Escolha uma quantidade de execuções válida.", "Choose a valid run count."));
  }
  return {
    ...(id !== undefined && { id }),
    ...(revision !== undefined && { revision }),
    name: input.name.trim(),
    prompt: input.prompt,
    projectPath: projectPath === null ? null : resolve(projectPath),
    model: input.model.trim(),
    permissionMode: input.permissionMode,
    ...{ schedule, cron, timezone },
    enabled: input.enabled,
    ...(maxRuns !== undefined && { maxRuns }),
    ...(targetSessionId !== undefined && { targetSessionId: targetSessionId.trim() }),
    ...(ownerSessionId !== undefined && { ownerSessionId: ownerSessionId.trim() }),
  };
}

/** The task as it stands after saving: a new one, or the one that the input names. */
export function savedTask(
  { id, revision, ...wanted }: NormalInput,
  draft: TaskFileDraft,
  now: number,
): ScheduledTask {
  const found = id === undefined || revision === undefined ? undefined : draft.task(id, revision);
  // Times that came due since the last write are used up first. If that ends the task,
  // `requireAllowed` refuses to enable it again.
  const previous = found && advanced(found, now);
  if (previous) requireAllowed(previous, wanted);
  const { maxRuns } = wanted;
  const consumed = previous ? consumedRuns(previous, wanted) : 0;
  const kept = {
    ...(previous?.completedAt !== undefined && { completedAt: previous.completedAt }),
    ...(previous?.lastScheduledAt !== undefined && { lastScheduledAt: previous.lastScheduledAt }),
  };
  // `kept` brings `lastScheduledAt` along, so a changed schedule cannot give a time that is
  // already used.
  const next = wanted.enabled ? nextUnusedTime({ ...wanted, ...kept }, now) : null;
  // Refused for a new task alone; an existing one with no time left is ended by `settled` below.
  if (!previous && wanted.enabled && next === null) {
    throw new Error(t("Escolha um horário de execução futuro.", "Choose a future run time."));
  }
  // With 3 of 10 runs used, a new limit of 5 leaves 2, and a limit of 2 leaves 0, which `settled`
  // takes as the end.
  const task: ScheduledTask = {
    id: previous?.id ?? randomUUID(),
    revision: (previous?.revision ?? 0) + 1,
    ...wanted,
    nextRunAt: next,
    createdAt: previous?.createdAt ?? now,
    updatedAt: now,
    ...(maxRuns !== undefined && { remainingRuns: Math.max(0, maxRuns - consumed) }),
    ...kept,
  };
  return settled(task, now);
}

/** How many of the wanted runs are used. A single time that replaces a repetition has yet to come. */
function consumedRuns(
  { schedule, maxRuns = 0, remainingRuns = 0 }: ScheduledTask,
  wanted: NormalInput,
): number {
  // Six used runs of an interval would otherwise leave max(0, 1 - 6) = 0 for the single time, and
  // the task would end before it came.
  const isNewTime = wanted.schedule.frequency === "once" && schedule.frequency !== "once";
  // A task without a limit gives 0 - 0, so a limit that is set later starts in full.
  return isNewTime ? 0 : maxRuns - remainingRuns;
}

/** A task stays with its project and conversation: its runs go on there, with what is known there. */
function requireAllowed(previous: ScheduledTask, wanted: Omit<NormalInput, "id" | "revision">): void {
  // A finished task can still be edited as long as the input leaves it disabled.
  if (wanted.enabled) requireUnfinished(previous);
  if (previous.ownerSessionId !== wanted.ownerSessionId) {
    throw new Error(
      t("O proprietário do agendamento não pode ser alterado.", "The schedule owner cannot be changed."),
    );
  }
  // Without a conversation, the project may change and a conversation may still be set.
  if (previous.targetSessionId === undefined) return;
  const isSame =
    previous.targetSessionId === wanted.targetSessionId &&
    isSameProject(previous.projectPath, wanted.projectPath);
  if (isSame) return;
  throw new Error(
    t(
      "A conversa e o projeto deste agendamento não podem ser alterados.",
      "The conversation and project of this schedule cannot be changed.",
    ),
  );
}

export function requireUnfinished({ completedAt }: ScheduledTask): void {
  if (completedAt === undefined) return;
  throw new Error(
    t(
      "Este agendamento foi concluído. Crie um novo para executar novamente.",
      "This schedule is complete. Create a new one to schedule more runs.",
    ),
  );
}

export function isSameProject(one: string | null, other: string | null): boolean {
  // A missing project equals nothing but another missing one, and null never reaches the identity
  // function.
  if (one === null || other === null) return one === other;
  return scheduledWorkspaceIdentity(one) === scheduledWorkspaceIdentity(other);
}
