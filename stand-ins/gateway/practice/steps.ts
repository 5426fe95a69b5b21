/*
 * Turns one recognized wish into the ordered tool calls that carry it out, along with the
 * sentences that report them. A step's `args` looks through the calls already made and derives its
 * own input from their output, or returns undefined to drop the call; `tell` then words the
 * outcome from what the tool really returned. Later steps learn of earlier ones through that
 * `done` list, so the order inside each returned array matters: a listing has to come before the
 * read that picks a file from it. The helpers at the end interpret raw tool output and shorten it
 * for the summary.
 */
import { cutText } from "../../../src/shared/text/cut-text.ts";
import { asArray, asRecord, str } from "../../../src/shared/text/json-values.ts";
import { browsingSteps } from "./browsing.ts";
import { connectorStep } from "./connector-step.ts";
import { mendSteps, resumeSteps, reviewSteps } from "./delegation.ts";
import type { Dialogue } from "./dialogue.ts";
import type { Language } from "./language.ts";
import { offerSteps } from "./offers.ts";
import { planningSteps } from "./planning.ts";
import { answerIn, type Done, firstLine, propertiesOf, questionStep, type Say, type Step } from "./step.ts";
import type { Wish } from "./wishes.ts";

/**
 * The switch has no default. With strict null checks, a new kind in `Wish` fails to compile here
 * until it gets a case, because the function would otherwise end without a return.
 */
export function stepsFor(wish: Wish, dialogue: Dialogue): Step[] {
  const { tools } = dialogue;
  const say: Say = (pt, en) => (wish.language === "pt" ? pt : en);
  switch (wish.kind) {
    case "tour":
      return tour(say, dialogue);
    case "plan":
      return [planStep(say, () => ["pending", "pending", "pending"]), listStep(say)];
    case "implement":
      return [
        planStep(say, () => ["active", "pending", "pending"]),
        listStep(say),
        planStep(say, () => ["done", "done", "done"]),
      ];
    case "question":
      return [questionStep(say, tools, colours(say))];
    case "list":
      return [listStep(say)];
    case "explain":
      // Both listings come first because `aboutStep` picks its file from the output of every call
      // made so far.
      return [listStep(say), findReadme, aboutStep(say)];
    case "test":
      return testSteps(say);
    case "read":
      return [readStep(say, () => wish.file)];
    case "replace":
      // The read is more than a courtesy to the person: `editStep` counts the occurrences of the
      // old text in its output.
      return [readStep(say, () => wish.file), editStep(say, wish, tools)];
    case "create":
      return [writeStep(say, wish.file, () => wish.content)];
    case "run":
      return [commandStep(say, wish.command)];
    case "search":
      return [searchStep(say, wish.pattern)];
    case "use":
      return [connectorStep(wish, tools)];
    case "browse":
      return browsingSteps(say, wish);
    case "plan-ahead":
      return planningSteps(say, wish);
    case "review":
      return reviewSteps(say, wish);
    case "mend":
      return mendSteps(say, wish);
    case "resume":
      return resumeSteps(say);
  }
}

/** Reads the earlier tasks that a message refers to, as a note from the workbench asks. */
export function referenceSteps(message: string, query: string, language: Language): Step[] {
  // The dot doesn't match a line break, so the IDs must stand on the line right after the tag. The
  // match ends at the first "]" that is followed by a full stop.
  const ids = /<referenced_task_context>\n.*?prior task IDs: (\[.*?\])\./.exec(message)?.[1];
  return (asArray(ids && JSON.parse(ids)) ?? []).map(str).map((sessionId) => ({
    tool: "read_session_context",
    args: () => ({ sessionId, query }),
    tell({ output }) {
      const told = asRecord(JSON.parse(output)) ?? {};
      // `||` rather than `??`, so that an empty content also falls back to the first excerpt.
      const found = str(told.content) || str(asRecord(asArray(told.excerpts)?.[0])?.text);
      return language === "pt" ? `Da outra tarefa: ${quote(found)}` : `From the other task: ${quote(found)}`;
    },
  }));
}

function tour(say: Say, dialogue: Dialogue): Step[] {
  const { tools } = dialogue;
  const file = "practice.md";
  const question = {
    question: say(`Posso criar o arquivo ${file} nesta pasta?`, `May I create ${file} in this folder?`),
    options: [say("Crie", "Create it"), say("Deixe como está", "Leave it")],
  };
  // Both question tools have names that begin with "ask". The answer must equal the label of the
  // first option exactly; a refusal, free text or no answer counts as no, and then nothing is
  // written.
  const agreed = (done: readonly Done[]) => {
    return done.some(
      ({ step, output }) => step.tool.startsWith("ask") && answerIn(output) === question.options[0],
    );
  };
  const content = say(
    "# Prática\n\nEscrito pelo modelo de prática. Pode apagar.\n",
    "# Practice\n\nWritten by the practice model. You can delete it.\n",
  );
  // The question must precede the write and the closing plan, since both depend on the answer.
  // After a no, the final statuses are done, pending, done, which the summary reports as 1 open
  // step.
  return [
    planStep(say, () => ["active", "pending", "pending"]),
    listStep(say),
    readStep(say, (done) => textFileIn(done.find(({ step }) => step.tool === "glob")?.output ?? "")),
    questionStep(say, tools, question),
    ...rewriteSteps(say, file, (done) => (agreed(done) ? content : undefined)),
    commandStep(say, "date"),
    planStep(say, (done) => ["done", agreed(done) ? "done" : "pending", "done"]),
    ...offerSteps(say, dialogue),
  ];
}

type Status = "pending" | "active" | "done";

/**
 * Statuses are matched to the texts by index, so `statusesAfter` must return three of them in the
 * same order.
 */
function planStep(say: Say, statusesAfter: (done: readonly Done[]) => Status[]): Step {
  const texts = [
    say("Conhecer a pasta", "Get to know the folder"),
    say("Fazer a mudança", "Make the change"),
    say("Conferir o resultado", "Check the result"),
  ];
  return {
    tool: "todo",
    args(done) {
      const statuses = statusesAfter(done);
      return { items: texts.map((text, index) => ({ text, status: statuses[index] })) };
    },
    tell({ args }) {
      // Counts from the arguments that were sent, so the sentence agrees with the call even where
      // the statuses depended on earlier answers.
      const open = (args.items as { status: Status }[]).filter(({ status }) => status !== "done").length;
      return say(
        `Plano com ${texts.length} passos, ${open} em aberto.`,
        `A plan of ${texts.length} steps, ${open} open.`,
      );
    },
  };
}

function listStep(say: Say): Step {
  return {
    tool: "glob",
    args: () => ({ pattern: "*" }),
    tell({ output }) {
      const files = filesIn(output);
      const shown = files.slice(0, 5).join(", ") + (files.length > 5 ? ", …" : "");
      if (files.length === 0) return say("Nenhum arquivo encontrado.", "No files found.");
      // A cut listing ends in a remark such as "[20 more", which `filesIn` drops. Its number is
      // added back: 100 listed files and that remark give 120.
      const total = files.length + Number(/^\[(\d+) more/m.exec(output)?.[1] ?? 0);
      const count = say(counted(total, "arquivo"), counted(total, "file"));
      return `${count}: ${shown}`;
    },
  };
}

function readStep(say: Say, fileOf: (done: readonly Done[]) => string | undefined): Step {
  return {
    tool: "read",
    args(done) {
      const path = fileOf(done);
      // A path that was already read isn't read again, whatever the outcome of that call. A
      // missing path skips the step too, for instance when the folder has no text file.
      const known = done.some(({ step, args }) => step.tool === "read" && args.path === path);
      return path && !known ? { path } : undefined;
    },
    tell({ args, output }) {
      const lines = output.split("\n");
      const first = quote(lines.find((line) => line.trim() !== "") ?? "");
      const count = say(counted(lines.length, "linha"), counted(lines.length, "line"));
      return say(
        `Li ${args.path}: ${count}, a primeira é ${first}`,
        `Read ${args.path}: ${count}, the first is ${first}`,
      );
    },
  };
}

/** The list of all files may be cut, so search for the README too. */
const findReadme: Step = { tool: "glob", args: () => ({ pattern: "{README,readme}*" }), tell: () => "" };

/** Describes the project with a text from its files. */
function aboutStep(say: Say): Step {
  const found = (done: readonly Done[]) => done.map(({ output }) => output).join("\n");
  return {
    ...readStep(say, (done) => textFileIn(found(done))),
    tell({ args, output }) {
      // Takes the first paragraph that begins with a letter, which passes over headings and
      // badges: "# App", a blank line and "A small tool." give "A small tool." Without such a
      // paragraph, the whole output is quoted from its start.
      const said = output.split(/\n\s*\n/).find((part) => /^\p{L}/u.test(part.trim())) ?? output;
      return say(`${args.path} diz: ${quote(said)}`, `${args.path} says: ${quote(said)}`);
    },
  };
}

/**
 * The order is a priority: a project with both package.json and Makefile is tested with `npm
 * test`. The keys also form the search pattern in `testSteps`, so a new entry needs no other
 * change.
 */
const TEST_COMMANDS: Record<string, string> = {
  "package.json": "npm test",
  "Cargo.toml": "cargo test",
  "go.mod": "go test ./...",
  "pyproject.toml": "python3 -m pytest",
  "pom.xml": "mvn test",
  Makefile: "make test",
};

function testSteps(say: Say): Step[] {
  const commandAfter = (output: string) => {
    const files = filesIn(output);
    // Compares whole paths, so "sub/package.json" doesn't count as a package.json of this folder.
    return Object.entries(TEST_COMMANDS).find(([file]) => files.includes(file))?.[1];
  };
  const search: Step = {
    tool: "glob",
    args: () => ({ pattern: `{${Object.keys(TEST_COMMANDS).join(",")}}` }),
    tell: ({ output }) =>
      commandAfter(output)
        ? say("Achei como este projeto roda os testes.", "Found how this project runs its tests.")
        : say(
            "Não achei como este projeto roda os testes. Diga o comando, por exemplo: rode `npm test`",
            "I found no way in which this project runs its tests. Tell me the command, such as: run `npm test`",
          ),
  };
  const run: Step = {
    tool: "bash",
    args(done) {
      // Compares the step object itself, as other steps use "glob" too. If no known file was
      // found, there is no command and the run is skipped; the search has then already asked for
      // one.
      const command = commandAfter(done.findLast(({ step }) => step === search)?.output ?? "");
      return command ? { command } : undefined;
    },
    tell: ({ args, output }) =>
      say(
        `Os testes passaram (\`${args.command}\`); a última linha é ${lastLine(output)}`,
        `The tests passed (\`${args.command}\`); the last line is ${lastLine(output)}`,
      ),
    // Failing tests are a result worth telling, so they get a sentence of their own with the last
    // line of the output.
    tellFailure: ({ args, output }) =>
      say(
        `Os testes não passaram (\`${args.command}\`); a última linha é ${lastLine(output)}`,
        `The tests did not pass (\`${args.command}\`); the last line is ${lastLine(output)}`,
      ),
  };
  return [search, run];
}

function editStep(
  say: Say,
  { from, to, file }: { from: string; to: string; file: string },
  tools: Dialogue["tools"],
): Step {
  return {
    tool: "edit",
    args(done) {
      const text =
        done.findLast(({ step, args }) => step.tool === "read" && args.path === file)?.output ?? "";
      // Two occurrences split the text into three parts, hence the 2. The flag is sent only if the
      // tool's schema has an "all" property. A file that wasn't read counts as empty, so the flag
      // is left out.
      const several = text.split(from).length > 2 && "all" in propertiesOf(tools, "edit");
      return { path: file, old_text: from, new_text: to, ...(several ? { all: true } : {}) };
    },
    tell: () => say(`Alterei ${file}.`, `Edited ${file}.`),
  };
}

function writeStep(say: Say, path: string, contentOf: (done: readonly Done[]) => string | undefined): Step {
  return {
    tool: "write",
    args(done) {
      const content = contentOf(done);
      // Compares with undefined, not for falsiness, so that an empty text still creates an empty
      // file.
      return content === undefined ? undefined : { path, content };
    },
    tell: () => say(`Escrevi ${path}.`, `Wrote ${path}.`),
  };
}

/** Replaces a file that an earlier tour has left: the agent only writes over what it has read. */
function rewriteSteps(
  say: Say,
  path: string,
  contentOf: (done: readonly Done[]) => string | undefined,
): Step[] {
  const write = writeStep(say, path, contentOf);
  const first: Step = { ...write, isTriedAgain: (output) => output.startsWith("You haven't read") };
  // Compares with `first` itself, because the second attempt is also a "write" step.
  const isUnread = (done: readonly Done[]) =>
    done.some(({ step, outcome }) => step === first && outcome === "failed");
  // If the first write succeeds or isn't needed, the other two steps drop out. If it fails as
  // unread, the file is read and written again. The last step spreads `write`, not `first`, so a
  // second failure isn't marked as mended later.
  return [
    first,
    readStep(say, (done) => (isUnread(done) ? path : undefined)),
    { ...write, args: (done) => (isUnread(done) ? write.args(done) : undefined) },
  ];
}

function commandStep(say: Say, command: string): Step {
  return {
    tool: "bash",
    args: () => ({ command }),
    tell({ output }) {
      return say(
        `Rodei \`${command}\`; a última linha é ${lastLine(output)}`,
        `Ran \`${command}\`; the last line is ${lastLine(output)}`,
      );
    },
  };
}

function searchStep(say: Say, pattern: string): Step {
  return {
    tool: "grep",
    // Escapes the special characters of regular expressions, so that the text is searched
    // literally: "a.b" becomes "a\.b" and doesn't find "axb".
    args: () => ({ pattern: pattern.replace(/[.*+?^${}()|[\]\\]/g, "\\$&") }),
    tell({ output }) {
      // Counts lines with a number between colons, as in "src/a.ts:12:", and leaves out any
      // remarks around them.
      const hits = output.split("\n").filter((line) => /:\d+:/.test(line));
      if (hits.length === 0)
        return say(`${quote(pattern)} não aparece.`, `${quote(pattern)} does not appear.`);
      const count = say(counted(hits.length, "linha"), counted(hits.length, "line"));
      return say(
        `${quote(pattern)} aparece em ${count}, primeiro em ${firstLine(output)}`,
        `${quote(pattern)} stands in ${count}, first in ${firstLine(output)}`,
      );
    },
  };
}

function colours(say: Say) {
  return {
    question: say("Qual cor você prefere?", "Which colour do you prefer?"),
    options: [say("Azul", "Blue"), say("Verde", "Green")],
  };
}

/** The last line that a command has printed, without the harness's remark about its end. */
function lastLine(output: string): string {
  // Without this, a failed command would be reported with the exit code as its last line.
  const lines = output.replace(/\n\[exit code \d+\]$/, "").split("\n");
  return quote(lines.findLast((line) => line.trim() !== "") ?? "");
}

function filesIn(output: string): string[] {
  // Drops remarks, which begin with "[" or "No files", so that they are neither counted nor taken
  // for paths.
  return output.split("\n").filter((line) => line !== "" && !/^\[|^No files/.test(line));
}

/** The README closest to the top folder, else the first text file. */
function textFileIn(output: string): string | undefined {
  const files = filesIn(output);
  const depth = (file: string) => file.split("/").length;
  // `filter` makes a new array, so sorting leaves `files` in listing order for the fallback below.
  // "README.md" has depth 1 and "docs/readme.md" depth 2; equal depths keep their listed order.
  const readmes = files
    .filter((file) => /(?:^|\/)readme[^/]*$/i.test(file))
    .sort((a, b) => depth(a) - depth(b));
  return readmes[0] ?? files.find((file) => /\.(?:md|txt|json|ya?ml|[jt]sx?|py|html|css|toml)$/i.test(file));
}

/**
 * Works for words whose plural just adds "s", which holds for the Portuguese and English words
 * passed here.
 */
const counted = (count: number, word: string) => `${count} ${word}${count === 1 ? "" : "s"}`;

function quote(text: string): string {
  const said = text.trim();
  return `"${cutText(said, 120)}${said.length > 120 ? "…" : ""}"`;
}
