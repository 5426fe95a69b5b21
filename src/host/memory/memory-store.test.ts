/*
 * Runs the store against real files in a temporary folder, with real links and a real git working
 * copy. Each test starts with an empty store, one project folder and its resolved scope, held in
 * shared variables that are set up anew before it. Changes go through a guard read just before
 * them, unless a test wants an outdated one. Refusals are mostly compared by error code, and the
 * limits by message.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { type ProjectMemoryScope, preferencesScope, resolveMemoryScope, scopeId } from "./memory-scope.ts";
import { type ProjectMemoryGuard, ProjectMemoryStore } from "./memory-store.ts";

const account = { endpoint: "https://Gateway.example:443/api/", userId: "u1" };
let root: string;
let scope: ProjectMemoryScope;
let store: ProjectMemoryStore;

beforeEach(() => {
  setLanguage("en");
  root = temporaryFolder();
  mkdirSync(join(root, "project"));
  const resolved = resolveMemoryScope(join(root, "project"), account);
  if (!resolved) throw new Error("no scope");
  scope = resolved;
  store = new ProjectMemoryStore(root);
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Reads the state anew at each call. A guard serves for one change, since a successful write
 * raises the revision.
 */
const seen = (): ProjectMemoryGuard => {
  const { revision, defaultRevision } = store.inspect(scope);
  return { expectedScopeId: scope.id, expectedRevision: revision, expectedDefaultRevision: defaultRevision };
};
const setDefaults = (enabled: boolean) => {
  const { id, revision } = store.inspectDefaults(account);
  return store.setDefaults(account, { expectedDefaultsId: id, expectedRevision: revision, enabled });
};
const git = (...words: string[]) => execFileSync("git", words, { cwd: join(root, "project") });
const file = () => join(root, "project-memory", `${scope.id}.json`);
/**
 * Gives "no error" when nothing is thrown, so an expected refusal that doesn't come fails the
 * comparison.
 */
const codeOf = (run: () => unknown) => {
  try {
    run();
  } catch (error) {
    return (error as { code?: string }).code;
  }
  return "no error";
};

describe("scope", () => {
  // The id is also the file name and is checked on reading. With another order, separator or
  // leading number in the hashed list, files already stored would no longer be found.
  test("the stored id of a folder and an account stays what it always was", () => {
    // printf '[1,"/p","https://h","u1",null,null]' | sha256sum
    expect(scopeId("/p", { endpoint: "https://h", userId: "u1" })).toBe(
      "bcbed265c62826c085854fb5fcb7cf9a7db7858de970a4d8ddbe3e782c45feba",
    );
  });

  test("one folder and account, however they are written, are one scope", () => {
    symlinkSync(join(root, "project"), join(root, "link"));
    const written = { endpoint: "https://gateway.example/api", userId: "u1" };
    expect(resolveMemoryScope(join(root, "link"), written)).toEqual(scope);
    expect(resolveMemoryScope(join(root, "project"), { ...written, teamId: "t" })?.id).not.toBe(scope.id);
  });

  // Each row spoils one part of an account that is otherwise valid. The `null` row shows that an
  // organization may be absent but not null.
  test.each([
    { endpoint: "https://h?" },
    { endpoint: "https://me:secret@h" },
    { endpoint: "ftp://h" },
    { organizationId: null },
    { userId: " u1" },
  ])("no scope for %j", (odd) => {
    expect(resolveMemoryScope(join(root, "project"), { ...account, ...odd })).toBeUndefined();
  });
});

test("a project follows its account until it decides for itself", () => {
  expect(store.snapshot(scope)).toEqual({
    scopeId: scope.id,
    revision: 0,
    defaultRevision: 0,
    enabled: false,
    prompt: "",
  });
  setDefaults(true);
  expect(store.snapshot(scope)).toMatchObject({ enabled: true, defaultRevision: 1 });
  store.setEnabled(scope, seen(), true);
  // This is the second write of the default, so its revision is now 2. The snapshot still says 0
  // because the project has its own setting; the 2 shows once that setting is removed.
  setDefaults(false);
  expect(store.snapshot(scope)).toMatchObject({ enabled: true, defaultRevision: 0 });
  store.setEnabled(scope, seen(), null);
  expect(store.snapshot(scope)).toMatchObject({ enabled: false, defaultRevision: 2 });
  expect(codeOf(() => store.save(scope, seen(), "x"))).toBe("disabled");
});

test("preferences are added, edited in place and told to the agent", () => {
  // Only `Date` is faked; timers keep running as usual.
  vi.useFakeTimers({ now: Date.parse("2024-05-01T12:00:00Z"), toFake: ["Date"] });
  store.setEnabled(scope, seen(), true);
  const first = store.save(scope, seen(), "  Tabs,\nnot spaces ").entries[0];
  store.save(scope, seen(), "second");
  // Sets the clock back a month before the edit. The edit then takes the time of the first save,
  // so `updatedAt` stays the same and doesn't fall before `createdAt`.
  vi.setSystemTime(Date.parse("2024-04-01T12:00:00Z"));
  const { entries } = store.save(scope, seen(), 'Tabs\n"always"', first?.id);
  expect(entries.map(({ text }) => text)).toEqual(['Tabs\n"always"', "second"]);
  expect(entries[0]).toMatchObject({ createdAt: first?.createdAt, updatedAt: first?.updatedAt });
  const lines = store.snapshot(scope).prompt.split("\n");
  // Three fixed lines and one for each of the two entries, although the first text contains a line
  // break.
  expect(lines).toHaveLength(5);
  expect(lines[3]).toBe(
    `- Source: manually approved by the user; approved at 2024-05-01T12:00:00.000Z; entry ${first?.id}: "Tabs\\n\\"always\\""`,
  );
  store.delete(scope, seen(), first?.id ?? "");
  expect(codeOf(() => store.delete(scope, seen(), first?.id ?? ""))).toBe("invalid");
  expect(store.clear(scope, seen()).entries).toEqual([]);
});

test("a working copy has its project's preferences; a folder that only claims to be one has not", () => {
  const project = join(root, "project");
  const copy = join(root, "copy");
  const claimed = join(root, "claimed");
  git("init", "--quiet");
  // `worktree add` needs a commit to start from, and the commit needs a name and an address, given
  // here so that the machine's git settings don't matter.
  git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "--quiet", "--allow-empty", "--message", "a");
  git("worktree", "add", "--quiet", copy);
  store.setEnabled(scope, seen(), true);
  store.save(scope, seen(), "Tabs");
  const inside = (folder: string) => {
    const own = resolveMemoryScope(folder, account);
    if (!own) throw new Error("no scope");
    return store.snapshot(own);
  };
  const { prompt } = inside(project);
  expect(prompt).toContain("Tabs");
  expect(inside(copy).prompt).toBe(prompt);
  mkdirSync(join(project, "inner"));
  mkdirSync(join(copy, "inner"));
  const part = resolveMemoryScope(join(project, "inner"), account);
  if (!part) throw new Error("no scope");
  expect(preferencesScope({ ...part, workspace: join(copy, "inner") }).id).toBe(part.id);
  // Sessions are tied to this id, also when the copy is gone.
  expect(inside(copy).scopeId).not.toBe(scope.id);

  // Builds a folder that looks like git's record of a working copy: `commondir` names the real
  // project and `gitdir` points back to the claimed folder.
  const gitDir = join(claimed, "inner");
  mkdirSync(gitDir, { recursive: true });
  writeFileSync(join(gitDir, "commondir"), join(project, ".git"));
  writeFileSync(join(gitDir, "gitdir"), join(claimed, ".git"));
  // Tries git's record of the real copy, the made-up record and the project's own `.git`. None of
  // them may hand over the preferences.
  for (const leadsTo of [join(project, ".git", "worktrees", "copy"), gitDir, join(project, ".git")]) {
    writeFileSync(join(claimed, ".git"), `gitdir: ${leadsTo}\n`);
    expect(inside(claimed).prompt).toBe("");
  }
});

test("a change on top of another window's is refused", () => {
  const stale = seen();
  // Raises the project's revision from 0 to 1, so the same guard, which still expects 0, is
  // refused next.
  store.setEnabled(scope, stale, true);
  expect(codeOf(() => store.setEnabled(scope, stale, false))).toBe("conflict");
  // Without the default's revision the guard counts as expecting 0. That no longer holds once the
  // default is saved with revision 1.
  const { expectedDefaultRevision: _seen, ...guard } = seen();
  setDefaults(true);
  expect(codeOf(() => store.clear(scope, guard))).toBe("conflict");
  expect(codeOf(() => store.clear(scope, { ...seen(), expectedScopeId: "other" }))).toBe("scope");
});

test("limits", () => {
  store.setEnabled(scope, seen(), true);
  const save = (text: string) => store.save(scope, seen(), text);
  expect(() => save(" \n ")).toThrow("Enter a preference between 1 and 2000 characters.");
  expect(() => save("a\u0001b")).toThrow("between 1 and 2000");
  // Six texts of 2000 characters make exactly 12000, which is still accepted; one more character
  // is too many.
  for (let index = 0; index < 6; index++) save("a".repeat(2000));
  expect(() => save("a")).toThrow("up to 50 preferences and 12000 total characters");
  store.clear(scope, seen());
  // Each text has 2000 characters but takes 4001 once quoted, as its 1999 quotation marks are
  // escaped. Five have only 10000 raw characters, so it is the prompt's limit that refuses the
  // fifth.
  for (let index = 0; index < 4; index++) save(`a${'"'.repeat(1999)}`);
  expect(() => save(`a${'"'.repeat(1999)}`)).toThrow("exceed the memory context limit");
});

test("the first form of the file reads on and is rewritten in the present one", () => {
  store.setEnabled(scope, seen(), true);
  // The first form had `enabled` where `enabledOverride` is now.
  const { enabledOverride: _override, ...stored } = JSON.parse(readFileSync(file(), "utf8"));
  writeFileSync(file(), JSON.stringify({ ...stored, schemaVersion: 1, enabled: true }));
  expect(store.inspect(scope)).toMatchObject({ enabledOverride: true, enabled: true });
  store.clear(scope, seen());
  expect(JSON.parse(readFileSync(file(), "utf8"))).toMatchObject({ schemaVersion: 2, enabledOverride: true });
});

test("a file that is not what it should be is neither used nor replaced", () => {
  const guard = seen();
  store.setEnabled(scope, guard, true);
  const sound = readFileSync(file(), "utf8");
  // The first is not JSON. The other two are, but their workspace or user no longer yields the id
  // stored with them.
  for (const damaged of ["{", sound.replace(scope.workspace, "/other"), sound.replace('"u1"', '"u2"')]) {
    writeFileSync(file(), damaged);
    expect(codeOf(() => store.snapshot(scope))).toBe("corrupt");
    // Revision 1 is what the undamaged file holds, so the refusal comes from the damage and not
    // from an outdated guard.
    expect(codeOf(() => store.clear(scope, { ...guard, expectedRevision: 1 }))).toBe("corrupt");
    expect(readFileSync(file(), "utf8")).toBe(damaged);
  }
  rmSync(file());
  writeFileSync(join(root, "elsewhere.json"), sound);
  // The target's content is sound; being a link is enough for the refusal.
  symlinkSync(join(root, "elsewhere.json"), file());
  expect(codeOf(() => store.snapshot(scope))).toBe("corrupt");
  expect(readdirSync(join(root, "project-memory"))).toHaveLength(1);
});
