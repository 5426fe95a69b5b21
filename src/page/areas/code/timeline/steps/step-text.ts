import {
  fileLabel,
  toolCommand,
  toolFamily,
  toolIcon,
  toolName,
  toolPath,
} from "../../../../../shared/activity-texts/tool-texts.ts";
import { asString } from "../../../../../shared/text/json-values.ts";
import { MAX_TOOL_OUTPUT, truncate } from "../../../../../shared/text/output-caps.ts";
import type { ToolItem, ToolResult } from "../../../../store/session/turn.ts";
import { symbolIcon } from "../../../../ui/icons.tsx";
import { texts } from "../texts.ts";
import { questionsOf } from "./answered-questions.tsx";
import { HOOK_TOOL, hookText, hookVerdict } from "./hook-text.ts";
import { OWN_TOOLS } from "./own-tools.ts";
import { type StepState, type StepText, VERBS, verbOf } from "./verbs.ts";

/** A step as a text: "Editou src/main.ts". */
export function stepText(item: ToolItem, state: StepState, folder: string): StepText {
  const { name, args } = item;
  if (name === HOOK_TOOL) return hookText(item);
  const own = OWN_TOOLS.get(name.toLowerCase());
  if (own) {
    const verbs = own.byAction?.get(args.action) ?? own;
    return { icon: own.icon, verb: verbOf(verbs, state), object: ownObject(item, own.keys) };
  }
  const family = toolFamily(name);
  const icon = symbolIcon(toolIcon(name));
  const verb = verbOf(VERBS[family], state);
  switch (family) {
    case "shell":
      return { icon, verb, object: toolCommand(args) };
    case "grep":
    case "glob":
      return { icon, verb, object: firstOf(args, ["pattern", "query", "regex", "glob"]) || toolPath(args) };
    case "webfetch":
      return { icon, verb, object: firstOf(args, ["url"]) };
    case "websearch":
      return { icon, verb, object: firstOf(args, ["query", "q"]) };
    case "task":
      return { icon, verb, object: firstOf(args, ["description", "assignment", "prompt"]) };
    case "skill":
      return { icon, verb, object: firstOf(args, ["name", "skill"]) };
    case "todo":
      return { icon, verb, object: "" };
    case "generic":
      return { icon, verb, object: toolName(name) };
    default:
      return { icon, verb, object: pathIn(folder, toolPath(args)) };
  }
}

/** Longer arguments are rather data, and drawing them would block the window. Deep ones are long for their indentation. */
const MOST_ARGUMENTS = 100_000;

/** The arguments of a call of which the line tells only the tool's name; "" for others. */
export const argumentsText = ({ name, args }: ToolItem): string =>
  toolFamily(name) === "generic" && Object.keys(args).length > 0
    ? truncate(JSON.stringify(args, null, 2), MOST_ARGUMENTS)
    : "";

/**
 * Whether the step opens for who wants all of them expanded. What the workbench's own tools tell the agent is data, but
 * for questions and their answers.
 */
export const isForReading = (item: ToolItem): boolean =>
  !OWN_TOOLS.has(item.name.toLowerCase()) || questionsOf(item).length > 0;

/** For questions: the first one, with its answer. */
function ownObject(item: ToolItem, keys: readonly string[]): string {
  const [first] = keys.includes("question") ? questionsOf(item) : [];
  return first ? [first.question, ...first.answers].join(" · ") : firstOf(item.args, keys);
}

function firstOf(args: Record<string, unknown>, keys: readonly string[]): string {
  for (const key of keys) {
    const value = asString(args[key]);
    if (value) return value;
  }
  return "";
}

/** A path relative to the session's folder, if it is inside. */
export function pathIn(folder: string, path: string): string {
  const base = folder.replace(/[/\\]$/, "");
  if (base === "" || path === "") return path;
  if (path === base) return fileLabel(path);
  return path.startsWith(`${base}/`) || path.startsWith(`${base}\\`) ? path.slice(base.length + 1) : path;
}

/** The outcome shown at the right of the step; "" when the output does not tell. */
export function outcomeText(name: string, { output, isError, isLeftOut }: ToolResult): string {
  if (isLeftOut) return "";
  if (name === HOOK_TOOL) return hookVerdict(output);
  const family = toolFamily(name);
  if (isError) {
    const code = /\bexit(?:ed with)?(?: code| status)?:? (\d+)\b/i.exec(output.slice(-400))?.[1];
    return family === "shell" && code ? texts.exitCode(code) : texts.failed();
  }
  // The output was cut, so a count would be wrong.
  if (output.length >= MAX_TOOL_OUTPUT) return "";
  const lines = output.split("\n").filter((line) => line.trim() !== "");
  if (family === "read" && lines.length > 0) return texts.lines(output.replace(/\n$/, "").split("\n").length);
  if (family === "glob") return texts.files(lines.filter((line) => !/^\[|^No files/.test(line)).length);
  if (family !== "grep") return "";
  const files = lines.flatMap((line) => /^([^\s:][^:]*):\d+[:-]/.exec(line)?.[1] ?? []);
  return files.length > 0 ? texts.matches(files.length, new Set(files).size) : "";
}
