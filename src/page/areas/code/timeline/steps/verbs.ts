/*
 * Holds the words that tell what a tool is doing or has done, in Portuguese and English. VERBS
 * gives each tool family three forms, and verbOf picks or builds the one that fits a step's state.
 * The forms are functions, so `text` is called when a word is needed and not when the module
 * loads.
 */
import type { ToolFamily } from "../../../../../shared/activity-texts/tool-texts.ts";
import { text } from "../../../../language.ts";
import type { IconName } from "../../../../ui/icons.tsx";

/** A tool call's state: it waits for permission, runs, ran, or failed. */
export type StepState = "asks" | "runs" | "ran" | "tried";

/** Words for a tool's step: "Lendo", "Leu", and with `to` "Quer ler" and "Tentou ler". */
export interface Verbs {
  runs: () => string;
  ran: () => string;
  /**
   * Must follow both "Quer" and "Tentou": an infinitive in Portuguese, and in English the bare
   * verb, since the templates already contain "to".
   */
  to: () => string;
}

/** The text of a step. */
export interface StepText {
  /**
   * ToolStep uses it only when the step has no mark of its own for running, waiting or failing.
   */
  icon: IconName;
  verb: string;
  /** The object of the tool's work. */
  object: string;
}

/**
 * Two states share the `to` form, so three forms cover four states: for the shell family, "asks"
 * gives "Wants to run" and "tried" gives "Tried to run". There is no default case, so that the
 * compiler can report a state that is added without words.
 */
export function verbOf({ runs, ran, to }: Verbs, state: StepState): string {
  switch (state) {
    case "asks":
      return text(`Quer ${to()}`, `Wants to ${to()}`);
    // Also covers refused calls and those cut short by the end of the turn, so the wording must
    // not claim that the tool finished.
    case "tried":
      return text(`Tentou ${to()}`, `Tried to ${to()}`);
    case "runs":
      return runs();
    case "ran":
      return ran();
  }
}

const writes: Verbs = {
  runs: () => text("Escrevendo", "Writing"),
  ran: () => text("Escreveu", "Wrote"),
  to: () => text("escrever", "write"),
};
/**
 * Shared by grep and glob, so a change here alters both.
 */
const searches: Verbs = {
  runs: () => text("Buscando", "Searching"),
  ran: () => text("Buscou", "Searched"),
  to: () => text("buscar", "search"),
};

/**
 * The Record type makes the compiler demand an entry for every ToolFamily.
 */
export const VERBS: Record<ToolFamily, Verbs> = {
  shell: {
    runs: () => text("Executando", "Running"),
    ran: () => text("Executou", "Ran"),
    to: () => text("executar", "run"),
  },
  read: {
    runs: () => text("Lendo", "Reading"),
    ran: () => text("Leu", "Read"),
    to: () => text("ler", "read"),
  },
  write: writes,
  edit: {
    runs: () => text("Editando", "Editing"),
    ran: () => text("Editou", "Edited"),
    to: () => text("editar", "edit"),
  },
  grep: searches,
  glob: searches,
  list: {
    runs: () => text("Explorando", "Exploring"),
    ran: () => text("Explorou", "Explored"),
    to: () => text("explorar", "explore"),
  },
  webfetch: {
    runs: () => text("Abrindo", "Opening"),
    ran: () => text("Abriu", "Opened"),
    to: () => text("abrir", "open"),
  },
  websearch: {
    runs: () => text("Pesquisando na web", "Searching the web"),
    ran: () => text("Pesquisou na web", "Searched the web"),
    to: () => text("pesquisar na web", "search the web"),
  },
  task: {
    runs: () => text("Delegando", "Delegating"),
    ran: () => text("Delegou", "Delegated"),
    to: () => text("delegar", "delegate"),
  },
  todo: {
    runs: () => text("Organizando o plano", "Organizing the plan"),
    ran: () => text("Organizou o plano", "Organized the plan"),
    to: () => text("organizar o plano", "organize the plan"),
  },
  skill: {
    // The running and finished forms use different verbs on purpose of meaning: preparing while it
    // runs, used once it ran.
    runs: () => text("Preparando a habilidade", "Preparing the skill"),
    ran: () => text("Usou a habilidade", "Used the skill"),
    to: () => text("usar a habilidade", "use the skill"),
  },
  generic: {
    runs: () => text("Usando", "Using"),
    ran: () => text("Usou", "Used"),
    to: () => text("usar", "use"),
  },
};
