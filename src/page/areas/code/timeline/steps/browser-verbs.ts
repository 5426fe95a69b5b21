/*
 * Holds the wording for single browser actions, each in three forms and two languages. The table
 * of own tools attaches the map to browser_use, and stepText looks it up by the call's action
 * argument. An action without an entry gets the general verbs of browser_use instead. Keys are
 * typed as unknown so that the raw argument can be looked up without checking its type first.
 */
import { text } from "../../../../language.ts";
import type { Verbs } from "./verbs.ts";

/**
 * The forms are read by position, and all three are strings, so a swapped order passes type
 * checking and shows the wrong words.
 */
type Forms = [runs: string, ran: string, to: string];

const verbs = (portuguese: Forms, english: Forms): Verbs => ({
  // The text is picked on each call, not when the module loads.
  runs: () => text(portuguese[0], english[0]),
  ran: () => text(portuguese[1], english[1]),
  to: () => text(portuguese[2], english[2]),
});

/**
 * Shared by the actions that take in a page's content, its console or its picture, so these read
 * alike in the timeline.
 */
const reads = verbs(
  ["Lendo a página", "Leu a página", "ler a página"],
  ["Reading the page", "Read the page", "read the page"],
);

const looksAtPages = verbs(
  ["Vendo as páginas abertas", "Viu as páginas abertas", "ver as páginas abertas"],
  ["Looking at the open pages", "Looked at the open pages", "look at the open pages"],
);

/** Words for the agent's actions on open pages, by the action's name. */
export const BROWSER_VERBS: ReadonlyMap<unknown, Verbs> = new Map(
  Object.entries({
    attach_session: looksAtPages,
    list_tabs: looksAtPages,
    read_page: reads,
    read_console: reads,
    screenshot: reads,
    click: verbs(
      ["Clicando na página", "Clicou na página", "clicar na página"],
      ["Clicking in the page", "Clicked in the page", "click in the page"],
    ),
    fill: verbs(
      ["Preenchendo um campo", "Preencheu um campo", "preencher um campo"],
      ["Filling in a field", "Filled in a field", "fill in a field"],
    ),
    select_option: verbs(
      ["Escolhendo uma opção", "Escolheu uma opção", "escolher uma opção"],
      ["Choosing an option", "Chose an option", "choose an option"],
    ),
    set_checked: verbs(
      ["Marcando uma opção", "Marcou uma opção", "marcar uma opção"],
      ["Ticking an option", "Ticked an option", "tick an option"],
    ),
    press_key: verbs(
      ["Digitando na página", "Digitou na página", "digitar na página"],
      ["Typing in the page", "Typed in the page", "type in the page"],
    ),
    scroll: verbs(
      ["Rolando a página", "Rolou a página", "rolar a página"],
      ["Scrolling the page", "Scrolled the page", "scroll the page"],
    ),
    reload: verbs(
      ["Recarregando a página", "Recarregou a página", "recarregar a página"],
      ["Reloading the page", "Reloaded the page", "reload the page"],
    ),
    resize_viewport: verbs(
      ["Mudando o tamanho da página", "Mudou o tamanho da página", "mudar o tamanho da página"],
      ["Resizing the page", "Resized the page", "resize the page"],
    ),
    close_tab: verbs(
      ["Fechando a página", "Fechou a página", "fechar a página"],
      ["Closing the page", "Closed the page", "close the page"],
    ),
  }),
);
