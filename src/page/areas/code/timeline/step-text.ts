/*
 * Puts a tool call into words for its step in the timeline. stepText gives the icon, verb and
 * object from the call; outcomeText gives a short summary from the result. The table of special
 * tools is asked first, and other names go by the family that toolFamily finds, which decides the
 * verb and the argument to show. An empty string stands for "nothing to tell" in both.
 */
import {
  fileLabel,
  toolCommand,
  toolFamily,
  toolIcon,
  toolPath,
} from "../../../../shared/shell-texts/tool-texts.ts";
import { asString } from "../../../../shared/text/json-values.ts";
import { MAX_TOOL_OUTPUT } from "../../../../shared/text/output-caps.ts";
import type { ToolItem, ToolResult } from "../../../store/turn.ts";
import { type IconName, symbolIcon } from "../../../ui/icons.tsx";
import { text } from "../../../ui/text.ts";
import { texts, verbs } from "./texts.ts";

export type StepState = "runs" | "ran" | "asks";

export interface StepText {
  icon: IconName;
  verb: string;
  /** What the tool worked on. */
  object: string;
}

/** A step in words: "Editou src/main.ts". */
export function stepText({ name, args }: ToolItem, state: StepState, folder: string): StepText {
  // The keys of the table are in lower case, so a call named "Ask" is found as "ask". A hit skips
  // the choice by family altogether.
  const special = SPECIAL_TOOLS.get(name.toLowerCase());
  if (special) return { icon: special.icon, verb: special[state](), object: firstOf(args, special.keys) };
  const family = toolFamily(name);
  const icon = symbolIcon(toolIcon(name));
  const verb = verbs[family][state]();
  switch (family) {
    case "shell":
      return { icon, verb, object: toolCommand(args) };
    case "grep":
    case "glob":
      // With || an empty pattern also falls through to the path, which ?? would not do.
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
      return { icon, verb, object: toolLabel(name) };
    default:
      return { icon, verb, object: pathIn(folder, toolPath(args)) };
  }
}

/**
 * One verb function per StepState is what lets stepText call special[state]() without a check.
 */
type SpecialTool = Record<StepState, () => string> & { icon: IconName; keys: readonly string[] };

const ASKS: SpecialTool = {
  icon: "question",
  keys: ["question", "title", "header"],
  runs: () => text("Perguntando", "Asking"),
  ran: () => text("Perguntou", "Asked"),
  asks: () => text("Quer perguntar", "Wants to ask"),
};

/** Tools whose work has better words than "used". */
const SPECIAL_TOOLS = new Map<string, SpecialTool>([
  ["ask", ASKS],
  ["question", ASKS],
  ["ask_user_question", ASKS],
  [
    "browser_use",
    {
      icon: "globe",
      keys: ["url", "action"],
      runs: () => text("Navegando", "Browsing"),
      ran: () => text("Navegou", "Browsed"),
      asks: () => text("Quer navegar", "Wants to browse"),
    },
  ],
  [
    "plugin_hook",
    {
      icon: "spark",
      keys: ["plugin"],
      runs: () => text("Executando o plugin", "Running the plugin"),
      ran: () => text("Executou o plugin", "Ran the plugin"),
      asks: () => text("Quer executar o plugin", "Wants to run the plugin"),
    },
  ],
]);

/** "mcp__github_create_issue" is the tool of a connector. */
const toolLabel = (name: string) => name.replace(/^mcp__/, "").replace(/__/g, " · ");

/**
 * The order of the keys is the preference: with keys url and action, an empty url and action
 * "click" give "click".
 */
function firstOf(args: Record<string, unknown>, keys: readonly string[]): string {
  for (const key of keys) {
    const value = asString(args[key]);
    if (value) return value;
  }
  return "";
}

/** A path as one reads it: from the session's folder on when it lies there. */
export function pathIn(folder: string, path: string): string {
  // Dropping one trailing separator makes "/work/app/" and "/work/app" equal. "/work/app/src/a.ts"
  // then becomes "src/a.ts", while "/work/app2/a.ts" stays whole because a separator must follow
  // the base.
  const base = folder.replace(/[/\\]$/, "");
  if (base === "" || path === "") return path;
  if (path === base) return fileLabel(path);
  return path.startsWith(`${base}/`) || path.startsWith(`${base}\\`) ? path.slice(base.length + 1) : path;
}

/** What came out, at the right of the step; "" when the output does not tell. */
export function outcomeText(name: string, { output, isError }: ToolResult): string {
  const family = toolFamily(name);
  if (isError) {
    // Looks at the last 400 characters only, so similar words early in a long output do not count.
    // "exited with code 2" and "exit code: 2" both give "2".
    const code = /\bexit(?:ed with)?(?: code| status)?:? (\d+)\b/i.exec(output.slice(-400))?.[1];
    return family === "shell" && code ? texts.exitCode(code) : texts.failed();
  }
  // The host has cut the output, so counting it would give a wrong number.
  if (output.length >= MAX_TOOL_OUTPUT) return "";
  const lines = output.split("\n").filter((line) => line.trim() !== "");
  // Blank lines count here, but one final line break does not: "a\n\nb\n" is 3 lines.
  if (family === "read" && lines.length > 0) return texts.lines(output.replace(/\n$/, "").split("\n").length);
  if (family !== "grep") return "";
  // Takes the file name before ":number:" and drops lines of another shape. "a.ts:3:x", "a.ts:9:y"
  // and "b.ts:1:z" give 3 matches in 2 files.
  const files = lines.flatMap((line) => /^([^\s:][^:]*):\d+[:-]/.exec(line)?.[1] ?? []);
  return files.length > 0 ? texts.matches(files.length, new Set(files).size) : "";
}
