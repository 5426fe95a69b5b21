/*
 * Holds the wording of the schedules area in Portuguese and English, from fixed labels to
 * sentences about a task's timing and its runs. Fixed labels sit in one table of functions, while
 * the functions below it put together descriptions from a task or a run. A task's line joins its
 * schedule, its next time and the runs left; a run's line joins its outcome and when it finished.
 * Hours and weekdays of a schedule are formatted in UTC, since they are plain clock values,
 * whereas actual instants are shown in this computer's time.
 */
import type { ScheduledRun, ScheduledTask } from "../../../shared/schedules/scheduled-tasks.ts";
import { systemTimezone } from "../../../shared/schedules/scheduled-tasks.ts";
import { count, locale, text } from "../../language.ts";
import { atTimeText, dateText, dayTimeText, spanText } from "../../words/times.ts";

/**
 * Divides the distance between two midnights. The quotient is rounded, because a day with a clock
 * change is not exactly this long.
 */
const DAY_MS = 86_400_000;

/**
 * Every entry is a function, so its text is chosen when it is shown and not once when the module
 * loads.
 */
export const texts = {
  title: () => text("Tarefas agendadas", "Scheduled tasks"),
  add: () => text("Nova tarefa", "New task"),
  intro: () => {
    const zone = zoneName();
    return text(
      `Rodam enquanto o aplicativo está aberto. Fuso: ${zone}.`,
      `They run while the app is open. Time zone: ${zone}.`,
    );
  },
  empty: () =>
    text(
      "O que você repete, o agente pode fazer sozinho: toda manhã, olhar os erros novos e propor correções.",
      "The agent can do by itself what you do again and again: every morning, look at the new errors and propose fixes.",
    ),
  isStopped: (isPassing: boolean) =>
    isPassing
      ? text("Enquanto isso, nada roda aqui.", "Nothing runs here meanwhile.")
      : text(
          "Aqui nada roda até o aplicativo ser aberto de novo.",
          "Nothing runs here until the app is opened again.",
        ),
  done: () => text("Encerradas", "Ended"),
  runNow: () => text("Executar agora", "Run now"),
  stop: () => text("Parar", "Stop"),
  answer: () => text("Responder", "Answer"),
  openNamed: (name: string) => text(`Abrir ${name}`, `Open ${name}`),
  openSession: () => text("Abrir a sessão", "Open the session"),

  prompt: () => text("O que o agente faz", "What the agent does"),
  promptHint: () =>
    text("Olhe os erros novos e proponha correções", "Look at the new errors and propose fixes"),
  name: () => text("Nome", "Name"),
  isOn: () => text("Ligada", "On"),
  when: () => text("Quando", "When"),
  repeats: () => text("Repete", "Repeats"),
  frequencies: {
    // The keys are the frequencies of a schedule, so the form can look up a label by the value
    // itself.
    once: () => text("Uma vez", "Once"),
    interval: () => text("Intervalo", "Interval"),
    hourly: () => text("A cada hora", "Every hour"),
    daily: () => text("Todo dia", "Every day"),
    weekly: () => text("Toda semana", "Every week"),
  },
  dayAndTime: () => text("Dia e hora", "Day and time"),
  time: () => text("Hora", "Time"),
  minute: () => text("No minuto", "At minute"),
  weekday: () => text("Dia da semana", "Day of the week"),
  weekdayName: (weekday: number) => weekdayName(weekday),
  every: () => text("A cada", "Every"),
  unit: () => text("Unidade", "Unit"),
  units: {
    // The keys are the sizes of the units in minutes, the same numbers that the draft stores as
    // its unit.
    1: () => text("minutos", "minutes"),
    60: () => text("horas", "hours"),
    1440: () => text("dias", "days"),
  },
  times: () => text("Quantas vezes", "How many times"),
  noLimit: () => text("sem limite", "no limit"),
  zone: () => text("Fuso horário", "Time zone"),
  next: (times: readonly number[]) => {
    // Taken once, so that all times in the sentence are worded relative to the same moment.
    const now = Date.now();
    const list = new Intl.ListFormat(locale(), { type: "conjunction" });
    const shown = list.format(times.map((at) => dayTimeText(at, now)));
    return text(`Próximas: ${shown}.`, `Next: ${shown}.`);
  },
  nextOne: (at: number) => {
    const shown = dayTimeText(at, Date.now());
    return text(`Roda ${shown}.`, `Runs ${shown}.`);
  },
  isOver: () => text("Esse horário já passou.", "This time has already passed."),
  // Belongs to a limit at or below the number of runs already done, for example 2 after 3 runs.
  isUsedUp: () =>
    text(
      "A tarefa já rodou essa quantidade de vezes: ao salvar, ela termina.",
      "The task has already run this many times: saving ends it.",
    ),
  sameTime: (other: string) =>
    text(
      `“${other}” começa na mesma hora e na mesma pasta: só uma das duas vai rodar.`,
      `“${other}” starts at the same time in the same folder: only one of the two will run.`,
    ),
  how: () => text("Como", "How"),
  session: () => text("Sessão", "Session"),
  sessionHelp: () =>
    text(
      "Uma sessão que continua lembra o que já foi feito.",
      "A session that continues remembers what has been done.",
    ),
  newSession: () => text("Nova a cada vez", "A new one each time"),
  goneSession: () => text("Uma que foi excluída", "One that was deleted"),
  folder: () => text("Pasta", "Folder"),
  otherFolder: () => text("Escolher outra pasta", "Choose another folder"),
  model: () => text("Modelo", "Model"),
  permissions: () => text("Permissões", "Permissions"),
  permissionsHelp: () =>
    text(
      "Quando precisa de aprovação, o agente espera por você.",
      "When it needs approval, the agent waits for you.",
    ),
  isDone: () =>
    text(
      "Esta tarefa foi encerrada e não roda mais sozinha.",
      "This task has ended and no longer runs by itself.",
    ),
  missed: () => text("não rodou na hora marcada", "did not run at its time"),
  runs: () => text("Execuções", "Runs"),
  cancel: () => text("Cancelar", "Cancel"),
  save: () => text("Salvar", "Save"),
  reload: () => text("Recarregar", "Reload"),
  // The ellipsis marks the button that opens a question; the one that really deletes has none.
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: (name: string) => text(`Excluir ${name}?`, `Delete ${name}?`),
  deleteDetail: () =>
    text(
      "Ela não roda mais. As sessões das execuções são mantidas.",
      "It will not run again. The sessions of its runs are kept.",
    ),
  deleteNow: () => text("Excluir", "Delete"),
};

/** When a task runs, in words: "Toda segunda às 7:30". */
function scheduleText({ schedule, timezone }: Pick<ScheduledTask, "schedule" | "timezone">): string {
  // The zone is named only where it differs from this computer's. "America/Sao_Paulo" becomes
  // "America/Sao Paulo" in brackets. A single run and an interval leave it out, as neither is tied
  // to a clock time in a zone.
  const zone = timezone === systemTimezone() ? "" : ` (${timezone.replaceAll("_", " ")})`;
  switch (schedule.frequency) {
    case "once":
      return text("Uma vez", "Once");
    case "interval":
      return everyText(schedule.minutes);
    case "hourly": {
      // Only the English form writes the minute like a clock: 5 gives ":05" there, but "5 min" in
      // Portuguese.
      const minute = String(schedule.minute).padStart(2, "0");
      return text(`A cada hora, aos ${schedule.minute} min`, `Every hour at :${minute}`) + zone;
    }
    case "daily": {
      const time = atTimeText(clockText(schedule));
      return text(`Todo dia ${time}`, `Every day ${time}`) + zone;
    }
    case "weekly": {
      const [time, day] = [atTimeText(clockText(schedule)), weekdayName(schedule.weekday)];
      const isMale = schedule.weekday === 0 || schedule.weekday === 6;
      return text(`${isMale ? "Todo" : "Toda"} ${day} ${time}`, `Every ${day} ${time}`) + zone;
    }
  }
}

/**
 * Picks the largest unit that divides evenly. Days must be tested first, since whole days are also
 * whole hours: 2880 gives 2 days, 120 gives 2 h, and 90 stays at 90 min.
 */
function everyText(minutes: number): string {
  if (minutes % 1440 === 0) {
    const days = minutes / 1440;
    return count(days, ["A cada dia", "Every day"], [`A cada ${days} dias`, `Every ${days} days`]);
  }
  if (minutes % 60 === 0) return text(`A cada ${minutes / 60} h`, `Every ${minutes / 60} h`);
  return text(`A cada ${minutes} min`, `Every ${minutes} min`);
}

// 1 January 2023 was a Sunday.
const weekdayName = (weekday: number) =>
  dateText(Date.UTC(2023, 0, 1 + weekday, 12), { weekday: "long", timeZone: "UTC" });

/**
 * The hour and minute are placed in a UTC date and formatted in UTC, so 7:30 stays 7:30 whatever
 * this computer's zone or clock changes.
 */
const clockText = ({ hour, minute }: { hour: number; minute: number }) =>
  dateText(Date.UTC(2023, 0, 1, hour, minute), { hour: "numeric", minute: "2-digit", timeZone: "UTC" });

/**
 * Takes just the zone's name out of a formatted date, and falls back to the system's identifier if
 * there is no such part.
 */
const zoneName = () =>
  new Intl.DateTimeFormat(locale(), { timeZoneName: "longGeneric" })
    .formatToParts()
    .find(({ type }) => type === "timeZoneName")?.value ?? systemTimezone();

/**
 * The local midnight that begins the day of an instant, in milliseconds.
 */
const dayOf = (at: number) => new Date(at).setHours(0, 0, 0, 0);

/** "próxima em 12 min", "próxima amanhã". */
function nextText(at: number, now: number): string {
  // Never below 1, so a time that is 10 seconds away or has just passed still reads as 1 min.
  const minutes = Math.max(1, Math.round((at - now) / 60_000));
  if (minutes < 60) return text(`próxima em ${minutes} min`, `next in ${minutes} min`);
  // Counts calendar days, not spans of 24 hours: from 23:00 to 1:30 is 150 minutes, yet the result
  // is 1, "tomorrow". Rounding absorbs days of 23 or 25 hours.
  const days = Math.round((dayOf(at) - dayOf(now)) / DAY_MS);
  const time = atTimeText(dateText(at, { hour: "numeric", minute: "2-digit" }));
  if (days === 0) return text(`próxima ${time}`, `next ${time}`);
  if (days === 1) return text("próxima amanhã", "next tomorrow");
  // From 30 days on, a date says more than a count.
  if (days < 30) return text(`próxima em ${days} dias`, `next in ${days} days`);
  const day = dateText(at, { day: "numeric", month: "short", year: "numeric" });
  return text(`próxima em ${day}`, `next on ${day}`);
}

/** When a task runs, and its next time. */
export function stateText(task: ScheduledTask, now: number): string {
  const { nextRunAt, completedAt, remainingRuns, schedule } = task;
  // A single run needs no count, and an ended task has nothing left to announce.
  const left = schedule.frequency === "once" || completedAt !== undefined ? undefined : remainingRuns;
  // Parts that do not apply are false and drop out below. A task can read "Every 2 h · next in 12
  // min · 3 runs left". Without a next time it is "off", unless it has ended, which adds neither.
  const parts = [
    scheduleText(task),
    nextRunAt !== null && nextText(nextRunAt, now),
    nextRunAt === null && completedAt === undefined && text("desligada", "off"),
    left !== undefined &&
      count(left, ["falta 1 execução", "1 run left"], [`faltam ${left} execuções`, `${left} runs left`]),
  ];
  return parts.filter((part) => part !== false).join(" · ");
}

/** The outcome and time of the last run. */
export function lastText(run: ScheduledRun | undefined, now: number): string {
  if (!run) return text("nunca rodou", "never ran");
  const outcome = outcomeText(run);
  // An unfinished run has no time to add, so its outcome stands alone.
  if (run.finishedAt === null) return outcome;
  const when = dayTimeText(run.finishedAt, now);
  return text(`última ${outcome}, ${when}`, `last one ${outcome}, ${when}`);
}

/** The outcome of a run. */
export function outcomeText({ status, startedAt, finishedAt, error, skipReason }: ScheduledRun): string {
  switch (status) {
    // A run that is claimed but not yet running looks the same to the person.
    case "claimed":
    case "running":
      return text("rodando agora", "running now");
    case "needs-attention":
      return text("espera por você", "waits for you");
    case "succeeded": {
      const span = spanText((finishedAt ?? 0) - (startedAt ?? 0));
      return text(`concluída em ${span}`, `completed in ${span}`);
    }
    case "failed": {
      // The final full stop goes, because the caller may continue with a comma and the time: "No
      // network." becomes "failed: No network".
      const reason = error ? `: ${error.replace(/\.$/, "")}` : "";
      return text(`falhou${reason}`, `failed${reason}`);
    }
    case "cancelled":
      return text("parada", "stopped");
    case "interrupted":
      return text("interrompida: o aplicativo fechou", "interrupted: the app closed");
    case "skipped":
      return skipText(skipReason);
  }
}

/**
 * Two reasons have their own words. Whatever else arrives, also a missing reason, is told as an
 * overlap with the task's previous run.
 */
function skipText(reason: ScheduledRun["skipReason"]): string {
  if (reason === "session-overlap") {
    return text("pulada: a sessão estava ocupada", "skipped: the session was busy");
  }
  return reason === "project-overlap"
    ? text(
        "pulada: outra tarefa rodava na mesma pasta",
        "skipped: another task was running in the same folder",
      )
    : text("pulada: a anterior ainda rodava", "skipped: the previous run was still going");
}

/** The time for which a run was planned. */
export const runTimeText = (at: number) =>
  dateText(at, { day: "numeric", month: "short", hour: "numeric", minute: "2-digit" });
