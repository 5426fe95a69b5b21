import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BUILT_PAGE, openPage, startBrowser } from "../../../../scripts/page-browser.mjs";

const folder = BUILT_PAGE;
let browser: Browser;

beforeAll(async () => {
  browser = await startBrowser();
});
afterAll(() => browser?.close());

test("sign-ins come only after a clear question, and a failure is told in one sentence", async () => {
  const page = await openPage(browser, folder, "browser/mac");
  await page.getByRole("button", { name: "Mais", exact: true }).last().click();
  await page.getByRole("button", { name: "Importar acessos do Google Chrome…" }).click();
  await page.getByText("O agente também passa a usá-los").waitFor();
  await page.getByRole("radio", { name: /Pessoal/ }).check();
  await page.getByRole("button", { name: "Importar", exact: true }).click();
  await page.getByRole("alert").filter({ hasText: "O Chrome está aberto." }).waitFor();
  await page.getByRole("button", { name: "Cancelar" }).click();
  await page.getByRole("button", { name: /^entregas\.example\/tabela/ }).waitFor();
});

test("a page makes room for what opens over it, and comes back", async () => {
  const page = await openPage(browser, folder, "browser/atWork");
  const isVisible = () => page.evaluate("vorq.browser.isVisible");
  await page.getByText("O agente usa esta página · clicando").waitFor();
  expect(await isVisible()).toBe(true);
  await page.keyboard.press("Control+k");
  await expect.poll(isVisible).toBe(false);
  await page.keyboard.press("Escape");
  await expect.poll(isVisible).toBe(true);
  await page.getByRole("button", { name: "Assumir" }).click();
  await page.locator(".holder").getByText("Você está no controle").waitFor();
});

test("what one types on when a page has left doesn't get into the request", async () => {
  const page = await openPage(browser, folder, "browser/atWork");
  const field = page.getByRole("textbox", { name: "Mensagem para o agente" });
  await field.focus();
  await page.getByText("O agente usa esta página · clicando").waitFor();
  const press = `(key, ctrlKey) => !document.activeElement.dispatchEvent(
    new KeyboardEvent("keydown", { key, ctrlKey, bubbles: true, cancelable: true }),
  )`;
  // Within one moment, as when somebody types fast.
  const areTaken = await page.evaluate(`(async () => {
    const isTaken = ${press};
    vorq.browser.showState({ ...(await vorq.browser.getState()), ready: false, loading: true, hadKeyboard: true });
    while (document.activeElement.matches("textarea")) await new Promise(requestAnimationFrame);
    return [isTaken("s", false), isTaken("c", true)];
  })()`);
  // Shortcuts go on working, such as the one that stops the agent.
  expect(areTaken).toEqual([true, false]);
  // Nor after a pause, as long as the next page is awaited.
  await page.waitForTimeout(1100);
  await page.keyboard.type("s");
  expect(await field.inputValue()).toBe("");
});

test("what one types on when a field of the panel has gone doesn't get into the request", async () => {
  const page = await openPage(browser, folder, "browser/atWork");
  await page.getByRole("textbox", { name: "Endereço" }).focus();
  // Within one moment, as when somebody types fast.
  const taken = await page.evaluate(`(() => {
    const type = (key) => {
      const press = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
      return !document.activeElement.dispatchEvent(press);
    };
    const before = type("a");
    document.activeElement.remove();
    return [before, type("b"), type("Enter")];
  })()`);
  expect(taken).toEqual([false, true, true]);
});

test("the agent's board doesn't take the place of a panel in which the person writes", async () => {
  const page = await openPage(browser, folder, "browser/atWork");
  const address = page.getByRole("textbox", { name: "Endereço" });
  const draw = () =>
    page.evaluate(`vorq.play.tell({ kind: "whiteboard-changed", sessionId: "s1", revision: 1 })`);
  await address.focus();
  await draw();
  await page.keyboard.type("loja");
  expect(await address.inputValue()).toBe("loja");
  await page.getByRole("textbox", { name: "Mensagem para o agente" }).focus();
  await draw();
  await address.waitFor({ state: "detached" });
});

test("when no page can be opened any more, those of other sessions can be closed", async () => {
  const page = await openPage(browser, folder, "browser/full");
  await page.getByRole("button", { name: /^Tabela 12 \S/ }).waitFor();
  await page.getByRole("button", { name: "Fechar Tabela 3" }).click();
  await page.getByText("Nenhuma página aberta").waitFor();
});
