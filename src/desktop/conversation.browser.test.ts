/*
 * Plays whole conversations in a running workbench and compares what the page shows with the files
 * in the project. The tests share one workbench, and their order matters: the last one reopens
 * sessions that earlier ones began. Requests are plain Portuguese sentences to which the agent
 * gives predictable answers, so each step can wait for a known text before the next.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
afterAll(() => workbench?.close());

/**
 * A function, because the project's path is known only once the workbench has started.
 */
const inProject = (name: string) => join(workbench.project, name);

test("a command runs only with consent", async () => {
  await workbench.begin("rode `touch novo.txt`");
  const card = await workbench.card(/Executar este comando em loja/);
  await card.getByText("touch novo.txt").waitFor();
  // The card is still open, so the command must not have left a trace yet.
  expect(existsSync(inProject("novo.txt"))).toBe(false);
  await card.getByRole("button", { name: "Permitir uma vez" }).click();
  await workbench.read(/Rodei touch novo.txt/);
  expect(existsSync(inProject("novo.txt"))).toBe(true);

  await workbench.write("rode `rm novo.txt`");
  await (await workbench.card(/Executar/)).getByRole("button", { name: "Recusar" }).click();
  await workbench.read(/bash: recusado/);
  expect(existsSync(inProject("novo.txt"))).toBe(true);
});

test("a question is answered with the keyboard", async () => {
  await workbench.begin("pergunte");
  await workbench.card(/Qual cor/);
  // The keys go to the page and not to a chosen element, so the first one has to bring the focus
  // to the card. One step down then leads to "Verde".
  for (const key of ["Shift+F6", "ArrowDown", "Enter"]) await workbench.page.keyboard.press(key);
  await workbench.read("Você respondeu: Verde");
});

test("a running command stops when the person says so", async () => {
  await workbench.begin("rode `sleep 2; touch tarde.txt`");
  await workbench.consent();
  await workbench.read("Executando");
  await workbench.page.keyboard.press("Control+.");
  await workbench.read("Interrompida por você");
  // The command would create the file two seconds after its start. Waiting that long after the
  // stop shows that it was really ended and not just hidden.
  await workbench.page.waitForTimeout(2000);
  expect(existsSync(inProject("tarde.txt"))).toBe(false);
});

test("what is written during a run waits for its end, or is delivered at once", async () => {
  const { page } = workbench;
  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
  // Keeps the agent busy until the word is released, so the next message surely arrives during a
  // run.
  await workbench.runUntil("siga");
  await workbench.write("leia preco.txt");
  await page.getByText("Depois:").waitFor();
  workbench.release("siga");
  await workbench.read(/Li preco.txt/);

  await page.getByRole("button", { name: "Ajustes" }).click();
  await page.getByText("Entregar já", { exact: true }).click();
  await page.getByRole("button", { name: "Voltar para Código" }).click();
  await workbench.runUntil("continue");
  await workbench.write("procure por 10");
  // The heading appears before the release: with the changed setting, the message joins the run
  // instead of waiting as "Depois:".
  await page.getByRole("heading", { name: "procure por 10", level: 2 }).waitFor();
  workbench.release("continue");
  await workbench.read(/"10" aparece em 1 linha/);
});

test("files are undone, a request branches, and an earlier one is asked anew", async () => {
  const { page } = workbench;
  const [first, second] = [
    "crie notas.txt com primeira",
    "troque primeira por segunda em notas.txt",
  ] as const;
  const notes = () => readFileSync(inProject("notas.txt"), "utf8");
  const requests = () => workbench.timeline.getByRole("heading", { level: 2 }).allTextContents();
  // Heading and region both bear the request's text, so the action hits that request and not its
  // neighbour.
  const act = async (request: string, name: string) => {
    await page.getByRole("heading", { name: request, level: 2 }).hover();
    await page.getByRole("region", { name: request }).getByRole("button", { name }).click();
  };
  await workbench.begin(first);
  await workbench.read(/Escrevi notas.txt/);
  await workbench.write(second);
  await workbench.read(/Alterei notas.txt/);

  await act(second, "Desfazer alterações");
  const dialog = page.getByRole("dialog");
  await dialog.getByText("notas.txt").waitFor();
  // Opening the dialog changes nothing; the file is restored only after the confirmation.
  expect(notes()).toBe("segunda");
  await dialog.getByRole("button", { name: "Desfazer", exact: true }).click();
  await expect.poll(notes).toBe("primeira");

  await act(second, "Nova sessão a partir daqui");
  await page.getByRole("heading", { name: `${first} (2)`, level: 1 }).waitFor();
  // The branch keeps what came before the chosen request, whose text moves to the message field to
  // be sent again.
  expect(await requests()).toEqual([first]);
  const writing = page.getByRole("textbox", { name: "Mensagem para o agente" });
  expect(await writing.inputValue()).toBe(second);
  // The undo left "primeira" in the file, so the same replacement finds its word again.
  await writing.press("Enter");
  await workbench.read(/Alterei notas.txt/);

  await act(first, "Editar o pedido");
  await page.getByRole("button", { name: "Cancelar" }).press("Enter");
  expect(await requests()).toEqual([first, second]);
  await act(first, "Editar o pedido");
  await page.getByRole("textbox", { name: "Editar o pedido" }).fill("leia notas.txt");
  await page.keyboard.press("Enter");
  // Asking the first request anew removes both from the timeline but leaves the files alone: the
  // file still says "segunda".
  await workbench.read(/Li notas.txt: 1 linha, a primeira é "segunda"/);
  expect(await requests()).toEqual(["leia notas.txt"]);
});

// Needs the sessions of the tests above and can't run alone.
test("whoever quits finds everything again", async () => {
  const read = async (name: string) => {
    const { page, timeline } = workbench;
    await page.getByRole("navigation").getByRole("button", { name }).click();
    await page.getByRole("heading", { name, level: 1 }).waitFor();
    await timeline.getByRole("heading").first().waitFor();
    // The stored time is when the agent got the request, which can be in the minute after it was sent.
    return (await timeline.ariaSnapshot()).replace(/time: .*|\d+ s\b/g, "time");
  };
  // The sessions are read one after another, as they share one page.
  const all = async () => [
    await read("liste os arquivos"),
    await read("pergunte"),
    await read("rode touch novo.txt"),
  ];
  const before = await all();
  await workbench.end();
  await workbench.open();
  expect(await all()).toEqual(before);
});
