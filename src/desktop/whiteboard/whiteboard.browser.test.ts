/*
 * Plays one conversation in the running workbench, in which agent and person change the same board
 * and the workbench is then closed and opened again. Saved notes, the agent's drawing and a note
 * still being written must all come back. The steps build on each other, so their order matters.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "../testing/running-workbench.ts";

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
// If the start failed, there is nothing to close.
afterAll(() => workbench?.close());

test("agent and person draw on one board in turn", async () => {
  const { page } = workbench;
  const board = page.getByRole("complementary", { name: "Quadro" });
  await workbench.begin("desenhe Carrinho -> Total");
  // The board opens by itself.
  await board.getByText("Total", { exact: true }).waitFor();

  await board.getByRole("button", { name: "Escrever uma nota" }).click();
  // Text pasted from a document, with an invisible character.
  await page.keyboard.insertText("Falta o \f**frete**.");
  await board.getByRole("button", { name: "Salvar" }).click();
  await board.getByText("Falta o frete.").waitFor();

  await page.getByRole("textbox", { name: "Mensagem para o agente" }).click();
  await workbench.write("desenhe Carrinho -> Frete -> Total");
  await board.getByText("Frete", { exact: true }).waitFor();
  expect(await board.getByText("Falta o frete.").count()).toBe(1);

  await board.getByRole("button", { name: "Escrever uma nota" }).click();
  await page.keyboard.insertText("E o cupom?");
  // This note is never saved by button; closing before its draft is kept could lose it.
  await expect.poll(() => workbench.kept()).toContain("E o cupom?");
  await workbench.end();
  await workbench.open();
  const again = workbench.page.getByRole("complementary", { name: "Quadro" });
  await again.getByText("Falta o frete.").waitFor();
  await again.getByText("Frete", { exact: true }).waitFor();
  expect(await again.getByRole("textbox").inputValue()).toBe("E o cupom?");
});
