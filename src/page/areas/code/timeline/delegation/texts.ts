/*
 * Holds the wording for subagent runs and workflow steps, Portuguese first and English second. The
 * tables are indexed directly by a run status, a step kind or a finding's severity, so callers
 * need no branching of their own. The satisfies clauses make the compiler reject a status or step
 * kind without an entry.
 */
import type { SubagentRun } from "../../../../../shared/subagents/subagent-run.ts";
import type { WorkflowStepKind } from "../../../../../shared/workflows/step-result.ts";
import { count, text } from "../../../../language.ts";

export const texts = {
  inBackground: () => text("em segundo plano", "in the background"),
  states: {
    queued: () => text("na fila", "queued"),
    // Empty on purpose for a status that needs no word: RunOutcome filters the empty text out, and
    // outcomeText in the workflow view falls back to the run's duration.
    running: () => "",
    "needs-input": () => "",
    completed: () => "",
    failed: () => text("falhou", "failed"),
    cancelled: () => text("parado", "stopped"),
    interrupted: () => text("interrompido", "interrupted"),
  } satisfies Record<SubagentRun["status"], () => string>,
  noAnswerYet: () => text("Ainda sem resposta.", "No answer yet."),
  noAnswer: () => text("Sem resposta.", "No answer."),
  reading: () => text("Lendo…", "Reading…"),
  stop: () => text("Parar este subagente", "Stop this subagent"),
  conversation: () => text("Conversa", "Conversation"),

  stages: {
    review: () => text("Revisão", "Review"),
    fix: () => text("Correção", "Fix"),
    verify: () => text("Verificação", "Check"),
  } satisfies Record<WorkflowStepKind, () => string>,
  waitsFor: {
    // Reviews come first and have no earlier stage to wait for, so their text says that they are
    // starting.
    review: () => text("Iniciando…", "Starting…"),
    fix: () => text("Espera as revisões", "Waits for the reviews"),
    verify: () => text("Espera a correção", "Waits for the fix"),
  } satisfies Record<WorkflowStepKind, () => string>,
  notBegun: () => text("Não começou", "Not started"),
  stoppedAt: {
    review: () => text("parou na revisão", "stopped at the review"),
    fix: () => text("parou na correção", "stopped at the fix"),
    verify: () => text("parou na verificação", "stopped at the check"),
  } satisfies Record<WorkflowStepKind, () => string>,
  fromBefore: () => text("de antes", "from before"),
  attempt: (number: number) => text(`${number}ª tentativa`, `attempt ${number}`),
  // Zero is handled before count so that it reads as a result: 0 gives "nothing found", 1 gives "1
  // finding" and 4 gives "4 findings".
  findings: (findings: number) =>
    findings === 0
      ? text("nada a apontar", "nothing found")
      : count(findings, ["1 achado", "1 finding"], [`${findings} achados`, `${findings} findings`]),
  files: (files: number) => count(files, ["1 arquivo", "1 file"], [`${files} arquivos`, `${files} files`]),
  passed: () => text("passou", "passed"),
  notPassed: () => text("não passou", "did not pass"),
  severities: {
    error: () => text("Erro", "Error"),
    warning: () => text("Aviso", "Warning"),
    info: () => text("Nota", "Note"),
  },
};
