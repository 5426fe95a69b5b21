import { cutText } from "../text/cut-text.ts";

/** A step of the agent's plan. */
export interface PlanStep {
  text: string;
  status: "done" | "active" | "pending";
}

const MAX_STEPS = 20;
const MAX_STEP_CHARACTERS = 120;
const IN_PROGRESS = "(in progress)";

/** The plan in the output of the "todo" tool; null when the output is not a consistent checklist. */
export function planFromTodoOutput(output: string | null | undefined): PlanStep[] | null {
  const lines = (output ?? "").split("\n");
  const steps: PlanStep[] = [];
  for (const line of lines) {
    const item = /^-\s+\[([ xX])\]\s+(\S.*)$/s.exec(line.trim());
    if (!item?.[2]) continue;
    if (steps.length === MAX_STEPS) return null;
    const inProgress = item[2].endsWith(IN_PROGRESS);
    const text = inProgress ? item[2].slice(0, -IN_PROGRESS.length).trimEnd() : item[2];
    if (text === "") continue;
    const isNext = inProgress && !steps.some(({ status }) => status === "active");
    steps.push({ text: shortened(text), status: item[1] !== " " ? "done" : isNext ? "active" : "pending" });
  }
  return steps.length > 0 && agreesWithTotal(steps, lines) ? steps : null;
}

const shortened = (text: string) =>
  text.length > MAX_STEP_CHARACTERS ? `${cutText(text, MAX_STEP_CHARACTERS - 1)}…` : text;

/** Whether a line like "Overall: 1/3 done" matches the items. */
function agreesWithTotal(steps: PlanStep[], lines: string[]): boolean {
  for (const line of lines) {
    const total = /^Overall:\s*(\d+)\/(\d+) done(?![\p{L}\p{N}_])/u.exec(line);
    if (!total) continue;
    const done = steps.filter(({ status }) => status === "done").length;
    return Number(total[1]) === done && Number(total[2]) === steps.length;
  }
  return true;
}
