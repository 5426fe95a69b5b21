/*
 * Answers a conversation with a text or a single tool call, holding no state between requests. The
 * workbench's own requests are recognized first; everything else goes to agentTurn, which reads
 * the wishes in the last request, builds their steps anew and replays them over the tool outputs
 * already in the conversation. The first step without an output becomes the next call; when none
 * is left or one fails, the finished steps are told as a summary. The opening that finalText gives
 * a summary is how later turns recognize the model's earlier answers.
 */
import { asArray, asRecord, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import { requestedResults, stageOf, stageResult, toldResult } from "./delegation.ts";
import type { Dialogue, Entry, Turn } from "./dialogue.ts";
import { type Language, languageOf } from "./language.ts";
import { requestText, unwrapped } from "./request-text.ts";
import { type Done, firstLine, propertiesOf, type Step } from "./step.ts";
import { referenceSteps, stepsFor } from "./steps.ts";
import { readWishes, type Wish } from "./wishes.ts";

/** The practice model. Its answer depends only on the request, so tests can predict it. */
export function practiceTurn(dialogue: Dialogue): Turn {
  const asked = lastRequest(dialogue.entries);
  const last = dialogue.entries[asked];
  const message = last?.kind === "user" ? last.text : "";
  const text = serviceAnswer(dialogue.instructions, message);
  if (text !== undefined) return { text };
  const turn = agentTurn(dialogue, message, asked);
  if (!dialogue.thinks) return turn;
  const next = turn.call ? `Next: ${turn.call.name}.` : "Everything asked for is done; time to sum up.";
  return { reasoning: next, ...turn };
}

/** Answers the workbench's own requests, such as those for a title or a commit message. */
function serviceAnswer(instructions: string, message: string): string | undefined {
  if (instructions.startsWith("You name conversations")) {
    return titleOf(/<message>\s*([\s\S]*?)\s*<\/message>/.exec(message)?.[1] ?? message);
  }
  if (instructions.startsWith("Write a concise English Conventional Commit")) {
    // In "diff --git a/src/a.ts b/src/a.ts" the greedy part runs up to the last " b/", which
    // leaves the new path. The first matching line decides, so a patch of many files names only
    // one.
    const file = /^(?:diff --git a\/.+ b\/|\+\+\+ b\/)(.+)$/m.exec(message)?.[1];
    return `chore: update ${file ?? "files"}`;
  }
  return excerptsOf(message);
}

function titleOf(message: string): string {
  const words = requestText(message).split(/\s+/).slice(0, 6).join(" ");
  // Spreading the string counts code points, so the cut at 60 never splits a surrogate pair.
  return [...words].slice(0, 60).join("").trim() || "Conversa de prática";
}

function excerptsOf(message: string): string | undefined {
  if (!message.startsWith("{")) return undefined;
  try {
    const request = asRecord(JSON.parse(message));
    const excerpts = request && "phase" in request ? asArray(request.excerpts) : null;
    return excerpts?.map((excerpt) => firstLine(str(asRecord(excerpt)?.text))).join("\n");
  } catch {
    return undefined;
  }
}

function agentTurn(dialogue: Dialogue, message: string, asked: number): Turn {
  const stage = stageOf(message);
  const request = stage?.request ?? requestText(message);
  const planning = dialogue.instructions.includes("Plan mode is active");
  const read = readWishes(request);
  const language = read[0]?.language ?? languageOf(request);
  const usual = languageOfConversation(dialogue.entries);
  // A background result is told in the language of the model's earlier answers, not of the
  // message. Returning here also keeps the text of the result from being carried out as a request.
  const told = toldResult(message, usual);
  if (told) return { text: finalText(dialogue.entries, usual, [told]) };
  const answer = (lines: string[], isChat = false) => ({
    text: finalText(dialogue.entries, language, lines, isChat),
  });
  const answers = requestedResults(message);
  if (answers.length > 0) return answer(answers);
  if (dialogue.tools.length === 0 && !stage)
    return answer(chatLines(language, request, dialogue.entries[asked]), true);
  // Plan mode puts a single plan in place of the wishes that were read, so a request to create a
  // file builds no step that writes.
  const wishes: Wish[] = planning ? [{ kind: "plan", language, subject: request }] : read;
  const steps = [
    ...referenceSteps(unwrapped(message), request, language),
    ...wishes.flatMap((wish) => stepsFor(wish, dialogue)),
  ];
  if (steps.length === 0 && !stage) return answer(offerLines(language));

  const results = resultsAfter(dialogue.entries, asked);
  const done: Done[] = [];
  const remarks: string[] = [];
  // Replays the plan. With two steps and one stored output, the first step is paired with that
  // output and the second is returned as the call. This holds only while the same request and
  // outputs lead to the same steps, so what a step's args function returns must not depend on
  // anything else.
  for (const step of steps) {
    const args = step.args(done);
    // A skipped step uses up no output, which is why the outputs are counted by the finished steps
    // and not by the position in the plan.
    if (!args) continue;
    const obstacle = obstacleTo(step, args, dialogue, language);
    if (obstacle) {
      remarks.push(obstacle);
      break;
    }
    const output = results[done.length];
    if (output === undefined) return { call: { name: step.tool, args } };
    const result: Done = { step, args, output: output.replace(/^Error: /, ""), outcome: outcomeOf(output) };
    done.push(result);
    // A step can leave the retry to steps that follow it, such as a write that fails until the
    // file has been read; any other bad outcome ends the plan.
    if (result.outcome !== "good" && !step.isTriedAgain?.(result.output)) break;
  }
  // The message of a stage demands JSON alone, so the opening and the introduction of finalText
  // must stay out.
  if (stage) return { text: JSON.stringify(stageResult(stage.kind, done)) };
  const plan = wishes.find((wish) => wish.kind === "plan");
  return answer([
    ...new Set(done.map((one) => notBold(tell(one, language))).filter(Boolean)),
    ...remarks,
    ...(plan ? planLines(language, plan) : []),
  ]);
}

/**
 * The position of the last message to answer. The result of a subagent doesn't count while the model is still
 * working.
 */
function lastRequest(entries: readonly Entry[]): number {
  const isResult = (entry: Entry) => entry.kind === "user" && toldResult(entry.text, "en") !== undefined;
  const last = entries.findLastIndex(({ kind }) => kind === "user");
  const request = entries.findLastIndex((entry) => entry.kind === "user" && !isResult(entry));
  // With a request at 0, its call and output at 1 and 2 and a subagent's result at 3, the position
  // is 0 and the work goes on. Had the model answered at 3 and the result come at 4, it would be
  // 4.
  const isAnswered = entries.slice(request, last).some(({ kind }) => kind === "assistant");
  return isAnswered ? last : request;
}

/**
 * Goes by the opening that finalText writes; without an earlier English answer the language is
 * Portuguese.
 */
const languageOfConversation = (entries: readonly Entry[]): Language =>
  entries.some(
    ({ kind, ...entry }) => kind === "assistant" && "text" in entry && entry.text.startsWith("Practice"),
  )
    ? "en"
    : "pt";

/** The outputs of the calls made for the last request, in order. */
function resultsAfter(entries: readonly Entry[], asked: number): (string | undefined)[] {
  const later = entries.slice(asked + 1);
  // Outputs are matched by id, so results in another order still come back in the order of the
  // calls. A call without a result keeps its place as undefined.
  const outputs = new Map(
    later.flatMap((entry) => (entry.kind === "result" ? [[entry.callId, entry.text]] : [])),
  );
  return later.flatMap((entry) => (entry.kind === "call" ? [outputs.get(entry.id)] : []));
}

function outcomeOf(output: string): Done["outcome"] {
  // Has to come before the general test, because such a refusal can start with "Error: " as well.
  // The word must then stand in the first line, as the dot stops at a line break.
  if (/^(?:Error: .*\brefused\b|\{"rejected":true)/i.test(output)) return "refused";
  return output.startsWith("Error: ") ? "failed" : "good";
}

/** Outside of code, "__main__.py" would be shown as a bold "main" without its underscores. */
const notBold = (line: string) => line.replace(/`[^`]*`|__/g, (part) => (part === "__" ? "\\_\\_" : part));

function tell(done: Done, language: Language): string {
  const { step, outcome, output } = done;
  if (outcome === "good") return step.tell(done);
  if (step.isTriedAgain?.(output)) return "";
  if (outcome === "refused") return language === "pt" ? `${step.tool}: recusado.` : `${step.tool}: refused.`;
  if (step.tellFailure) return step.tellFailure(done);
  const lines = output.trim().split("\n");
  // A longer failure keeps its first line and its last: a, b and c on three lines give "a … c".
  const reason = lines.length > 1 ? `${firstLine(output)} … ${lines.at(-1)}` : firstLine(output);
  return language === "pt" ? `${step.tool} falhou: ${reason}` : `${step.tool} failed: ${reason}`;
}

/** Why a call isn't possible with the tools in the request. */
function obstacleTo(
  step: Step,
  args: JsonRecord,
  { tools }: Dialogue,
  language: Language,
): string | undefined {
  const tool = tools.find(({ name }) => name === step.tool);
  if (!tool) {
    return language === "pt"
      ? `Aqui eu precisaria da ferramenta ${step.tool}, que não está disponível.`
      : `This needs the tool ${step.tool}, which is not offered here.`;
  }
  const properties = propertiesOf(tools, step.tool);
  const needed = (asArray(tool.parameters.required) ?? []).map(String);
  // As in JSON Schema, extra arguments are allowed unless the schema forbids them with false.
  const free = tool.parameters.additionalProperties !== false;
  const known = free || Object.keys(args).every((name) => name in properties);
  if (known && needed.every((name) => name in args)) return undefined;
  return language === "pt"
    ? `A ferramenta ${step.tool} pede outros argumentos do que eu conheço.`
    : `The tool ${step.tool} wants other arguments than I know.`;
}

function finalText(entries: readonly Entry[], language: Language, lines: string[], isChat = false): string {
  // languageOfConversation and the search for earlier answers below rely on these beginnings, so
  // they must change together.
  const opening = language === "pt" ? "Modelo de prática:" : "Practice model:";
  const known = entries.some(
    (entry) => entry.kind === "assistant" && /^(?:Modelo de prática|Practice model):/.test(entry.text),
  );
  const introduction =
    language === "pt"
      ? `Sigo algumas regras fixas, sem inteligência por trás. Para trabalhar de verdade, ${
          // The chat can only use the server's models.
          isChat
            ? "ligue outro servidor em Ajustes, Acesso e servidor"
            : "adicione um provedor em Ajustes, Modelos e provedores"
        }.`
      : `I follow a few fixed rules, with no intelligence behind them. For real work, ${
          isChat
            ? "connect another server in Settings, Access and server"
            : "add a provider in Settings, Models and providers"
        }.`;
  const [first = "", ...rest] = lines;
  const list = (entries: string[]) => `\n\n${entries.map((line) => `- ${line}`).join("\n")}`;
  // A single line follows the opening directly; a first line that ends with a colon heads a list
  // of the rest; otherwise all lines become items.
  const body = rest.length === 0 ? ` ${first}` : first.endsWith(":") ? ` ${first}${list(rest)}` : list(lines);
  return `${opening}${body}${known ? "" : `\n\n${introduction}`}`;
}

function chatLines(language: Language, request: string, asked: Entry | undefined): string[] {
  const quoted = request.replace(/\s+/g, " ").slice(0, 200);
  const images = asked?.kind === "user" ? asked.images : 0;
  const shown = language === "pt" ? ` Imagens recebidas: ${images}.` : ` Pictures received: ${images}.`;
  return [
    (language === "pt"
      ? `Aqui só posso responder com textos prontos. Você escreveu: “${quoted}”`
      : `Here I can only answer with ready-made texts. You wrote: “${quoted}”`) + (images ? shown : ""),
  ];
}

/**
 * The first line must end with a colon, or finalText would list it as one more item.
 */
function offerLines(language: Language): string[] {
  return language === "pt"
    ? [
        "Não conheço esse pedido. Tente um destes:",
        "demonstre",
        "explique este projeto",
        "rode os testes",
        "liste os arquivos",
        "crie notas.txt com uma ideia",
        "rode `git status`",
      ]
    : [
        "I don't know that request. Try one of these:",
        "show me what you can do",
        "explain this project",
        "run the tests",
        "list the files",
        "create notes.txt with an idea",
        "run `git status`",
      ];
}

/**
 * These lines come after what the finished steps told, so they close the answer.
 */
function planLines(language: Language, { subject }: { subject: string }): string[] {
  const quoted = subject.replace(/\s+/g, " ").slice(0, 200);
  return language === "pt"
    ? [
        `Plano para “${quoted}”: 1. conhecer a pasta; 2. fazer a mudança; 3. conferir o resultado. Nada foi alterado.`,
      ]
    : [
        `Plan for “${quoted}”: 1. get to know the folder; 2. make the change; 3. check the result. Nothing was changed.`,
      ];
}
