/*
 * Supplies the wording of the subagents page in Portuguese and English. Entries are functions, so
 * a wording is picked when a view calls them and not once while the module loads. Names, projects
 * and limits come in as arguments and are placed inside the sentence. Tables keyed by a shared
 * type make the compiler report a scope, color or tool without a label. Tool labels stand apart
 * from the rest because their ids arrive as plain strings and need a fallback.
 */
import { toolName } from "../../../shared/activity-texts/tool-texts.ts";
import type { SubagentColor, SubagentToolId } from "../../../shared/prompts/subagent-names.ts";
import type { SubagentInfo, SubagentScope } from "../../../shared/subagents/subagent-definition.ts";
import { count, text } from "../../language.ts";
import { effortNames } from "../../words/efforts.ts";

export const texts = {
  title: () => text("Subagentes", "Subagents"),
  add: () => text("Novo subagente", "New subagent"),
  intro: () =>
    text(
      "Especialistas a quem o agente entrega partes do trabalho. Para chamar um, escreva @ e o nome.",
      "Specialists that the agent hands parts of the work to. To call one, type @ and its name.",
    ),
  groups: {
    // There is no project key beside these three, because that heading contains the project's
    // name; ofProject builds it.
    personal: () => text("Seus", "Yours"),
    preset: () => text("Prontos", "Ready-made"),
    plugin: () => text("De plugins", "From plugins"),
  },
  ofProject: (project: string) => text(`Do projeto ${project}`, `From the project ${project}`),
  problems: () => text("Arquivos com problema", "Files with a problem"),
  openNamed: (name: string) => text(`Abrir ${name}`, `Open ${name}`),
  hiddenBy: {
    // The key is the scope of the subagent that takes the name, not of the one that is hidden:
    // under project, the reader learns that the project has another one. A missing or extra scope
    // is a type error through the satisfies clause below.
    project: () =>
      text("Oculto: o projeto tem outro com este nome", "Hidden: the project has another one with this name"),
    personal: () =>
      text("Oculto: você tem outro com este nome", "Hidden: you have another one with this name"),
    preset: () => text("Oculto: há outro com este nome", "Hidden: there is another one with this name"),
    plugin: () => text("Oculto: há outro com este nome", "Hidden: there is another one with this name"),
  } satisfies Record<SubagentScope, () => string>,
  // Kept out of hiddenBy because it blames two files for the clash and no particular scope.
  hiddenByTwo: () => text("Oculto: dois arquivos usam este nome", "Hidden: two files use this name"),

  does: () => text("O que faz", "What it does"),
  name: () => text("Nome", "Name"),
  nameHelp: () => text("Letras minúsculas, números e hífens.", "Lowercase letters, numbers and hyphens."),
  description: () => text("Descrição", "Description"),
  descriptionHelp: () =>
    text(
      "O agente a lê para saber quando entregar um trabalho a ele.",
      "The agent reads it to know when to hand work to it.",
    ),
  instructions: () => text("Instruções", "Instructions"),

  mayUse: () => text("O que pode usar", "What it may use"),
  tools: () => text("Ferramentas", "Tools"),
  toolsOfSession: () => text("As da sessão", "The session's"),
  onlyThese: () => text("Só estas", "Only these"),
  noTools: () => text("nenhuma", "none"),

  modelAndLimits: () => text("Modelo e limites", "Model and limits"),
  limits: () => text("Limites", "Limits"),
  model: () => text("Modelo", "Model"),
  modelOfSession: () => text("O da sessão", "The session's"),
  effort: () => text("Raciocínio", "Reasoning"),
  efforts: effortNames,
  turns: () => text("Respostas do modelo", "Model answers"),
  time: () => text("Tempo", "Time"),
  upTo: () => text("até", "up to"),
  // The first pair is the singular wording with a fixed 1, the second carries the number; each
  // pair holds Portuguese, then English. The minutes are already formatted by the caller and go in
  // unchanged, since "min" needs no plural: 20 turns and "5" give "20 model answers, 5 min".
  limitsOf: (turns: number, minutes: string) =>
    count(
      turns,
      [`1 resposta do modelo, ${minutes} min`, `1 model answer, ${minutes} min`],
      [`${turns} respostas do modelo, ${minutes} min`, `${turns} model answers, ${minutes} min`],
    ),
  color: () => text("Cor", "Color"),
  colors: {
    accent: () => text("Do aplicativo", "The app's"),
    blue: () => text("Azul", "Blue"),
    green: () => text("Verde", "Green"),
    amber: () => text("Âmbar", "Amber"),
    purple: () => text("Roxo", "Purple"),
    pink: () => text("Rosa", "Pink"),
    teal: () => text("Turquesa", "Teal"),
    neutral: () => text("Neutro", "Neutral"),
  } satisfies Record<SubagentColor, () => string>,

  openFile: () => text("Abrir o arquivo", "Open the file"),
  reload: () => text("Recarregar", "Reload"),
  reset: () => text("Voltar ao original", "Back to the original"),
  duplicate: () => text("Duplicar para mudar o resto", "Duplicate to change the rest"),
  cancel: () => text("Cancelar", "Cancel"),
  save: () => text("Salvar", "Save"),
  // The ellipsis tells that a question follows, worded by deleteTitle and deleteDetail. The label
  // without it, deleteNow, is for the step that really deletes.
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: (name: string) => text(`Excluir ${name}?`, `Delete ${name}?`),
  deleteDetail: () =>
    text(
      "O arquivo com as instruções dele é apagado. As conversas que ele já teve são mantidas.",
      "The file with its instructions is deleted. Its past conversations are kept.",
    ),
  deleteNow: () => text("Excluir", "Delete"),
};

/**
 * The two types do different work: the annotation lets toolText look up an arbitrary string, while
 * satisfies still demands a label for each SubagentToolId and rejects other keys.
 */
const TOOLS: Record<string, () => string> = {
  read: () => text("Ler arquivos", "Read files"),
  grep: () => text("Buscar textos", "Search texts"),
  glob: () => text("Encontrar arquivos", "Find files"),
  ast_grep: () => text("Buscar por estrutura", "Search by structure"),
  inspect_image: () => text("Ver imagens", "View images"),
  lsp: () => text("Consultar tipos e usos", "Look up types and uses"),
  bash: () => text("Executar comandos", "Run commands"),
  edit: () => text("Editar arquivos", "Edit files"),
  write: () => text("Escrever arquivos", "Write files"),
  ast_edit: () => text("Editar por estrutura", "Edit by structure"),
  browser_use: () => text("Usar o navegador", "Use the browser"),
  ask: () => text("Fazer perguntas", "Ask questions"),
  todo: () => text("Manter um plano", "Keep a plan"),
} satisfies Record<SubagentToolId, () => string>;

/** A plugin's agent has the plugin's name in its own, which is already shown next to it. */
export const shortName = ({ name }: SubagentInfo) => name.slice(name.lastIndexOf(":") + 1);

/**
 * Takes a string and not a SubagentToolId, so an id without an entry is allowed: the lookup gives
 * undefined, the optional call is skipped and toolName supplies the label. "grep" is found here
 * and gives "Search texts" in English.
 */
export const toolText = (id: string) => TOOLS[id]?.() ?? toolName(id);
