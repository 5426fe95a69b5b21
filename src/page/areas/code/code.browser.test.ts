/*
 * Drives the built page in a real browser and checks both what a person sees and what the page
 * sends to its host. Each test opens a page of its own on a named recording, in which the global
 * `vorq` plays the host: `calls` lists the requests, `play.push` and `play.tell` bring events, and
 * some tests replace `request` to change, delay or break an answer. Elements are found by their
 * Portuguese names and roles, so a changed text or label can fail a test. Since the page renders
 * after an event, checks usually wait for an element or poll.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BUILT_PAGE, openPage, startBrowser } from "../../../../scripts/page-browser.mjs";

const folder = BUILT_PAGE;
let browser: Browser;

beforeAll(async () => {
  browser = await startBrowser();
});
// If the browser failed to start, the variable was never assigned; the optional call keeps a
// second error from hiding the first.
afterAll(() => browser?.close());

/** The params of every request of this method that the page has sent. */
const sent = (page: Page, method: string) =>
  page.evaluate<unknown[]>(
    `vorq.calls.filter(({ method }) => method === "${method}").map(({ params }) => params)`,
  );

/** Pastes a file where the keyboard is. */
const paste = (page: Page, name: string) =>
  page.evaluate(`(() => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["x"], "${name}"));
    const paste = new ClipboardEvent("paste", { clipboardData, cancelable: true, bubbles: true });
    document.activeElement.dispatchEvent(paste);
  })()`);

/** The name of the element that has the focus. */
const focused = (page: Page) => page.locator(":focus").getAttribute("aria-label");

test("a session begins with the keyboard alone and shows its answer", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  await page.getByRole("radio", { name: /loja-web/ }).focus();
  // Moves the choice from loja-web to the project above it, which is why the request below names
  // the folder `bancada`.
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Escape");
  expect(await focused(page)).toBe("Mensagem para o agente");

  await page.keyboard.type("Corrija @ata");
  await page.getByRole("option", { name: /atalhos\.ts/ }).waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("agora");
  await page.keyboard.press("Enter");

  await page.getByRole("heading", { name: "Corrigir o atalho" }).waitFor();
  await page.getByText("O atalho está corrigido.").waitFor();
  await page.getByRole("button", { name: "Leu a.ts 3 linhas" }).waitFor();
  // The array must match in length, so exactly one session was started; further params of that
  // request are not compared.
  expect(await sent(page, "agent/start")).toMatchObject([
    { cwd: "/home/ana/projetos/bancada", prompt: "Corrija @src/atalhos.ts agora", permissionMode: "auto" },
  ]);
  expect(await page.getByRole("textbox", { name: "Mensagem para o agente" }).inputValue()).toBe("");
});

test("a subagent that works on after its agent's turn can be stopped like that", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  await page.keyboard.type("Corrija");
  await page.keyboard.press("Enter");
  await page.getByText("O atalho está corrigido.").waitFor();
  // The turn has ended by now. This activity, filed under the new session's id, is all that tells
  // the page of work still going on.
  const state = { state: "running", unseen: false, label: "Subagente trabalhando…", icon: null, summary: "" };
  await page.evaluate(`vorq.play.tell(${JSON.stringify({ kind: "activity", activities: { new: state } })})`);
  await page.getByRole("button", { name: "Parar" }).click();
  await page.keyboard.press("Control+.");
  // Two equal entries: one from the button, one from the chord. Neither may be swallowed because
  // the other came first.
  expect(await sent(page, "agent/cancel")).toEqual([{ sessionId: "new" }, { sessionId: "new" }]);
});

test("a host that names branches without end doesn't hold the page up, and all can be chosen", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  // Only `git/branches` gets a new answer, the rest still reaches the saved function. The list has
  // 1201 names: `main` and 1200 numbered ones.
  await page.evaluate(`{
    const { request } = vorq;
    const branches = ["main", ...Array.from({ length: 1200 }, (_, number) => "b" + number)];
    vorq.request = async (method, params) => method === "git/branches" ? { branches } : request(method, params);
  }`);
  await page.locator("label.place", { hasText: "loja-web" }).click();
  await page.getByRole("button", { name: /^Branch.*main/ }).click();
  const choices = page.getByRole("menuitemradio");
  // The first 1000 are drawn at once; 1201 - 1000 leaves the 201 that the last item offers.
  expect(await choices.count()).toBe(1000);
  await page.getByRole("menuitem", { name: "mais 201" }).click();
  expect(await choices.count()).toBe(1201);
});

test("what is pasted after choosing a project stands in the request", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  const field = page.getByRole("textbox", { name: "Mensagem para o agente" });
  // With a letter that nobody sees and the agent would read.
  await field.fill("Corrija o menu\u{e0041}");
  await field.press("Control+a");
  await field.press("Control+x");
  expect(await field.inputValue()).toBe("");
  // The click takes the focus away from the message. Pasting goes to whatever has the focus, so
  // choosing a project must hand it back.
  await page.locator("label.place", { hasText: "loja-web" }).click();
  await page.keyboard.press("Control+v");
  // The visible words return whole, but the invisible U+E0041 that was filled in is gone.
  await expect.poll(() => field.inputValue()).toBe("Corrija o menu");
});

test("Enter takes the name that was typed, not what the list still shows for its first letters", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  const field = page.getByRole("textbox", { name: "Mensagem para o agente" });
  await field.click();
  await page.keyboard.type("Leia @");
  // Shows that the list is open for the bare `@`, with an entry that the finished name will no
  // longer match.
  await page.getByRole("option", { name: /revisor/ }).waitFor();
  // All within one moment, as when somebody types fast.
  await field.evaluate((element) => {
    // Text and key come in one task, so the page has no chance to draw the shorter list in
    // between. Enter therefore has to look at the text and not at the options on screen.
    document.execCommand("insertText", false, "menu");
    element.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
  });
  // Taking the first option still on display would have put another name here.
  await expect.poll(() => field.inputValue()).toBe("Leia @src/menu.ts ");
});

test("what dictation says covers the console's buttons, not the other way round", async () => {
  const page = await openPage(browser, folder, "code/start");
  await page.getByRole("button", { name: "Ditar", exact: true }).click();
  const speaking = page.getByRole("region", { name: "Ditar" });
  await speaking.getByRole("alert").waitFor();
  // Playwright clicks only when the button itself would receive the pointer. If something of the
  // console lay above it, the click would run into the short timeout.
  await speaking.getByRole("button", { name: "Fechar" }).click({ timeout: 3000 });
  await speaking.waitFor({ state: "detached" });
});

test("a new session shows the branch to which the person has switched in a terminal", async () => {
  const page = await openPage(browser, folder, "code/start");
  const branch = page.getByRole("button", { name: /branch vorq\/atalhos/ });
  await branch.waitFor();
  // The wrapper passes on the real answer and changes just the branch. Nothing is shown until
  // `activated` makes the page ask again, as when a person returns to the window.
  await page.evaluate(`{
    const { request } = vorq;
    vorq.request = async (method, params) => {
      const answer = await request(method, params);
      return method === "git/info" ? { repo: { ...answer.repo, currentBranch: "main" } } : answer;
    };
    vorq.play.tell({ kind: "activated" });
  }`);
  await page.getByRole("button", { name: /branch main/ }).waitFor();
  // Checks that the new name has replaced the old one and doesn't merely stand beside it.
  expect(await branch.count()).toBe(0);
});

test("what was just typed is kept before a chord can close the window", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  await page.getByRole("textbox", { name: "Mensagem para o agente" }).focus();
  await page.keyboard.type("Corrija");
  // Alt is pressed but not released: the chord is only beginning, and the draft has to be stored
  // by then.
  await page.keyboard.down("Alt");
  // Read once, without polling. A draft that is saved a little later would be lost if the window
  // closed now.
  expect(await page.evaluate("JSON.stringify(localStorage)")).toContain("Corrija");
  await page.keyboard.up("Alt");
});

test("consent is given on purpose: a card takes no focus and no click in its first moment", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  expect(await focused(page)).toBe("Mensagem para o agente");
  // Lets the time pass in which the card ignores presses; Enter below would otherwise have no
  // effect.
  await page.waitForTimeout(450);
  // Goes backwards from the message field to the card, on whose first button the arrows then
  // start.
  await page.keyboard.press("Shift+F6");
  for (const key of ["ArrowRight", "ArrowRight"]) await page.keyboard.press(key);
  expect(await page.locator(":focus").textContent()).toBe("Recusar");
  // Two steps back lead to the first button again, so Enter allows once. The walk to "Recusar"
  // must not have answered anything.
  for (const key of ["ArrowLeft", "ArrowLeft", "Enter"]) await page.keyboard.press(key);
  const answered = [{ sessionId: "s1", requestID: "p1", reply: "once" }];
  expect(await sent(page, "permission/reply")).toEqual(answered);

  // A click at the moment when another card takes this one's place must not answer it.
  await page.evaluate(`new Promise((done) => {
    const request = { id: "p2", sessionID: "s1", tool: "bash", title: "", description: "rm -r dist", resources: [], grantKey: "k" };
    vorq.play.push({ kind: "agent-event", key: "s1", event: { type: "permission-asked", request } });
    new MutationObserver(() => {
      const allow = [...document.querySelectorAll("button")].find((button) => button.textContent === "Permitir uma vez");
      allow?.click();
      if (allow) done();
    }).observe(document.body, { childList: true, subtree: true });
  })`);
  // The observer has clicked as soon as the button was in the document, earlier than a person
  // could. Still there is just the first reply, and the keyboard is back in the message field.
  expect(await sent(page, "permission/reply")).toEqual(answered);
  expect(await focused(page)).toBe("Mensagem para o agente");
});

test("a double-click takes back or removes one waiting message, not the one above it too", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  const remove = page.getByRole("button", { name: "Remover", exact: true });
  // The agent is still waiting for approval, so these messages queue up. Each is awaited before
  // the next, which fixes their order.
  for (const text of ["Depois os testes", "E o texto", "E a data"]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
    await page.getByText(text).waitFor();
  }
  // Once the first click has removed the last message, the one above it may slide under the
  // pointer. Of three messages, two must remain after the second click.
  await page.getByRole("button", { name: "Editar", exact: true }).last().dblclick();
  expect(await remove.count()).toBe(2);
  // The same for removing: two messages become one, not none.
  await remove.last().dblclick();
  expect(await remove.count()).toBe(1);
});

test("the card for an edit shows what it would change", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  // Answers the first request, then starts two edits before asking about one of them. The card has
  // to find the right call by itself; the 300 lines make its change long enough to be folded.
  await page.evaluate(`{
    const push = (event) => vorq.play.push({ kind: "agent-event", key: "s1", event });
    const request = { id: "p2", sessionID: "s1", tool: "edit", title: "", description: "ata.md", resources: [], grantKey: "k" };
    push({ type: "permission-resolved", requestID: "p1", reply: "once" });
    const price = { old: "R$ 10", new: "R$ 99\\n".repeat(300) };
    push({ type: "tool-start", callId: "new", name: "edit", args: { path: "ata.md", ...price } });
    push({ type: "tool-start", callId: "other", name: "edit", args: { path: "a.md", old: "Ana", new: "Eva" + "\\u200b".repeat(99_000) } });
    push({ type: "permission-asked", request });
  }`);
  const card = page.getByRole("group", { name: /Alterar/ });
  await card.getByText("R$ 99").first().waitFor();
  // The request describes `ata.md`, so the edit of `a.md`, though started later, must not appear.
  expect(await card.getByText("Eva").count()).toBe(0);
  // The control that unfolds the change stands just before this button in tab order, so one step
  // back and Enter open it.
  await card.getByRole("button", { name: "Permitir uma vez" }).focus();
  for (const key of ["Shift+Tab", "Enter"]) await page.keyboard.press(key);
  await card.getByText(/Mostrar mais/).waitFor({ state: "detached" });
  // Through a link, the card's file has another name than the call's.
  await page.evaluate(`{
    const push = (event) => vorq.play.push({ kind: "agent-event", key: "s1", event });
    const file = { title: "", description: "/dados/a.md", resources: [], call: { callID: "other" } };
    push({ type: "permission-resolved", requestID: "p2", reply: "once" });
    push({ type: "permission-asked", request: { id: "p3", sessionID: "s1", tool: "edit", grantKey: "k", ...file } });
  }`);
  // This request is tied to its call by `callID`. The paths `/dados/a.md` and `a.md` differ, so
  // comparing names would find nothing.
  await card.getByText("Eva").waitFor();
  expect(await card.getByText("R$ 99").count()).toBe(0);
  // The window would stand still while it draws a name for each invisible character.
  expect((await card.innerText()).length).toBeLessThan(200_000);
});

test("code that is copied from a change stands there line by line, without the signs", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  // An empty `old` makes this a pure addition of three lines, the middle one empty.
  await page.evaluate(`{
    const push = (event) => vorq.play.push({ kind: "agent-event", key: "s1", event });
    const request = { id: "p2", sessionID: "s1", tool: "edit", title: "", description: "a.js", resources: [], grantKey: "k" };
    push({ type: "permission-resolved", requestID: "p1", reply: "once" });
    push({ type: "tool-start", callId: "new", name: "edit", args: { path: "a.js", old: "", new: "um\\n\\ndois" } });
    push({ type: "permission-asked", request });
  }`);
  await page
    .getByRole("group", { name: /Alterar/ })
    .getByText("dois")
    .waitFor();
  await page.evaluate(`getSelection().selectAllChildren(document.querySelector(".card .change pre"))`);
  // The empty line has to survive as a break of its own, and no plus signs may come along, or the
  // copied code couldn't be pasted as it is.
  expect(await page.evaluate("String(getSelection())")).toBe("um\n\ndois");
});

test("several questions are answered one by one, with a look at another session, and sent together", async () => {
  const page = await openPage(browser, folder, "code/question");
  const card = page.getByRole("group", { name: /Formato das datas/ });
  // Filling the field also chooses one's own answer, without a press on its radio.
  await card.getByRole("textbox", { name: "Outra resposta" }).fill("ISO");
  // An option that is only tried takes the person's own words away neither here nor in another session.
  await card.getByRole("radio").first().check();
  const rows = page.getByRole("navigation");
  // Leaving the session takes the card away, and coming back builds it anew. What is shown then
  // can only come from what was kept outside of the card.
  await rows.getByRole("button", { name: /Testes da fila/ }).click();
  await rows.getByRole("button", { name: /Migrar o armazenamento/ }).click();
  // Just the radio is pressed, nothing is typed again: the text must have been kept apart from the
  // choice.
  await card.getByRole("radio", { name: "Outra resposta" }).check();
  await card.getByRole("textbox", { name: "Outra resposta" }).focus();
  // The card was mounted anew by the return, so its first moment, in which submitting is ignored,
  // begins again.
  await page.waitForTimeout(450);
  await page.keyboard.press("Enter");
  await page.getByRole("checkbox", { name: "Total" }).check();
  await page.getByRole("checkbox", { name: "Imposto" }).check();
  await page.getByRole("button", { name: "Responder" }).click();
  // One reply carries both answers, in the order of the questions. The option tried in between has
  // left no trace, and "ISO" counts although it was typed before leaving.
  expect(await sent(page, "question/reply")).toEqual([
    { sessionId: "s2", requestID: "q1", answers: [["ISO"], ["Total", "Imposto"]] },
  ]);
});

test("an answer isn't gone when it can't be delivered, nor when its question ends while another one waits", async () => {
  const page = await openPage(browser, folder, "code/question");
  const rows = page.getByRole("navigation");
  // The reply stays pending until `breakLine` is called, so the test can decide where the person
  // is when it fails. Other requests are answered as usual.
  await page.evaluate(`{
    const { request } = vorq;
    const failing = new Promise((_, fail) => { globalThis.breakLine = () => fail(new Error("Sem conexão.")); });
    vorq.request = (method, params) => method === "question/reply" ? failing : request(method, params);
  }`);
  await page.getByRole("textbox", { name: "Outra resposta" }).fill("ISO");
  await page.waitForTimeout(450);
  await page.keyboard.press("Enter");
  await page.getByRole("checkbox", { name: "Total" }).check();
  await page.getByRole("button", { name: "Responder" }).click();
  // The session is left while its reply is under way, so the failure arrives when its card is not
  // on screen.
  await rows.getByRole("button", { name: /Testes da fila/ }).click();
  await page.evaluate("breakLine()");
  await rows.getByRole("button", { name: /Migrar o armazenamento/ }).click();
  // The card must return at the second question with its tick still set, ready to be sent again.
  await page.getByRole("checkbox", { name: "Total", checked: true }).waitFor();

  // The order matters: the second question already waits when the first one ends from outside.
  // Nothing the person wrote was accepted by then.
  await page.evaluate(`
    const push = (event) => vorq.play.push({ kind: "agent-event", key: "s2", event });
    push({ type: "permission-resolved", requestID: "p2", reply: "once" });
    const question = { header: "", question: "E o fuso?", options: [], custom: true };
    push({ type: "question-asked", request: { id: "q2", sessionID: "s2", questions: [question] } });
    push({ type: "question-resolved", requestID: "q1", rejected: true });
  `);
  await page.getByRole("group", { name: "E o fuso?" }).waitFor();
  const field = page.getByRole("textbox", { name: "Mensagem para o agente" });
  // One's own words move to the message field, where they can still be used. The ticked option is
  // not among them, as it was never typed.
  await expect.poll(() => field.inputValue()).toBe("ISO");
});

test("who passes over one of several questions still answers the others", async () => {
  const page = await openPage(browser, folder, "code/question");
  await page.getByRole("button", { name: "Pular" }).waitFor();
  await page.waitForTimeout(450);
  // The second click falls on the same button of the next question. If it counted, both would be
  // skipped and the whole request rejected.
  await page.getByRole("button", { name: "Pular" }).dblclick();
  // With the keyboard alone: the first Enter chooses, the second answers.
  await page.getByRole("checkbox", { name: "Total" }).press("Enter");
  await page.getByRole("checkbox", { name: "Total" }).press("Enter");
  // The skipped question has a note in place of an empty answer, since the agent takes no empty
  // one beside others.
  expect(await sent(page, "question/reply")).toMatchObject([
    { answers: [["Pulei esta pergunta."], ["Total"]] },
  ]);
});

test("what was being written, and where, is there again after a reload", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  await page
    .getByRole("navigation")
    .getByRole("button", { name: /Testes da fila/ })
    .click();
  await page.getByRole("heading", { name: "Testes da fila de entrega" }).waitFor();
  await page.keyboard.type("ainda não enviado");
  // Follows the typing directly, so a draft that waits for a pause before it is saved would have
  // to be written when the page goes away.
  await page.reload();
  await page.getByRole("heading", { name: "Testes da fila de entrega" }).waitFor();
  expect(await page.getByRole("textbox", { name: "Mensagem para o agente" }).inputValue()).toBe(
    "ainda não enviado",
  );
  // Looks at the last report only: what the page names as visible after loading must be the
  // restored session.
  expect((await sent(page, "app/shell/visible")).at(-1)).toEqual({ sessionIds: ["s5"] });
});

test("an earlier request that is written anew stays so elsewhere and after a reload, until one cancels", async () => {
  const page = await openPage(browser, folder, "code/running");
  const rows = page.getByRole("navigation");
  const field = page.getByRole("textbox", { name: "Editar o pedido" });
  const open = () => rows.getByRole("button", { name: /Testes da fila/ }).click();
  await open();
  const strip = page.locator(".request").first();
  // The text before editing is read from the page and not written out here, so the comparisons
  // below don't depend on the recording's wording.
  const before = (await strip.getByRole("heading").textContent()) ?? "";
  await strip.hover();
  await strip.getByRole("button", { name: "Editar o pedido" }).click();
  // The field already has the keyboard and the cursor stands at the end, so the words are added to
  // the old request.
  await page.keyboard.type(" E diga por quê.");
  // Escape only leaves the form. The steps below show that the text has not been given up by it.
  await page.keyboard.press("Escape");
  expect(await focused(page)).toBe("Mensagem para o agente");
  await rows.getByRole("button", { name: /Nova sessão/ }).click();
  // Makes sure that the form is really gone before going back; otherwise the old field could pass
  // for the restored one.
  await field.waitFor({ state: "detached" });
  await open();
  expect(await field.inputValue()).toBe(`${before} E diga por quê.`);
  await page.reload();
  // After a reload the page starts in another session here, so the edited one has to be opened
  // again.
  await open();
  expect(await field.inputValue()).toBe(`${before} E diga por quê.`);
  await page.getByRole("button", { name: "Cancelar" }).click();
  // A second reload shows that cancelling has also cleared what was stored, not just closed the
  // form.
  await page.reload();
  await open();
  await strip.getByRole("heading", { name: before }).waitFor();
  expect(await field.count()).toBe(0);
});

test("the form for an earlier request is in sight although the end of the conversation was", async () => {
  // The low window makes it likely that a form at the top and the end of the conversation don't
  // fit together.
  const page = await openPage(browser, folder, "code/running", { height: 500 });
  const timeline = page.getByRole("region", { name: "Conversa" });
  const strip = page.locator(".request").first();
  await page
    .getByRole("navigation")
    .getByRole("button", { name: /Testes da fila/ })
    .click();
  await strip.hover();
  await strip.getByRole("button", { name: "Editar o pedido" }).click();
  const field = page.getByRole("textbox", { name: "Editar o pedido" });
  await field.waitFor();
  // The conversation scrolls a moment later, if it does.
  await page.waitForTimeout(200);
  // A missing element gives NaN, and every comparison with that fails, so an absent field can't
  // pass as visible.
  const top = async (place: typeof field) => (await place.boundingBox())?.y ?? Number.NaN;
  expect(await top(field)).toBeGreaterThanOrEqual(await top(timeline));
});

test("who wants the files taken back with an edited request is told before it is sent that they can't be", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page
    .getByRole("navigation")
    .getByRole("button", { name: /Testes da fila/ })
    .click();
  const strip = page.locator(".request").first();
  await strip.hover();
  await strip.getByRole("button", { name: "Editar o pedido" }).click();
  await page.getByRole("checkbox", { name: "Desfazer também as alterações nos arquivos" }).check();
  // Nothing has been sent yet: ticking the box alone must bring the explanation.
  await page.getByText("Só é possível desfazer em uma pasta com Git.").waitFor();
});

test("a picture that was forgotten is pasted where the request is written anew", async () => {
  const page = await openPage(browser, folder, "code/attachments/files");
  const strip = page.locator(".request").first();
  await strip.hover();
  await strip.getByRole("button", { name: "Editar o pedido" }).click();
  // `paste` acts on the focused element, so this also relies on the form taking the keyboard when
  // it opens.
  await paste(page, "tela.png");
  await strip.getByText("tela.png", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Enviar de novo" }).click();
  // One request is expected, which lists the new picture after the file that was already attached.
  // `Object` allows reading a field from a value of unknown type.
  await expect
    .poll(async () => (await sent(page, "agent/start")).map((params) => Object(params).prompt))
    .toEqual([expect.stringContaining('vendas.xlsx"\n- /home/ana/.estado/attachments/s/tela.png')]);
});

test("after files were dropped, the keyboard writes the request that they are for", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "paneCount", count: 2 } })`);
  await page.getByRole("region", { name: "Migrar o armazenamento para JSON", exact: true }).waitFor();
  // Puts the keyboard into the search of the first pane, so that it is certainly not in the second
  // console when the files arrive.
  await page.keyboard.press("Control+f");
  await page.evaluate(`(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["x"], "notas.txt"));
    const [, second] = document.querySelectorAll(".pane [data-console]");
    second.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true }));
  })()`);
  await page.keyboard.type("Leia");
  const consoles = page.getByRole("textbox", { name: "Mensagem para o agente" });
  // The text must land beside the dropped file and not in the search or in the first pane's
  // message.
  expect([await consoles.nth(0).inputValue(), await consoles.nth(1).inputValue()]).toEqual(["", "Leia"]);
  // The file is attached under the second session's key, so it can't end up in a request of the
  // first.
  expect(await sent(page, "app/agent/attach")).toMatchObject([{ key: "s2" }]);
});

test("a pasted letter with endless accents doesn't hold the page up", async () => {
  const page = await openPage(browser, folder, "code/attachments/files");
  const field = page.locator("[data-console]");
  // The recording brings a message along, which has to go for the patterns below to match from the
  // start.
  await field.fill("");
  await page.keyboard.insertText(`a${"\u0301".repeat(150_000)} ok`);
  // Of 150,000 accents fewer than twenty remain on the letter, while the words after it are
  // untouched.
  expect(await field.inputValue()).toMatch(/^\S{1,20} ok$/u);
  // Now the accents are few and the lines many. Shortening must apply to the accents alone: all
  // 10,000 lines have to arrive.
  await page.keyboard.insertText(`a${"\u0301".repeat(100)}${"\nlog".repeat(10_000)}`);
  expect(await field.inputValue()).toMatch(/^\S{1,20} oka\S{1,10}(\nlog){10000}$/u);
});

test("a request waits for its files, and stays when one cannot be taken", async () => {
  const page = await openPage(browser, folder, "code/attachments/files");
  const prompts = async () => (await sent(page, "agent/start")).map((params) => Object(params).prompt);
  await page.getByRole("button", { name: "Ampliar Depois.png" }).waitFor();
  await page.keyboard.type("Veja");
  await paste(page, "filme.mp4");
  // Enter comes while the file may still be on its way, so the request has to wait for the
  // outcome.
  await page.keyboard.press("Enter");
  await page.getByRole("alert").filter({ hasText: "filme.mp4: Tipo de arquivo" }).waitFor();
  // The film was refused, so nothing may have been sent. The text "Veja" stays in the field and
  // goes out with the second Enter.
  expect(await prompts()).toEqual([]);
  await paste(page, "tela.png");
  await page.keyboard.press("Enter");
  // The files follow the text under a marker line, each with its path, size and name. The refused
  // film is not listed.
  await expect
    .poll(prompts)
    .toEqual([
      'Veja\n\nVORQ_CODE_ATTACHMENTS_V1\n- /home/ana/.estado/attachments/s/tela.png (160x104) "tela.png"',
    ]);
});

test("whatever the agent says, the page goes on, and what waits for an answer stays in sight", async () => {
  const page = await openPage(browser, folder, "code/running", { width: 940, height: 600 });
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  // Brings a quote nested a thousand levels deep, then a question with very long wording and
  // twenty options. A message after the quote shows that drawing went on.
  await page.evaluate(`
    const push = (event) => vorq.play.push({ kind: "agent-event", key: "s1", event });
    push({ type: "permission-resolved", requestID: "p1", reply: "once" });
    push({ type: "assistant-message", partId: "deep", text: ">".repeat(1000) + " x" });
    push({ type: "assistant-message", partId: "last", text: "Depois disso" });
    const options = Array.from({ length: 20 }, (_, number) => ({ label: "Forma " + number, description: "" }));
    const question = { header: "", question: "Qual destas formas? ".repeat(200), options };
    push({ type: "question-asked", request: { id: "q1", sessionID: "s1", questions: [question] } });
  `);
  await page.getByText("Depois disso").waitFor();
  const console = page.getByRole("textbox", { name: "Mensagem para o agente" });
  const { y = 0, height = 0 } = (await console.boundingBox()) ?? {};
  // The lower edge of the message field has to stay inside a window 600 pixels high.
  expect(y + height).toBeLessThan(600);

  // A small laptop at 150 %, with messages that wait above the console.
  await page.setViewportSize({ width: 853, height: 480 });
  // While a question is open these messages wait, and their rows take further height from the
  // card.
  for (const message of ["E depois isto", "E isto"]) {
    await console.fill(message);
    await console.press("Enter");
  }
  await page.getByText("E isto").waitFor();
  for (const name of ["Pular", "Enviar"]) {
    const button = await page.getByRole("button", { name, exact: true }).boundingBox();
    // A button without a box counts as lying at 480, which is not below 480, so a missing button
    // fails too.
    expect((button?.y ?? 480) + (button?.height ?? 0), name).toBeLessThan(480);
  }
});

test("a failed step opens alone, and a missing connector leads to the connectors, on a remote host to the hosts", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  // Plays a whole turn: a connector that failed, two good steps and a bad one, an answer and the
  // end. Only then are the steps folded together.
  await page.evaluate(`
    const push = (event) => vorq.play.push({ kind: "agent-event", key: "s1", event });
    const use = (callId, name, args, isError) => {
      push({ type: "tool-start", callId, name, args });
      push({ type: "tool-end", callId, name, output: "Saída de " + callId, isError });
    };
    push({ type: "permission-resolved", requestID: "p1", reply: "once" });
    push({ type: "error", message: "Configured MCP tools are unavailable: agenda: timeout" });
    use("r1", "read", { path: "a.ts" }, false);
    use("r2", "read", { path: "b.ts" }, false);
    use("t1", "bash", { command: "npm run verifica" }, true);
    push({ type: "assistant-message", partId: "end", text: "Falhou." });
    push({ type: "done" });
    push({ type: "status", status: "done" });
  `);
  const read = page.getByRole("button", { name: /Leu b.ts/ });
  // The successful steps disappear into their group when the turn is over, the failed one keeps a
  // button of its own.
  await read.waitFor({ state: "detached" });
  const failed = page.getByRole("button", { name: /npm run verifica/ });
  await failed.click();
  await page.getByText("Saída de t1").waitFor();
  // Opening the failed step must not unfold the group along with it.
  expect(await read.count()).toBe(0);
  await page.getByRole("button", { name: "Ver conectores" }).click();
  await page.getByRole("heading", { name: "Conectores" }).waitFor();
  // The agent on a remote host has connectors of its own.
  await page.evaluate(`
    const cwd = "vorq-remote://${"a".repeat(32)}";
    const sessions = [1, 2, 3, 4, 5, 6, 7, 8, 9].map((n) => ({ id: "s" + n, title: "", cwd, updatedAt: n }));
    vorq.play.push({ kind: "sessions-changed", sessions });
  `);
  await page.getByRole("button", { name: "Voltar para Código" }).click();
  // The same notice now offers another way: the sessions were listed again with a remote folder,
  // and the button has to follow from that.
  await page.getByRole("button", { name: "Ver hosts remotos" }).click();
  await page.getByRole("heading", { name: "Hosts remotos" }).waitFor();
});

test("a second approval is told to a screen reader too, though it is for the same command", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  // Empties `told` first, so that the sentence of an earlier round can't satisfy the check. The
  // observer then notes what the live region holds after each change.
  const ask = (id: string, before: string) =>
    page.evaluate(`{
      globalThis.told = "";
      const region = document.querySelector("[aria-live=polite]");
      new MutationObserver(() => { told = region.textContent; }).observe(region, { childList: true, subtree: true, characterData: true });
      const push = (event) => vorq.play.push({ kind: "agent-event", key: "s1", event });
      const request = { id: "${id}", sessionID: "s1", tool: "bash", title: "", description: "npm test", resources: [], grantKey: "k" };
      push({ type: "permission-resolved", requestID: "${before}", reply: "once" });
      push({ type: "permission-asked", request });
    }`);
  // Both rounds ask for the same command under different ids; the second is the one that would go
  // unheard if equal text were left standing.
  for (const [id, before] of [
    ["p2", "p1"],
    ["p3", "p2"],
  ] as const) {
    await ask(id, before);
    // Setting equal text again changes nothing in the document, so the region must be changed on
    // purpose for the sentence to be noticed.
    await expect.poll(() => page.evaluate("told")).toBe("Aguardando sua aprovação: npm test");
  }
});

test("a session that needs the person names its project", async () => {
  const page = await openPage(browser, folder, "code/running");
  // Project and state are one text in the row, so a person sees which project needs them without
  // opening it.
  await page.getByRole("navigation").getByText("bancada · Aguardando sua aprovação").waitFor();
});

test("the last sentence that the agent thinks begins a line, so that its first words are in sight", async () => {
  const page = await openPage(browser, folder, "code/busy");
  // `innerText` contains the breaks of the layout, so the pattern requires the sentence to start
  // after a break and to end the text.
  await expect.poll(() => page.locator(".last-lines p").innerText()).toMatch(/\nNão foi possível medir\.$/);
});

test("a session is found without accents and filed away from its menu", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  await page.getByRole("button", { name: "Buscar e agir" }).click();
  // Typed without the accent that the title has; exactly one session may match.
  await page.keyboard.type("relatorio");
  await expect.poll(() => page.getByRole("option").count()).toBe(1);
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Relatório de vendas em CSV" }).waitFor();
  await page
    .getByRole("navigation")
    .getByRole("button", { name: /Relatório/ })
    .click({ button: "right" });
  // No item is chosen in the page itself; the request follows from the right click.
  await expect.poll(() => sent(page, "sessions/setArchived")).toEqual([{ sessionId: "s9", archived: true }]);
});

test("what stands beside a session opens from the menu and from the palette, wherever one is", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  // The address arrives as an event of its own, tied to the running command by its `callId`.
  await page.evaluate(`
    const push = (event) => vorq.play.push({ kind: "agent-event", key: "s1", event });
    push({ type: "tool-start", callId: "dev", name: "bash", args: { command: "npm run dev" } });
    push({ type: "preview-url", callId: "dev", url: "http://localhost:5173/" });
  `);
  // The address is also shown outside of the step.
  await page.getByRole("link", { name: "http://localhost:5173/" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("quadro");
  await page.keyboard.press("Enter");
  await page.getByRole("complementary", { name: "Quadro" }).waitFor();
  // Leaves the conversation for the settings, so that the next intent arrives where no session is
  // on screen.
  await page.keyboard.press("Control+3");
  await page.getByRole("heading", { name: "Geral" }).waitFor();
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "toggleBrowser" } })`);
  // The browser panel must open although the settings were shown a moment ago.
  await page.getByRole("complementary", { name: "Navegador" }).waitFor();
});

test("conversations stand side by side, and the keyboard goes from one to the next", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "paneCount", count: 2 } })`);
  const second = page.getByRole("region", { name: "Migrar o armazenamento para JSON", exact: true });
  await second.waitFor();
  // Moves on to the next pane; the text typed after it shows which console has received the
  // keyboard.
  await page.keyboard.press("Control+Shift+}");
  await page.keyboard.type("para a segunda");
  const console = second.getByRole("textbox", { name: "Mensagem para o agente" });
  expect(await console.inputValue()).toBe("para a segunda");
  // Both panes count as visible to the host, in the order in which they stand.
  expect((await sent(page, "app/shell/visible")).at(-1)).toEqual({ sessionIds: ["s1", "s2"] });

  // When there is no room for two panes, the one with the focus stays.
  await page.setViewportSize({ width: 940, height: 600 });
  await expect.poll(() => page.getByRole("textbox", { name: "Mensagem para o agente" }).count()).toBe(1);
  // The remaining field contains what was typed in the second pane, which proves that the first
  // was the one to give way.
  expect(await page.getByRole("textbox", { name: "Mensagem para o agente" }).inputValue()).toBe(
    "para a segunda",
  );
  await page.setViewportSize({ width: 1360, height: 900 });
  // The hidden pane was not closed: with enough room it comes back by itself.
  await second.waitFor();
  await page.keyboard.press("Control+Shift+W");
  await expect.poll(() => second.count()).toBe(0);
});

test("the palette and a new session also lead to the pane beside", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "paneCount", count: 2 } })`);
  const writing = page.locator(".pane").nth(1).getByRole("textbox", { name: "Mensagem para o agente" });
  await page.locator(".pane").nth(0).getByRole("textbox", { name: "Mensagem para o agente" }).click();
  await page.keyboard.press("Control+k");
  // This session already stands in the second pane, while the keyboard is in the first. Choosing
  // it should lead there and not open it twice.
  await page.keyboard.type("migrar");
  await page.getByRole("option", { name: /Migrar o armazenamento/ }).waitFor();
  await page.keyboard.press("Enter");
  // Typing before the palette is gone could still go into its search field.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.keyboard.type("para a segunda");
  expect(await writing.inputValue()).toBe("para a segunda");

  await page.keyboard.press("Control+n");
  await page.getByRole("heading", { name: "Onde o agente vai trabalhar?" }).waitFor();
  await page.keyboard.press("Control+Shift+}");
  // The second pane already shows a new session, so the command given in the first pane leads back
  // to it. `writing` is still the field of the second pane.
  await page.keyboard.press("Control+n");
  await page.keyboard.type("para a nova");
  expect(await writing.inputValue()).toBe("para a nova");
});

test("the side panel goes with the session", async () => {
  const page = await openPage(browser, folder, "changes/uncommitted");
  await page.getByRole("heading", { name: "Migrar o armazenamento para JSON" }).waitFor();
  const changed = page.getByRole("tabpanel", { name: "Alterações" }).getByText("notas.md");
  await changed.waitFor();
  await page.getByRole("button", { name: "Medir a leitura" }).click();
  // Waits for the other session first, so that the list is looked for after the switch and not
  // before.
  await page.getByRole("heading", { name: "Medir a leitura" }).waitFor();
  await changed.waitFor();
});

test("a side panel widened on a large screen leaves the conversation its room on a small one", async () => {
  const page = await openPage(browser, folder, "changes/uncommitted");
  const edge = page.getByRole("separator", { name: "Largura do painel lateral" });
  const widthOf = async (role: "main" | "complementary") =>
    (await page.getByRole(role).boundingBox())?.width ?? 0;
  await page.setViewportSize({ width: 2560, height: 1400 });
  await edge.hover();
  await page.mouse.down();
  // From a right edge at 2560, dragging to 1300 leaves the panel about 1260 pixels, hence the
  // limit of 1200.
  await page.mouse.move(1300, 700, { steps: 3 });
  await page.mouse.up();
  await expect.poll(() => widthOf("complementary")).toBeGreaterThan(1200);
  await page.setViewportSize({ width: 1280, height: 700 });
  // The chosen width no longer fits, so the panel is cut back until the conversation has its
  // minimum of 360.
  await expect.poll(() => widthOf("main")).toBe(360);
  // One press moves the edge by 16 pixels from where it is now, 360 to 376. Counting from the
  // stored width of over 1200 would show no change.
  await edge.press("ArrowRight");
  await expect.poll(() => widthOf("main")).toBe(376);
});

test("Escape in one conversation closes no search in the one beside it", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "paneCount", count: 2 } })`);
  await page.getByRole("region", { name: "Migrar o armazenamento para JSON", exact: true }).waitFor();
  await page.keyboard.press("Control+f");
  await page.keyboard.press("Control+Shift+}");
  await page.keyboard.press("Control+f");
  // Both panes now have a search open, and the keyboard is in the second one.
  await expect.poll(() => page.locator("[data-find]").count()).toBe(2);
  await page.keyboard.press("Escape");
  await expect.poll(() => page.locator("[data-find]").count()).toBe(1);
});

test("a press in the other pane counts although the side panel comes back with it", async () => {
  const page = await openPage(browser, folder, "changes/uncommitted");
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "paneCount", count: 2 } })`);
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "toggleBrowser" } })`);
  await page.getByRole("complementary", { name: "Navegador" }).waitFor();
  // Puts a new session into the focused pane; the other pane still has its own session, with which
  // the side panel returns.
  await page.keyboard.press("Control+n");
  // Selects the pane without `aria-current`, so the locator follows the focus and doesn't name a
  // fixed place.
  const other = page.locator(".pane:not([aria-current])");
  await other.getByRole("button", { name: "Fechar o painel" }).hover();
  await page.mouse.down();
  // Gives the page time to react to the press alone. If the panel moves the button away meanwhile,
  // the release comes down elsewhere, and the browser makes no click of it.
  await page.waitForTimeout(100);
  await page.mouse.up();
  await expect.poll(() => other.count()).toBe(0);
  await page.getByRole("heading", { name: "Onde o agente vai trabalhar?" }).waitFor();
});

test("a push never comes under the pointer that has just committed", async () => {
  const page = await openPage(browser, folder, "changes/uncommitted");
  const push = page.getByRole("button", { name: "Fazer push" });
  const all = page.getByRole("checkbox", { name: "Incluir todos" });
  await all.check();
  // With all files included the button names their number and is wider than with the bare word.
  await page.getByRole("button", { name: /^Commit de/ }).waitFor();
  const before = await push.boundingBox();
  // After a commit the button has a shorter text too.
  await all.uncheck();
  await page.getByRole("button", { name: "Commit", exact: true }).waitFor();
  // Compares the whole box, so neither place nor size may depend on the text beside it.
  expect(await push.boundingBox()).toEqual(before);
});

test("the file on which the person comments stays open when the agent changes another", async () => {
  const page = await openPage(browser, folder, "changes/uncommitted");
  await page.locator("[data-line]").first().press("Enter");
  const comment = page.getByRole("textbox", { name: "Comentário" });
  await comment.pressSequentially("uma");
  // Plays an agent that has changed a further file. A copy of the first change is put in front as
  // `a.ts`, the place where a page that opens the first file would jump. The other snapshot value
  // marks the state as new, and the focus event makes the page look again.
  await page.evaluate(`{
    const { app, request } = vorq;
    const withNew = (answer) => ({ ...answer, files: ["a.ts", ...(answer.files ?? [])] });
    vorq.request = async (method, params) => {
      const answer = await request(method, params);
      return method === "checkpoint/changed" ? withNew(answer) : answer;
    };
    vorq.app = async (method, params) => {
      const answer = await app(method, params);
      const { changes: [first, ...others] = [] } = answer;
      const changes = [{ ...first, path: "a.ts" }, first, ...others];
      return method === "app/git/inspect" ? { ...answer, snapshot: "1", changes } : answer;
    };
    window.dispatchEvent(new Event("focus"));
  }`);
  await page.getByRole("checkbox", { name: /a\.ts$/ }).waitFor();
  // Typed without a new click: the same comment must still be open and must still have the
  // keyboard.
  await page.keyboard.type(" palavra");
  expect(await comment.inputValue()).toBe("uma palavra");
});

test("of a review's comments the person sees all that the agent would get", async () => {
  const page = await openPage(browser, folder, "changes/reviewed");
  await page.getByText("(Apague o arquivo antes)").waitFor();
});

test("a message that is written for the person takes no word of theirs away for good", async () => {
  const page = await openPage(browser, folder, "changes/uncommitted");
  const message = page.getByRole("textbox", { name: "Mensagem do commit" });
  await message.fill("");
  // Single key presses, so the browser has a history of its own that undo can go back through.
  await message.pressSequentially("my own words");
  await page.getByRole("button", { name: "Escrever a mensagem" }).click();
  await expect.poll(() => message.inputValue()).toBe("refactor(state): store records as JSON");
  // Assigning a new value from a script usually breaks the browser's undo; the written message has
  // to be entered in a way that keeps it.
  await message.press("Control+z");
  expect(await message.inputValue()).toBe("my own words");
});

test("the sidebar comes back whatever took its place, and its button covers no title", async () => {
  const page = await openPage(browser, folder, "changes/uncommitted");
  const title = page.getByRole("heading", { name: "Migrar o armazenamento para JSON" });
  await page.setViewportSize({ width: 940, height: 600 });
  const sidebar = page.getByRole("navigation", { name: "Navegação principal" });
  await sidebar.waitFor({ state: "hidden" });
  // In a narrow window the sidebar is hidden at first. The chord brings it back, and the second
  // one hides it again, so that the button appears.
  await page.keyboard.press("Control+b");
  await sidebar.waitFor();
  await page.keyboard.press("Control+b");
  const button = await page.getByRole("button", { name: "Mostrar a barra lateral" }).boundingBox();
  const text = await title.boundingBox();
  // The title has to begin at or after the button's right edge.
  expect(text?.x).toBeGreaterThanOrEqual((button?.x ?? 0) + (button?.width ?? 0));
});

test("the list of sessions follows to the one that was searched for", async () => {
  const page = await openPage(browser, folder, "code/running");
  // So low that the row searched for lies below the visible part of the list.
  await page.setViewportSize({ width: 1200, height: 420 });
  await page.keyboard.press("Control+k");
  await page.keyboard.type("relatório de vendas");
  await page.getByRole("option", { name: /Relatório de vendas/ }).waitFor();
  await page.keyboard.press("Enter");
  const row = page.getByRole("navigation").locator(".list [aria-current]");
  const list = await page.getByRole("navigation").locator(".list").boundingBox();
  // Compares the upper edge of the row with the lower edge of the list; being present in the
  // document isn't enough.
  await expect
    .poll(async () => ((await row.boundingBox())?.y ?? 0) < (list?.y ?? 0) + (list?.height ?? 0))
    .toBe(true);
});

test("that a session waits is told wherever its row is out of sight", async () => {
  const page = await openPage(browser, folder, "code/running");
  const told = page.getByText("Uma sessão aguarda você");
  const row = page.getByRole("navigation").getByText("Aguardando sua aprovação");
  await row.waitFor();
  expect(await told.count()).toBe(0);
  await page.getByRole("button", { name: "Chat", exact: true }).click();
  // Asks only that the text is in the document, so it may be meant for screen readers alone.
  await told.waitFor({ state: "attached" });
  await page.getByRole("button", { name: "Ajustes" }).click();
  // The notice is part of the button's name here, since the settings show no list of sessions.
  await page.getByRole("button", { name: /Voltar para Chat Uma sessão aguarda você/ }).click();
  await page.getByRole("button", { name: /Código/ }).click();
  await row.waitFor();
  expect(await told.count()).toBe(0);
  await page.getByRole("button", { name: /Nova sessão/ }).click();
  // The row still exists as such, but with the sidebar hidden nobody sees it, so the notice must
  // return.
  await page.keyboard.press("Control+b");
  await told.waitFor({ state: "attached" });
});

test("a search finds what is there before the host has sent the outputs of old steps, and then those too", async () => {
  const page = await openPage(browser, folder, "code/timeline/late");
  await page.getByRole("region", { name: "Conversa" }).getByText("loja.txt").waitFor();
  await page.keyboard.press("Control+f");
  await page.keyboard.type("preço");
  await page.getByText("1 de 1").waitFor();
  // Releases the outputs that the recording has held back. The search is already open and has to
  // count again by itself.
  await page.evaluate("sendOutputs()");
  await page.getByText("1 de 2").waitFor();
  await page.keyboard.press("Enter");
  const found = () => page.evaluate<string>(`String([...(CSS.highlights.get("found-place") ?? [])][0])`);
  // The match in the late output is written with a separate cedilla, while the search was typed
  // with one character. The marked range keeps the form of the text.
  await expect.poll(found).toBe("preço".normalize("NFD"));
});

test("a search marks no word that only arises from two items of a list", async () => {
  const page = await openPage(browser, folder, "code/timeline/wordy");
  await page.getByRole("heading", { name: "O que mudou" }).last().waitFor();
  await page.keyboard.press("Control+f");
  await page.keyboard.insertText("eventos");
  // The counter comes from the search and the size below from what is marked. Both must agree, so
  // a word joined from the end of one item and the start of the next is in neither.
  await page.getByText("6 de 6").waitFor();
  await expect.poll(() => page.evaluate(`CSS.highlights.get("found")?.size`)).toBe(6);
});

test("the beginning of a long conversation is shown before all that follows is rendered", async () => {
  const page = await openPage(browser, folder, "code/timeline/long");
  await page.getByText("no turno 499").waitFor();
  // Starts without `await`, so it already looks at each frame when the search jumps to the first
  // request. It notes how many turns exist at the moment that one appears.
  const renderedFirst = page.evaluate<number>(`new Promise((done) => {
    const look = () => {
      if (document.querySelector('[data-turn="0"]')) done(document.querySelectorAll(".turn").length);
      else requestAnimationFrame(look);
    };
    look();
  })`);
  await page.keyboard.press("Control+f");
  await page.keyboard.insertText("Pedido 0:");
  // Far fewer than the 500 turns may be drawn by then, or the person would have waited for all of
  // them.
  expect(await renderedFirst).toBeLessThan(100);
  const rendered = () =>
    page.evaluate(`[...document.querySelectorAll("[data-turn]")].map(({ dataset }) => Number(dataset.turn))`);
  // In the end the turns from 0 to 499 are there, each once and in order.
  await expect.poll(rendered).toEqual(Array.from({ length: 500 }, (_, index) => index));
});

test("a search in a long conversation gives the browser no places to keep up to date", async () => {
  const page = await openPage(browser, folder, "code/timeline/long");
  await page.getByText("no turno 499").waitFor();
  await page.keyboard.press("Control+f");
  await page.keyboard.insertText("o");
  const marked = (kind: string) =>
    page.evaluate<number>(
      `[...(CSS.highlights.get("found") ?? [])].filter((place) => place instanceof ${kind}).length`,
    );
  // `AbstractRange` is the base of live and static ranges, so this proves that there are marks at
  // all. Without it, the zero below would also hold for an empty search.
  await expect.poll(() => marked("AbstractRange")).toBeGreaterThan(100);
  // With thousands of live ranges, the window stands still whenever old turns are removed.
  expect(await marked("Range")).toBe(0);
});

test("another session does not lose the reading place, not even far up in a long one", async () => {
  const page = await openPage(browser, folder, "code/timeline/long");
  const timeline = page.getByRole("region", { name: "Conversa" });
  await timeline.waitFor();
  /** The visible request and its position. */
  const place = () =>
    page.evaluate<[string, number]>(`(() => {
      const turns = [...document.querySelectorAll("[data-turn]")];
      const read = turns.find((turn) => turn.getBoundingClientRect().bottom > 100);
      return [read.dataset.turn, read.getBoundingClientRect().top];
    })()`);
  await timeline.hover();
  await page.mouse.wheel(0, -1500);
  await page.getByRole("button", { name: "Ir para o fim" }).waitFor();
  // The page goes on scrolling for a moment after the wheel.
  let before = await place();
  const isStill = async () => {
    const last = before;
    before = await place();
    // The pairs are new arrays each time, so they are compared as text. Two equal readings in a
    // row mean that scrolling has ended.
    return String(last) === String(before);
  };
  await expect.poll(isStill).toBe(true);
  await page.keyboard.press("Control+n");
  await page.getByRole("heading", { name: "Nova sessão" }).waitFor();
  await page.keyboard.press("Control+[");
  await timeline.waitFor();
  // The turn must be the same one. For the position, a precision of -1 allows a difference of less
  // than 5 pixels.
  await expect.poll(place).toEqual([before[0], expect.closeTo(before[1], -1)]);
});

test("what one selects or reads further up stays in place while the agent works, and when it is done", async () => {
  const page = await openPage(browser, folder, "code/running");
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  const push = (events: string) =>
    page.evaluate(`for (const event of ${events}) vorq.play.push({ kind: "agent-event", key: "s1", event })`);
  // Adds finished steps with the numbers from `from` up to, but not including, `to`; `read(0, 40)`
  // ends with `39.ts`.
  const read = (from: number, to: number) =>
    push(`Array.from({ length: ${to - from} }, (_, n) => [
      { type: "tool-start", callId: "r" + (${from} + n), name: "read", args: { path: ${from} + n + ".ts" } },
      { type: "tool-end", callId: "r" + (${from} + n), output: "", isError: false },
    ]).flat()`);
  const toEnd = page.getByRole("button", { name: "Ir para o fim" });
  await read(0, 40);
  await page.getByText("39.ts").waitFor();
  // Selecting text must stop the view from following. The button to the end, used two lines below,
  // appears only when new steps have come in underneath.
  await page.evaluate(`getSelection().selectAllChildren(document.querySelector("[data-turn] h2"))`);
  await read(40, 50);
  await toEnd.click();
  await toEnd.waitFor({ state: "detached" });
  await read(50, 60);
  await page.getByText("59.ts").waitFor();
  // After going to the end the view follows again, so the ten new steps bring no button.
  expect(await toEnd.count()).toBe(0);

  await page.locator("[data-turn] h2").last().hover();
  // The button is held down while steps arrive, as at the beginning of a selection, but nothing
  // gets selected.
  await page.mouse.down();
  await read(60, 70);
  await page.getByText("69.ts").waitFor();
  await page.mouse.up();
  const leftBelow = `(({ scrollHeight, scrollTop, clientHeight }) =>
    scrollHeight - scrollTop - clientHeight)(document.querySelector(".timeline"))`;
  // Once it is released, the view must have caught up. Scroll positions can be fractions, so less
  // than a pixel counts as the end.
  await expect.poll(() => page.evaluate(leftBelow)).toBeLessThan(1);

  await page.mouse.wheel(0, -400);
  await toEnd.waitFor();
  // The end of the turn would normally fold the steps, and with them the one being read.
  await push(`[{ type: "status", status: "done" }, { type: "done" }]`);
  await page.getByRole("button", { name: "Parar" }).waitFor({ state: "detached" });
  const isRead = () => page.getByText("20.ts").isVisible();
  expect(await isRead()).toBe(true);
  await page.keyboard.press("Control+n");
  await page.getByRole("heading", { name: "Nova sessão" }).waitFor();
  await page.keyboard.press("Control+[");
  // Going away and back builds the conversation anew; the steps must be as open as they were, and
  // at the same place.
  await expect.poll(isRead).toBe(true);
});

test("who selects everything to copy it gets the whole conversation", async () => {
  const page = await openPage(browser, folder, "code/timeline/long");
  await page.getByRole("region", { name: "Conversa" }).click();
  await page.keyboard.press("Control+a");
  // The recording opens at its end with turn 499, yet the selection has to begin with the very
  // first request. Turns not drawn so far must therefore be there as soon as everything is
  // selected.
  expect(await page.evaluate("String(document.getSelection())")).toMatch(/^Pedido 0: /);
});

test("the keyboard comes into the conversation where one reads, not where it was last time", async () => {
  const page = await openPage(browser, folder, "code/timeline/long");
  const toEnd = page.getByRole("button", { name: "Ir para o fim" });
  await page.getByRole("region", { name: "Conversa" }).getByRole("heading").last().waitFor();
  await page.getByRole("textbox", { name: "Mensagem para o agente" }).focus();
  await page.keyboard.press("Shift+F6");
  // Leaves the first stop far above as the last one that had the focus.
  await page.keyboard.press("Home");
  await toEnd.click();
  await toEnd.waitFor({ state: "detached" });
  // Hands the keyboard back to the console, so that the next chord enters the conversation afresh.
  await page.keyboard.press("Escape");
  const below = () =>
    page
      .getByRole("region", { name: "Conversa" })
      .evaluate((region) => Math.round(region.scrollHeight - region.scrollTop - region.clientHeight));
  await expect.poll(below).toBe(0);
  await page.keyboard.press("Shift+F6");
  expect(await page.locator(":focus").evaluate((stop) => stop.closest(".timeline") !== null)).toBe(true);
  // Entering may not scroll: had the old stop at the top been focused, the distance to the end
  // would be large.
  expect(await below()).toBe(0);
});

test("a change written below a plan goes with the request to carry it out", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  await page.getByRole("button", { name: /^Modo/ }).click();
  await page.getByRole("menuitemradio", { name: /Planejar/ }).click();
  await page.keyboard.type("Planeje");
  await page.keyboard.press("Enter");
  const implement = page.getByRole("button", { name: "Implementar o plano" });
  await implement.waitFor();
  // Typed into the message field, not sent: the button below has to take it along.
  await page.keyboard.type("sem o passo 2");
  await implement.click();
  // Index 1, because the first request was the one for the plan. The note follows the fixed
  // sentence after an empty line, and the mode changes from planning to building.
  await expect
    .poll(async () => (await sent(page, "agent/start"))[1])
    .toMatchObject({
      prompt: "Implemente o plano.\n\nsem o passo 2",
      mode: "build",
      intent: "implement-plan",
    });
  expect(await page.getByRole("textbox", { name: "Mensagem para o agente" }).inputValue()).toBe("");
});

test("Enter sends after a choice, ends a renaming once, and a number behind # stays a number", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  await page.getByRole("button", { name: /^Modo/ }).click();
  await page.getByRole("menuitemradio", { name: /Planejar/ }).click();
  await page.keyboard.type("um plano para o #1");
  await page.getByRole("option").first().waitFor();
  // The list for `#` is open, but what was typed is already a complete number. Enter has to send
  // it and may not put in the first option.
  await page.keyboard.press("Enter");
  await expect
    .poll(() => sent(page, "agent/start"))
    .toMatchObject([{ prompt: "um plano para o #1", mode: "plan" }]);

  const rows = page.getByRole("navigation");
  await rows.getByRole("button", { name: /Testes da fila/ }).click();
  await page.getByRole("heading", { name: "Testes da fila de entrega" }).getByRole("button").click();
  await page.keyboard.type("Outro nome");
  await page.keyboard.press("Enter");
  await page.keyboard.type("leia tudo");
  await page.keyboard.press("Enter");
  // Enter closes the field, which then also loses the focus. Only one of the two may send the
  // name.
  expect(await sent(page, "app/sessions/rename")).toEqual([{ sessionId: "s5", name: "Outro nome" }]);
  // The words typed after the renaming went to the message, so they make the second request.
  await expect.poll(async () => (await sent(page, "agent/start")).length).toBe(2);
});

test("a line that the agent breaks in a table's cell is broken", async () => {
  const page = await openPage(browser, folder, "code/busy");
  const cell = page.getByRole("cell", { name: "maiúsculas" });
  // `innerText` gives a drawn break as a newline, so a tag shown as plain text or dropped would
  // both fail.
  await expect.poll(() => cell.innerText()).toBe("maiúsculas\ne minúsculas");
});

test("in a low window nothing moves when the console gets the keyboard or loses it", async () => {
  const page = await openPage(browser, folder, "code/running", { width: 940, height: 600 });
  const allow = page.getByRole("button", { name: "Permitir uma vez" });
  // Measured while the console has the keyboard, as it does after opening; the second measurement
  // is taken without it.
  const focusedY = (await allow.boundingBox())?.y;
  await page.getByRole("textbox", { name: "Mensagem para o agente" }).blur();
  expect((await allow.boundingBox())?.y).toBe(focusedY);
});

test("in a low window the request scrolls away, so that there is room for its answer", async () => {
  const page = await openPage(browser, folder, "code/running", { width: 853, height: 480 });
  await page.getByRole("button", { name: "Permitir uma vez" }).waitFor();
  const request = page.locator(".request").last();
  // A negative position means that the request begins above the window and has made room.
  await expect.poll(async () => (await request.boundingBox())?.y).toBeLessThan(0);
});

test.each(["code/timeline/wordy", "chat/pasted"])(
  "a request of many lines leaves its short answer in sight: %s",
  async (recording) => {
    const page = await openPage(browser, folder, recording);
    const isSeen = () =>
      page.getByText("Li as linhas.").evaluate((answer) => {
        // To the top, where the request stays.
        answer.scrollIntoView();
        // Asks the browser what is drawn at the beginning of the answer. A request that stays at
        // the top and covers it would be found instead, although the answer itself lies within the
        // window.
        const { x, y, height } = answer.getBoundingClientRect();
        return answer.contains(document.elementFromPoint(x + 5, y + height / 2));
      });
    await expect.poll(isSeen).toBe(true);
  },
);

test("a letter is drawn with few accents, wherever it comes from, since thousands would freeze the window", async () => {
  const page = await openPage(browser, folder, "code/timeline/accented");
  const conversation = page.getByRole("region", { name: "Conversa" });
  // Gives the length of each run of combining marks, so one number stands for one decorated
  // letter.
  const accents = async () =>
    (await conversation.textContent())?.match(/\p{M}+/gu)?.map(({ length }) => length);
  // In the request, twice for the command, in its output, the edit and the answer.
  await expect.poll(accents).toEqual(Array(6).fill(10));

  // The button need not be in plain view without a pointer over the request; `force` skips that
  // check.
  await page.getByRole("button", { name: "Editar o pedido" }).first().click({ force: true });
  const field = page.getByRole("textbox", { name: "Editar o pedido" });
  // The form gets the shortened text too, since a field with thousands of marks would be as slow
  // to draw.
  expect((await field.inputValue()).match(/\p{M}+/gu)?.map(({ length }) => length)).toEqual([10]);
});

test("what is found in the folded part of a request comes into sight", async () => {
  const page = await openPage(browser, folder, "code/timeline/wordy");
  // Starts from a later turn, so that the match has to be scrolled to as well as unfolded.
  await page.getByRole("heading", { name: "O que mudou" }).nth(3).scrollIntoViewIfNeeded();
  await page.keyboard.press("Control+f");
  await page.keyboard.type("Pedido 1, linha 6");
  const isSeen = () =>
    page.evaluate(() => {
      const [place] = (CSS.highlights.get("found-place") ?? []) as Iterable<Range>;
      // A range in a folded part has no useful position on screen, so the check looks at what is
      // really drawn there.
      const { x = 0, y = 0, height = 0 } = place?.getBoundingClientRect() ?? {};
      return document.elementFromPoint(x + 5, y + height / 2)?.closest(".request") !== null;
    });
  await expect.poll(isSeen).toBe(true);
});

test("a marked request is gone to at its beginning, not where its answer ends", async () => {
  const page = await openPage(browser, folder, "code/timeline/wordy");
  await page.getByRole("heading", { name: "O que mudou" }).last().waitFor();
  await page.getByRole("button", { name: "Mais", exact: true }).click();
  const turn = page.locator('[data-turn="1"]');
  const top = async () => (await turn.boundingBox())?.y;
  // The upper edge of the turn has to meet that of the conversation; at the end of its answer it
  // would lie further up.
  await expect.poll(top).toBe((await page.getByRole("region", { name: "Conversa" }).boundingBox())?.y);
});

test("F2 renames the open session from where one writes, and another one from its row", async () => {
  const page = await openPage(browser, folder, "code/firstTurn");
  const rows = page.getByRole("navigation");
  await rows.getByRole("button", { name: /Testes da fila/ }).click();
  await page.getByRole("heading", { name: "Testes da fila de entrega" }).waitFor();
  await page.keyboard.press("F2");
  await page.keyboard.type("Outro nome");
  await page.keyboard.press("Enter");
  // `press` puts the focus on the row without clicking it, so the other session is renamed while
  // it is not opened.
  await rows.getByRole("button", { name: /Migrar/ }).press("F2");
  await page.keyboard.type("Mais um");
  await page.keyboard.press("Enter");
  // Order and number of the calls count: each Enter sends one name, first for the open session,
  // then for the row.
  expect(await sent(page, "app/sessions/rename")).toMatchObject([
    { sessionId: "s5", name: "Outro nome" },
    { name: "Mais um" },
  ]);
});

test("Enter in an empty name gives a session its automatic title back; leaving the field changes nothing", async () => {
  const page = await openPage(browser, folder, "code/timeline/wordy");
  const rename = page.getByRole("button", { name: "Renomear" }).or(page.getByTitle("Renomear")).first();
  const field = page.getByRole("textbox", { name: "Nome da sessão" });
  // Tab and Enter both close the field with an empty name, but only Enter means it.
  for (const key of ["Tab", "Enter"]) {
    await rename.click();
    await field.fill("");
    await field.press(key);
    await field.waitFor({ state: "detached" });
  }
  // A single call from the two rounds: the one for Enter, in which the empty name asks for the
  // automatic title.
  expect(await sent(page, "app/sessions/rename")).toMatchObject([{ name: "" }]);
});
