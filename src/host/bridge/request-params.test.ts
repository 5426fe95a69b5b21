/*
 * Checks the readers of request parameters by tables: what each accepts and returns, and with
 * which message it refuses. Separate tests cover intents, where invalid input yields undefined
 * instead of an error, and folder identities, which need real folders and a link on disk. The rows
 * hold functions, so a reader runs inside its own test and not while the table is built.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { required } from "../../shared/protocol/required-param.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import {
  agentIntent,
  answers,
  gitPrep,
  harnessProviderDraft,
  literalIntent,
  opaqueRequired,
  permissionPromotion,
  permissionReply,
  readRoles,
  scheduledWorkspaceIdentity,
  subagentCwd,
  subagentIdentity,
  turnIndex,
} from "./request-params.ts";

// The refusals are compared with the English texts, so the language must be fixed.
beforeEach(() => setLanguage("en"));

/**
 * With "é" added this has 512 characters but 513 bytes in UTF-8, and bytes are what the size check
 * counts.
 */
const long = "a".repeat(511);
/**
 * The blanks around the path are meant to go, while ids keep theirs.
 */
const source = { scope: "plugin", path: " /agents/a.md ", pluginId: "tools@shop" };
const identity = { id: "a", revision: "1", source };
const provider = { api: "openai-responses" };
/**
 * A runCount of 0 is valid, whereas failedCheckCount must be at least 1.
 */
const checksFix = { kind: "pull-request-checks-fix", failedCheckCount: 2, runCount: 0, logsAvailable: true };

// The provider row shows the lenient side: a blank id is left out, the text "1" is no number and
// becomes 0, and the model 7 turns into an empty draft instead of an error.
test.each<[string, () => unknown, unknown]>([
  ["a text", () => required(" a ", "name"), "a"],
  ["an identity as it stands", () => opaqueRequired(" a ", "id"), " a "],
  ["the first message", () => turnIndex(0), 0],
  ["no promotion", () => permissionPromotion(null), {}],
  ["a promotion", () => permissionPromotion({ scope: "repo", more: 1 }), { promote: { scope: "repo" } }],
  ["a new worktree", () => gitPrep({ worktree: true, branch: "" }), { worktree: true }],
  ["known roles", () => readRoles(["user", 7, "system", "toolResult"]), ["user", "toolResult"]],
  ["the home folder", () => subagentCwd(undefined), homedir()],
  ["answers", () => answers([["yes", " "], []]), [["yes", " "], []]],
  [
    "an agent of a plugin",
    () => subagentIdentity(identity),
    { ...identity, source: { ...source, path: "/agents/a.md" } },
  ],
  [
    "a provider",
    () =>
      harnessProviderDraft({
        ...provider,
        id: " ",
        apiKey: "",
        models: [{ id: "m", contextWindow: "1" }, 7],
      }),
    {
      ...provider,
      name: "",
      baseUrl: "",
      apiKey: "",
      clearApiKey: false,
      models: [
        { id: "m", name: "", contextWindow: 0, maxTokens: 0 },
        { id: "", name: "", contextWindow: 0, maxTokens: 0 },
      ],
    },
  ],
])("reads %s", (_, read, expected) => expect(read()).toEqual(expected));

// Two rows go past the number of questions and of texts for one question, with 9 and 33. The long
// one has 64 texts of 1,100 bytes, 70,400 in all, each of them checked against what is left of the
// common budget.
test.each<[() => unknown, string]>([
  [() => required("  ", "name"), "Missing required parameter: name."],
  [() => subagentCwd(null), "Missing required parameter: cwd."],
  [() => opaqueRequired("", "id"), "Invalid required parameter: id."],
  [() => opaqueRequired(`${long}é`, "id"), "Invalid required parameter: id."],
  [() => turnIndex(-1), "Invalid message index."],
  [() => turnIndex("1"), "Invalid message index."],
  [() => permissionReply("reject"), "Invalid permission reply."],
  [() => permissionPromotion({ scope: "team" }), "Invalid rule scope."],
  [() => answers("yes"), "Missing required parameter: answers."],
  [() => answers(Array(9).fill([])), "Invalid answers."],
  [() => answers([Array(33).fill("a")]), "Invalid answers."],
  [() => answers(Array(8).fill(Array(8).fill("a".repeat(1100)))), "too long"],
  [
    () => subagentIdentity({ ...identity, source: { ...source, pluginId: "Tools@shop" } }),
    "Invalid agent source.",
  ],
  [() => subagentIdentity({ ...identity, source: { scope: "else", path: "/" } }), "Invalid agent source."],
  [() => harnessProviderDraft({ api: "soap" }), "Invalid provider protocol."],
  [
    () => harnessProviderDraft({ ...provider, models: [{ thoughtLevels: ["inherit"] }] }),
    "Invalid reasoning efforts.",
  ],
])("refuses %s", (read, message) => expect(read).toThrow(message));

// The added prompt is dropped because an intent is rebuilt from its known fields. The count
// 1,000,001 lies one above the maximum.
test.each<[unknown, unknown]>([
  ["implement-plan", "implement-plan"],
  [{ ...checksFix, prompt: "fix it" }, checksFix],
  [{ ...checksFix, failedCheckCount: 0 }, undefined],
  [{ kind: "review-comments", commentCount: 1_000_001 }, undefined],
  [{ kind: "pull-request-create", creationMode: "later" }, undefined],
  ["fix it", undefined],
])("the intent %j", (intent, read) => expect(agentIntent(intent)).toEqual(read));

test("what quotes others reaches the agent as it was written", () => {
  // Goes through agentIntent first, so literalIntent sees an intent that has been read and not the
  // raw value.
  const isLiteral = (intent: unknown) => literalIntent(agentIntent(intent));
  expect(isLiteral(checksFix)).toBe(true);
  expect(isLiteral({ kind: "pull-request-review-address", reviewCommentCount: 1 })).toBe(true);
  expect(isLiteral({ kind: "pull-request-create", creationMode: "ready" })).toBe(false);
  expect(isLiteral("implement-plan")).toBe(false);
});

test("a folder is the same through a link", () => {
  const root = temporaryFolder();
  mkdirSync(join(root, "shop"));
  symlinkSync(join(root, "shop"), join(root, "link"));
  // The platform is fixed, so upper and lower case stay distinct on whatever system the test runs.
  const identityOf = (name: string) => scheduledWorkspaceIdentity(join(root, name), "linux");
  expect(identityOf("link")).toBe(identityOf("shop/"));
  // The ".." is resolved in the text before the disk is asked, so the folder "gone" need not
  // exist.
  expect(identityOf("gone/../shop")).toBe(identityOf("shop"));
  // Neither folder exists, so the paths themselves are compared.
  expect(identityOf("Gone")).not.toBe(identityOf("gone"));
});
