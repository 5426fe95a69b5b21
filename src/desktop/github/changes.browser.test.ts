/*
 * Drives the changes panel of a running workbench through one long story: pick files, commit,
 * push, open a draft pull request and hand its failed check to the agent. `PracticeGitHub` plays
 * the remote side, and its environment is given to the workbench at start. What the panel claims
 * is checked against the repositories with real git commands. The steps build on one another, so
 * their order matters.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PracticeGitHub } from "../../../stand-ins/github/practice-github.ts";
import { RunningWorkbench } from "../testing/running-workbench.ts";

/**
 * Belongs to the practice GitHub alone; the project that is edited is the workbench's own folder.
 */
const folder = mkdtempSync(join(tmpdir(), "github-"));
let github: PracticeGitHub;
let workbench: RunningWorkbench;
beforeAll(async () => {
  github = new PracticeGitHub(folder);
  // Makes `GIT_AUTHOR_NAME`, `GIT_AUTHOR_EMAIL` and the two `GIT_COMMITTER_` counterparts, so that
  // a commit works on a machine where git has no identity configured.
  const people = Object.fromEntries(
    ["AUTHOR", "COMMITTER"].flatMap((role) => [
      [`GIT_${role}_NAME`, "Ana"],
      [`GIT_${role}_EMAIL`, "ana@example.com"],
    ]),
  );
  workbench = await RunningWorkbench.start({ environment: { ...github.environment, ...people } });
});
afterAll(async () => {
  // If the start failed, `workbench` is still undefined and the folder must be removed all the
  // same.
  await workbench?.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Runs in the project folder and throws if git exits with an error, so a failed preparation stops
 * the test at once.
 */
const git = (...words: string[]) =>
  execFileSync("git", words, { cwd: workbench.project, encoding: "utf8", stdio: "pipe" }).trim();

test("two of five changed files become a commit, a pull request and work for the agent", async () => {
  const { page, project } = workbench;
  git("remote", "add", "origin", github.remote);
  git("switch", "-c", "precos");
  mkdirSync(join(project, ".git/hooks"), { recursive: true });
  writeFileSync(join(project, ".git/hooks/pre-commit"), "#!/bin/sh\ngit diff --cached --name-only > seen\n");
  chmodSync(join(project, ".git/hooks/pre-commit"), 0o755);
  // The hook leaves `seen` in the project; without this line it would show up as one more
  // untracked file in the panel and in `git status`.
  writeFileSync(join(project, ".git/info/exclude"), "seen\n");
  // Four new files and `preco.txt` make the five changes, of which only `b.txt` and `preco.txt`
  // are to be committed.
  for (const name of ["a", "b", "c", "d"]) writeFileSync(join(project, `${name}.txt`), `${name}\n`);
  writeFileSync(join(project, "preco.txt"), "Preço: 12\n");
  // Pushing uses plain git and works while signed out; only the pull request needs the sign-in,
  // which the panel asks for further down.
  github.change({ signedOut: true });

  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
  await page.getByRole("button", { name: "Alterações" }).click();
  const panel = page.getByRole("complementary", { name: "Alterações" });
  // The content of a file is not on the page until its row is clicked.
  await panel.getByText("Preço: 12").waitFor({ state: "detached" });
  await panel.getByTitle("preco.txt").click();
  await panel.getByText("Preço: 12").waitFor();
  // Clearing everything first makes the next two picks the whole selection, which the button then
  // counts as two files.
  await panel.getByRole("checkbox", { name: "Incluir todos" }).uncheck();
  await panel.getByRole("checkbox", { name: "Incluir b.txt" }).check();
  // By the keyboard: the row picks with the space bar.
  await panel.getByRole("listitem", { name: "preco.txt" }).press("Space");
  await panel.getByRole("button", { name: "Escrever a mensagem" }).click();
  const message = panel.getByRole("textbox", { name: "Mensagem do commit" });
  // Waits for the written message to arrive before replacing it, so that the two don't race for
  // the text box.
  await expect.poll(() => message.inputValue()).not.toBe("");
  await message.fill("feat: new prices");
  await panel.getByRole("button", { name: "Commit de 2 arquivos" }).click();
  await panel.getByText(/Commit \w{7} criado/).waitFor();
  // `git show` puts an empty line between the subject and the file names; splitting at `\n+`
  // swallows it and leaves three entries.
  expect(git("show", "--format=%s", "--name-only", "HEAD").split(/\n+/)).toEqual([
    ...["feat: new prices", "b.txt", "preco.txt"],
  ]);
  expect(git("status", "--short").split("\n")).toEqual(["?? a.txt", "?? c.txt", "?? d.txt"]);

  await panel.getByRole("button", { name: "Fazer push" }).click();
  await panel.getByText("precos está publicada.").waitFor();
  // Asks the bare repository itself, so the branch must really have arrived there with the same
  // commit.
  expect(execFileSync("git", ["rev-parse", "precos"], { cwd: github.bare, encoding: "utf8" }).trim()).toBe(
    git("rev-parse", "HEAD"),
  );
  await panel.getByText(/entre com “gh auth login”/).waitFor();
  // The 7 at the end of the link is also the key of the log, which ties the failed check to the
  // text `esperava 12`.
  github.change({
    signedOut: false,
    checks: [{ name: "testes", bucket: "fail", link: "https://github.test/actions/runs/7" }],
    logs: { 7: "esperava 12" },
  });
  // The sign-in changed outside the workbench, so the panel is told to read the state again before
  // a pull request is created.
  await panel.getByRole("button", { name: "Ler de novo" }).click();
  await panel.getByRole("button", { name: "Criar pull request" }).click();
  await page.getByRole("menuitem", { name: /Como rascunho/ }).click();
  await panel.getByText("Pull request nº 1 para main").waitFor();
  await panel.getByText("1 falhou").waitFor();
  await panel.getByRole("button", { name: "Pedir ao agente que corrija" }).click();
  // The words of the log appear in the conversation only if the request to the agent carried them
  // along.
  await workbench.read(/esperava 12/);

  // `preco.txt` is committed by now, so its old price shows up only in a comparison of the whole
  // branch.
  await panel.getByRole("button", { name: /Comparar/ }).click();
  await page.getByRole("menuitemradio", { name: /A branch inteira/ }).click();
  await panel.getByTitle("preco.txt").click();
  await panel.getByText("Preço: 10").waitFor();
});
