/*
 * Checks the permission governor and its journal against real files in a temporary folder: an
 * "app" project with a .git folder and a separate store, which the governor finds through an
 * environment variable. The helpers evaluate a command to obtain its pattern, write a rule for
 * that pattern, and record the hash that makes a repository's rules count. The tests then read
 * decisions back, often through a new governor, so that the answer has to come from disk. The last
 * two tests append to the journal and wait for it to be written before they look at the result.
 */
import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { PermissionRequest } from "../../shared/interactions/interaction-requests.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { createPermissionGovernor, describeRuleOffer } from "./governor.ts";
import { PermissionJournal, type PermissionJournalRecord } from "./journal.ts";

let base: string;
let root: string;
let store: string;
let logged: unknown[][];

beforeEach(() => {
  base = temporaryFolder();
  root = join(base, "app");
  store = join(base, "store");
  mkdirSync(join(root, ".git"), { recursive: true });
  vi.stubEnv("VORQ_STORE_ROOT", store);
  logged = [];
  setLogSink((...parts) => logged.push(parts));
  // Registered here so that the sink and the environment are restored even when a test fails,
  // including a variable that the test itself stubs again.
  onTestFinished(() => {
    setLogSink();
    vi.unstubAllEnvs();
  });
});

const request = (tool: string, resources: string[] = []) =>
  ({ tool, resources }) as unknown as PermissionRequest;
const governor = () => createPermissionGovernor();
const ruleFile = (scope: "repo" | "user") =>
  scope === "repo" ? join(root, ".vorq-code/permissions.json") : join(store, "permissions.json");

/**
 * Without a governor of its own, each call creates a new one, which can know earlier rules from
 * the files alone.
 */
function verdict(command: string, governed = governor()) {
  return governed.evaluate({ request: request("bash"), cwd: root, command });
}

function storeRule(
  scope: "repo" | "user",
  command: string,
  decision: "allow" | "deny",
  governed = governor(),
) {
  // The pattern comes from evaluating the command, so a rule is stored under the same key that a
  // later evaluation looks up.
  return governed.write({ pattern: verdict(command).pattern, repoRoot: root, scope, decision });
}

/** Approves the repository's rules, as the person does outside of the workbench. */
function bless() {
  // The hash covers the exact bytes of the file, so any later write to it ends the approval. The
  // rule file and the store folder must exist by now, since nothing here creates them.
  const hash = createHash("sha256")
    .update(readFileSync(ruleFile("repo")))
    .digest("hex");
  const ledger = { version: 1, blessed: { [ruleFile("repo")]: hash } };
  writeFileSync(join(store, "permissions-blessed.json"), JSON.stringify(ledger));
}

test("who refuses to delete folders also refuses to delete the project; who allows it is asked", () => {
  storeRule("user", "rm -rf ./dist", "allow");
  expect(verdict("rm -rf ./dist").decision).toBe("allow");
  expect(verdict("rm -rf .").decision).toBe("prompt");
  storeRule("user", "rm -rf ./dist", "deny");
  expect(verdict("rm -rf .").decision).toBe("deny");
});

test("the person's rules answer at once, those of a repository once they are blessed", () => {
  const governed = governor();
  expect(verdict("ls -la", governed)).toMatchObject({
    decision: "prompt",
    reason: "no-rule",
    repoScope: true,
  });
  expect(storeRule("user", "ls -la", "allow")).toMatchObject({
    ok: true,
    rule: { pattern: "sp1|cmd|ls -la" },
  });
  // This governor answered "prompt" before another one stored the rule, so it must notice changes
  // to the file during its life.
  expect(verdict("ls -la", governed)).toMatchObject({ decision: "allow", reason: "allow-rule" });
  expect(verdict("ls -l", governed).decision).toBe("prompt");

  storeRule("repo", "ls -la", "deny");
  expect(verdict("ls -la", governed).decision).toBe("allow");
  bless();
  // Once blessed, the repository's deny wins over the person's allow for the same command.
  expect(verdict("ls -la", governed)).toMatchObject({ decision: "deny", reason: "deny-rule" });
  // This write changes the file after its hash was recorded, so the new rule has no effect and
  // "pwd" is still asked.
  storeRule("repo", "pwd", "allow");
  expect(verdict("pwd", governed).decision).toBe("prompt");
  expect(statSync(ruleFile("repo")).mode & 0o777).toBe(0o600);
});

test("a rule replaces its opposite, is stored once, and 512 are kept", () => {
  storeRule("user", "ls", "allow");
  expect(storeRule("user", "ls", "allow")).toMatchObject({ ok: false, reason: "exists" });
  expect(storeRule("user", "ls", "deny")).toMatchObject({ ok: true });
  const rules = () => JSON.parse(readFileSync(ruleFile("user"), "utf8")).rules;
  expect(rules()).toMatchObject([{ decision: "deny" }]);

  const many = Array.from({ length: 512 }, (_, index) => ({
    pattern: `sp1|cmd|ls -${index}`,
    decision: "allow",
    tool: "bash",
    createdAt: "x".repeat(41),
    note: "kept",
  }));
  writeFileSync(ruleFile("user"), JSON.stringify({ version: 1, rules: many }));
  storeRule("user", "pwd", "allow");
  expect(rules()).toHaveLength(512);
  // 512 rules and a new one make 513, so the oldest, many[0], is dropped and many[1] comes first.
  // Its 41-character createdAt is emptied, while the unknown field "note" survives the rewrite.
  expect(rules()[0]).toEqual({ ...many[1], createdAt: "" });
  expect(rules()[511].pattern).toBe("sp1|cmd|pwd");
});

test.each([
  '{"version": 1, "rules": [',
  '{"version": 2, "rules": [{"pattern": "sp1|cmd|ls", "decision": "allow", "tool": "bash"}]}',
  '{"version": 1, "rules": {"pattern": "sp1|cmd|ls"}}',
  "[]",
])("a malformed rule file approves nothing, is reported and stays as it is: %s", (text) => {
  // The order matters: the user's broken file is still there in the repository's round, where the
  // two calls of problem() name first one file and then the other.
  for (const scope of ["user", "repo"] as const) {
    mkdirSync(join(ruleFile(scope), ".."), { recursive: true });
    writeFileSync(ruleFile(scope), text);
    // With a matching hash, a missing approval can't be the reason for the prompt; the malformed
    // text must be.
    if (scope === "repo") bless();
    expect(verdict("ls").decision).toBe("prompt");
    // Flattened by one level, the calls become a list of their arguments, so the path must have
    // been logged as an argument of its own.
    expect(logged.flat()).toContain(ruleFile(scope));
    const governed = governor();
    expect([governed.problem(root), governed.problem(root)]).toEqual([
      expect.stringContaining(ruleFile("user")),
      scope === "user" ? undefined : expect.stringContaining(ruleFile("repo")),
    ]);
    expect(() => storeRule(scope, "ls", "allow")).toThrow(ruleFile(scope));
    expect(readFileSync(ruleFile(scope), "utf8")).toBe(text);
  }
});

test("single bad rules are skipped", () => {
  const rule = { pattern: "sp1|cmd|ls", decision: "allow", tool: "bash" };
  const bad = [
    7,
    { ...rule, decision: "yes" },
    { ...rule, tool: "Bash" },
    { ...rule, pattern: "sp1|opaque|00" },
  ];
  // No rule has been stored yet in this test, so the store folder has to be made by hand.
  mkdirSync(store);
  writeFileSync(ruleFile("user"), JSON.stringify({ version: 1, rules: bad }));
  expect(verdict("ls").decision).toBe("prompt");
  // The same bad entries stand before a good one, which must still count: an entry is skipped
  // without giving up the file.
  writeFileSync(ruleFile("user"), JSON.stringify({ version: 1, rules: [...bad, rule] }));
  expect(verdict("ls").decision).toBe("allow");
});

test("a tool's rule belongs to its repository", () => {
  const governed = governor();
  const edit = () => governed.evaluate({ request: request("edit", ["docs/a.md"]), cwd: root });
  const { pattern, repoRoot } = edit();
  const write = (scope: "repo" | "user") => governed.write({ pattern, repoRoot, scope, decision: "allow" });
  expect(write("user")).toEqual({ ok: false, reason: "scope-refused" });
  expect(write("repo")).toMatchObject({ ok: true });
  bless();
  expect(edit().decision).toBe("allow");
  // This command gets a pattern that can't carry a rule, so even the user scope, open to other
  // commands, refuses it.
  const opaque = verdict("npm test").pattern;
  expect(governed.write({ pattern: opaque, repoRoot, scope: "user", decision: "allow" })).toEqual({
    ok: false,
    reason: "not-ruleable",
  });
});

test("where the repository's state folder is the person's own there is one rule file", () => {
  // Both scopes now lead to the same permissions.json, so the repository scope is no longer
  // offered and writing to it is refused.
  vi.stubEnv("VORQ_STORE_ROOT", join(root, ".vorq-code"));
  expect(verdict("ls").repoScope).toBe(false);
  expect(storeRule("repo", "ls", "allow")).toEqual({ ok: false, reason: "no-repository" });
});

test("three equal answers in a row make an offer", async () => {
  const journal = new PermissionJournal();
  const governed = governor();
  const { pattern, repoRoot } = verdict("mkdir -p src/a", governed);
  const answer = async (decision: "allow" | "deny", more: Partial<PermissionJournalRecord> = {}) => {
    const shared = { ts: "", sessionId: "s", tool: "bash", repoRoot, normalizedPattern: pattern.key };
    // The overrides come last, so an answer can pose as one from another repository or from a
    // rule.
    journal.append({ ...shared, decision, origin: "human", ...more });
    await journal.written();
    return describeRuleOffer(governed.promotion({ pattern, repoRoot }), pattern);
  };
  // The deny starts the row afresh. Of the next four answers two allows count, since the one from
  // elsewhere and the rule's deny neither add to the row nor break it; the last allow makes three.
  await answer("deny");
  await answer("allow");
  await answer("allow", { repoRoot: "/elsewhere" });
  await answer("deny", { origin: "rule" });
  expect(await answer("allow")).toBeUndefined();
  expect(await answer("allow")).toEqual({
    decision: "allow",
    pattern: "cmd mkdir -p <path>",
    scopes: ["repo", "user"],
    count: 3,
  });
  // Until the person has approved the repository's rules, a new one is stored but has no effect.
  governed.write({ pattern, repoRoot, scope: "repo", decision: "allow" });
  // The repository already has this rule, so the offer shrinks to the user scope.
  expect(await answer("allow")).toMatchObject({ scopes: ["user"] });
  expect(await answer("deny")).toBeUndefined();
});

test("the journal is read from its end, and moved aside when it is full", async () => {
  const file = join(base, "journal/log.jsonl");
  const journal = new PermissionJournal(() => file);
  const record: PermissionJournalRecord = {
    ts: "1",
    sessionId: "s",
    tool: "bash",
    repoRoot: "/r",
    normalizedPattern: "k",
    decision: "allow",
    origin: "human",
  };
  journal.append(record);
  await journal.written();
  expect(statSync(file).mode & 0o777).toBe(0o600);

  // JSON.stringify drops the undefined origin, leaving "auto" to tell that a rule decided. Each
  // "é" takes two bytes, so a line has 918 bytes and 2200 of them about 2 MB.
  const line = `${JSON.stringify({ ...record, origin: undefined, auto: "deny-rule", ts: "é".repeat(400) })}\n`;
  const others = ["no json", "[]", '{"decision":"ask","normalizedPattern":"k","repoRoot":"/r"}', ""].join(
    "\n",
  );
  writeFileSync(file, line.repeat(2200) + others);
  const read = new PermissionJournal(() => file);
  // 600 such lines would be about 550 KB, so just the end of the file may be read.
  expect(read.read().length).toBeLessThan(600);
  // A single member in the set proves that the invalid lines are gone and that no entry cut off at
  // the start of the read part slipped through.
  expect(new Set(read.read().map((entry) => [entry.origin, entry.ts.length].join()))).toEqual(
    new Set(["rule,400"]),
  );

  writeFileSync(file, line.repeat(2300));
  read.append(record);
  await read.written();
  // The append moved the full file to ".1" first, and reading does not go back to it.
  expect(read.read()).toEqual([record]);
  expect(statSync(`${file}.1`).size).toBeGreaterThan(1_900_000);
});
