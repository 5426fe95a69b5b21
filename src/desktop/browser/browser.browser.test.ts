import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "../testing/running-workbench.ts";
import { type Site, serveSite } from "./testing/sites.ts";

let workbench: RunningWorkbench;
let site: Site;

beforeAll(async () => {
  [workbench, site] = await Promise.all([RunningWorkbench.start(), serveSite()]);
});
afterAll(async () => {
  site?.close();
  await workbench?.close();
});

const address = () => workbench.page.getByRole("textbox", { name: "Endereço" });

test("the agent works in a page, and the person takes it over and gives it back", async () => {
  const { page } = workbench;
  await workbench.begin(`visite ${site.origin}/form`);
  await workbench.read('Abri a página "Cadastro"');
  // The panel opens by itself, since the person has to see the page to decide.
  await page.locator(".holder").getByText("O agente pode usar esta página").waitFor();
  expect(`http://${await address().inputValue()}`).toBe(`${site.origin}/form`);
  await workbench.write("preencha Nome com Ana");
  const card = await workbench.card(/Escrever em\s*Nome/);
  await card.getByText("Ana", { exact: true }).waitFor();
  await card.getByRole("button", { name: "Permitir uma vez" }).click();
  await workbench.read("Preenchi Nome");

  await page.getByRole("button", { name: "Assumir" }).click();
  await page.locator(".holder").getByText("Você está no controle").waitFor();
  await workbench.write("olhe a página");
  await workbench.read(/under manual control/);
  await page.getByRole("button", { name: "Devolver ao agente" }).click();
  await workbench.write("olhe a página");
  await workbench.read("Olhei a página");

  // The hidden page is rendered for the agent now, but must not take the focus.
  await page.getByRole("button", { name: "Mais", exact: true }).last().click();
  await page.getByRole("button", { name: /Limpar dados/ }).click();
  for (let press = 0; press < 4; press++) await page.keyboard.press("Tab");
  await page.locator("dialog :focus").waitFor();
  await page.getByRole("button", { name: "Cancelar" }).click();

  const isInWorkbench = () => page.evaluate("document.hasFocus()");
  for (const name of ["form", "login"]) {
    await address().click();
    await page.keyboard.type(`${site.origin}/${name}`);
    await page.keyboard.press("Enter");
    await expect.poll(() => address().inputValue()).toBe(`${site.origin.slice(7)}/${name}`);
    // After opening a page the person continues in it.
    await expect.poll(isInWorkbench).toBe(false);
  }
  await page.locator(".holder").getByText("Você está no controle").waitFor();
  const giveBack = page.getByRole("button", { name: "Devolver ao agente" });
  // With the keyboard into the page above the workbench, and out of it again.
  await giveBack.focus();
  await page.keyboard.press("Tab");
  await expect.poll(isInWorkbench).toBe(false);
  await page.keyboard.press("F6");
  await expect.poll(isInWorkbench).toBe(true);
  await giveBack.click();
});

test("what one types beside a working agent arrives where it was meant", async () => {
  const { page } = workbench;
  await page.getByRole("button", { name: /: Automático/ }).click();
  await page.getByRole("menuitemradio", { name: /Nunca perguntar/ }).click();
  const wishes = Array.from({ length: 12 }, (_, index) => `preencha Nome com ${index}`);
  await workbench.write([`visite ${site.origin}/form`, ...wishes].join(", "));
  await page.locator(".holder").getByText("O agente usa esta página").waitFor();
  // Faster than any person: letters may change their order but must all arrive.
  const text = "abcdefghijklmnopqrstuvwxyz".repeat(8);
  await page.keyboard.type(text);
  const sorted = (letters: string) => [...letters].sort().join("");
  const field = page.getByRole("textbox", { name: "Mensagem para o agente" });
  // The last letters may still be on their way back from the page.
  await expect.poll(async () => sorted(await field.inputValue())).toBe(sorted(text));
  await workbench.read("Preenchi Nome");
});

test("beside an archived session one does not see the pages of another", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+n");
  await page.getByRole("radio", { name: /loja/, checked: true }).waitFor();
  // At a person's speed, since the agent's page is still giving the keyboard back, and returns keys in no fixed order.
  await page.keyboard.type("liste os arquivos", { delay: 40 });
  await page.keyboard.press("Enter");
  await workbench.read(/^Modelo de prática/);
  const titles = await page.evaluate<{ using: string; archived: string }>(`(async () => {
    const { tabs } = await vorq.browser.automationState();
    const { sessions } = await vorq.request("sessions/list", {});
    const using = sessions.find(({ id }) => tabs.some(({ sessionId }) => sessionId === id));
    const archived = sessions.find((session) => session !== using);
    await vorq.request("sessions/setArchived", { sessionId: archived.id, archived: true });
    return { using: using.title, archived: archived.title };
  })()`);
  const show = async (title: string) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type(title, { delay: 40 });
    await page.getByRole("option", { name: title }).first().waitFor();
    await page.keyboard.press("Enter");
  };
  await show(titles.using);
  await page.locator(".holder").waitFor();
  await show(titles.archived);
  await page.locator(".holder").waitFor({ state: "detached" });
  expect(await address().inputValue()).toBe("");
});
