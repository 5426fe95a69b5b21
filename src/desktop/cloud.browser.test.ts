/*
 * Drives the running application through one cloud session, from turning the cloud on in the
 * settings to a pull request, suspension and a restart. The steps depend on each other, and most
 * waits look for a text that shows the previous step has finished.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
// The workbench is undefined if its start failed.
afterAll(() => workbench?.close());

test("from the settings over a repository to its pull request, and back after a new start", async () => {
  const { page } = workbench;
  await page.getByRole("button", { name: /^Ajustes/ }).click();
  await page.getByRole("button", { name: "Nuvem" }).click();
  await page.getByRole("switch", { name: "Oferecer a nuvem em novas sessões" }).click();
  await page.getByText("Conta conectada: pratica").waitFor();

  await page.keyboard.press("Control+n");
  // Force skips Playwright's checks that the radio can be clicked.
  await page.getByRole("radio", { name: /^Nuvem/ }).check({ force: true });
  await page.getByRole("button", { name: "Repositório" }).click();
  await page.getByRole("menuitem", { name: "pratica/loja" }).click();
  await page
    .getByRole("textbox", { name: "Mensagem para o agente" })
    .fill("crie loja/notas.txt com uma ideia");
  await page.keyboard.press("Enter");
  await workbench.read("Criou o computador na nuvem");
  await workbench.read("Clonou pratica/loja");
  await workbench.read(/^Modelo de prática/);

  await page.getByRole("button", { name: "Repositórios" }).click();
  await page.getByRole("button", { name: "Criar pull request" }).click();
  await page.getByText("Pull request nº 1 para main").waitFor();
  await page.getByRole("button", { name: "Suspender agora" }).click();
  await page.getByText("O computador está suspenso").waitFor();

  await workbench.end();
  // The page taken at the top belongs to the ended run, so the new one is read from the workbench.
  await workbench.open();
  await workbench.read(/^Modelo de prática/);
  // A count does not wait, so the answer must be on screen first.
  expect(await workbench.page.getByRole("button", { name: "Terminal" }).count()).toBe(0);
});
