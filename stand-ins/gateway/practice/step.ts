import { asArray, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import type { Dialogue } from "./dialogue.ts";

/** A call that was made, with its result. */
export interface Done {
  step: Step;
  args: JsonRecord;
  output: string;
  outcome: "good" | "failed" | "refused";
}

/** One planned tool call. */
export interface Step {
  tool: string;
  /** The call's arguments, based on earlier results; undefined when the call isn't needed. */
  args(done: readonly Done[]): JsonRecord | undefined;
  /** The line about this call in the summary, based on its real output. */
  tell(done: Done): string;
  /** The same for a call that failed. Without it, the summary says why. */
  tellFailure?(done: Done): string;
  /** Whether later steps mend this failure, so that it neither ends the plan nor is told. */
  isTriedAgain?(output: string): boolean;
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

/** The person's answer in the output of either question tool. */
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
