/*
 * Compares the host's git work with plain git commands, with its own first run, or with a number
 * of processes. The time figures fill a temporary repository and change one file before each
 * snapshot, so that there is something to record. The process figures go through processesFor,
 * which puts a counting script named git in front of the real one on PATH. That change holds for
 * the whole process until the count is read, so other work that starts git must not run beside it.
 */
import { execFile } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { captureCheckpoint, dropCheckpoints } from "../src/host/git/checkpoints/checkpoint-capture.ts";
import { repoInfo } from "../src/host/git/repository.ts";
import { repoChanges } from "../src/host/git/review-queries.ts";
import { type Figure, medianTime } from "./figure.ts";

const run = promisify(execFile);
const FOLDERS = 200;
const FILES_PER_FOLDER = 100;

export const figures: Figure[] = [
  {
    name: "git.checkpoint",
    goal: "<=1.3",
    async measure() {
      const root = mkdtempSync(join(tmpdir(), "vorq-bench-"));
      try {
        await makeRepository(root);
        // Both medians share the counter, so no text is written twice: the bare commands get turns
        // 1 to 10 and the snapshots 11 to 20, each with one uncounted run.
        let turn = 0;
        const edit = () => writeFileSync(join(root, "folder-7/file-7.txt"), `turn ${++turn}\n`);
        const bare = await medianTime(9, async () => {
          edit();
          await bareCommands(root);
        });
        const ours = await medianTime(9, async () => {
          edit();
          if (!(await captureCheckpoint(root, "session", String(turn)))) throw new Error("no checkpoint");
        });
        await dropCheckpoints(root, "session");
        return ours / bare;
      } finally {
        rmSync(root, { recursive: true, force: true });
      }
    },
  },
  {
    // The second snapshot of a folder with many files that git neither knows nor ignores, against the first.
    name: "git.again",
    goal: "<=0.1",
    async measure() {
      const root = mkdtempSync(join(tmpdir(), "vorq-bench-"));
      try {
        await run("git", ["init", "--quiet"], { cwd: root });
        for (let folder = 0; folder < FOLDERS; folder++) {
          mkdirSync(join(root, `own-${folder}`));
          // 200 folders of 200 files make 40,000 untracked files. In own-7/7 a line of 4 bytes is
          // repeated 100 times, which gives 400 bytes.
          for (let file = 0; file < 200; file++)
            writeFileSync(join(root, `own-${folder}/${file}`), `${folder} ${file}\n`.repeat(100));
        }
        const times: number[] = [];
        for (let turn = 0; turn < 4; turn++) {
          const start = performance.now();
          writeFileSync(join(root, "own-7/7"), `turn ${turn}`);
          if (!(await captureCheckpoint(root, "session", String(turn)))) throw new Error("no checkpoint");
          times.push(performance.now() - start);
        }
        const [first = Number.NaN, ...later] = times;
        return (later.sort((a, b) => a - b)[1] ?? Number.NaN) / first;
      } finally {
        rmSync(root, { recursive: true, force: true });
      }
    },
  },
  {
    // What one turn that changes a file starts: its two snapshots, and the look at the branch after it.
    name: "git.processes",
    goal: "<=5",
    measure: () =>
      processesFor(async (root, name) => {
        await captureCheckpoint(root, "session", name);
        writeFileSync(join(root, "file"), name);
        await captureCheckpoint(root, "session", `${name}-end`);
        await repoInfo(root);
      }),
  },
  {
    // What counting the changed lines starts, every few seconds while the agent works beside the open panel. Each reads
    // all changed files.
    name: "git.changes-processes",
    goal: "<=1",
    measure: () =>
      processesFor(async (root, name) => {
        writeFileSync(join(root, "file"), name);
        await repoChanges(root, "HEAD");
      }),
  },
];

/** How often the second round of some work starts git. */
async function processesFor(work: (root: string, name: string) => Promise<unknown>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  const [root, bin, count] = ["project", "bin", "count"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  const { PATH = "" } = process.env;
  try {
    for (const made of [root, bin]) mkdirSync(made);
    await run("git", ["init", "--quiet"], { cwd: root });
    const author = ["-c", "user.name=bench", "-c", "user.email=bench@example.test"];
    // The identity is passed along because the machine may have none set. The empty commit gives
    // HEAD something to point at, which a comparison with HEAD needs.
    await run("git", [...author, "commit", "--quiet", "--allow-empty", "--message", "first"], { cwd: root });
    // Has to be looked up before PATH changes, or the script would start itself over and over
    // instead of git.
    const { stdout: git } = await run("sh", ["-c", "command -v git"]);
    // Each start appends one newline to the count file, so three starts make it 3 characters long.
    // Then exec hands the arguments, the output and the exit status over to the real git.
    writeFileSync(join(bin, "git"), `#!/bin/sh\necho >> ${count}\nexec ${git.trim()} "$@"\n`, {
      mode: 0o755,
    });
    process.env.PATH = `${bin}:${PATH}`;
    for (const name of ["first", "second"]) {
      // Emptied before each round, so that only the starts of the second are left to read.
      writeFileSync(count, "");
      await work(root, name);
    }
    return readFileSync(count, "utf8").length;
  } finally {
    process.env.PATH = PATH;
    rmSync(folder, { recursive: true, force: true });
  }
}

async function bareCommands(root: string): Promise<void> {
  const index = join(root, ".git/bare.index");
  const git = async (...args: string[]) => {
    // A separate index leaves the repository's own as it was committed, so each run finds the same
    // single changed file to stage.
    const environment = { ...process.env, GIT_INDEX_FILE: index };
    return (await run("git", args, { cwd: root, env: environment })).stdout.trim();
  };
  await git("rev-parse", "--show-toplevel");
  // Git weighs file times against the index's own modification time to decide which files it must
  // read again, so the copy has to keep that time.
  cpSync(join(root, ".git/index"), index, { preserveTimestamps: true });
  await git("add", "-A");
  const commit = await git("commit-tree", await git("write-tree"), "-m", "bare");
  await git("update-ref", "refs/bare/1", commit);
  rmSync(index);
}

async function makeRepository(root: string): Promise<void> {
  for (let folder = 0; folder < FOLDERS; folder++) {
    mkdirSync(join(root, `folder-${folder}`));
    for (let file = 0; file < FILES_PER_FOLDER; file++) {
      writeFileSync(join(root, `folder-${folder}/file-${file}.txt`), `${folder} ${file}\n`);
    }
  }
  // The order counts: the identity must be set before the commit. With gc.auto at 0 git doesn't
  // start a cleanup of its own in the middle of a measurement.
  for (const args of [
    ["init", "--quiet"],
    ["config", "user.name", "bench"],
    ["config", "user.email", "bench@example.test"],
    ["config", "gc.auto", "0"],
    ["add", "--all"],
    ["commit", "--quiet", "--message", "all"],
  ]) {
    await run("git", args, { cwd: root });
  }
}
