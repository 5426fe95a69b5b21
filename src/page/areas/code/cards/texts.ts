/*
 * Holds the wording of the permission and question cards in Portuguese and English, in that
 * argument order. Simple texts are functions in `texts`, called where a card is drawn; `wishText`
 * composes the heading of a permission card from who asks, the tool family and what it touches.
 */
import type { ToolFamily } from "../../../../shared/activity-texts/tool-texts.ts";
import { count, text } from "../../../language.ts";

/**
 * The entries are functions, so `text` runs at the time of use and not when the module loads.
 */
export const texts = {
  allowOnce: () => text("Permitir uma vez", "Allow once"),
  allowInSession: () => text("Permitir nesta sessão", "Allow in this session"),
  allowToolInSession: () => text("Permitir esta ferramenta nesta sessão", "Allow this tool in this session"),
  deny: () => text("Recusar", "Deny"),
  always: () => text("Sempre permitir", "Always allow"),
  never: () => text("Sempre recusar", "Always deny"),
  // Both wordings are plural, so `times` should be 2 or more.
  offerReason: (times: number, decision: "allow" | "deny") =>
    decision === "allow"
      ? text(`Você permitiu isto ${times} vezes seguidas.`, `You allowed this ${times} times in a row.`)
      : text(`Você recusou isto ${times} vezes seguidas.`, `You denied this ${times} times in a row.`),
  scopes: {
    allow: {
      repo: () => text("Sempre permitir neste repositório", "Always allow in this repository"),
      user: () => text("Sempre permitir para mim", "Always allow for me"),
    },
    deny: {
      repo: () => text("Sempre recusar neste repositório", "Always deny in this repository"),
      user: () => text("Sempre recusar para mim", "Always deny for me"),
    },
  },
  ruleNotWritten: () =>
    text(
      "A resposta foi aplicada, mas não foi possível salvar a regra.",
      "Your answer was applied, but the rule could not be saved.",
    ),
  ruleNeedsApproval: () =>
    text(
      "A regra foi salva no repositório e passa a valer quando o hash desse arquivo estiver em permissions-blessed.json.",
      "The rule was saved in the repository and applies once that file's hash is listed in permissions-blessed.json.",
    ),
  ruleSaved: () => text("A regra foi salva em permissions.json.", "The rule was saved in permissions.json."),
  details: () => text("Detalhes", "Details"),
  onSite: (site: string) => text(`no site ${site}`, `on ${site}`),
  /** The host notes in English what a command's call adds to it. */
  note: (note: string) =>
    text(
      note
        .replace(/^Environment:/, "Variável de ambiente:")
        .replace(/^Working directory:/, "Pasta de trabalho:"),
      note,
    ),
  startsPrograms: () =>
    text(
      "Cuidado: nesta pasta, o git pode iniciar programas que ela indica ou ler outro repositório.",
      "Careful: in this folder, git may start programs that it names, or read another repository.",
    ),

  answer: () => text("Responder", "Answer"),
  next: () => text("Continuar", "Continue"),
  back: () => text("Voltar", "Back"),
  skip: () => text("Pular", "Skip"),
  // Goes to the agent as the answer to a skipped question, in the person's name.
  passedOver: () => text("Pulei esta pergunta.", "I skipped this question."),
  ownAnswer: () => text("Outra resposta", "Another answer"),
  yourAnswer: () => text("Sua resposta", "Your answer"),
  // Counts from 1, so callers add one to an index.
  position: (position: number, all: number) => text(`${position} de ${all}`, `${position} of ${all}`),
};

interface Wish {
  /**
   * When empty, the heading turns from a statement into a short question.
   */
  who: string;
  folder: string;
  files: number;
  tool: string;
  /** "consultar a agenda", for tools of the workbench. */
  does: string;
}

/** The heading of a permission card. */
export function wishText(family: ToolFamily, { who, folder, files, tool, does }: Wish): string {
  // Comes before the family and replaces it. Without `who`, "consultar a agenda" becomes
  // "Consultar a agenda?".
  if (does) {
    return who
      ? text(`${who} quer ${does}`, `${who} wants to ${does}`)
      : `${does.charAt(0).toUpperCase()}${does.slice(1)}?`;
  }
  // An empty folder stays an empty string and adds nothing; otherwise the text brings its own
  // leading space. Only the shell heading uses it.
  const place = folder && text(` em ${folder}`, ` in ${folder}`);
  switch (family) {
    case "shell":
      return who
        ? text(`${who} quer executar este comando${place}`, `${who} wants to run this command${place}`)
        : text(`Executar este comando${place}?`, `Run this command${place}?`);
    case "edit":
    case "write": {
      // The pairs are singular and plural, each with Portuguese first: one file gives "este
      // arquivo", three give "3 arquivos".
      const what = count(files, ["este arquivo", "this file"], [`${files} arquivos`, `${files} files`]);
      return who
        ? text(`${who} quer alterar ${what}`, `${who} wants to change ${what}`)
        : text(`Alterar ${what}?`, `Change ${what}?`);
    }
    case "read":
    case "list":
    case "grep":
    case "glob":
      if (who) return text(`${who} quer ler`, `${who} wants to read`);
      // Only reading exactly one file gets the singular; listing and searching may touch several,
      // whatever `files` says.
      return family === "read" && files === 1
        ? text("Ler este arquivo?", "Read this file?")
        : text("Ler estes arquivos?", "Read these files?");
    case "webfetch":
    case "websearch":
      return who
        ? text(`${who} quer abrir um endereço da web`, `${who} wants to open a web address`)
        : text("Abrir este endereço da web?", "Open this web address?");
    // Families without a wording of their own are named by their tool.
    default:
      return who
        ? text(`${who} quer usar ${tool}`, `${who} wants to use ${tool}`)
        : text(`Usar ${tool}?`, `Use ${tool}?`);
  }
}
