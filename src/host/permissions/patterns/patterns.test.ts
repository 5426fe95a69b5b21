/*
 * Checks which pattern key or rejection a request gets, and how stored keys are read back. While
 * the module loads, it builds one small repository with links and a nested checkout in a temporary
 * folder. The tests share that tree, and the expected results depend on what exists in it, so a
 * changed file or link can move a command to another rejection. The commands are only classified,
 * never run. The whole tree is removed after the last test.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import { resolveRepoRoot } from "../repository-root.ts";
import { permissionPattern } from "./ask-pattern.ts";
import {
  describePermissionPattern,
  isRuleablePatternKey,
  isScopeAllowedForPattern,
} from "./permission-pattern.ts";

/**
 * On macOS the temporary folder is itself reached through a link. Resolving it first lets the
 * roots below be compared as exact strings.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), "vorq-test-")));
const root = join(base, "app");
afterAll(() => rmSync(base, { recursive: true, force: true }));
mkdirSync(join(root, ".git"), { recursive: true });
mkdirSync(join(root, "src"));
// A checkout inside the checkout, so that copying or deleting a plain folder name can still touch
// git's own files.
mkdirSync(join(root, "other/.git"), { recursive: true });
// A bare repository is known by these three entries and not by its name, so `.bare` has to be
// recognised without a `.git` in the path.
for (const part of ["HEAD", "objects", "refs"]) mkdirSync(join(root, ".bare", part), { recursive: true });
writeFileSync(join(root, "README.md"), "");
writeFileSync(join(root, "src/main.c"), "");
symlinkSync("/etc/passwd", join(root, "leak"));
// The target `../new` is never created: a link must count as leading out even when nothing stands
// at its end yet.
symlinkSync("../new", join(root, "dangling.md"));
// The name begins with a blank, so code that trimmed the path would look for another file and miss
// the link.
symlinkSync("../new", join(root, " blank.md"));
symlinkSync(".git", join(root, "hidden"));
// Prepares both cases of `cp` into `docs`: a copy of `src` would merge into an existing folder,
// and a copy of `README.md` would be written through a link.
mkdirSync(join(root, "docs/src"), { recursive: true });
symlinkSync("/etc/passwd", join(root, "docs/README.md"));

const ask = (tool: string, resources: string[] = []) => ({ tool, resources }) as unknown as PermissionRequest;

// A slot depends on spelling: `README.md` has no slash and gives `<>`, while `../app/README.md`
// gives `<path>`. In `git add src` the word `src` stays, because up to two plain lowercase words
// after the program are kept as subcommands.
test.each([
  ["ls -la", "ls -la"],
  ["ls -la src/", "ls -la <path>"],
  ["du -sh .", "du -sh <path>"],
  ["cat README.md", "cat <>"],
  ["cat ../app/README.md", "cat <path>"],
  ["cp src/main.c .", "cp <path> <path>"],
  ["cp -r src copy", "cp -r <> <>"],
  ["rm -rf ./dist", "rm -rf <path>"],
  ["head -n 20 notes.txt", "head -n <> <>"],
  ["diff README.md src/main.c", "diff <> <path>"],
  ["rg --type=md needle", "rg --type=<> <>"],
  ["ls --dir=./src", "ls --dir=<path>"],
  ["rg -- -foo", "rg -- -foo"],
  ["  git   status --short ", "git status --short"],
  ["git diff --stat --no-ext-diff", "git diff --stat --no-ext-diff"],
  ["git checkout -b feature-x", "git checkout -b feature-x"],
  ["git add src/main.c", "git add <path>"],
  ["git add src", "git add src"],
  ["gh pr create --title=Fix", "gh pr create --title=<>"],
])("%j becomes %j", (command, template) => {
  const pattern = permissionPattern(ask("Bash"), root, command);
  expect(pattern).toEqual({ key: `sp1|cmd|${template}`, kind: "cmd", tool: "bash", ruleable: true });
  // The key of a command leaves out the tool's name, so answers given under either tool count for
  // the same pattern.
  expect(permissionPattern(ask("shell"), root, command).key).toBe(pattern.key);
});

// The first failing check decides, so each sample has to pass the earlier ones. The lengths lie
// just over the limits: 3 + 510 = 513 characters against 512, and 1 + 24 = 25 tokens against 24.
// `python3.12` is refused once its trailing digits and dots are cut off, and `git diff --ex`
// because it abbreviates a forbidden option.
test.each([
  ["no-command", [" "]],
  ["command-too-long", [`ls ${"a".repeat(510)}`]],
  ["shell-metacharacters", ["ls ~/x", "ls a;b", "ls\tx", "ls\u00a0x", "ls\u00a0", "ls \u2028x"]],
  ["too-many-tokens", [`ls${" a".repeat(24)}`]],
  ["invalid-binary", ["a..b x", "./run x", "a//b"]],
  [
    "never-ruleable-binary",
    ["Bash -c x", "python3.12 x", "node20 a", "vorq-code run", "/usr/bin/sudo x", "npm test"],
  ],
  ["unlisted-binary", ["/bin/ls", "LS", "rsync a"]],
  [
    "forbidden-flag",
    [
      "git status --",
      "git diff --ext-diff",
      "git diff --ex",
      "git log --config",
      "rg --pre=x a",
      "rg --hostname",
      // These follow the links in a folder.
      "grep -nR key src",
      "rg -L key",
      "cp -rL src copy",
      // The last name is not the target.
      "cp -t docs README.md",
    ],
  ],
  [
    "missing-subcommand",
    [
      "git",
      "git init",
      "git -C sub status",
      "git commit -m Fix",
      "git push origin main",
      "gh pr view 123",
      // These are not names of files: a rule for them would let the agent discard files, or write to anyone.
      "git checkout feature/login",
      "gh repo delete ana/shop --yes",
      "gh issue create --repo=ana/shop --title=x",
    ],
  ],
  [
    "git-directory",
    [
      "cat .git/config",
      "cat .git",
      "cat .GIT/HEAD",
      "git log --format=.git",
      "cat hidden",
      "cat hidden/x",
      "cat .bare/config",
      "cp -r other/. .",
      "rm -rf other",
      "rm -rf ../app",
      "chmod -R 000 .",
    ],
  ],
  [
    "outside-repo",
    [
      "rm -rf /",
      "cat ..",
      "cp a.txt ../x",
      "cat src/a:b",
      "ls --dir=src/x:y",
      "cat leak",
      "cat ./dangling.md",
      "diff src other",
      // The copy would go where a link leads.
      "cp README.md ./docs",
      "cp -r src docs",
    ],
  ],
])("refused as %s", (rejection, commands) => {
  for (const command of commands) {
    const pattern = permissionPattern(ask("bash"), root, command);
    // Pairing the command with its pattern makes a failure show which command of the list broke.
    // The loose match leaves `refusedAs` unchecked, which `rm -rf other` carries as `sp1|cmd|rm
    // -rf <>`.
    expect([command, pattern]).toMatchObject([command, { kind: "opaque", ruleable: false, rejection }]);
    expect(pattern.key).toMatch(/^sp1\|opaque\|[0-9a-f]{16}$/);
  }
});

// Files of one folder and ending merge into one entry, and entries are joined by commas, which is
// why a name with a comma or a star can't be expressed. Nine equal paths are still too many, so
// they are counted before merging. Some file systems ignore a trailing dot or a zero-width
// character, so those spellings of `.git` count as well.
test.each([
  ["edit", ["src/b.c", "src/a.c", "test/x.spec.c"], "sp1|tool|edit|src/*.c,test/*.c"],
  ["Edit", [join(root, "README.md")], "sp1|tool|edit|*.md"],
  ["edit", [".env"], "unscoped-resource"],
  ["edit", ["src/*.c"], "outside-repo"],
  ["edit", ["a,b.c"], "outside-repo"],
  ["edit", ["dangling.md"], "outside-repo"],
  ["edit", [" blank.md"], "outside-repo"],
  ["edit", [".git/hooks/x.sh"], "git-directory"],
  ["edit", [".git./hooks/x.sh"], "git-directory"],
  ["edit", [".g\u200cit/hooks/x.sh"], "git-directory"],
  ["edit", Array.from({ length: 9 }, () => "a.c"), "too-many-resources"],
  ["edit", [], "no-resources"],
  ["plugin_hook", ["a.c"], "explicit-consent-required"],
  ["not a tool", ["a.c"], "invalid-tool"],
])("%s of %j gives %s", (tool, resources, expected) => {
  const pattern = permissionPattern(ask(tool, resources), root);
  // The rejection comes first, since the key of a refused request is only a digest.
  expect(pattern.rejection ?? pattern.key).toBe(expected);
});

test("no rule speaks of the workbench's own state, where it lies in the repository", () => {
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "own/state"));
  onTestFinished(() => void vi.unstubAllEnvs());
  const rejections = ["own/state/permissions.json", "Own/STATE/permissions.json", "own", "src/a.c"].map(
    (path) => permissionPattern(ask("edit", [path]), root).rejection,
  );
  // `own` is refused because it contains the state folder, and the second path differs from the
  // first only in letter case. The last one shows that the rest of the repository stays ruleable.
  expect(rejections).toEqual(["outside-repo", "outside-repo", "outside-repo", undefined]);
});

test("paths are seen from the session's folder, which may lie deeper than the repository's", () => {
  const src = join(root, "src");
  // Seen from the root, `./out/passwd` would name nothing and pass; only from `src` does it meet
  // this link.
  symlinkSync("/etc", join(src, "out"));
  const ofCommand = (command: string) => permissionPattern(ask("bash"), root, command, src);
  expect(ofCommand("cat ./out/passwd").rejection).toBe("outside-repo");
  expect(ofCommand("cat ../README.md").key).toBe("sp1|cmd|cat <path>");
  // The third argument is there just to reach the fourth, as `edit` runs no command. The resulting
  // key still counts its folders from the repository's root.
  const ofEdit = (path: string) => permissionPattern(ask("edit", [path]), root, "", src);
  expect(ofEdit("a.c").key).toBe("sp1|tool|edit|src/*.c");
  expect(ofEdit("out/a.c").rejection).toBe("outside-repo");
});

test("outside every repository nothing is ruleable", () => {
  expect(resolveRepoRoot(join(root, "src"))).toBe(root);
  // Without a checkout around it, a folder is its own root, so having a root doesn't prove that
  // there is a repository.
  expect(resolveRepoRoot(base)).toBe(base);
  expect(permissionPattern(ask("bash"), base, "ls").rejection).toBe("no-repository");
  expect(permissionPattern(ask("edit", ["a.c"]), base).rejection).toBe("no-repository");
});

test("equal refused asks share a key, different ones do not", () => {
  const key = (command: string) => permissionPattern(ask("bash"), root, command).key;
  expect(key("npm test")).toBe(key("npm test"));
  expect(key("npm test")).not.toBe(key("npm tests"));
});

test("stored keys", () => {
  expect(describePermissionPattern("sp1|tool|edit|docs/*.md")).toBe("tool edit docs/*.md");
  // In order: a digest, another version, a line break, 8 + 640 = 648 characters against the limit
  // of 640, and a key with no fields.
  for (const key of ["sp1|opaque|0", "sp2|cmd|ls", "sp1|cmd|a\nb", `sp1|cmd|${"a".repeat(640)}`, ""]) {
    expect(isRuleablePatternKey(key)).toBe(false);
  }
  expect(isScopeAllowedForPattern("sp1|tool|edit|*.md", "user")).toBe(false);
});
