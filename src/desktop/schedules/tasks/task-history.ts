import { MAX_JSON_FILE_BYTES } from "../../../host/state/json-file.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { isActiveScheduledRun } from "../../../shared/schedules/scheduled-tasks.ts";
import type { ScheduledTaskFile } from "./task-file.ts";

const MAX_RUNS_KEPT = 100;

/** The content with as much history as the file can hold. Tasks are never dropped for it. */
export function fitted(content: ScheduledTaskFile): ScheduledTaskFile {
  let kept = pruned(content, MAX_RUNS_KEPT);
  if (isStorable(kept)) return kept;
  kept = withoutDeleted(kept);
  for (let most = MAX_RUNS_KEPT; most > 0 && !isStorable(kept); ) {
    most = Math.floor(most / 2);
    kept = pruned(kept, most);
  }
  if (isStorable(kept)) return kept;
  throw storageFull();
}

/** Refuses tasks that leave the file less room than this, even without any history. */
export function assertRoom(content: ScheduledTaskFile, bytes: number): void {
  if (!isStorable(pruned(withoutDeleted(content), 0), bytes)) throw storageFull();
}

const storageFull = () =>
  new Error(
    t(
      "O armazenamento de agendamentos atingiu o limite de tamanho. Nenhuma alteração foi salva.",
      "Scheduled task storage reached its size limit. No changes were saved.",
    ),
  );

/** As the file is written: indented, and with a line feed at its end. */
const isStorable = (content: ScheduledTaskFile, room = 0) =>
  Buffer.byteLength(JSON.stringify(content, null, 2)) + room < MAX_JSON_FILE_BYTES;

/** Keeps the newest runs of each task, and all that are active. */
function pruned(content: ScheduledTaskFile, most: number): ScheduledTaskFile {
  const active = content.runs.filter(isActiveScheduledRun);
  const finished = content.runs.filter((run) => !isActiveScheduledRun(run)).reverse();
  finished.sort((one, other) => other.createdAt - one.createdAt);
  const kept = new Set(active);
  const counts = new Map<string, number>();
  for (const run of [...active, ...finished]) {
    const count = counts.get(run.taskId) ?? 0;
    if (count < most) kept.add(run);
    counts.set(run.taskId, count + 1);
  }
  return { ...content, runs: content.runs.filter((run) => kept.has(run)) };
}

function withoutDeleted(content: ScheduledTaskFile): ScheduledTaskFile {
  const deleted = new Set(content.tasks.flatMap(({ id, deletedAt }) => (deletedAt === undefined ? [] : id)));
  const runs = content.runs.filter((run) => !deleted.has(run.taskId) || isActiveScheduledRun(run));
  const used = new Set(runs.map(({ taskId }) => taskId));
  return { ...content, tasks: content.tasks.filter(({ id }) => !deleted.has(id) || used.has(id)), runs };
}
