/*
 * Turns a wish about a web page into steps for the browser tool. The steps are fixed in advance,
 * but their arguments are computed from the results so far, so a step can turn out to have nothing
 * to do. An action on the current page depends on the latest tool answer being a page; otherwise
 * the open tabs are listed and one is read first.
 */
import { asArray, asRecord, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import type { Done, Say, Step } from "./step.ts";

/** An action on a page: the last one that was opened, in this or an earlier request. */
export type Browsing =
  | { act: "visit"; url: string }
  | { act: "click"; name: string }
  | { act: "fill"; name: string; text: string }
  | { act: "look" };

const TOOL = "browser_use";

export function browsingSteps(say: Say, wish: Browsing): Step[] {
  if (wish.act === "visit") {
    return [
      {
        tool: TOOL,
        args: () => ({ action: "open_tab", url: wish.url }),
        tell: ({ output }) => {
          const title = str(asRecord(JSON.parse(output))?.title);
          return say(`Abri a página "${title}".`, `Opened the page "${title}".`);
        },
      },
    ];
  }
  // If no page is known from this request, look for one first.
  const search: Step[] = [
    {
      tool: TOOL,
      // Gives no arguments if a page is already known, so the search is left out.
      args: (done) => (lastPage(done) ? undefined : { action: "list_tabs" }),
      tell: ({ output }) =>
        asArray(asRecord(JSON.parse(output))?.tabs)?.length
          ? say("Procurei a página aberta.", "Looked for the open page.")
          : say(
              'Nenhuma página está comigo. Abra uma no Navegador e escolha "Dar esta página ao agente" em "Mais".',
              'No page is with me. Open one in the browser and choose "Give this page to the agent" under "More".',
            ),
    },
    {
      tool: TOOL,
      // Takes the last tab of the list. Without tabs this step has no arguments, and neither has
      // the action after it, as no page was read.
      args: (done) => {
        const tab = asRecord(asArray(lastAnswer(done)?.tabs)?.at(-1));
        return !lastPage(done) && tab ? { action: "read_page", tabId: tab.tabId } : undefined;
      },
      tell: () => say("Li a página.", "Read the page."),
    },
  ];
  return [
    ...search,
    {
      tool: TOOL,
      args: (done) => {
        const page = lastPage(done);
        return page && actionOn(page, wish);
      },
      tell: ({ output }) => {
        const title = str(asRecord(JSON.parse(output))?.title);
        if (wish.act === "look") return say(`Olhei a página "${title}".`, `Looked at the page "${title}".`);
        if (wish.act === "fill") return say(`Preenchi ${wish.name}.`, `Filled in ${wish.name}.`);
        return say(
          `Cliquei em ${wish.name}; a página agora é "${title}".`,
          `Clicked ${wish.name}; the page is "${title}" now.`,
        );
      },
    },
  ];
}

function actionOn(page: JsonRecord, wish: Exclude<Browsing, { act: "visit" }>): JsonRecord {
  const { tabId, revision } = page;
  if (wish.act === "look") return { action: "screenshot", tabId };
  // The first element whose name contains the wish is used: "Save" also matches "Save as" if that
  // comes earlier.
  const element = asArray(page.elements)?.find((one) => str(asRecord(one)?.name).includes(wish.name));
  // Without a match the call is still made, with the reference "none".
  const { ref = "none", frameId } = asRecord(element) ?? {};
  // The revision comes from the same answer as the reference, so the two belong together.
  const target = { ref, revision, ...(frameId !== undefined && { frameId }) };
  return { action: wish.act, tabId, target, ...(wish.act === "fill" && { text: wish.text }) };
}

/**
 * An answer counts as a page if it has a revision; a list of tabs has none.
 */
const lastPage = (done: readonly Done[]) => {
  const answer = lastAnswer(done);
  return answer && "revision" in answer ? answer : undefined;
};

/**
 * Looks only at the latest browser answer. A list of tabs that follows a page therefore hides that
 * page.
 */
function lastAnswer(done: readonly Done[]): JsonRecord | undefined {
  const last = done.findLast(({ step }) => step.tool === TOOL);
  return last && (asRecord(JSON.parse(last.output)) ?? undefined);
}
