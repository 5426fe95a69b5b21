/*
 * Gives certain tools by name their icon, their verbs and the arguments that serve as the object.
 * stepText looks here before it turns to the tool families, so an entry overrides the family's
 * wording. Being listed has a second effect: isForReading returns false for such a tool unless its
 * call holds questions. A new entry therefore changes both the words of a step and whether it
 * opens when everything is expanded.
 */
import { text } from "../../../../language.ts";
import type { IconName } from "../../../../ui/icons.tsx";
import { BROWSER_VERBS } from "./browser-verbs.ts";
import type { Verbs } from "./verbs.ts";

/** Tools of the workbench, with better words than "used". */
interface OwnTool extends Verbs {
  icon: IconName;
  /** The arguments that name the tool's object, the best first. */
  keys: readonly string[];
  /** Better words for single actions of a tool that has several. */
  byAction?: ReadonlyMap<unknown, Verbs>;
}

/**
 * Having "question" among the keys makes ownObject ask questionsOf first, so the line shows the
 * first question with its answers, as in "Which colour? · Blue". The keys are searched directly
 * only when no question is found.
 */
const asks: OwnTool = {
  icon: "question",
  keys: ["question", "title", "header"],
  runs: () => text("Perguntando", "Asking"),
  ran: () => text("Perguntou", "Asked"),
  to: () => text("perguntar", "ask"),
};

/**
 * Without keys the object is empty, and the line consists of the verb alone. Both workflow_list
 * and workflow_status use this entry.
 */
const looksUpWorkflows: OwnTool = {
  icon: "list",
  keys: [],
  runs: () => text("Consultando os fluxos", "Looking up the workflows"),
  ran: () => text("Consultou os fluxos", "Looked up the workflows"),
  to: () => text("consultar os fluxos", "look up the workflows"),
};

/**
 * Names must be in lower case here, because stepText and isForReading lower the tool's name before
 * the lookup.
 */
export const OWN_TOOLS: ReadonlyMap<string, OwnTool> = new Map([
  ["ask", asks],
  ["question", asks],
  ["ask_user_question", asks],
  [
    "read_session_context",
    {
      icon: "document",
      keys: ["query"],
      runs: () => text("Consultando outra sessão", "Looking up another session"),
      ran: () => text("Consultou outra sessão", "Looked up another session"),
      to: () => text("consultar outra sessão", "look up another session"),
    },
  ],
  [
    "browser_use",
    {
      icon: "globe",
      keys: ["url"],
      byAction: BROWSER_VERBS,
      // These verbs serve only when byAction has no entry for the action. "click" gives "Clicked
      // in the page", while an action not in that map gives "Browsed"; the url is the object in
      // both cases.
      runs: () => text("Navegando", "Browsing"),
      ran: () => text("Navegou", "Browsed"),
      to: () => text("navegar", "browse"),
    },
  ],
  [
    "schedule_create",
    {
      icon: "clock",
      keys: ["title", "name", "prompt"],
      // The first argument with text wins: an empty title, no name and the prompt "Sum up the
      // news" show the prompt.
      runs: () => text("Agendando", "Scheduling"),
      ran: () => text("Agendou", "Scheduled"),
      to: () => text("agendar", "schedule"),
    },
  ],
  [
    "schedule_list",
    {
      icon: "clock",
      keys: [],
      runs: () => text("Consultando a agenda", "Looking up the schedules"),
      ran: () => text("Consultou a agenda", "Looked up the schedules"),
      to: () => text("consultar a agenda", "look up the schedules"),
    },
  ],
  [
    "schedule_cancel",
    {
      icon: "clock",
      keys: [],
      // Which schedule is meant does not appear in the line, since no key names an argument.
      runs: () => text("Cancelando um agendamento", "Cancelling a schedule"),
      ran: () => text("Cancelou um agendamento", "Cancelled a schedule"),
      to: () => text("cancelar um agendamento", "cancel a schedule"),
    },
  ],
  [
    "workflow_run",
    {
      icon: "list",
      keys: ["name"],
      // The verb leads into the object: with the name "nightly" the parts are "Ran the workflow"
      // and "nightly".
      runs: () => text("Executando o fluxo", "Running the workflow"),
      ran: () => text("Executou o fluxo", "Ran the workflow"),
      to: () => text("executar o fluxo", "run the workflow"),
    },
  ],
  [
    "workflow_resume",
    {
      icon: "list",
      keys: [],
      runs: () => text("Retomando o fluxo", "Resuming the workflow"),
      ran: () => text("Retomou o fluxo", "Resumed the workflow"),
      to: () => text("retomar o fluxo", "resume the workflow"),
    },
  ],
  [
    "workflow_save",
    {
      icon: "list",
      keys: [],
      runs: () => text("Salvando um fluxo", "Saving a workflow"),
      ran: () => text("Salvou um fluxo", "Saved a workflow"),
      to: () => text("salvar um fluxo", "save a workflow"),
    },
  ],
  ["workflow_list", looksUpWorkflows],
  ["workflow_status", looksUpWorkflows],
  [
    "workflow_cancel",
    {
      icon: "list",
      keys: [],
      runs: () => text("Parando um fluxo", "Stopping a workflow"),
      ran: () => text("Parou um fluxo", "Stopped a workflow"),
      to: () => text("parar um fluxo", "stop a workflow"),
    },
  ],
  // Only used when there is no record of the run: the call was refused, or the session branched off later.
  [
    "subagent_run",
    {
      icon: "agent",
      keys: ["agent"],
      // The verbs end in a preposition because the agent's name follows as the object: "Delegated
      // to", then "reviewer".
      runs: () => text("Delegando a", "Delegating to"),
      ran: () => text("Delegou a", "Delegated to"),
      to: () => text("delegar a", "delegate to"),
    },
  ],
  [
    "subagent_resume",
    {
      icon: "agent",
      keys: ["message"],
      // The object is the message given on resuming, not the name of the subagent.
      runs: () => text("Retomando um subagente", "Resuming a subagent"),
      ran: () => text("Retomou um subagente", "Resumed a subagent"),
      to: () => text("retomar um subagente", "resume a subagent"),
    },
  ],
  [
    "subagent_list",
    {
      icon: "agent",
      keys: [],
      runs: () => text("Consultando os subagentes", "Looking up the subagents"),
      ran: () => text("Consultou os subagentes", "Looked up the subagents"),
      to: () => text("consultar os subagentes", "look up the subagents"),
    },
  ],
  [
    "subagent_cancel",
    {
      icon: "agent",
      keys: [],
      runs: () => text("Parando um subagente", "Stopping a subagent"),
      ran: () => text("Parou um subagente", "Stopped a subagent"),
      to: () => text("parar um subagente", "stop a subagent"),
    },
  ],
  [
    "subagent_send_message",
    {
      icon: "agent",
      keys: ["message"],
      // Here too the message is the object, passed on at full length; nothing in this table or in
      // firstOf shortens it.
      runs: () => text("Escrevendo a um subagente", "Writing to a subagent"),
      ran: () => text("Escreveu a um subagente", "Wrote to a subagent"),
      to: () => text("escrever a um subagente", "write to a subagent"),
    },
  ],
  [
    "subagent_wait",
    {
      icon: "agent",
      keys: [],
      runs: () => text("Esperando um subagente", "Waiting for a subagent"),
      ran: () => text("Esperou um subagente", "Waited for a subagent"),
      to: () => text("esperar um subagente", "wait for a subagent"),
    },
  ],
  [
    "whiteboard_read",
    {
      icon: "board",
      keys: [],
      runs: () => text("Lendo o quadro", "Reading the whiteboard"),
      ran: () => text("Leu o quadro", "Read the whiteboard"),
      to: () => text("ler o quadro", "read the whiteboard"),
    },
  ],
  [
    "whiteboard_apply",
    {
      icon: "board",
      keys: [],
      // The change itself stays out of the line, as there are no keys. The step also stays closed
      // when all are expanded, because questionsOf finds questions only for the three asking
      // tools.
      runs: () => text("Alterando o quadro", "Changing the whiteboard"),
      ran: () => text("Alterou o quadro", "Changed the whiteboard"),
      to: () => text("alterar o quadro", "change the whiteboard"),
    },
  ],
]);
