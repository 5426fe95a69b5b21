/*
 * Breaks a running workbench in several ways, by reloads, crashes and kills, and checks that
 * messages, cards and drafts survive and that the page can't get out of its bounds. All tests
 * share one workbench, so each one leaves its sessions and settings to the next. After a strike
 * the old page is of no use: `drive` has to connect again, and `workbench.page` has to be read
 * anew.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench, untilReleased } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
afterAll(() => workbench?.close());

/**
 * Sent through a session of the browser, not of the page, so that the whole browser goes down.
 */
const killBrowser = async (page: Page) =>
  (await page.context().browser()?.newBrowserCDPSession())?.send("Browser.crash");

/**
 * The strike isn't awaited, because a call into a killed process may never settle; the pause gives
 * it time to take effect.
 */
async function suffer(strike: (page: Page) => Promise<unknown>): Promise<void> {
  // The call fails, since its page or process is killed.
  strike(workbench.page).catch(() => {});
  await pause(200);
}

test.each([
  ["a reload", (page: Page) => page.evaluate("location.reload()")],
  ["a crashed page", async (page: Page) => (await page.context().newCDPSession(page)).send("Page.crash")],
  ["a killed browser", killBrowser],
])("%s in mid-turn loses no message and no card", async (name, strike) => {
  // The rows share a workbench, so each needs a name of its own, such as "a-crashed-page"; it also
  // finds the session's button in the sidebar afterwards.
  const run = name.replaceAll(" ", "-");
  const comeBack = async () => {
    await workbench.drive();
    await workbench.page.getByRole("navigation").getByRole("button", { name: run }).click();
  };
  await workbench.begin(`${untilReleased(run)}, depois pergunte`);
  await workbench.card(/Executar/);
  // The first strike falls while the card waits for consent, the second while the command runs.
  await suffer(strike);
  await comeBack();
  await workbench.consent();
  await workbench.read("Executando");
  await suffer(strike);
  // Released before the test connects again, so the end of the command and the question after it
  // must reach a page that comes later.
  workbench.release(run);
  await comeBack();
  const question = await workbench.card(/Qual cor/);
  await question.getByText("Verde").click();
  await question.getByRole("button", { name: "Responder" }).click();
  await workbench.read(/Rodei until/);
  await workbench.read(/Você respondeu: Verde/);
});

test("a page reaches the listed methods and nothing else", async () => {
  const { page, gateway } = workbench;
  // Two calls go the right way, and the next two ask the same methods through the wrong function.
  // `toString` is a name that every plain object inherits, so a careless lookup would find it. The
  // last one tries to reach the gateway without the bridge.
  const outcomes = await page.evaluate(`Promise.all([
    vorq.request("sessions/list"),
    vorq.app("app/settings/get"),
    vorq.request("app/settings/get"),
    vorq.app("sessions/list"),
    vorq.request("toString"),
    fetch("${gateway.origin}"),
  ].map((asked) => asked.then(() => "answered", ({ message }) => message)))`);
  expect(outcomes).toEqual([
    "answered",
    "answered",
    "Invalid request.",
    "Invalid request.",
    "Invalid request.",
    "Failed to fetch",
  ]);
  // The four names must be unknown to the page's own scripts; the set reduces four equal answers
  // to one.
  const insides = await page.evaluate("[typeof port, typeof toHost, typeof process, typeof require]");
  expect(new Set(insides as string[])).toEqual(new Set(["undefined"]));
});

test("nothing takes the workbench's place in its window", async () => {
  const { page, gateway } = workbench;
  const address = page.url();
  const elsewhere = `${gateway.origin}/elsewhere`;
  // The unsent text is a witness: it must still be in the field after all the attempts.
  await page.keyboard.type("ainda aqui");
  for (const attempt of [
    `location.href = "${elsewhere}"`,
    `open("${elsewhere}", "_top")`,
    `open("file:///etc/hostname")`,
    `document.body.append(Object.assign(document.createElement("iframe"), { src: "${elsewhere}" }))`,
  ]) {
    await page.evaluate(attempt);
    await pause(100);
  }
  expect(page.url()).toBe(address);
  expect(await page.getByRole("textbox", { name: "Mensagem para o agente" }).inputValue()).toBe("ainda aqui");
  // An address can be asked for without the page changing, as by the frame, so the gateway's own
  // list is checked too.
  expect(gateway.requests.filter(({ path }) => path === "/elsewhere")).toEqual([]);
});

test("after a killed host finished messages are there, what was on its way too, and nothing looks as if it ran", async () => {
  // Connect a new test driver: the earlier one still waits for addresses that were blocked for the page.
  await workbench.drive();
  const { page } = workbench;
  await page.getByRole("button", { name: "Ajustes" }).click();
  await page.getByText("Entregar já", { exact: true }).click();
  await page.getByRole("button", { name: "Voltar para Código" }).click();
  await workbench.begin("leia preco.txt");
  await workbench.read(/Li preco.txt/);
  // Nothing releases this run, so its command is still going when the host is killed.
  await workbench.runUntil("nunca");
  // The agent gets to it only after the command.
  await workbench.write("e conte as linhas");
  await page.getByRole("heading", { name: "e conte as linhas", level: 2 }).waitFor();
  // SIGKILL can't be caught, so the host has no last chance to save: what shows up later was
  // written before.
  await workbench.end("SIGKILL");
  await workbench.open();
  const sidebar = workbench.page.getByRole("navigation");
  await sidebar.getByRole("button", { name: "leia preco.txt" }).click();
  await workbench.read(/Li preco.txt/);
  // The command's step says so, and the request.
  await workbench.timeline.getByText("Interrompido", { exact: true }).waitFor();
  // The message that the agent never got to returns to the text field instead of being sent.
  const written = workbench.page.getByRole("textbox", { name: "Mensagem para o agente" });
  await expect.poll(() => written.inputValue()).toBe("e conte as linhas");
  expect(await sidebar.getByRole("heading").allTextContents()).toEqual(["loja"]);
  expect(await workbench.page.getByRole("button", { name: "Parar" }).count()).toBe(0);
});

test("what was being written is there after a killed browser", async () => {
  await workbench.page.keyboard.press("Control+n");
  for (const text of ["uma ideia", " que cresce", " e ainda não foi enviada"]) {
    await workbench.page.keyboard.type(text);
    // Each piece must be stored before the next is typed; otherwise the kill could come before the
    // last one is kept.
    await expect.poll(() => workbench.kept()).toContain(text);
  }
  await suffer(killBrowser);
  await workbench.drive();
  const written = workbench.page.getByRole("textbox", { name: "Mensagem para o agente" });
  await expect.poll(() => written.inputValue()).toBe("uma ideia que cresce e ainda não foi enviada");
});
