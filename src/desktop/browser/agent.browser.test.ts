import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { DrivenBrowser, type Told, targetOf } from "./testing/driven-browser.ts";
import { type Site, serveSite } from "./testing/sites.ts";

let browser: DrivenBrowser;
let site: Site;

beforeAll(async () => {
  [browser, site] = await Promise.all([DrivenBrowser.start(), serveSite()]);
});
afterAll(async () => {
  site?.close();
  await browser?.close();
});

/** Opens a page and answers functions to act on it. */
async function visit(name: string, origin = site.origin) {
  let seen = await browser.act({ action: "open_tab", url: `${origin}/${name}` });
  const { tabId } = seen;
  const act = async (action: string, args: object = {}): Promise<Told> => {
    seen = await browser.act({ action, tabId, ...args });
    return seen;
  };
  const on = (action: string, element: string, args: object = {}) =>
    act(action, { target: targetOf(seen, element), ...args });
  return { act, on, tabId, seen: () => seen, close: () => browser.act({ action: "close_tab", tabId }) };
}

test("fills in a form, and neither sees nor writes a password", async () => {
  const page = await visit("form");
  expect(page.seen().text).toContain("Nome: Rui");
  expect(JSON.stringify(page.seen())).not.toMatch(/segredo|invisível/);
  await page.on("fill", "Nome", { text: "Ana Praça" });
  await page.on("select_option", "Cor AzulVerdeCinza", { values: ["Verde"] });
  await page.on("fill", "Dia", { text: "2026-12-30" });
  expect(page.seen().text).toContain("Dia: 2026-12-30");
  await expect(page.on("fill", "Dia", { text: "amanhã" })).rejects.toThrow("such as 2026-12-30");
  await expect(page.on("fill", "Preço", { text: "12,5" })).rejects.toThrow("such as 12.5");
  await page.on("set_checked", "Novidades", { checked: true });
  await page.on("set_checked", "Novidades", { checked: true });
  await page.on("click", "Enviar");
  expect(page.seen().title).toBe("Ana Praça,Verde,true");
  await expect(page.on("select_option", "Cor AzulVerdeCinza", { values: ["Cinza"] })).rejects.toThrow(
    "missing, ambiguous or disabled",
  );

  await page.on("click", "Nome");
  await page.act("press_key", { key: "Tab" });
  await expect(page.act("press_key", { key: "x" })).rejects.toThrow("Password entry is not supported");
  await page.on("fill", "Nome", { text: "" });
  expect(page.seen().text).not.toContain("Ana");
  // A link to a place in the same page loads nothing.
  await page.act("navigate", { url: `${page.seen().url}#fim` });
  expect(page.seen().title).toBe("Ana Praça,Verde,true");
  expect((await page.act("read_console")).console).toMatchObject([
    { level: "log", text: 'pronto {"a":1} 7' },
    { level: "error", text: expect.stringContaining("Falhou") },
  ]);
  await page.close();
});

test("uses web components and boxes that a page draws itself, and hears what the page asks", async () => {
  const page = await visit("components");
  expect(page.seen().text).toContain("Na sombra");
  expect(JSON.stringify(page.seen())).not.toContain("segredo");
  await page.on("fill", "Nome", { text: "Ana" });
  await page.on("set_checked", "Aceito", { checked: true });
  await page.on("click", "Salvar");
  expect(page.seen()).toMatchObject({ title: "Ana,true", text: expect.stringContaining("Nome: Ana") });
  await page.on("click", "Mais");
  await page.on("fill", "Nota", { text: "urgente" });
  expect(page.seen().text).toMatch(/urgente\s+Aberto/);
  await page.on("click", "Apagar");
  const dialogs = [{ type: "confirm", text: "Apagar?", accepted: false }];
  expect(page.seen()).toMatchObject({ title: "false", dialogs });
  expect(await page.act("read_page")).not.toHaveProperty("dialogs");
  await page.close();
});

test("its keys reach the page, also those that the workbench takes from a person", async () => {
  const page = await visit("keys");
  for (const key of ["Escape", "Control+k", "a"]) await page.act("press_key", { key });
  expect(page.seen().title).toBe("-Escape-k-a-");
  const press = { action: "press_key", tabId: page.tabId, key: "Enter" };
  expect(await browser.siteOf(press)).toBe(new URL(site.origin).host);
  await page.close();
});

test("clicks what a list with its own scroll bar doesn't show yet, and reads no closed part", async () => {
  const page = await visit("scroller");
  expect(page.seen().text).not.toContain("Anexo");
  await page.on("click", "Fim");
  expect(page.seen().title).toBe("fim");
  await page.on("click", "Mais");
  expect(page.seen().text).toContain("Anexo");
  await page.close();
});

test("refuses what is covered, and to take a picture of what never rests", async () => {
  const shop = await visit("dialog");
  await expect(shop.on("click", "Comprar")).rejects.toThrow("covered by another element");
  await shop.on("click", "Fechar o aviso");
  await shop.on("click", "Comprar");
  expect(shop.seen().title).toBe("comprado");
  await shop.close();

  const moving = await visit("moving");
  await expect(moving.act("screenshot")).rejects.toThrow("Page changed while capturing");
  await moving.close();
});

test("clicks while a clock runs, but not when it would meet something else than was read", async () => {
  const page = await visit("clock");
  await page.act("read_page");
  await pause(50);
  await page.on("click", "Parar");
  expect(page.seen().title).toBe("parado");
  // A screenshot could never be used if every change of the page made it invalid.
  const { screenshot, elements, revision } = await page.act("screenshot");
  const bounds = elements.find(({ name }) => name === "Cancelar")?.bounds;
  if (!screenshot || !bounds) throw new Error("The button is not in sight.");
  const { width, height, scaleX, scaleY } = screenshot;
  const point = { x: (bounds.x + 9) * scaleX, y: (bounds.y + 9) * scaleY };
  await page.act("click", {
    target: { ...point, revision, screenshotWidth: width, screenshotHeight: height },
  });
  expect(page.seen().title).toBe("cancelado");
  const change = browser.newestTab.debugger();
  await change.attach();
  await change.send("Runtime.evaluate", { expression: "order.textContent = 'Pedido 2'" });
  await expect(page.on("click", "Cancelar")).rejects.toThrow("Stale browser reference");
  await page.act("read_page");
  await page.on("click", "Cancelar");
  expect(page.seen().title).toBe("cancelado");
  await page.close();

  // The list reuses its rows: each button stays in place but belongs to another entry.
  const list = await visit("rows");
  const evaluate = browser.newestTab.debugger();
  await evaluate.attach();
  await evaluate.send("Runtime.evaluate", { expression: "draw('Zeca', 'Ana', 'Bia')" });
  await expect(list.on("click", "Apagar")).rejects.toThrow("Stale browser reference");
  await list.close();
});

test("reads and writes in a frame of another site", async () => {
  const page = await visit("frames");
  await vi.waitFor(async () => expect((await page.act("read_page")).text).toMatch(/Fora\s+Cadastro/));
  // The person is told which site gets the text or the click.
  const siteAt = (target: object) => browser.siteOf({ action: "click", tabId: page.tabId, target });
  expect(await siteAt(targetOf(page.seen(), "Nome"))).toBe(new URL(site.otherOrigin).host);
  const { screenshot, revision } = await page.act("screenshot");
  const { width: screenshotWidth = 0, height: screenshotHeight = 0 } = screenshot ?? {};
  const picture = { revision, screenshotWidth, screenshotHeight };
  expect(await siteAt({ ...picture, x: 100, y: 200 })).toBe(new URL(site.otherOrigin).host);
  expect(await siteAt({ ...picture, x: 5, y: 5 })).toBe(new URL(site.origin).host);
  const change = browser.newestTab.debugger();
  await change.attach();
  const evaluate = (expression: string) => change.send("Runtime.evaluate", { expression });
  await evaluate(
    "document.body.append(document.createElement('dialog')); document.querySelector('dialog').showModal()",
  );
  expect(await siteAt({ ...picture, x: 100, y: 200 })).toBe(new URL(site.origin).host);
  await evaluate("document.querySelector('dialog').remove()");
  await page.on("fill", "Nome", { text: "Eva" });
  expect(page.seen().text).toContain("Nome: Eva");
  const press = { action: "press_key", tabId: page.tabId, key: "End" };
  expect(await browser.siteOf(press)).toBe(new URL(site.otherOrigin).host);
  await browser.act(press);
  await evaluate("document.activeElement.blur()");
  await expect(browser.act(press)).rejects.toThrow("another site");
  await page.on("set_checked", "Novidades", { checked: true });
  const checkbox = page.seen().elements.find(({ role }) => role === "checkbox");
  expect(checkbox).toMatchObject({ checked: true, frameId: expect.any(String) });
  await page.close();
});

test("sees the part of a page that it has scrolled to, and clicks by the picture", async () => {
  const page = await visit("long");
  // As before a field is filled.
  await page.act("press_key", { key: "Control+a" });
  await page.act("scroll", { x: 0, y: 5000 });
  const { screenshot } = await page.act("screenshot");
  const button = page.seen().elements[0];
  if (!screenshot || !button) throw new Error("The button is not in sight.");
  const { width, height, scaleX, scaleY } = screenshot;
  expect([width, height]).toEqual([1280, 720]);
  // An empty picture would be much smaller.
  expect(screenshot.base64.length).toBeGreaterThan(12_000);
  const point = { x: (button.bounds.x + 5) * scaleX, y: (button.bounds.y + 5) * scaleY };
  const target = {
    ...point,
    revision: page.seen().revision,
    screenshotWidth: width,
    screenshotHeight: height,
  };
  expect(await browser.nameOf({ action: "click", tabId: page.tabId, target })).toBe("No fundo");
  await page.act("click", { target });
  expect(page.seen().title).toBe("fundo");
  await expect(page.act("click", { target: { ...target, revision: page.seen().revision } })).rejects.toThrow(
    "Capture a fresh screenshot",
  );

  await page.act("resize_viewport", { width: 2400, height: 1500 });
  expect(page.seen()).toMatchObject({ viewport: { width: 2400, height: 1500 } });
  const large = (await page.act("screenshot")).screenshot;
  expect(large).toMatchObject({ width: 1600, height: 1000, cssWidth: 2400 });
  await page.close();
});

test("a page that misbehaves costs its own tab", async () => {
  const calm = await visit("empty");
  // The last address would start the person's mail program.
  const failures = { endless: "ERR_TOO_MANY_REDIRECTS", elsewhere: "invalid-url", post: "invalid-url" };
  for (const [page, reason] of Object.entries(failures)) {
    await expect(visit(page)).rejects.toThrow(`Browser navigation failed: ${reason}`);
  }
  const opener = await visit("windows");
  expect(await opener.on("click", "Abrir")).toMatchObject({ title: "Cadastro" });
  expect(browser.shell.windows()).toHaveLength(1);

  const crashing = await visit("empty");
  await browser.crash();
  await expect(crashing.act("read_page")).rejects.toThrow("not ready for automation");
  expect((await crashing.act("reload")).title).toBe("Vazia");

  const stuck = await visit("hangs");
  const given = new AbortController();
  const click = { action: "click", tabId: stuck.tabId, target: targetOf(stuck.seen(), "Parar tudo") };
  const clicked = browser.act(click, given.signal);
  setTimeout(() => given.abort(), 500);
  await expect(clicked).rejects.toThrow("Its effects may already have occurred");
  expect((await calm.act("read_page")).title).toBe("Vazia");
  expect((await stuck.act("reload")).title).toBe("Parada");
  await stuck.close();
  const { tabs } = await browser.act({ action: "list_tabs" });
  for (const { tabId } of tabs as { tabId: string }[]) await browser.act({ action: "close_tab", tabId });
});

test("what was given up touches nothing afterwards", async () => {
  const page = await visit("counter");
  for (let delay = 0; delay < 50; delay += 5) {
    const given = new AbortController();
    const target = targetOf(page.seen(), "Contar");
    const clicked = browser.act({ action: "click", tabId: page.tabId, target }, given.signal);
    const failed = clicked.then(
      () => false,
      () => true,
    );
    setTimeout(() => given.abort(), delay);
    if (!(await failed)) continue;
    const { title } = await page.act("read_page");
    // Longer than the whole action.
    await pause(100);
    expect((await page.act("read_page")).title).toBe(title);
  }
  await page.close();
});

test("a page that logs and fails in a loop leaves the browser time for the windows", async () => {
  const page = await visit("form");
  const session = browser.newestTab.debugger();
  await session.attach();
  let reports = 0;
  session.onMessage((method) => {
    if (/consoleAPICalled|exceptionThrown/.test(method)) reports++;
  });
  await session.send("Runtime.enable");
  const run = (expression: string) =>
    session.send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
  await run(`for (let line = 0; line < 300; line++) console.log(line); console.error("Falhou")`);
  expect((await page.act("read_console")).console).toContainEqual(
    expect.objectContaining({ level: "error", text: "Falhou" }),
  );
  await run(`
    // A page may try to get at the browser's own functions.
    Object.prototype.get = (method) => method;
    Event.prototype.preventDefault = () => {};
    for (let time = 0; time < 3000; time++) {
      console.log(time);
      reportError(time);
      Promise.reject(time);
    }
    delete Object.prototype.get;
    new Promise((done) => setTimeout(done, 200));
  `);
  expect(reports).toBeGreaterThan(100);
  expect(reports).toBeLessThan(2000);
  expect((await page.act("read_console")).console).not.toHaveLength(0);
  await page.close();
});
