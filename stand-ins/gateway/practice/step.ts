import { asArray, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import type { Dialogue } from "./dialogue.ts";

/** A call that was made, with what came back. */
export interface Done {
  step: Step;
  args: JsonRecord;
  output: string;
  outcome: "good" | "failed" | "refused";
}

/** One call of a plan. */
export interface Step {
  tool: string;
  /** The arguments, from what came before; nothing when there is nothing to do. */
  args(done: readonly Done[]): JsonRecord | undefined;
  /** The line about it in the summary, made from the real output. */
  tell(done: Done): string;
}

export type Say = (pt: string, en: string) => string;

export function questionStep(
  say: Say,
  tools: Dialogue["tools"],
  { question, options }: { question: string; options: string[] },
): Step {
  const structured = tools.some(({ name }) => name === "ask_user_question");
  const labelled = options.map((label) => ({ label, description: "" }));
  return {
    tool: structured ? "ask_user_question" : "ask",
    args: () => (structured ? { questions: [{ question, options: labelled }] } : { question, options }),
    tell({ output }) {
      const answer = answerIn(output);
      if (!answer) return say("Você não respondeu à pergunta.", "You did not answer the question.");
      return say(`Você respondeu: ${answer}`, `You answered: ${answer}`);
    },
  };
}

/** The answer inside the output of either question tool. */
export function answerIn(output: string): string | undefined {
  try {
    const first = asRecord(asArray(asRecord(JSON.parse(output))?.answers)?.[0]);
    return asString(asArray(first?.answers)?.[0]) ?? undefined;
  } catch {
    return /^The person answered: ([\s\S]+)$/.exec(output)?.[1];
  }
}

export function propertiesOf(tools: Dialogue["tools"], name: string): JsonRecord {
  return asRecord(tools.find((tool) => tool.name === name)?.parameters.properties) ?? {};
}

export function firstLine(text: string): string {
  return str(text.split("\n").find((line) => line.trim() !== "")).slice(0, 160);
}
