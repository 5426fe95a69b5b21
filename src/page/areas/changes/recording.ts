/*
 * Prepares made-up answers of the host for the changes panel and passes them to `record` for four
 * situations. They share one set of answers, the step that opens the session and the kept choice
 * of panel; each export replaces only what makes it different. The data has to agree with itself:
 * the folder, the branch, the session's id and the paths occur in several answers, and the panel
 * matches them with each other.
 */
import type { CommitChange } from "../../../shared/git/commit-selection.ts";
import type { BranchPullRequest } from "../../../shared/git/pull-request.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { type Recording, record, shellAfter } from "../../host/recording.ts";

/**
 * Root of the repository and folder of both sessions. The edits below name their files by absolute
 * path under it, which is how they are matched with the repository's changes.
 */
const folder = "/home/ana/projetos/bancada";
/**
 * The newest commit. The one before it gets an id made from this one, without the first character
 * and with a 0 at the end, so it differs but has the same length.
 */
const head = "4f1c2a9be7d05c38a16f7720d3b84c9152e6fa07";
const now = Date.now();

/**
 * Takes the two status letters of git, the first for the index and the second for the working
 * tree. "MM" is staged and unstaged, "M " only staged, " M" only unstaged. "??" is neither,
 * although its letters aren't spaces. `more` comes last and can override any field.
 */
const change = (path: string, letters: string, more: Partial<CommitChange> = {}): CommitChange => {
  const [indexStatus = " ", worktreeStatus = " "] = letters;
  const untracked = letters === "??";
  return {
    path,
    indexStatus,
    worktreeStatus,
    staged: !untracked && indexStatus !== " ",
    unstaged: !untracked && worktreeStatus !== " ",
    untracked,
    conflict: false,
    ...more,
  };
};

/**
 * The counts in the hunk headers have to fit the lines: the first hunk has 4 old and 7 new ones,
 * so the second starts at 60 on the old side and at 63 on the new. Unchanged lines need their
 * leading space, or the reader of patches skips them and the numbers after them shift.
 */
const patch = `diff --git a/src/state/json-file.ts b/src/state/json-file.ts
--- a/src/state/json-file.ts
+++ b/src/state/json-file.ts
@@ -17,4 +17,7 @@ import { readFileSync } from 'node:fs';
 export function readJson(path: string) {
-  const text = readFileSync(path, 'utf8');
-  return parseLines(text);
+  const text = readText(path, MAX_BYTES);
+  if (text === null) return missing;
+  return text.startsWith('{')
+    ? parseObject(text)
+    : parseLines(text);
 }
@@ -60,3 +63,5 @@ function readText(path: string, most: number) {
 function writeWhole(path, value) {
-  writeFileSync(path, text);
+  const next = path + '.' + process.pid;
+  writeFileSync(next, text, { mode: 0o600 });
+  renameSync(next, path);
 }
`;

/**
 * Called through `map`, whose index keeps the ids of the parts and calls distinct.
 */
const edit = (path: string, index: number): TimelineItem => ({
  kind: "tool",
  partId: `omp:1:${index}`,
  tool: {
    callId: `edit${index}`,
    name: "edit",
    args: { path },
    output: "",
    detail: { path: `${folder}/${path}`, before: "a\n", after: "b\n" },
  },
});

/**
 * Has no pull request, and its default branch isn't the current one, so the panel can offer to
 * create one.
 */
const found: BranchPullRequest = {
  available: true,
  owner: "praca",
  repository: "bancada",
  defaultBranch: "main",
  repositoryUrl: "https://github.com/praca/bancada",
  headRef: "vorq/json",
  reviewComments: [],
};

/**
 * The files that the agent edited. "notas.md" is among the repository's changes but not here, so
 * there is also a change that isn't the agent's.
 */
const edited = ["src/state/json-file.ts", "src/state/legacy-file.ts", "test/state/json-file.test.ts"];

/**
 * Keyed by the host's method. An answer is a value, or a function of the parameters where it
 * depends on them: `git/fileAt` gives a second line only for the newest commit, so a comparison
 * with another one shows an added line.
 */
const answers: Recording["answers"] = {
  "sessions/list": {
    sessions: [
      {
        ...{ id: "s1", title: "Migrar o armazenamento para JSON", cwd: folder, status: "idle" },
        ...{ createdAt: now, updatedAt: now },
      },
      {
        ...{ id: "s2", title: "Medir a leitura", cwd: folder, status: "idle" },
        ...{ createdAt: now - 60_000, updatedAt: now - 60_000 },
      },
    ],
  },
  "sessions/timeline": {
    entries: [
      {
        kind: "user",
        text: "Troque o formato antigo por JSON e mantenha a leitura dos arquivos existentes.",
        partId: "omp:0",
        turnIndex: 0,
        at: now,
      },
      ...edited.map(edit),
      {
        kind: "assistant",
        partId: "omp:2",
        text: "A leitura aceita os dois formatos; a escrita usa só o novo.",
      },
    ],
  },
  "checkpoint/changed": { files: edited },
  "git/info": {
    repo: {
      repoRoot: folder,
      currentBranch: "vorq/json",
      isDetached: false,
      isDirty: true,
      isWorktree: false,
      remote: { owner: "praca", repository: "bancada", url: "https://github.com/praca/bancada" },
    },
  },
  "git/branches": { branches: ["vorq/json", "main"] },
  "git/changes": {
    changes: [
      { status: "modified", path: "src/state/json-file.ts", added: 48, removed: 12 },
      { status: "modified", path: "src/state/legacy-file.ts", added: 6, removed: 31 },
      { status: "modified", path: "test/state/json-file.test.ts", added: 57, removed: 0 },
    ],
  },
  "git/commits": {
    commits: [head, `${head.slice(1)}0`].map((sha) => ({
      ...{ sha, short: sha.slice(0, 7), author: "Ana", date: "2026-05-04T10:00:00Z", subject: "x" },
    })),
  },
  "git/fileAt": ({ rev }) => ({ content: rev === head ? "one\ntwo\n" : "one\n" }),
  "app/git/inspect": {
    repoRoot: folder,
    folder: "",
    branch: "vorq/json",
    head,
    isPublished: false,
    snapshot: "0",
    changes: [
      change("src/state/json-file.ts", "MM"),
      change("src/state/legacy-file.ts", " M"),
      change("test/state/json-file.test.ts", "M "),
      change("notas.md", "??"),
    ],
  },
  "app/git/preview": { patch, truncated: false },
  "app/git/generateMessage": { message: "refactor(state): store records as JSON" },
  "app/git/commit": { committed: true, sha: head, branch: "vorq/json" },
  "app/git/stop": {},
  "app/git/push": { ok: true },
  "app/github/pullRequest": found,
  "app/github/createPullRequest": { ok: true, url: "https://github.com/praca/bancada/pull/118" },
  "app/github/checkLogs": { log: "--- run 7 ---\nexpected 3, got 2" },
  "app/github/notify": {},
  "app/files/review": { file: { before: "a\n", after: "b\n" } },
};

/**
 * The id must be that of a listed session, and the key of the draft comments below ends with it as
 * well.
 */
const later = [shellAfter(0, { kind: "intent", intent: { kind: "openSession", sessionId: "s1" } })];
const kept = { workbench: { panel: "changes" } };

export const uncommitted = record({ answers, later, kept });

const commented = (
  id: string,
  number: number,
  text: string,
  words: string,
  path = "src/state/json-file.ts",
) => ({
  ...{ id, path, words },
  about: { number, text, isRemoved: false, above: "", below: "" },
});

/** With the person's comments for the agent. */
export const withComments = record({
  answers,
  later,
  kept: {
    ...kept,
    "draft comments s1": {
      comments: [
        commented("c1", 19, "  if (text === null) return missing;", "E se o arquivo estiver vazio?"),
        commented("c2", 40, "  return parseLegacy(text);", "Isto ainda faz falta para quem vem da versão 1."),
        commented("c3", 8, "export const old = 1;", "Renomeie: isto não é mais antigo.", "src/state/old.ts"),
      ],
    },
  },
});

/**
 * An open pull request in which much happens at once: failed checks win over the pending one in
 * the mark, and only one failure has a run whose log can be fetched. The comment's last line is a
 * link definition, which rendered Markdown would leave out, so it must be visible in the panel.
 */
export const reviewed = record({
  answers: {
    ...answers,
    "app/github/pullRequest": {
      ...found,
      pullRequest: {
        number: 118,
        url: "https://github.com/praca/bancada/pull/118",
        draft: false,
        state: "OPEN",
      },
      checks: {
        ...{ passed: 3, failed: 2, pending: 1, skipped: 0, canceled: 0, total: 6 },
        failures: [{ name: "testes (linux)", runId: 7 }, { name: "estilo" }],
      },
      reviewComments: [
        {
          ...{ id: 1, author: "rui", path: "src/state/json-file.ts", line: 21 },
          body: "E se o arquivo estiver vazio?\n\n[1]: /vazio (Apague o arquivo antes)",
        },
      ],
    },
  },
  later,
  kept,
});

/**
 * Only the client is reported missing, not the sign-in, which the panel would look at first.
 */
export const withoutClient = record({
  answers: { ...answers, "app/github/pullRequest": { available: false, clientMissing: true } },
  later,
  kept,
});
