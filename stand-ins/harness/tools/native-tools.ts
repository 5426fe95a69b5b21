/*
 * Ties what a model is told about each tool to the function that does the work. An entry joins a
 * name, a description and a JSON schema with run, which gets the model's arguments and the
 * surroundings of the call. State between calls comes in through these surroundings: read and
 * write return a digest of the file, and write and edit hand such a digest to knows.
 */
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import type { ToolDefinition, ToolResult } from "../conversation/records.ts";
import { type CommandGuard, runCommand } from "./bash.ts";
import { editFile, readFileText, writeFileText } from "./files.ts";
import { findFiles, inTime, searchText } from "./search.ts";
import { writePlan } from "./todo.ts";

/** The surroundings of a tool call. */
export interface CallSurroundings {
  /**
   * The file tools hand this to fileAt with the path from the model, and bash has an argument of
   * its own to name another folder.
   */
  cwd: string;
  signal: AbortSignal;
  /** Whether the model can read pictures. */
  images: boolean;
  guard: CommandGuard;
  /** Whether the model has read or written all lines of a file with this hash. */
  knows(file: string, digest: string): boolean;
  /** Shows all output so far. */
  report(output: string): void;
  /** Asks the person a question; resolves to the chosen or typed text, or to undefined. */
  ask(question: string, options: string[]): Promise<string | undefined>;
}

/**
 * No TypeScript type follows from the schema: the arguments arrive as a plain record, and
 * functions such as editFile convert what they take out. A renamed property must therefore change
 * in both places, as the compiler won't notice.
 */
export interface NativeTool extends ToolDefinition {
  /**
   * Await the result, since reading is synchronous while a question waits for a person. Foreseen
   * faults come back as results, but a missing file makes statSync throw in read, so a caller has
   * to expect both.
   */
  run(args: JsonRecord, surroundings: CallSurroundings): ToolResult | Promise<ToolResult>;
}

/**
 * An empty string fits this schema too, which is why editFile tests for an empty old_text itself.
 */
const text = (description: string) => ({ type: "string", description });
const object = (properties: JsonRecord, required: string[]) => ({
  type: "object",
  properties,
  required,
  additionalProperties: false,
});

/** The tools that this harness implements. The protocol's other tools only exist by name, for scripts. */
export const NATIVE_TOOLS: readonly NativeTool[] = [
  {
    name: "read",
    description: "Read a file, or list a folder. Long files come in parts: go on with `offset`.",
    parameters: object(
      {
        path: text("The file, relative to the working folder."),
        offset: { type: "integer", minimum: 1, description: "The first line to read." },
        limit: { type: "integer", minimum: 1, description: "The number of lines to read." },
      },
      ["path"],
    ),
    run: readFileText,
  },
  {
    name: "write",
    description: "Write a whole file; folders on the way are made.",
    parameters: object({ path: text("The file to write."), content: text("Its whole new text.") }, [
      "path",
      "content",
    ]),
    run: writeFileText,
  },
  {
    name: "edit",
    description:
      "Replace a passage of a file. `old_text` must be copied exactly and stand there once, unless `all` is true.",
    parameters: object(
      {
        path: text("The file to change."),
        old_text: text("The passage as it stands, with its white space."),
        new_text: text("What takes its place."),
        all: { type: "boolean", description: "Replace every place where the passage stands." },
      },
      ["path", "old_text", "new_text"],
    ),
    run: editFile,
  },
  {
    name: "bash",
    description:
      "Run a shell command in the working folder and wait for its end. Of a long output you only see the beginning and the end: write it to a file where the middle may matter, as in many runs of a test or a long build.",
    parameters: object(
      {
        command: text("The command."),
        // The workbench offers to allow a command for the whole session only if all of it stands in the command.
        cwd: text(
          "Another folder to run it in. Prefer `cd` in the command: the person may have to allow this each time.",
        ),
        env: { type: "object", additionalProperties: { type: "string" }, description: "Further variables." },
        timeout: {
          type: "integer",
          minimum: 1,
          maximum: 3600,
          description:
            "Seconds (not milliseconds) after which it is ended; 600 if absent. What takes longer belongs into the background.",
        },
      },
      ["command"],
    ),
    run: runCommand,
  },
  {
    name: "glob",
    description:
      "List files by a pattern such as `src/**/*.ts`, the most recently changed first. What git ignores is only listed if nothing else matches, or if `path` names its folder.",
    parameters: object({ pattern: text("The pattern."), path: text("The folder to look in.") }, ["pattern"]),
    run: inTime(findFiles),
  },
  {
    name: "grep",
    description:
      "Search the files for a regular expression (PCRE); gives path, line number and line. What git ignores and what lies in node_modules is left out unless `path` names it.",
    parameters: object(
      {
        pattern: text("The expression."),
        path: text("The file or folder to search."),
        files: text("Only files that match this pattern, such as `*.ts`."),
        ignore_case: { type: "boolean" },
      },
      ["pattern"],
    ),
    run: inTime(searchText),
  },
  {
    name: "todo",
    description: "Write down the plan for a longer task and keep it up to date: always the whole list.",
    parameters: object(
      {
        items: {
          type: "array",
          // The workbench shows no longer plan.
          maxItems: 20,
          // Many models give no status to what is still to be done, or number the steps.
          items: {
            type: "object",
            properties: {
              text: text("The step."),
              status: { type: "string", enum: ["pending", "active", "done"] },
            },
            required: ["text"],
          },
        },
      },
      ["items"],
    ),
    run: writePlan,
  },
  {
    name: "ask",
    description: "Ask the person one question; without options they type the answer.",
    parameters: object(
      {
        question: text("The question."),
        options: { type: "array", items: { type: "string" }, maxItems: 32 },
      },
      ["question"],
    ),
    run: askPerson,
  },
];

/**
 * Must come after the table, which is read while the module loads. A new entry there is included
 * here by itself; the four names added by hand have no run.
 */
const NATIVE_NAMES = new Set([
  ...NATIVE_TOOLS.map(({ name }) => name),
  "ast_grep",
  "ast_edit",
  "lsp",
  "inspect_image",
]);

/**
 * True doesn't mean that the tool can be run: "lsp" passes, yet a search in NATIVE_TOOLS finds
 * nothing. Case matters, so "Bash" is false.
 */
export function isNativeTool(name: string): boolean {
  return NATIVE_NAMES.has(name);
}

/**
 * The table above refers to this before it is declared, which works because function declarations
 * are hoisted; a const arrow function here would fail on loading.
 */
async function askPerson(args: JsonRecord, { ask }: CallSurroundings): Promise<ToolResult> {
  // Missing options become an empty list, and empty texts are dropped after the conversion: `[1,
  // "", "b"]` gives `["1", "b"]`.
  const options = ((args.options as unknown[] | undefined) ?? []).map(String).filter(Boolean);
  const answer = await ask(String(args.question), options);
  // Only undefined counts as no answer, so an empty text is still reported as one. Neither case is
  // marked as a failure.
  const said = answer === undefined ? "The person gave no answer." : `The person answered: ${answer}`;
  return { content: [{ type: "text", text: said }] };
}
