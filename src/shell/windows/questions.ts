/*
 * Builds what a window asks or tells the person, as plain `Question` objects in Portuguese or
 * English. Both functions only compute: `Window` hands their result to the frame's overlays and
 * waits for the answer there. One covers all tabs at once before closing; the other chooses the
 * words by `kind`, and a kind that no branch picks is shown as a message in the page's own words.
 */
import type { Question } from "../frame/overlays.ts";
import type { PageQuestion } from "../pages/navigation-report.ts";

// The words of the questions that stand over a window.

const inLanguage = (portuguese: boolean) => (inPortuguese: string, inEnglish: string) =>
  portuguese ? inPortuguese : inEnglish;

/** The frame page draws what a web page says: endless accents there would stop the whole window. */
const MOST_SAID = 10_000;

/** Whether the window may close, although text in the tabs with these sites may be lost. */
export function closingQuestion(sites: readonly string[], portuguese: boolean): Question {
  // `say` takes the Portuguese words first and the English ones second; swapping them would
  // compile but show the wrong language.
  const say = inLanguage(portuguese);
  // `Window` calls this only with at least one site, without duplicates or empty names. Two sites
  // "a" and "b" are listed as "a, b".
  return {
    title: say("Sair mesmo assim?", "Leave anyway?"),
    text: say(
      `O que você escreveu nestas páginas pode se perder: ${sites.join(", ")}`,
      `What you wrote in these pages may be lost: ${sites.join(", ")}`,
    ),
    accept: say("Sair", "Leave"),
    cancel: say("Ficar", "Stay"),
  };
}

/** A question of the page in a tab, or about leaving that page. */
export function questionOfPage(
  { kind, site, text, field }: PageQuestion,
  isRepeated: boolean,
  portuguese: boolean,
): Question {
  // Unless `isRepeated` is true, `silence` below is `false`, and spreading `false` adds no key, so
  // that choice isn't offered.
  const say = inLanguage(portuguese);
  // The way out of a page that asks without end.
  const silence = isRepeated && { silence: say("Não perguntar mais", "Don't ask again") };
  // The page's own `text` isn't used here, and neither this question nor the next one offers
  // `silence`.
  if (kind === "beforeunload") {
    return {
      title: say(`Sair de ${site}?`, `Leave ${site}?`),
      text: say(
        "O que você escreveu nesta página pode se perder.",
        "What you wrote in this page may be lost.",
      ),
      accept: say("Sair", "Leave"),
      cancel: say("Ficar", "Stay"),
    };
  }
  if (kind === "resend") {
    return {
      title: say("Enviar o formulário de novo?", "Send the form again?"),
      text: say(
        `Esta página de ${site} veio de um formulário. Recarregar repete o que ele fez, como uma compra.`,
        `This page of ${site} came from a form. Reloading repeats what it did, such as a purchase.`,
      ),
      accept: say("Enviar de novo", "Send again"),
      cancel: say("Cancelar", "Cancel"),
    };
  }
  // The only question with `login`, which holds the labels of its two fields. The site stands in
  // the title, so the text stays empty.
  if (kind === "login") {
    return {
      title: say(`Entrar em ${site}`, `Sign in to ${site}`),
      text: "",
      login: { name: say("Nome de usuário", "User name"), password: say("Senha", "Password") },
      accept: say("Entrar", "Sign in"),
      cancel: say("Cancelar", "Cancel"),
      ...silence,
    };
  }
  // Shared by the three kinds below, which only inform: there is nothing to decide, so they have
  // "OK" and no `cancel`.
  const note = {
    accept: "OK",
    ...(isRepeated && { silence: say("Não avisar mais", "Don't tell me again") }),
  };
  if (kind === "download") {
    return {
      title: say("O arquivo não foi baixado", "The file wasn't downloaded"),
      text: say(
        "Aqui só se veem páginas. Para baixar o arquivo, abra esta página no seu navegador.",
        "Pages can only be looked at here. To download the file, open this page in your browser.",
      ),
      ...note,
    };
  }
  if (kind === "print") {
    return {
      title: say("A página não foi impressa", "The page wasn't printed"),
      text: say(
        "Aqui só se veem páginas. Para imprimir, abra esta página no seu navegador.",
        "Pages can only be looked at here. To print this page, open it in your browser.",
      ),
      ...note,
    };
  }
  // Here `text` names what was refused and becomes part of the title.
  if (kind === "refused") {
    return {
      title: say(`${text} não abre aqui`, `${text} doesn't open here`),
      text: say(
        "Só endereços https e servidores deste computador abrem aqui. Copie o link e abra-o no seu navegador.",
        "Only https addresses and servers on this computer open here. Copy the link and open it in your browser.",
      ),
      ...note,
    };
  }
  // An "alert" gets only "OK", a "prompt" also gets `cancel` and a field with its suggested value,
  // and any other kind gets "OK" and `cancel`. Text and field are cut separately: of 25,000
  // characters the first 10,000 remain.
  return {
    title: `${site} ${say("diz", "says")}`,
    text: text.slice(0, MOST_SAID),
    ...(kind === "prompt" && { field: field.slice(0, MOST_SAID) }),
    accept: "OK",
    ...(kind !== "alert" && { cancel: say("Cancelar", "Cancel") }),
    ...silence,
  };
}
