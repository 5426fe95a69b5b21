/*
 * Drives one running workbench, with a practice GitHub behind it, through the changes panel and
 * checks the results in the page and with git itself. The tests share the repository and the page
 * and must run in order. The second merges the branch that the first commits to, the third
 * comments on the conflict this leaves, and the last commits the file that the agent creates in
 * the fourth.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { PracticeGitHub } from "../../../stand-ins/github/practice-github.ts";
import { RunningWorkbench } from "../testing/running-workbench.ts";

const folder = mkdtempSync(join(tmpdir(), "github-"));
let github: PracticeGitHub;
let workbench: RunningWorkbench;
beforeAll(async () => {
  // Comes first, because the workbench is started with its environment.
  github = new PracticeGitHub(folder);
  // Yields four variables, from GIT_AUTHOR_NAME to GIT_COMMITTER_EMAIL, so the workbench can
  // commit on a machine where git has no identity. They don't reach the git helper below, which is
  // why the commit in the merge test names its own author.
  const people = Object.fromEntries(
    ["AUTHOR", "COMMITTER"].flatMap((role) => [
      [`GIT_${role}_NAME`, "Ana"],
      [`GIT_${role}_EMAIL`, "ana@example.com"],
    ]),
  );
  workbench = await RunningWorkbench.start({ environment: { ...github.environment, ...people } });
});
afterAll(async () => {
  // The workbench is undefined if its start failed, and the folder must still go.
  await workbench?.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Runs in the project and throws if git exits with an error. The trim also takes leading blanks,
 * which matters for short status lines that begin with one.
 */
const git = (...words: string[]) =>
  execFileSync("git", words, { cwd: workbench.project, encoding: "utf8", stdio: "pipe" }).trim();

test("two of five changed files become a commit, a pull request and work for the agent", async () => {
  const { page, project } = workbench;
  git("remote", "add", "origin", github.remote);
  git("switch", "-c", "precos");
  mkdirSync(join(project, ".git/hooks"), { recursive: true });
  // The hook calls git itself during the commit and writes the staged names to a file in the
  // project.
  writeFileSync(join(project, ".git/hooks/pre-commit"), "#!/bin/sh\ngit diff --cached --name-only > seen\n");
  // Git skips a hook that isn't executable.
  chmodSync(join(project, ".git/hooks/pre-commit"), 0o755);
  // Keeps the hook's own file out of the status that is compared below.
  writeFileSync(join(project, ".git/info/exclude"), "seen\n");
  for (const name of ["a", "b", "c", "d"]) writeFileSync(join(project, `${name}.txt`), `${name}\n`);
  // Git takes a file with such a sign for a picture or a program.
  writeFileSync(join(project, "b.txt"), "b\0");
  writeFileSync(join(project, "preco.txt"), "Preço: 12\n");
  // Pushing needs no sign-in here, but the pull request does, so the panel has to ask for it after
  // the push.
  github.change({ signedOut: true });

  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
  await page.getByRole("button", { name: "Alterações", exact: true }).click();
  const panel = page.getByRole("complementary", { name: "Alterações" });
  // The diff must be closed at first, or the wait after the click would prove nothing.
  await panel.getByText("Preço: 12").waitFor({ state: "detached" });
  await panel.getByTitle("preco.txt").click();
  await panel.getByText("Preço: 12").waitFor();
  // Starts from none, so the two files chosen next are the whole commit. The count in the button's
  // name confirms it.
  await panel.getByRole("checkbox", { name: "Incluir todos" }).uncheck();
  await panel.getByRole("checkbox", { name: "Incluir b.txt" }).check();
  // With the keyboard: the space bar selects the row.
  await panel.getByRole("listitem", { name: "preco.txt" }).press("Space");
  await panel.getByRole("button", { name: "Escrever a mensagem" }).click();
  const message = panel.getByRole("textbox", { name: "Mensagem do commit" });
  // Waits for the suggested message, which could otherwise arrive late and replace the one typed
  // next.
  await expect.poll(() => message.inputValue()).not.toBe("");
  await message.fill("feat: new prices");
  await panel.getByRole("button", { name: "Commit de 2 arquivos" }).click();
  await panel.getByText(/Commit \w{7} criado/).waitFor();
  // Git prints the subject, an empty line and the names, so splitting at runs of line breaks
  // leaves three entries.
  expect(git("show", "--format=%s", "--name-only", "HEAD").split(/\n+/)).toEqual([
    ...["feat: new prices", "b.txt", "preco.txt"],
  ]);
  expect(git("status", "--short").split("\n")).toEqual(["?? a.txt", "?? c.txt", "?? d.txt"]);

  await panel.getByRole("button", { name: "Fazer push" }).click();
  await panel.getByText("precos está publicada.").waitFor();
  // Asks the bare repository itself whether its branch stands at the local commit.
  expect(execFileSync("git", ["rev-parse", "precos"], { cwd: github.bare, encoding: "utf8" }).trim()).toBe(
    git("rev-parse", "HEAD"),
  );
  await panel.getByText(/entre com “gh auth login”/).waitFor();
  // The link ends in run 7, and the log is filed under the same number, so the two must change
  // together.
  github.change({
    signedOut: false,
    checks: [{ name: "testes", bucket: "fail", link: "https://github.test/actions/runs/7" }],
    logs: { 7: "esperava 12" },
  });
  await panel.getByRole("button", { name: "Atualizar" }).click();
  await panel.getByRole("button", { name: "Criar pull request" }).click();
  await page.getByRole("menuitem", { name: /Como rascunho/ }).click();
  await panel.getByText("Pull request nº 1 para main").waitFor();
  await panel.getByText("1 falhou").waitFor();
  await panel.getByRole("button", { name: "Pedir ao agente que corrija" }).click();
  await workbench.read(/esperava 12/);

  // Everything is committed by now, apart from the files left out, so the diff of preco.txt shows
  // only against the branch's base. Its old line there says 10.
  await panel.getByRole("button", { name: /Comparar/ }).click();
  await page.getByRole("menuitemradio", { name: /A branch inteira/ }).click();
  await panel.getByTitle("preco.txt").click();
  await panel.getByText("Preço: 10").waitFor();
  await panel.getByTitle("b.txt").click();
  await panel.getByText(/não é de texto/).waitFor();
});

test("in the middle of a merge one still sees what stands in the files", async () => {
  const { page, project } = workbench;
  // Branches off before the commit with the price of 12. Both sides then change the same line,
  // here to 13, which makes the conflict certain.
  git("switch", "-c", "outra", "HEAD~1");
  writeFileSync(join(project, "preco.txt"), "Preço: 13\n");
  git("-c", "user.name=Ana", "-c", "user.email=ana@example.com", "commit", "-am", "other prices");
  // A merge with conflicts exits with an error, so the helper throws. The merge stays open for
  // this test and the next.
  expect(() => git("merge", "precos")).toThrow();
  // With the line breaks that git writes on Windows.
  const conflict = readFileSync(join(project, "preco.txt"), "utf8");
  writeFileSync(join(project, "preco.txt"), conflict.replaceAll("\n", "\r\n"));
  const panel = page.getByRole("complementary", { name: "Alterações" });
  await panel.getByRole("button", { name: /Comparar/ }).click();
  await page.getByRole("menuitemradio", { name: /Ainda sem commit/ }).click();
  await panel.getByRole("button", { name: "Atualizar" }).click();
  await panel.getByText("em conflito").waitFor();
  await panel.getByTitle("preco.txt").click();
  await panel.getByText("<<<<<<< HEAD").waitFor();
  // The count doesn't wait, so it comes after the marker has appeared. The line must stand there
  // once, not again as part of a second version.
  expect(await panel.getByText("Preço: 13").count()).toBe(1);
});

test("what one says about two lines reaches the agent as one request", async () => {
  const { gateway, page } = workbench;
  const panel = page.getByRole("complementary", { name: "Alterações" });
  const line = (text: string) => panel.getByRole("listitem", { name: text });
  // Content that loads above the lines moves them, so the pointer may miss them.
  await vi.waitFor(async () => {
    await line("Preço: 13").hover();
    // The short timeout lets a missed hover fail early, so that hover and click are tried again
    // together within the ten seconds.
    await panel.getByRole("button", { name: "Comentar a linha 2" }).click({ timeout: 500 });
  }, 10_000);
  await page.keyboard.type("Caro demais.");
  // Leads to the message field, and leaves the comment as it is.
  await page.keyboard.press("Escape");
  await panel.getByRole("textbox", { name: "Comentário" }).press("Enter");
  // With the keyboard: from the comment to its line, and to the one before.
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Resolva o conflito.");
  await page.keyboard.press("Enter");
  await panel.getByRole("button", { name: "2 comentários" }).waitFor();
  await panel.getByRole("button", { name: "Enviar ao agente" }).click();
  await workbench.read(/Caro demais/);
  const asked =
    "> preco.txt:1\n> <<<<<<< HEAD\nResolva o conflito.\n\n> preco.txt:2\n> Preço: 13\nCaro demais.";
  // The body is JSON, so the text is escaped in the same way and loses its outer quotes before the
  // search. Finding it in one piece shows that both comments went out together.
  await expect
    .poll(() => gateway.requests.some(({ body }) => `${body}`.includes(JSON.stringify(asked).slice(1, -1))))
    .toBe(true);
  expect(await panel.getByRole("button", { name: "Enviar ao agente" }).count()).toBe(0);
});

test("among others' changes one sees first what the agent has just done", async () => {
  const { page } = workbench;
  await workbench.begin("crie src/z.txt com feito agora");
  const panel = page.getByRole("complementary", { name: "Alterações" });
  await panel.getByText("feito agora").waitFor();
  // Only the agent's file is ticked, although the conflict and the files left over from the first
  // test are still there. The next test commits exactly this choice.
  expect(await panel.getByRole("checkbox", { checked: true }).count()).toBe(1);
});

test("who closes the window during a commit finds it made", async () => {
  const { page, project } = workbench;
  git("reset", "--hard", "--quiet");
  const hook = join(project, ".git/hooks/pre-commit");
  // Holds the commit until the test creates .git/go. Writing over the old hook keeps its mode, so
  // it is still executable.
  writeFileSync(hook, "#!/bin/sh\nuntil [ -e .git/go ]; do sleep 0.1; done\necho done\n");
  const panel = page.getByRole("complementary", { name: "Alterações" });
  await panel.getByRole("textbox", { name: "Mensagem do commit" }).fill("feat: slow hooks");
  await panel.getByRole("button", { name: "Commit de 1 arquivo" }).click();
  // A commit can still be stopped after the person has left the panel and returned.
  await page.getByRole("tab", { name: "Quadro" }).click();
  await page.getByRole("tab", { name: "Alterações" }).click();
  await panel.getByRole("button", { name: "Parar" }).waitFor();
  // Not awaited yet: the end waits for the commit, and the commit waits for the file written
  // below. Awaiting here would block both.
  const ended = workbench.end();
  // The workbench would have ended by now if it didn't wait for the commit.
  await pause(2500);
  writeFileSync(join(project, ".git/go"), "");
  await ended;
  // Asks git, since the window is gone. The commit must hold the agent's file and nothing else.
  expect(git("show", "--format=%s", "--name-only", "HEAD").split(/\n+/)).toEqual([
    ...["feat: slow hooks", "src/z.txt"],
  ]);
  expect(git("status", "--short")).not.toContain("z.txt");
  await workbench.open();
  // Takes the page from the workbench again, because the one read at the start of the test
  // belonged to the closed window.
  const message = workbench.page.getByRole("textbox", { name: "Mensagem do commit" });
  // The message was used by the commit, so it must not come back as a draft.
  await expect.poll(() => message.inputValue()).toBe("");
});
