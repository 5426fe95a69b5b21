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
  await page.getByRole("textbox", { name: "URL base" }).fill("http://localhost:9090/v1");
  await page.getByRole("textbox", { name: "ID do modelo" }).fill("couve-3b");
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

test("a shortcut becomes another one, unless that is taken", async () => {
  const page = await openPage(browser, folder, "general/general");
  await page.getByRole("button", { name: "Atalhos" }).click();
  const press = async (chord: string) => {
    await page.getByRole("button", { name: /: mudar o atalho de “Voltar”/ }).click();
    await page.keyboard.press(chord);
  };
  await press("Control+b");
  await page.getByText("Ctrl B já é o atalho de “Mostrar ou esconder a barra lateral”.").waitFor();
  expect(await page.getByRole("navigation").isVisible()).toBe(true);
  await page.keyboard.press("Escape");
  await press("Control+Shift+y");
  await page.getByRole("button", { name: "Ctrl ⇧ Y: mudar o atalho de “Voltar”" }).waitFor();
  await page.keyboard.press("Control+Shift+y");
  await page.getByRole("heading", { name: "Geral", level: 1 }).waitFor();
  await page.context().close();
});

test("a preference of the project is written, changed and taken away", async () => {
  const page = await openPage(browser, folder, "memory/memory");
  await page.getByRole("button", { name: "Memória do projeto" }).click();
  await page.getByRole("textbox", { name: "Preferência nova" }).fill("Prefira tabelas.");
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("button", { name: "Editar: Prefira tabelas." }).click();
  await page.getByRole("textbox", { name: "Editar" }).fill("Prefira listas.");
  await page.getByRole("listitem").getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("button", { name: "Excluir: Prefira listas." }).click();
  await expect.poll(() => page.getByText("Prefira listas.").count()).toBe(0);
  await page.context().close();
});

test("a recorded run shows what took the time", async () => {
  const page = await openPage(browser, folder, "traces/traces");
  await page.getByRole("button", { name: "Rastros de execução" }).click();
  await page.getByRole("button", { name: "Frete some com um item só" }).first().click();
  await page.getByText("Modelo 1 min 41 s").waitFor();
  await page.getByRole("button", { name: /^Comando 58 s/ }).click();
  await page.getByText("carrinho com um item e cupom").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Execuções gravadas" }).waitFor();
  await page.context().close();
});
