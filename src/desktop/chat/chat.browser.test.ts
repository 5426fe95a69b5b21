/*
 * Uses the workbench as a person would, with the keyboard and the names of buttons, and checks
 * what the page then shows. The tests share one workbench and run in order, so each begins by
 * opening the place it needs. Where an answer must stop, hang or break at a certain point, it is
 * scripted on the gateway beforehand; otherwise the practice model answers, and its text repeats
 * the question or counts the pictures it received.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "../testing/running-workbench.ts";

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
afterAll(() => workbench?.close());

const route = "/responses";
const delta = (text: string) => ({ type: "response.output_text.delta", delta: text });
/**
 * Looks up the page at each call, so it still works after the workbench was opened again. Without
 * exact, a name would also match longer names that contain it.
 */
const button = (name: string): Locator => workbench.page.getByRole("button", { name, exact: true });
const answers = (): Locator => workbench.timeline.locator(".answer");

test("a question is answered, stopped, changed and asked again", async () => {
  const { gateway, page } = workbench;
  await button("Chat").click();
  // The scripted answer never completes, so the stop button stays until the person uses it.
  gateway.play({ route, events: [delta("Primeira metade")], endless: true });
  await page.keyboard.type("Quantos planetas há?");
  // The second click of a double-click must not stop the answer.
  await button("Enviar").dblclick({ delay: 50 });
  await workbench.read("Primeira metade");
  await button("Parar").waitFor();
  await page.keyboard.press("Control+.");
  await button("Parar").waitFor({ state: "detached" });
  // The practice model uses the first words as the name.
  await page.getByRole("heading", { name: "Quantos planetas há?", level: 1 }).waitFor();

  const question = page.locator(".request");
  await question.hover();
  // Nothing is scripted from here on. The practice model quotes the question, which shows what was
  // really sent.
  await button("Tentar novamente").click();
  await workbench.read(/Você escreveu: “Quantos planetas há\?”/);
  await question.hover();
  await question.getByRole("button", { name: "Editar" }).click();
  // The field already holds the old question with the cursor at its end, so the typed words are
  // added to it.
  await page.keyboard.type(" E luas?");
  await page.keyboard.press("Enter");
  await workbench.read(/Você escreveu: “Quantos planetas há\? E luas\?”/);
  // The question was answered three times by now: stopped, repeated and edited. A single answer
  // shows that each one replaced the one before.
  expect(await answers().count()).toBe(1);

  // A killed process can't save anything on its way out, so what appears after the restart was on
  // disk already.
  await workbench.end("SIGKILL");
  await workbench.open();
  await button("Chat").click();
  // The page is taken from the workbench again, because the variable above was read before the
  // restart.
  await workbench.page.getByRole("button", { name: /^Quantos planetas há\?/ }).click();
  await workbench.read(/E luas\?”/);
  expect(await answers().count()).toBe(1);
});

test("a failure is said where it happened, and the question can be asked again", async () => {
  const { gateway, page } = workbench;
  await page.keyboard.press("Control+n");
  // The connection breaks after one piece of text. With text on the page the service doesn't
  // repeat the request by itself, but reports the loss and leaves it to the person.
  gateway.play({ route, events: [delta("Até aqui")], cutAfterEvents: 1 });
  await workbench.write("Conte uma história");
  const problem = page.getByRole("alert").filter({ hasText: "A conexão caiu" });
  await problem.getByRole("button", { name: "Tentar novamente" }).click();
  await workbench.read(/“Conte uma história”/);
  expect(await workbench.timeline.getByText("Até aqui").count()).toBe(0);
  // Asking again would replace the good answer.
  const file = { name: "a.pdf", mimeType: "application/pdf", buffer: Buffer.from("%PDF") };
  await page.locator("input[type=file]").setInputFiles(file);
  const refusal = page.getByRole("alert").filter({ hasText: "Só imagens" });
  await refusal.waitFor();
  expect(await refusal.getByRole("button").count()).toBe(0);
});

test("a picture goes along and comes back", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+n");
  const pixel = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=",
    "base64",
  );
  // As large as pictures that come back apart from the messages.
  const buffer = Buffer.concat([pixel, Buffer.alloc(100_000)]);
  await page.locator("input[type=file]").setInputFiles({ name: "a.png", mimeType: "image/png", buffer });
  await button("Remover Imagem 1").waitFor();
  await workbench.write("O que é isto?");
  // The count comes from the model's side, so the picture has reached the gateway and not just the
  // page.
  await workbench.read(/Imagens recebidas: 1/);
  await workbench.timeline.getByRole("button", { name: "Ampliar Imagem 1" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Salvar…" }).waitFor();
  await page.keyboard.press("Escape");
});

test("what was said on another day is found", async () => {
  const { page, store } = workbench;
  // A day has 86,400,000 ms, so this conversation is 40 days old.
  const createdAt = Date.now() - 40 * 86_400_000;
  const messages = ["Como podar a jabuticabeira?", "Depois da colheita, com a tesoura limpa."];
  const lines = messages.map((content, index) => ({
    type: "message",
    message: { id: `m${index}`, role: index ? "assistant" : "user", content, createdAt },
  }));
  const folder = join(store, "conversations");
  mkdirSync(folder, { recursive: true });
  // The log is written by hand, one JSON object per line, in the order in which the chat would
  // have appended them.
  const log = [{ type: "created", createdAt }, { type: "title", title: "Jardim", at: createdAt }, ...lines];
  writeFileSync(join(folder, "garden.jsonl"), log.map((line) => `${JSON.stringify(line)}\n`).join(""));
  // One conversation for each of the last 120 hours, the oldest 119 hours old. All are newer than
  // the one from 40 days ago, which pushes that one out of the visible beginning of the list.
  for (let hour = 0; hour < 120; hour++) {
    const created = { type: "created", createdAt: Date.now() - hour * 3_600_000 };
    writeFileSync(join(folder, `old-${hour}.jsonl`), `${JSON.stringify(created)}\n`);
  }

  await page.keyboard.press("Control+k");
  // The word occurs only in the answer, neither in the title nor in the question.
  await page.keyboard.type("tesoura");
  await page.getByRole("option", { name: /Jardim.*tesoura limpa/ }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Jardim", level: 1 }).waitFor();
  await workbench.read(messages[0] ?? "");
  // The list shows its beginning only, since thousands of rows would block the window.
  const named = page.getByRole("button", { name: /^Jardim/ });
  expect(await named.count()).toBe(1);
  await page.getByRole("button", { name: /^mais \d+$/ }).click();
  await expect.poll(() => named.count()).toBe(2);
});

test("a session names itself, and hears what one says", async () => {
  const { page } = workbench;
  await button("Código").click();
  // The name that is expected below is the first six words of this request, without the rest.
  await workbench.begin("liste os arquivos desta pasta e depois conte quantos são");
  await page.getByRole("heading", { name: "liste os arquivos desta pasta e", exact: true }).waitFor();

  await page.keyboard.type("Anote:");
  // The second click must not end the recording that the first one began.
  await button("Ditar").dblclick({ delay: 50 });
  const speaking = page.getByRole("region", { name: "Ditar" });
  await speaking.getByText("Ouvindo").waitFor();
  // The bars that show the volume.
  await speaking.locator("i").nth(5).waitFor();
  await page.keyboard.press("Enter");
  const field = page.getByRole("textbox", { name: "Mensagem para o agente" });
  await expect.poll(() => field.inputValue()).toMatch(/^Anote: Texto de prática de uma gravação/);
  await button("Ditar").click();
  await speaking.getByText("Ouvindo").waitFor();
  // Enter has put the recording into the field as text; Escape discards it. The field therefore
  // still ends as the first recording left it.
  await page.keyboard.press("Escape");
  await speaking.waitFor({ state: "detached" });
  expect(await field.inputValue()).toMatch(/KB\.$/);
});
