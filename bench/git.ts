import { execFile } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { captureCheckpoint, dropCheckpoints } from "../src/host/git/checkpoint-capture.ts";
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
];

async function bareCommands(root: string): Promise<void> {
  const index = join(root, ".git/bare.index");
  const git = async (...args: string[]) => {
    const environment = { ...process.env, GIT_INDEX_FILE: index };
    return (await run("git", args, { cwd: root, env: environment })).stdout.trim();
  };
  await git("rev-parse", "--show-toplevel");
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
