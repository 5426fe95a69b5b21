/*
 * Starts sessions as a person would, in a copy of a project's folder, without a project and in the
 * cloud, and follows each to its result. The tests share one workbench and run in order. Where it
 * matters, the result is also checked outside the page, by asking Git itself.
 */
import { execFileSync } from "node:child_process";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
afterAll(() => workbench?.close());

test("a file is named by a few letters, and the work is done in a copy of the folder", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+n");
  await page.getByRole("radio", { name: /loja/, checked: true }).waitFor();
  await page.keyboard.type("leia @pre");
  // The option has to be there before Enter is pressed, since Enter then takes the file instead of
  // sending the message.
  await page.getByRole("option", { name: /preco.txt/ }).waitFor();
  await page.keyboard.press("Enter");
  const writing = page.getByRole("textbox", { name: "Mensagem para o agente" });
  expect(await writing.inputValue()).toMatch(/^leia @preco.txt ?$/);

  await page.getByLabel("Em uma cópia de trabalho separada").check();
  const branch = page.getByLabel("Nova branch");
  // The suggested name may arrive after the field does, so it is polled. It is kept in `name` and
  // put back once the warning about `main`, which exists already, has been seen.
  await expect.poll(() => branch.inputValue()).toMatch(/^[a-z]/);
  const name = await branch.inputValue();
  await branch.fill("main");
  await page.getByText("Já existe; a nova branch terá outro nome.").waitFor();
  await branch.fill(name);
  await writing.fill("pergunte");
  await writing.press("Enter");
  // Any card will do: the only one expected is the agent's question, which holds the turn open
  // while the branch is looked for.
  const question = await workbench.card(/./);
  // While the agent is at work, the page shows its branch.
  await page.getByText(name, { exact: true }).waitFor({ state: "attached" });
  await question.getByRole("button", { name: "Pular" }).click();
  // Git lists each worktree with its branch in square brackets, which proves that the copy exists
  // and is on the chosen branch.
  const branches = execFileSync("git", ["worktree", "list"], { cwd: workbench.project, encoding: "utf8" });
  expect(branches).toContain(`[${name}]`);
});

test("without a project, and so without Git, the agent's edits show all the same", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+n");
  // `force` skips Playwright's checks on whether the input itself can take the click.
  await page.getByRole("radio", { name: /Sem projeto/ }).check({ force: true });
  await workbench.write("crie nota.txt com leite");
  await workbench.read(/Escrevi nota.txt/);
  await page.getByRole("button", { name: "Alterações", exact: true }).click();
  const panel = page.getByRole("complementary", { name: "Alterações" });
  await panel.getByRole("listitem", { name: "nota.txt" }).waitFor();
  await panel.getByText("leite").waitFor();
  // The same button closes the panel, which must then leave the document and not just be hidden.
  await page.getByRole("button", { name: "Alterações", exact: true }).click();
  await panel.waitFor({ state: "detached" });
});

test("from the settings over a repository to its pull request, and back after a new start", async () => {
  const { page } = workbench;
  await page.getByRole("button", { name: /^Ajustes/ }).click();
  await page.getByRole("button", { name: "Nuvem" }).click();
  // The cloud has to be switched on here first, as the new session below chooses it.
  await page.getByRole("switch", { name: "Oferecer a nuvem em novas sessões" }).click();
  await page.getByText("Conta conectada: pratica").waitFor();

  await page.keyboard.press("Control+n");
  await page.getByRole("radio", { name: /^Nuvem/ }).check({ force: true });
  await page.getByRole("button", { name: "Repositório" }).click();
  await page.getByRole("menuitem", { name: "pratica/loja" }).click();
  await page
    .getByRole("textbox", { name: "Mensagem para o agente" })
    .fill("crie loja/notas.txt com uma ideia");
  await page.keyboard.press("Enter");
  // The steps are awaited one after another: the computer, the clone, then the model's answer.
  await workbench.read("Criou o computador na nuvem");
  await workbench.read("Clonou pratica/loja");
  await workbench.read(/^Modelo de prática/);

  await page.getByRole("button", { name: "Repositórios" }).click();
  await page.getByRole("button", { name: "Criar pull request" }).click();
  await page.getByText("Pull request nº 1 para main").waitFor();
  await page.getByRole("button", { name: "Suspender agora" }).click();
  await page.getByText("O computador está suspenso").waitFor();

  // The cloud computer is suspended by now, so the conversation has to be readable after the
  // restart without it, and no terminal is offered.
  await workbench.end();
  await workbench.open();
  await workbench.read(/^Modelo de prática/);
  expect(await workbench.page.getByRole("button", { name: "Terminal" }).count()).toBe(0);
});
