/*
 * Works one running workbench through its page, as a person would, to check work that is handed to
 * subagents and workflows. The tests share that workbench and its project folder and run in order,
 * so each finds what the earlier ones left. The workflow test also ends and reopens the workbench
 * in between.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
// If the start failed there is nothing to close, and the hook must not add an error of its own.
afterAll(() => workbench?.close());

const allow = async (card: RegExp) =>
  (await workbench.card(card)).getByRole("button", { name: "Permitir uma vez" }).click();

test("work is handed on, and how it was done can be read", async () => {
  await workbench.begin("peça uma revisão de preco.txt");
  await workbench.read(/pr-review: .*Li preco.txt/);
  // Opening the subagent's entry shows the steps that it took itself.
  await workbench.timeline.getByRole("button", { name: /^pr-review/ }).click();
  await workbench.timeline.getByRole("button", { name: /^Leu preco.txt/ }).waitFor();
});

test("what works in the background reports by itself", async () => {
  await workbench.write("peça uma revisão de preco.txt em segundo plano");
  await workbench.read("pr-review trabalha em segundo plano.");
  // Nothing is written between the two reads, so the result has to arrive unasked.
  await workbench.read(/Chegou o resultado de pr-review: .*Li preco.txt/);
});

test("a workflow goes on where it stopped, also after a restart", async () => {
  const { timeline } = workbench;
  // The file ../pronto does not exist yet, so the check fails after the price has been changed,
  // and the workflow stops there.
  await workbench.begin("corrija preco.txt trocando 10 por 12 e confira com `test -e ../pronto`");
  await allow(/test quer executar/);
  await workbench.read("O fluxo parou: A verificação falhou.");
  await timeline.getByRole("button", { name: /^conferir.*não passou/ }).waitFor();
  // The change stays although the check after it failed.
  expect(readFileSync(join(workbench.project, "preco.txt"), "utf8")).toBe("Preço: 12\n");

  await workbench.end();
  // Lies beside the project folder, where ../pronto points, so the same command passes after the
  // restart.
  writeFileSync(join(workbench.project, "..", "pronto"), "");
  await workbench.open();
  await workbench.page
    .getByRole("navigation")
    .getByRole("button", { name: /^corrija/ })
    .click();
  await workbench.write("retome o fluxo");
  await allow(/Repetir etapas/);
  // The permission given before was for one time, so the command asks again.
  await allow(/test quer executar/);
  await workbench.read("O fluxo chegou ao fim.");
  // The stopped turn may have such an entry too; the last one belongs to the resumed turn.
  await workbench.timeline
    .getByRole("button", { name: /^Trabalhou/ })
    .last()
    .click();
  await workbench.timeline.getByRole("button", { name: /^Retomou o fluxo corrigir-e-conferir/ }).click();
  // The first try was before the restart, so a second one here shows that the count was kept.
  await workbench.timeline.getByRole("button", { name: /^conferir.*2ª tentativa · passou/ }).waitFor();
});

test("the person's own subagent can be called until it is switched off", async () => {
  const { page } = workbench;
  const toSubagents = async () => {
    await page.getByRole("button", { name: "Ajustes" }).click();
    await page.getByRole("button", { name: "Subagentes", exact: true }).click();
  };
  // Counting does not wait. The option "performance" shows that the list has been drawn; without
  // that wait, a count of 0 could merely mean that it was too early.
  const offered = async () => {
    await page.getByRole("button", { name: "Voltar para Código" }).click();
    await page.getByRole("textbox", { name: "Mensagem para o agente" }).fill("@a");
    await page.getByRole("option", { name: /^performance/ }).waitFor();
    return page.getByRole("option", { name: /^arquivista/ }).count();
  };
  await toSubagents();
  await page.getByRole("button", { name: "Novo subagente" }).click();
  await page.getByRole("textbox", { name: "Nome" }).waitFor();
  // Typed without a click, so the name field must have taken the focus by itself.
  await page.keyboard.type("Arquivista");
  await page.getByRole("textbox", { name: "Descrição" }).fill("Acha decisões antigas");
  await page.getByRole("textbox", { name: "Instruções" }).fill("Leia as notas.");
  const save = page.getByRole("button", { name: "Salvar" });
  await save.click();
  const problem = page.getByRole("alert").filter({ hasText: "letras minúsculas" });
  // The capital letter is refused. The message must also lie below the top edge of the view; while
  // it is not drawn there is no box, and the poll looks again.
  await expect.poll(async () => (await problem.boundingBox())?.y).toBeGreaterThan(0);
  await page.getByRole("textbox", { name: "Nome" }).fill("arquivista");
  await save.click();
  expect(await offered()).toBe(1);

  await toSubagents();
  await page.getByRole("switch", { name: "arquivista" }).click();
  await page.getByRole("switch", { name: "arquivista", checked: false }).waitFor();
  expect(await offered()).toBe(0);
});
