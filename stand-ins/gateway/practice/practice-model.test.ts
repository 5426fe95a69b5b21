/*
 * Checks the practice model from the outside, by way of play, which takes the part of the host: it
 * appends each requested call with a prepared output and asks again until a plain text comes back.
 * Every round passes the whole list of entries, so the tests also show that the model finds its
 * place from the conversation. The cases cover the reading of requests, the tour, failures, plan
 * mode, the workbench's own requests and workflow stages.
 */
import { expect, test } from "vitest";
import type { Dialogue, Entry, Turn } from "./dialogue.ts";
import { practiceTurn } from "./practice-model.ts";

const properties: Record<string, string[]> = {
  read: ["path"],
  glob: ["pattern"],
  grep: ["pattern", "path"],
  edit: ["path", "old_text", "new_text", "all"],
  write: ["path", "content"],
  bash: ["command"],
  todo: ["items"],
  ask_user_question: ["questions"],
  subagent_run: ["agent", "assignment", "mode"],
};
/**
 * The schemas require nothing and don't forbid additional properties, so obstacleTo accepts
 * whatever arguments a step makes; only a tool missing from the list can stop a call.
 */
const tools = Object.entries(properties).map(([name, names]) => {
  return {
    name,
    parameters: { properties: Object.fromEntries(names.map((one) => [one, {}])), required: [] },
  };
});

const README = "{README,readme}*";
const TESTS = "{package.json,Cargo.toml,go.mod,pyproject.toml,pom.xml,Makefile}";

/** Simulates a whole turn; `outputs` are the results of its calls, in order. */
function play(text: string, outputs: string[], change: Partial<Dialogue> = {}) {
  const entries: Entry[] = [{ kind: "user", text }];
  const calls: NonNullable<Turn["call"]>[] = [];
  // The loop ends only with a turn that has no call. The changes are spread last, so a test can
  // replace the tools or the instructions.
  for (;;) {
    const turn = practiceTurn({ instructions: "", entries, tools, thinks: false, ...change });
    if (!turn.call) return { calls, text: turn.text ?? "" };
    // Taken before the call is pushed, so the first id is c0. The same length picks the output,
    // and calls beyond the prepared outputs get "ok".
    const id = `c${calls.length}`;
    entries.push({ kind: "call", id, name: turn.call.name, args: turn.call.args });
    entries.push({ kind: "result", callId: id, text: outputs[calls.length] ?? "ok" });
    calls.push(turn.call);
  }
}

// Each row has a request and its expected calls in order. The empty lists matter as much: such a
// request must lead to no call at all, even where it begins like a known one, as "crie testes com
// jest" does.
test.each<[string, [string, unknown][]]>([
  ["Leia src/a.ts", [["read", { path: "src/a.ts" }]]],
  ["please open the file `my notes.md`.", [["read", { path: "my notes.md" }]]],
  ["leia @src/a.ts", [["read", { path: "src/a.ts" }]]],
  ["Liste os arquivos", [["glob", { pattern: "*" }]]],
  ["search for a+b", [["grep", { pattern: "a\\+b" }]]],
  ["Procure por “ação”", [["grep", { pattern: "ação" }]]],
  ["crie notas.txt com Olá, mundo", [["write", { path: "notas.txt", content: "Olá, mundo" }]]],
  ["crie um arquivo notas.txt com Olá", [["write", { path: "notas.txt", content: "Olá" }]]],
  [
    "run npm test, then read log.txt",
    [
      ["bash", { command: "npm test" }],
      ["read", { path: "log.txt" }],
    ],
  ],
  [
    "Explique o que este projeto faz e rode os testes",
    [
      ["glob", { pattern: "*" }],
      ["glob", { pattern: README }],
      ["glob", { pattern: TESTS }],
    ],
  ],
  ["run git status please", [["bash", { command: "git status" }]]],
  ["Você pode ler o README.md?", [["read", { path: "README.md" }]]],
  ["Run the tests, please!", [["glob", { pattern: TESTS }]]],
  [
    "what does this project do?",
    [
      ["glob", { pattern: "*" }],
      ["glob", { pattern: README }],
    ],
  ],
  ["execute a habilidade e explique o resultado", []],
  ["Run the app and open the page. Read it, then change the colour to blue in the header", []],
  ["crie testes com jest", []],
  [
    "Rode `npm test` e depois leia log.txt",
    [
      ["bash", { command: "npm test" }],
      ["read", { path: "log.txt" }],
    ],
  ],
  [
    "Troque 'azul claro' por verde em a.txt",
    [
      ["read", { path: "a.txt" }],
      ["edit", { path: "a.txt", old_text: "azul claro", new_text: "verde" }],
    ],
  ],
  [
    "Peça uma revisão de a.txt em segundo plano",
    [["subagent_run", { agent: "pr-review", assignment: "Confira a.txt. Leia a.txt", mode: "background" }]],
  ],
  [
    "review a.txt with two agents",
    ["pr-review", "business-requirements"].map((agent) => [
      "subagent_run",
      { agent, assignment: "Check a.txt. Read a.txt", mode: "background" },
    ]),
  ],
  ["Don't worry, it's small: read a.txt", [["read", { path: "a.txt" }]]],
  ["What is the meaning of life?", []],
])("%s", (request, calls) => {
  expect(play(request, []).calls.map(({ name, args }) => [name, args])).toEqual(calls);
});

test("the request is found inside the workbench's envelopes", () => {
  // The command in the manifest must not run, and neither must the "run x" after the goal's JSON:
  // only the innermost request counts.
  const skill = `VORQ_SKILL_ENVELOPE_V1\n${JSON.stringify({ manifest: "run `rm`", request: "read a.txt" }, null, 2)}`;
  // The lone brace in the objective sits inside a JSON string, so counting braces alone would not
  // find where the envelope ends.
  const goal = `VORQ_CODE_GOAL_V1\n${JSON.stringify({ goal: { objective: "{" }, request: skill })}\n\nResults: run x`;
  const whole = `${goal}\n\nVORQ_CODE_ATTACHMENTS_V1\n- /run/x.png`;
  expect(play(whole, []).calls).toEqual([{ name: "read", args: { path: "a.txt" } }]);
});

test("what a subagent has just done isn't done again", () => {
  const result = JSON.stringify({
    agent: "implement",
    status: "completed",
    result: "Wrote a.txt\n\nThat's all.",
  });
  // The text before the marker would on its own be a file to write. The result after it has to
  // win, and only its first line is told.
  const request = `@implement create a.txt with x\n\nExplicitly requested subagent implement result:\n${result}`;
  expect(play(request, [])).toEqual({
    calls: [],
    text: expect.stringMatching(/^Practice model: implement: Wrote a.txt\n/),
  });
});

test("the tests of a project run as it says", () => {
  // The first output answers the search for project files. The package.json at the top decides
  // over the nested lib/go.mod, although it comes second, and the call at index 1 is the command
  // that follows.
  expect(play("rode os testes", ["lib/go.mod\npackage.json"]).calls[1]?.args).toEqual({
    command: "npm test",
  });
  const readme = "# Estufa\n\nCuida das plantas.\n\nMais.";
  expect(play("explique este projeto", ["src/new.ts", "README.md", readme]).text).toMatch(
    /README\.md diz: "Cuida das plantas\."/,
  );
});

test("the tour writes its file only when the person agrees", () => {
  const files = "docs/readme.md\nREADME.md\nx.ts";
  const answered = (answer: string) => JSON.stringify({ answers: [{ question: "?", answers: [answer] }] });
  const names = (answer: string, ...written: string[]) => {
    const outputs = ["plan", files, "# Hi", answered(answer), ...written];
    return play("Show me what you can do", outputs).calls.map(({ name }) => name);
  };
  const before = ["todo", "glob", "read", "ask_user_question"];
  const after = ["bash", "todo", "ask_user_question"];
  expect(names("Create it")).toEqual([...before, "write", ...after]);
  expect(names("Leave it")).toEqual([...before, ...after]);
  // This failure asks for a reading first, so the write is tried again after a read instead of
  // ending the plan.
  const left =
    "Error: You haven't read all of practice.md as it is now: read it, then change what is to change.";
  expect(names("Create it", left)).toEqual([...before, "write", "read", "write", ...after]);
});

test("the tour offers what else there is, each thing once, until the person has enough", () => {
  const answered = (answer: string) => JSON.stringify({ answers: [{ question: "?", answers: [answer] }] });
  // With these two added, the drawing can be offered, and the subagent's tool is in the list
  // already. There is no schedule_create and no origin, so exactly two offers remain.
  const more = ["whiteboard_read", "whiteboard_apply"].map((name) => ({ name, parameters: {} }));
  // One output for each of the tour's own six calls; the length of this list marks where the
  // offers begin.
  const outputs = ["plan", "a.txt", "# Hi", answered("Leave it"), "today", "plan"];
  const { calls, text } = play(
    "show me what you can do",
    [
      ...[...outputs, answered("A drawing on the whiteboard"), '{"board":{"revision":4}}', "drawn"],
      answered("That's enough for now"),
    ],
    { tools: [...tools, ...more] },
  );
  expect(calls.slice(outputs.length).map(({ name }) => name)).toEqual([
    ...["ask_user_question", "whiteboard_read", "whiteboard_apply", "ask_user_question"],
  ]);
  expect(calls.at(-1)?.args).toMatchObject({
    questions: [{ options: [{ label: "A subagent that reviews" }, { label: "That's enough for now" }] }],
  });
  expect(text).toMatch(/Drew 3 boxes[\s\S]+turned on in the settings/);
});

test("a failure ends the plan, and the summary claims no more than was seen", () => {
  // Only the first of the two wanted calls is made, since the failed read ends the plan before the
  // command.
  const { calls, text } = play("read a.txt and run `date`", ["Error: no such file"]);
  expect(calls).toHaveLength(1);
  expect(text).toMatch(/^Practice model: read failed: no such file/);
  expect(play("rode `date`", ["Error: The person refused this call."]).text).toMatch(/bash: recusado/);
  expect(play("run `date`", [], { tools: [] }).text).toMatch(/only answer with ready-made texts/);
  // The first two tools are read and glob, so bash is missing from a list that isn't empty, which
  // gives another answer than having no tools at all.
  expect(play("run `date`", [], { tools: tools.slice(0, 2) }).text).toMatch(
    /needs the tool bash, which is not offered/,
  );
});

test("plan mode changes nothing", () => {
  const { calls, text } = play("crie a.txt com x", [], {
    instructions: "Plan mode is active for this session.",
  });
  expect(calls.map(({ name }) => name)).toEqual(["todo", "glob"]);
  expect(text).toMatch(/Nada foi alterado/);
});

// The title is cut after six words, the commit message takes its file from the patch, and the map
// request gets the first line of each excerpt.
test.each([
  [
    "You name conversations. Whatever",
    "Name it.\n<message>\nfix the login page of my small shop today\n</message>",
    "fix the login page of my",
  ],
  [
    "Write a concise English Conventional Commit message",
    "<selected-patch>\ndiff --git a/src/a.ts b/src/a.ts\n+++ b/src/a.ts\n</selected-patch>",
    "chore: update src/a.ts",
  ],
  [
    "",
    JSON.stringify({ phase: "map", excerpts: [{ text: "One.\nTwo." }, { text: "Three." }] }),
    "One.\nThree.",
  ],
])("the workbench's own requests get the form they want (%s)", (instructions, text, answer) => {
  expect(play(text, [], { instructions, tools: [] }).text).toBe(answer);
});

interface Workflow {
  definition?: { steps: { id: string; assignment: string }[] };
  parameters?: Record<string, string>;
}

test("a workflow changes a text that has quotes in it", () => {
  const names = ["workflow_save", "workflow_run"];
  const offered = names.map((name) => ({ name, parameters: { properties: {}, required: [] } }));
  const text = 'Corrija a.js trocando `x.replace(".", ",")` por "it\'s" e confira';
  const { calls } = play(text, [], { tools: offered });
  const [save, run] = calls.map(({ args }) => args as Workflow);
  const steps = save?.definition?.steps ?? [];
  // Plays two stages as their subagents would: the placeholders are filled with the run's
  // parameters and the assignment is played as a new request. The last call is taken because the
  // change reads the file before it edits.
  const [change, check] = ["corrigir", "conferir"].map((wanted) => {
    const assignment = steps.find(({ id }) => id === wanted)?.assignment ?? "";
    return play(
      assignment.replace(/\{\{(\w+)\}\}/g, (_, key) => run?.parameters?.[key] ?? ""),
      [],
    ).calls.at(-1);
  });
  expect(change).toMatchObject({
    name: "edit",
    args: { path: "a.js", old_text: 'x.replace(".", ",")', new_text: "it's" },
  });
  expect(check?.args).toEqual({ command: "grep -F -- 'it'\\''s' a.js" });
});

test("a workflow is never told that something was verified", () => {
  // Without a finished shell command, stageResult reports its one fixed check, and passed stays
  // false.
  const stage =
    "Check it.\nThis is the verify stage of a durable workflow. Return only one JSON object in your final";
  expect(JSON.parse(play(stage, []).text)).toMatchObject({ kind: "verify", passed: false });
});
