import { t } from "../../../shared/language/ui-language.ts";
import type { ScheduledRun, ScheduledTask } from "../../../shared/schedules/scheduled-tasks.ts";
import type { ScheduledTaskFile } from "./task-file.ts";

/** The content of the file while it is being changed. */
export class TaskFileDraft {
  readonly #content: ScheduledTaskFile;
  // A map, since replacing a value keeps its place.
  readonly tasks: Map<string, ScheduledTask>;
  readonly runs: Map<string, ScheduledRun>;
  isChanged = false;

  constructor(content: ScheduledTaskFile) {
    this.#content = content;
    this.tasks = new Map(content.tasks.map((task) => [task.id, task]));
    this.runs = new Map(content.runs.map((run) => [run.id, run]));
  }

  /** The task, if it is still the one that the person saw. */
  task(id: string, revision: number): ScheduledTask {
    const task = this.tasks.get(id);
    if (!task || task.deletedAt !== undefined) {
      throw new Error(t("Agendamento não encontrado.", "Schedule not found."));
    }
    if (task.revision === revision) return task;
    throw new Error(
      t("O agendamento mudou. Atualize e tente novamente.", "The schedule changed. Refresh and try again."),
    );
  }

  put(task: ScheduledTask): void {
    if (this.tasks.get(task.id) === task) return;
    this.tasks.set(task.id, task);
    this.isChanged = true;
  }

  putRun(run: ScheduledRun): void {
    this.runs.set(run.id, run);
    this.isChanged = true;
  }

  content(): ScheduledTaskFile {
    return { ...this.#content, tasks: [...this.tasks.values()], runs: [...this.runs.values()] };
  }
}
