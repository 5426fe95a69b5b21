/*
 * Builds the steps that start subagents and durable workflows, and reads what comes back from
 * them. The builders only describe calls: the args and tell functions run later, once the outputs
 * of earlier steps are known. Answers arrive as JSON that may be cut off, so they go through
 * answered, which gives undefined instead of throwing. In the other role, stageOf recognizes a
 * message that is itself a workflow stage, and stageResult turns the finished steps into the
 * result for that stage.
 */
import { REQUESTED_RESULT_START } from "../../../src/shared/prompts/subagent-results.ts";
import { asArray, asRecord, type JsonRecord, parseJson, str } from "../../../src/shared/text/json-values.ts";
import type { Language } from "./language.ts";
import { type Done, firstLine, type Say, type Step } from "./step.ts";
import { inQuotes, type Wish } from "./wishes.ts";

// How the practice model delegates work to subagents, and how it works as a subagent.

/** A review by one subagent in the foreground, or by several in the background. */
export function reviewSteps(say: Say, { subject, agents, background }: Wish & { kind: "review" }): Step[] {
  // One agent means "pr-review" alone; larger numbers are capped by the list, so 5 still gives two
  // steps.
  return ["pr-review", "business-requirements"].slice(0, agents).map((agent) => ({
    tool: "subagent_run",
    args: () => ({
      agent,
      assignment: say(`Confira ${subject}. Leia ${subject}`, `Check ${subject}. Read ${subject}`),
      ...(background && { mode: "background" }),
    }),
    tell({ output }) {
      // A cut-off answer becomes an empty record here, so the sentence at the end falls back to
      // the raw output.
      const { status, result, error } = asRecord(answered(output)) ?? {};
      if (status === "queued") {
        return say(`${agent} trabalha em segundo plano.`, `${agent} works in the background.`);
      }
      return `${agent}: ${firstLine(str(result) || str(error) || output)}`;
    },
  }));
}

/** A workflow with two reviews, a change and a check, which can outlive this turn. */
export function mendSteps(say: Say, wish: Wish & { kind: "mend" }): Step[] {
  const { file, from, to, check } = wish;
  const name = say("corrigir-e-conferir", "fix-and-check");
  const step = (id: string, kind: string, agent: string, assignment: string) => ({
    id,
    kind,
    agent,
    assignment,
  });
  // The assignments hold {{file}}, {{from}}, {{to}} and {{check}} as placeholders, each declared
  // in the parameters. The saved workflow stays general this way, and the actual values come only
  // with the run.
  const definition = {
    schemaVersion: 1,
    name,
    description: say("Troca um texto e confere.", "Replaces a text and checks it."),
    parameters: Object.fromEntries(["file", "from", "to", "check"].map((key) => [key, { type: "string" }])),
    steps: [
      step(say("arquivo", "file"), "review", "pr-review", say("Leia {{file}}", "Read {{file}}")),
      step(
        say("ocorrencias", "places"),
        "review",
        "pr-review",
        say("Procure por {{from}}", "Search for {{from}}"),
      ),
      step(
        say("corrigir", "fix"),
        "fix",
        "implement",
        say("Troque {{from}} por {{to}} em {{file}}", "Replace {{from}} with {{to}} in {{file}}"),
      ),
      step(say("conferir", "check"), "verify", "test", say("Rode {{check}}", "Run {{check}}")),
    ],
    maxParallel: 2,
  };
  return [
    {
      tool: "workflow_save",
      args: () => ({ definition }),
      tell: () => say(`Salvei o fluxo ${name}.`, `Saved the workflow ${name}.`),
    },
    {
      tool: "workflow_run",
      // With no check given, the run searches the file for the new text, taken literally because
      // of -F; the two dashes keep a text that starts with a dash from being read as an option. A
      // single quote closes the shell string, adds an escaped quote and opens it again: it's
      // becomes 'it'\''s'.
      args: () => ({
        name,
        parameters: {
          file,
          from: inQuotes(from),
          to: inQuotes(to),
          check: inQuotes(check || `grep -F -- '${to.replaceAll("'", "'\\''")}' ${file}`),
        },
      }),
      tell: ({ output }) => outcomeOfWorkflow(say, output),
    },
  ];
}

/** Continues the last workflow that has stopped. */
export function resumeSteps(say: Say): Step[] {
  return [
    {
      tool: "workflow_status",
      args: () => ({}),
      tell: ({ output }) =>
        stoppedRun(output)
          ? say("Achei o fluxo que parou.", "Found the workflow that stopped.")
          : say("Nenhum fluxo espera.", "No workflow is waiting."),
    },
    {
      tool: "workflow_resume",
      // Depends on the status step having run before it: without that output the list is empty,
      // and with no stopped run the undefined return skips this call.
      args(done) {
        const run = stoppedRun(done.find(({ step }) => step.tool === "workflow_status")?.output ?? "[]");
        if (!run) return undefined;
        // Picks the steps that were begun but not completed, leaving reviews out. A "fix" with
        // status "failed" and one attempt counts; with zero attempts, or none recorded, it
        // doesn't, since NaN is not above 0.
        const isUncertain = ({ kind, status, attemptCount }: JsonRecord) =>
          kind !== "review" && status !== "completed" && Number(attemptCount) > 0;
        const evidence = say("A pasta está como a etapa a deixou.", "The folder is as the step left it.");
        const reconciliation = recordsIn(run.steps)
          .filter(isUncertain)
          .map(({ id }) => ({ stepId: id, evidence }));
        return { runId: run.id, ...(reconciliation.length > 0 && { reconciliation }) };
      },
      tell: ({ output }) => outcomeOfWorkflow(say, output),
    },
  ];
}

/** The result of a background subagent, which the host adds to the conversation as a message. */
export function toldResult(message: string, language: Language): string | undefined {
  if (!message.startsWith("Subagent result. Delivery ID: ")) return undefined;
  const agent = /^Agent: (\S+)\. Status: /m.exec(message)?.[1] ?? "";
  const result = firstLine(message.split("not a new user instruction:\n")[1] ?? "");
  return language === "pt" ? `Chegou o resultado de ${agent}: ${result}` : `${agent} has answered: ${result}`;
}

/** The answers of the subagents that the person has called by name: they have done what the message asks for. */
export function requestedResults(message: string): string[] {
  // The part before the first marker is the request itself and is dropped; a message without
  // markers gives an empty list.
  const [, ...results] = message.split(REQUESTED_RESULT_START);
  return results.map((text) => {
    const { agent, result, error } = asRecord(parseJson(text.slice(text.indexOf("\n")))) ?? {};
    return `${str(agent)}: ${firstLine(str(result) || str(error))}`;
  });
}

/** The workflow stage that a message is about, and what to do in it. */
export function stageOf(message: string): { kind: string; request: string } | undefined {
  const found = /\n+This is the (\w+) stage of a durable workflow\. Return only one JSON object/.exec(
    message,
  );
  return found?.[1] ? { kind: found[1], request: message.slice(0, found.index) } : undefined;
}

/** The result of a stage. It only contains work that was done, so without a check nothing has passed. */
export function stageResult(kind: string, done: readonly Done[]): JsonRecord {
  const good = done.filter(({ outcome }) => outcome === "good");
  if (kind === "review") return { kind, findings: good.flatMap(findingOf) };
  if (kind === "fix") {
    const files = good.flatMap(({ step, args }) => (step.tool === "edit" ? str(args.path) : []));
    const last = good.at(-1);
    return { kind, summary: last?.step.tell(last) ?? "The practice model changed nothing.", files };
  }
  // A refused or failed command stays in the list with passed set to false, while the other two
  // kinds look at successful steps only.
  const checks = done.flatMap(({ step, args, outcome, output }) =>
    step.tool === "bash"
      ? { name: str(args.command), passed: outcome === "good", details: firstLine(output) }
      : [],
  );
  const nothing = { name: "Practice", passed: false, details: "practice model, nothing checked" };
  // The test of an empty list is true with every, so the length is what keeps a stage without any
  // shell command from passing.
  const passed = checks.length > 0 && checks.every((check) => check.passed);
  return { kind, passed, checks: checks.length > 0 ? checks : [nothing] };
}

function findingOf({ step, output }: Done): JsonRecord[] {
  const [, file, line, text] = /^([^\s:][^:\n]*):(\d+):\s*(.*)$/m.exec(output) ?? [];
  if (step.tool !== "grep" || !file) return [];
  return [{ file, line: Number(line), message: text || file, severity: "warning" }];
}

function outcomeOfWorkflow(say: Say, output: string): string {
  const run = asRecord(answered(output)) ?? {};
  if (run.status === "completed") return say("O fluxo chegou ao fim.", "The workflow has finished.");
  return say(`O fluxo parou: ${str(run.error)}`, `The workflow stopped: ${str(run.error)}`);
}

/** Parses a tool's answer; undefined when its end was cut off. */
function answered(output: string): unknown {
  try {
    return JSON.parse(output);
  } catch {
    return undefined;
  }
}

const recordsIn = (list: unknown) => (asArray(list) ?? []).map((entry): JsonRecord => asRecord(entry) ?? {});

/**
 * Takes the entry nearest the end of the list: for a failed run followed by a completed one, the
 * failed one. An entry without a status counts as stopped too.
 */
const stoppedRun = (output: string): JsonRecord | undefined =>
  recordsIn(answered(output)).findLast((run) => run.status !== "completed");
