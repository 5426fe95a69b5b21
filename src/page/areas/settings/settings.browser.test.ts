import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildPage, openPage, startBrowser } from "../../../../scripts/page-browser.mjs";

const folder = mkdtempSync(join(tmpdir(), "page-"));
let browser: Browser;

beforeAll(async () => {
  [browser] = await Promise.all([startBrowser(), buildPage(folder)]);
});
afterAll(async () => {
  await browser?.close();
  rmSync(folder, { recursive: true, force: true });
});

test("a new language and new colours show at once, everywhere", async () => {
  const page = await openPage(browser, folder, "general/general");
  await page.getByRole("radio", { name: "English" }).check({ force: true });
  await page.getByRole("heading", { name: "General" }).waitFor();
  await page.getByRole("button", { name: "Back to Code" }).waitFor();
  expect(await page.locator("html").getAttribute("lang")).toBe("en");
  await page.getByRole("radio", { name: "Dark" }).check({ force: true });
  await expect.poll(() => page.locator("html").getAttribute("data-theme")).toBe("dark");
  await page.context().close();
});

test("a model of one's own is added and kept as it was written", async () => {
  const page = await openPage(browser, folder, "models/providers");
  await page.getByRole("button", { name: "Modelos e provedores" }).click();
  await page.getByRole("button", { name: "Adicionar provedor" }).click();
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("alert").filter({ hasText: "Informe um nome" }).waitFor();
  await page.getByRole("textbox", { name: "Nome", exact: true }).fill("Horta");
  await page.getByRole("textbox", { name: "Endereço" }).fill("http://localhost:9090/v1");
  await page.getByRole("textbox", { name: "Nome no provedor" }).fill("couve-3b");
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByText("couve-3b · http://localhost:9090/v1").waitFor();
  await page.context().close();
});

test("without a credential the page begins with the sign-in, and goes on to work after it", async () => {
  const page = await openPage(browser, folder, "account/signIn");
  await page.getByRole("textbox", { name: "Chave de API" }).fill("wrong");
  await page.getByRole("button", { name: "Usar esta chave" }).click();
  await page.getByRole("alert").filter({ hasText: "Informe uma chave de API válida." }).waitFor();
  await page.getByRole("button", { name: "Entrar com sua conta" }).click();
  await page.getByText("WXYZ-1234").waitFor();
  await page.getByRole("button", { name: "Abrir a página de novo" }).click();
  await page.getByRole("radiogroup", { name: "Onde o agente vai trabalhar?" }).waitFor();
  await page.context().close();
});
