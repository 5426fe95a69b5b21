/*
 * Runs whole workflows through WorkflowManager with a real WorkflowStore in a temporary folder,
 * while children, owner checks and, by default, the workspace fingerprint are scripted. A test
 * sets acts, results or workspace, starts the run, and then looks at the returned run, its journal
 * or the recorded children. These variables are shared by the module. beforeEach resets them
 * except results, so a test that changes an entry there has to put it back. The last test uses
 * real Git repositories to check the fingerprint itself.
 */
import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { WorkflowStepResult } from "../../shared/workflows/step-result.ts";
import type { WorkflowRun } from "../../shared/workflows/workflow-run.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import type { SubagentParent } from "../subagents/runs/manager-state.ts";
import { subagentOwnerAlive } from "../subagents/runs/records/owner-alive.ts";
import { role } from "../subagents/runs/scripted-subagents.fixture.ts";
import { workflowWorkspaceFingerprint } from "./fingerprint/workspace-fingerprint.ts";
import type { WorkflowManagerOptions } from "./live-workflow.ts";
import { WorkflowManager } from "./workflow-manager.ts";
import { WorkflowStore } from "./workflow-store.ts";

/**
 * The arguments of runChild as a tuple: parent, request, child with its tag, and abort signal.
 */
type Child = Parameters<WorkflowManagerOptions["runChild"]>;

/**
 * The kind defaults to the id, so step("fix") is a fix, while reviews need ids of their own.
 */
const step = (id: string, kind = id, agent = "worker") => ({ id, kind, agent, assignment: `${id} {{what}}` });
const definition = {
  ...{ schemaVersion: 1, name: "mend", description: "", maxParallel: 2 },
  parameters: { what: { type: "string", default: "all" } },
  steps: [step("style", "review"), step("logic", "review"), step("fix"), step("verify")],
};
const passing = (passed = true): WorkflowStepResult => ({
  kind: "verify",
  passed,
  checks: [{ name: "tests", passed, details: "" }],
});
/**
 * Looked up by step id, not by kind, so the two reviews can answer differently.
 */
const results: Record<string, WorkflowStepResult> = {
  style: { kind: "review", findings: [] },
  logic: { kind: "review", findings: [{ file: "a", line: 1, message: "wrong", severity: "error" }] },
  fix: { kind: "fix", summary: "Mended.", files: ["a"] },
  verify: passing(),
};

let root = "";
let cwd = "";
/**
 * What the scripted fingerprint returns. Assigning another value plays the part of a change to the
 * files.
 */
let workspace = "";
let parent: SubagentParent;
let children: Child[];
/** What a child does instead of returning its result. */
let acts: Record<string, (child: Child) => Promise<object> | object>;

beforeEach(() => {
  // The expectations match English messages, so the language is fixed here and set back after each
  // test.
  setLanguage("en");
  root = temporaryFolder();
  cwd = join(root, "project");
  mkdirSync(cwd);
  workspace = "w1";
  children = [];
  acts = {};
  parent = {
    ...{ sessionId: "s", turnId: "t", cwd, model: "m", mode: "build", permissionMode: "auto" },
    ...{ tools: ["read", "edit"], instructions: "", definitions: [role("worker", "inherit")] },
  };
});
afterEach(() => {
  setLanguage("pt-BR");
});

const manager = (options: Partial<WorkflowManagerOptions> = {}) =>
  new WorkflowManager({
    ...{
      store: new WorkflowStore(root, (id) => `Title of ${id}`),
      ownerId: "o",
      ownerAlive: () => true,
      // Read at each call, so a test can switch to another session after the manager exists.
      parent: () => parent,
    },
    fingerprint: async () => workspace,
    async runChild(...child) {
      // Recorded before the act is awaited, so tests can wait for a child that never finishes.
      children.push(child);
      const { stepId } = child[2].tag;
      const outcome = await acts[stepId]?.(child);
      // An act's fields win over the normal answer. Returning an empty object, or having no act,
      // leaves the step successful.
      return { status: "completed", structuredResult: results[stepId], ...outcome } as never;
    },
    ...options,
  });

/**
 * Passes no parameters, so the default "all" fills the placeholder in the assignments.
 */
async function run(workflows = manager()): Promise<WorkflowRun> {
  workflows.save("s", definition);
  return workflows.start("s", { name: "mend", parameters: {} }, "t");
}
const journal = (flow: WorkflowRun) =>
  flow.journal.map(({ type, stepId }) => (stepId ? `${type} ${stepId}` : type));
const stepsRun = () => children.map(([, , { tag }]) => tag.stepId);

test("reviews run side by side and only look; each later step knows what came before", async () => {
  // Adds many tools that are not read-only, none of which may reach a review.
  parent.tools.push(...Array.from({ length: 300 }, (_, index) => `mcp__connector_${index}`));
  let together = 0;
  // Each review waits until both have started. If they ran one after the other, the first would
  // wait in vain and time out.
  acts.style = acts.logic = () =>
    vi.waitUntil(() => children.length === 2, { interval: 1 }).then(() => ++together && {});
  const flow = await run();
  expect(flow).toMatchObject({ status: "completed", released: true });
  // Events of the reviews are left out, because their order isn't fixed when they run together.
  expect(journal(flow).filter((event) => event.includes("fix") || !event.includes(" "))).toEqual([
    ...["created", "step-started fix", "step-completed fix", "completed"],
  ]);
  expect(together).toBe(2);
  expect(children[0]?.[0].definitions[0]?.tools).toEqual(["read"]);
  // Index 2 is the fix, after the two reviews. Its dependencies follow the order of the
  // definition, so logic is at index 1.
  const [, request] = children[2] ?? [];
  expect(request?.assignment).toMatch(/^fix all\n\nThis is the fix stage of a durable workflow/);
  expect(JSON.parse(request?.context ?? "").dependencies[1]).toEqual({
    stepId: "logic",
    result: results.logic,
  });
});

test("a check that fails stops the run; it goes on only with evidence and the person's consent", async () => {
  results.verify = passing(false);
  const workflows = manager();
  const failed = await run(workflows);
  // Put back at once, so that the resumed verification passes and later tests find the usual
  // result.
  results.verify = passing();
  expect(failed).toMatchObject({
    status: "needs-reconciliation",
    error: "Verification failed.",
    released: true,
  });
  // Leaves reconciliation out entirely when no evidence is given, which differs from giving blank
  // evidence.
  const again = (evidence?: string, approved?: boolean, epoch?: number) =>
    workflows.resume(
      "s",
      {
        runId: failed.id,
        ...(evidence !== undefined && { reconciliation: [{ stepId: "verify", evidence }] }),
      },
      ...(["t", undefined, approved, epoch] as const),
    );
  await expect(again()).rejects.toThrow("Inspect interrupted effects");
  await expect(again("none")).rejects.toThrow("explicit approval");
  await expect(again(" ", true)).rejects.toThrow("Invalid reconciliation evidence.");
  // The run is still at epoch 1, so an approval given for epoch 7 belongs to another state of it.
  await expect(again("none", true, 7)).rejects.toThrow("changed after approval");
  workspace = "w2";
  await expect(again("none", true)).rejects.toThrow("changed since the last checkpoint");
  workspace = "w1";
  // Emptied so that stepsRun shows just what the resume starts.
  children = [];
  // Claiming the run raises the epoch from 1 to 2. The three completed steps are skipped and the
  // verification alone runs again.
  expect(await again("none", true, 1)).toMatchObject({ status: "completed", epoch: 2 });
  expect(stepsRun()).toEqual(["verify"]);
});

test("a run that another program has taken up since holds its folder", async () => {
  const workflows = manager();
  results.verify = passing(false);
  // Here journal is the run's list of events and hides the helper of that name.
  const { id, epoch, journal } = await run(workflows);
  results.verify = passing();
  expect(workflows.status("s")).toMatchObject([{ released: true }]);
  const owner = { ownerPid: process.pid, ownerId: "other" };
  const expected = { epoch, journalLength: journal.length };
  // A second store takes the run over, as another process would. The first store skips a released
  // run while its file's stamp is unchanged; the claim rewrites the file, so the run has to be
  // read again and found to hold the folder.
  new WorkflowStore(root).claim(id, "s", owner, () => false, expected);
  await expect(run(workflows)).rejects.toThrow(`Workspace is claimed by workflow ${id}`);
});

test("a change that nobody accounts for stops the run before anything is built on it", async () => {
  // Changes the fingerprint between the two measurements around the review, so the review fails
  // and the fix never starts.
  acts.logic = () => {
    workspace = "changed by somebody";
    return {};
  };
  const flow = await run();
  expect(flow).toMatchObject({ status: "failed", released: true });
  expect(stepsRun()).toEqual(["style", "logic"]);
});

test("a host that was killed leaves its workflow to be taken up again, with no effect repeated unasked", async () => {
  // A promise that never settles leaves the fix recorded as running, as a killed host would. The
  // first manager's run therefore stays pending and isn't awaited.
  acts.fix = () => new Promise(() => {});
  void run(manager({ ownerAlive: () => true })).catch(() => undefined);
  // The third child is the fix, which starts after both reviews.
  await vi.waitUntil(() => children.length === 3, { interval: 1 });
  acts = {};
  children = [];

  // Treats the first owner, "o", as gone and the new one as alive.
  const later = manager({ ownerId: "next", ownerAlive: (_pid, ownerId) => ownerId === "next" });
  const [stopped] = later.status("s") as WorkflowRun[];
  if (!stopped) throw new Error("missing");
  // The fix may have had effects, so the run waits for evidence and keeps its folder until
  // somebody resumes or cancels it.
  expect(stopped).toMatchObject({ status: "needs-reconciliation", released: false });
  const start = (session: string) => later.start(session, { name: "mend", parameters: {} }, "t");
  await expect(start("s")).rejects.toThrow("It stopped in this session: only there it can be resumed");
  parent = { ...parent, sessionId: "other" };
  // Another session is told the title of the one that holds the folder, which comes from the
  // store's titleOf.
  await expect(start("other")).rejects.toThrow("It stopped in the session “Title of s”");
  parent = { ...parent, sessionId: "s" };
  const request = { runId: stopped.id };
  await expect(later.resume("s", request, "t")).rejects.toThrow("Inspect interrupted effects");
  const reconciliation = [{ stepId: "fix", evidence: "nothing was written" }];
  const done = await later.resume("s", { ...request, reconciliation }, "t", undefined, true);
  expect(done.status).toBe("completed");
  // The interrupted fix runs again once evidence and approval are given, but the finished reviews
  // don't.
  expect(stepsRun()).toEqual(["fix", "verify"]);
});

test("whoever stops the turn stops the workflow, and its folder is free again", async () => {
  const workflows = manager();
  workflows.save("s", definition);
  const turn = new AbortController();
  acts.style = acts.logic = ([, , , signal]) =>
    new Promise((resolve) => {
      // The listener must be added before turn.abort() runs, since an abort event that has already
      // fired isn't delivered to later listeners.
      signal.addEventListener("abort", () => resolve({ status: "cancelled", structuredResult: undefined }));
      if (children.length === 2) turn.abort();
    });
  const flow = await workflows.start("s", { name: "mend", parameters: {} }, "t", turn.signal);
  expect(flow).toMatchObject({ status: "cancelled", released: true });
  acts = {};
  // Cancelling isn't final: the same run can be resumed and completed.
  expect(await workflows.resume("s", { runId: flow.id }, "t")).toMatchObject({ status: "completed" });
});

test("a workflow tells the failure that stopped it, not that other reviews were stopped with it", async () => {
  // This review ends just because logic's failure aborts it. Its own error would be "Workflow
  // child cancelled.", which must not replace "no answer".
  acts.style = ([, , , signal]) =>
    new Promise((resolve) => {
      signal.addEventListener("abort", () => resolve({ status: "cancelled", structuredResult: undefined }));
    });
  acts.logic = () => ({ status: "failed", error: "no answer" });
  expect(await run()).toMatchObject({ status: "failed", error: "no answer" });
});

test("a workflow from before a restart lets go of its folder, though another process has its owner's id", async () => {
  acts.fix = () => new Promise(() => {});
  // Fakes Date alone, so waiting still works. The run's events get the time 1, long before the
  // processes of this test began.
  vi.useFakeTimers({ toFake: ["Date"], now: 1 });
  void run().catch(() => undefined);
  await vi.waitUntil(() => children.length === 3, { interval: 1 });
  vi.useRealTimers();
  const store = new WorkflowStore(root);
  // Checks the id of the parent process, which is alive but younger than the claim, so it can't be
  // the owner and the run is recovered.
  const [flow] = store.recover((_pid, ownerId, ownedAt) =>
    subagentOwnerAlive(process.ppid, ownerId, ownedAt),
  );
  expect(flow).toMatchObject({ status: "needs-reconciliation", released: false });
  expect(store.cancel(flow?.id ?? "", "s", subagentOwnerAlive)).toMatchObject({ released: true });
});

test("a failure of any length lets go of the folder", async () => {
  // The message has 60,001 characters, a null character among them. Recording it must not fail, or
  // the folder would stay held.
  acts.fix = () => ({ status: "failed", error: `\0${"<html>".repeat(10_000)}` });
  expect(await run()).toMatchObject({ status: "needs-reconciliation", released: true });
});

test("a run whose end could not be written can still be cancelled", async () => {
  const store = new WorkflowStore(root);
  const workflows = manager({ store });
  // Replaces update while the fix is at work, so neither its completion nor its failure can be
  // recorded.
  acts.fix = () => {
    vi.spyOn(store, "update").mockImplementation(() => {
      throw new Error("ENOSPC");
    });
    return {};
  };
  await expect(run(workflows)).rejects.toThrow("ENOSPC");
  const [left] = workflows.status("s") as WorkflowRun[];
  // WorkflowStore.cancel writes without going through update, which still throws at this point.
  expect(await workflows.cancel("s", left?.id ?? "")).toMatchObject({ status: "cancelled", released: true });
});

test("a record that was tampered with is refused", async () => {
  const { id } = await run();
  const file = join(root, "workflow-runs", `${id}.json`);
  // Swaps a single letter, so the file stays valid JSON of the same length and the checksum is
  // what gives the change away.
  writeFileSync(file, readFileSync(file, "utf8").replace("Mended.", "Mendet."));
  expect(() => new WorkflowStore(root).read(id)).toThrow(`Corrupt workflow checksum: ${id}.json.`);
});

test("inputs that are too large for a prompt are read from a file", async () => {
  // Twenty messages of 8,000 characters make 160,000, above the 100,000 that fit inline.
  const findings = Array.from({ length: 20 }, () => ({
    file: "a",
    line: 1,
    message: "x".repeat(8000),
    severity: "info" as const,
  }));
  results.style = { kind: "review", findings };
  await run();
  results.style = { kind: "review", findings: [] };
  // The fix's context then holds the path and a reading instruction instead of the inputs.
  const { inputsFile } = JSON.parse(children[2]?.[1].context ?? "");
  expect(
    existsSync(inputsFile) && JSON.parse(readFileSync(inputsFile, "utf8")).dependencies[0].result.findings,
  ).toEqual(findings);
  // Deleting a session also deletes the findings of its workflows.
  parent = { ...parent, sessionId: "other" };
  const workflows = manager();
  const { id } = await workflows.start("other", { name: "mend", parameters: {} }, "t");
  workflows.deleteParent("s");
  expect(existsSync(inputsFile)).toBe(false);
  // The other session's run must survive the deletion.
  expect(new WorkflowStore(root).list().map((run) => run.id)).toEqual([id]);
});

test("the fingerprint of a repository tells every change of its content, and no other", async () => {
  const git = (...args: string[]) => execFileSync("git", args, { cwd });
  const file = join(cwd, "a");
  const print = () => workflowWorkspaceFingerprint(cwd);
  await expect(print()).rejects.toThrow("require a readable Git workspace");
  git("init", "--quiet");
  writeFileSync(join(cwd, ".gitignore"), "ignored\n");
  writeFileSync(file, "one");
  const seen = [await print()];
  // An ignored file and a rewrite with the same content must both leave the fingerprint unchanged.
  writeFileSync(join(cwd, "ignored"), "x");
  writeFileSync(file, "one");
  expect(await print()).toBe(seen[0]);
  // Applied in order, each on top of the last: content, file mode, index, commit, removal, and a
  // link whose target doesn't exist. The commit needs the preceding add.
  const changes = [
    () => appendFileSync(file, "!"),
    () => chmodSync(file, 0o755),
    () => git("add", "a"),
    () => git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "--quiet", "--message", "a"),
    () => rmSync(file),
    () => symlinkSync("nowhere", file),
  ];
  for (const change of changes) {
    change();
    seen.push(await print());
  }
  // Six changes and the first state must give seven different values, so no state may repeat an
  // earlier one.
  expect(new Set(seen).size).toBe(changes.length + 1);
  execFileSync("git", ["init", "--quiet", join(cwd, "inner")]);
  writeFileSync(join(cwd, "inner/x"), "");
  await expect(print()).rejects.toThrow("nested repositories");
});
