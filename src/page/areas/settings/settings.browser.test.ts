/*
 * Drives the settings and the pages around them in a real browser, by the roles and names of their
 * elements. All tests share one browser, but each opens its own page in a named state such as
 * "general/general", so what one test writes is not there for the next. Where a test needs the
 * other side of the page, it evaluates code there: `vorq.play.tell` hands the page a message, and
 * `vorq.calls` lists the requests that it has made. Waiting is done with `waitFor` and
 * `expect.poll`, because the page changes some time after a click.
 */
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BUILT_PAGE, openPage, startBrowser } from "../../../../scripts/page-browser.mjs";

/** No sign-in is in progress. */
const AT_REST = {
  ...{ signingIn: false, userCode: "", verificationUrl: "" },
  ...{ error: null, errorKind: null, revision: 0 },
};
const folder = BUILT_PAGE;
let browser: Browser;

beforeAll(async () => {
  browser = await startBrowser();
});
// The browser is undefined if starting it failed; then there is nothing to close, and the first
// error stays the one that is reported.
afterAll(() => browser?.close());

// The page begins in Portuguese. The English heading and button have to appear without a reload,
// in the page and in its sidebar alike.
test("a new language and new colours show at once, everywhere", async () => {
  const page = await openPage(browser, folder, "general/general");
  // With `force`, Playwright skips its check that the element itself would receive the click,
  // which fails for an input that something else covers.
  await page.getByRole("radio", { name: "English" }).check({ force: true });
  await page.getByRole("heading", { name: "General" }).waitFor();
  await page.getByRole("button", { name: "Back to Code" }).waitFor();
  expect(await page.locator("html").getAttribute("lang")).toBe("en");
  await page.getByRole("radio", { name: "Dark" }).check({ force: true });
  await expect.poll(() => page.locator("html").getAttribute("data-theme")).toBe("dark");
});

test("the keyboard comes back to the console, from the settings and after an action of the palette", async () => {
  const page = await openPage(browser, folder, "general/general");
  // A string is evaluated as an expression inside the page, so `document` is the page's and not
  // the test's.
  const isWriting = () => page.evaluate("document.activeElement.matches('[data-console]')");
  await page.getByRole("button", { name: "Modelos e provedores" }).click();
  await page.getByRole("button", { name: "Adicionar provedor" }).click();
  await page.getByRole("textbox", { name: "Nome", exact: true }).fill("Horta");
  // This Escape must not close the form that has just been filled in: the next line still needs
  // its button. Only the Escape after "Cancelar" leads out of the settings.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Cancelar" }).click();
  await page.keyboard.press("Escape");
  await expect.poll(isWriting).toBe(true);
  await page.keyboard.press("Control+k");
  // The text goes to whatever has the focus, so this also shows that the palette takes the
  // keyboard when it opens.
  await page.keyboard.type("tema");
  await page.keyboard.press("Enter");
  await expect.poll(isWriting).toBe(true);
});

test("the entry to which one has gone in the palette stays chosen while sessions change places", async () => {
  const page = await openPage(browser, folder, "palette/palette");
  const chosen = page.getByRole("option", { selected: true });
  await chosen.getByText("Carrinho").waitFor();
  // Only the number of names counts, one press for each; they show the way from "Carrinho" over
  // "Relatório" to "fevereiro".
  for (const _ of ["Relatório", "fevereiro"]) await page.keyboard.press("ArrowDown");
  await chosen.getByText("fevereiro").waitFor();
  // Fetches the sessions, then tells the page the same snapshot with their order turned round. A
  // choice kept as a position, here the third, would now be on another session.
  await page.evaluate(`vorq.request("app/shell/sessions", {}).then(({ snapshot }) => {
    const sessions = snapshot.sessions.toReversed();
    vorq.play.tell({ kind: "sessions", snapshot: { ...snapshot, sessions } });
  })`);
  // The new order must be drawn before the choice is checked; on the old order the check would
  // pass without showing anything.
  await page.getByRole("option").first().getByText("fevereiro").waitFor();
  expect(await chosen.textContent()).toContain("fevereiro");
});

test("a page chosen in the palette has its entry in view, with the keyboard", async () => {
  const page = await openPage(browser, folder, "general/general");
  // A window this low leaves little room for the list of pages, so that the entry may have to be
  // scrolled into view.
  await page.setViewportSize({ width: 1000, height: 400 });
  await page.getByRole("button", { name: "Atalhos", exact: true }).focus();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("conectores");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Conectores" }).waitFor();
  // Matches only if the entry of the open page is also the focused element.
  const entry = page.locator(".settings-pages [aria-current]:focus");
  const { y = 400, height = 0 } = (await entry.boundingBox()) ?? {};
  // The lower edge of the entry has to lie within the window: one that begins at 350 and is 32
  // high ends at 382, which is within 400.
  expect(y + height).toBeLessThanOrEqual(400);
});

// A press on the entry of the page that is already open closes the form and shows the page's list
// again. The unsaved name is still in the form when it is opened once more.
test("the entry of the open page leads back to its beginning, and what was written there stays", async () => {
  const page = await openPage(browser, folder, "connectors/states");
  await page.getByRole("button", { name: "Adicionar conector" }).click();
  await page.getByRole("button", { name: "Por endereço ou comando" }).click();
  await page.getByRole("textbox", { name: "Nome" }).fill("horta");
  // Looked for in the navigation only, since the press has to come from the sidebar.
  await page.getByRole("navigation").getByRole("button", { name: "Conectores" }).click();
  await page.getByRole("heading", { name: "Conectores", exact: true }).waitFor();
  await page.getByRole("button", { name: "Adicionar conector" }).click();
  await page.getByRole("button", { name: "Por endereço ou comando" }).click();
  expect(await page.getByRole("textbox", { name: "Nome" }).inputValue()).toBe("horta");
});

test("what has the keyboard may go away: it goes on at the next thing, or back to the console", async () => {
  const page = await openPage(browser, folder, "memory/memory");
  // Names the focused element by its label, or by its text if it has no label.
  const focused = () =>
    page.evaluate(
      "document.activeElement.ariaLabel ?? document.activeElement.textContent",
    ) as Promise<string>;
  await page.getByRole("button", { name: "Memória do projeto" }).click();
  const first = page.getByRole("button", { name: /^Excluir: / }).first();
  // Read before the deletion: afterwards the second entry has moved up, and `nth(1)` would mean a
  // different one.
  const second = await page
    .getByRole("button", { name: /^Editar: / })
    .nth(1)
    .getAttribute("aria-label");
  await first.focus();
  await page.keyboard.press("Enter");
  // The focused button went away with its entry. The focus has to land on the edit button of the
  // entry that followed, not on the document's body.
  await expect.poll(focused).toBe(second);

  // The second case: closing the side panel removes the button that was pressed, and the keyboard
  // goes to the console.
  const session = await openPage(browser, folder, "browser/atWork");
  await session.getByRole("button", { name: "Fechar o painel lateral" }).focus();
  await session.keyboard.press("Enter");
  await expect.poll(() => session.evaluate("document.activeElement.matches('[data-console]')")).toBe(true);
});

test("a model of one's own is added and kept as it was written", async () => {
  const page = await openPage(browser, folder, "models/providers");
  await page.getByRole("button", { name: "Modelos e provedores" }).click();
  await page.getByRole("button", { name: "Adicionar provedor" }).click();
  // Saving the empty form has to be refused with a message, and the form has to stay open for the
  // lines below.
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("alert").filter({ hasText: "Informe um nome" }).waitFor();
  await page.getByRole("textbox", { name: "Nome", exact: true }).fill("Horta");
  await page.getByRole("textbox", { name: "URL base" }).fill("http://localhost:9090/v1");
  await page.getByRole("textbox", { name: "ID do modelo" }).fill("couve-3b");
  const context = page.getByRole("textbox", { name: "Contexto, em tokens" });
  await context.fill("200.000");
  // The dots that group the digits are dropped while writing: "200.000" becomes "200000".
  expect(await context.inputValue()).toBe("200000");
  // Matched by its beginning, because the name of this button goes on with the chosen levels, as
  // in "Raciocínio: alto" below.
  await page.getByRole("button", { name: /^Raciocínio/ }).click();
  await page.getByRole("checkbox", { name: "Alto", exact: true }).check();
  // Closes the choice of levels, not the form, which is saved next.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByText("couve-3b · http://localhost:9090/v1").waitFor();
  // The provider just added is the last in the list. Opening it again shows that the level was
  // saved too, not merely displayed.
  await page.getByRole("main").getByRole("button", { name: "Editar" }).last().click();
  await page.getByRole("button", { name: "Raciocínio: alto" }).waitFor();
});

test("a provider that was changed in another window isn't saved over it unasked, also after a look there", async () => {
  const page = await openPage(browser, folder, "models/changedElsewhere");
  await page.getByRole("main").getByRole("button", { name: "Editar" }).click();
  await page.getByRole("textbox", { name: "Nome", exact: true }).fill("Horta");
  // `isChanged` is a variable of the opened page that stands for the change made elsewhere. The
  // "activated" message is the look at the other window and back; it must not make the page take
  // the newer state as seen and skip the warning.
  await page.evaluate(`isChanged = true; vorq.play.tell({ kind: "activated" })`);
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("alert").filter({ hasText: "outra janela" }).waitFor();
  // The first save only warned. Saving again after the warning is the consent, and the name
  // written here is kept.
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByText("Horta").waitFor();
});

// The same rule as for providers, here without an "activated" message: the first save warns and
// the second one goes through.
test("a connector that was changed in another window isn't saved over it unasked", async () => {
  const page = await openPage(browser, folder, "connectors/states");
  await page.getByRole("button", { name: "Configurar" }).click();
  await page.getByRole("textbox", { name: "Endereço" }).fill("https://medidas.example/novo");
  await page.evaluate("isChanged = true");
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("alert").filter({ hasText: "outra janela" }).waitFor();
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("heading", { name: "Conectores", exact: true }).waitFor();
});

test("new sessions go back to the account's model when that of one's own is deleted", async () => {
  const page = await openPage(browser, folder, "models/providers");
  await page.getByRole("button", { name: "Modelos e provedores" }).click();
  // Makes sure that the model to be deleted is really the one in use; otherwise the test would
  // show nothing.
  await page.getByText("Em uso nas novas sessões").waitFor();
  await page.getByRole("button", { name: "Excluir…" }).click();
  // The button in the list only opens the dialog. The deletion is confirmed by the button inside
  // it.
  await page.getByRole("dialog").getByRole("button", { name: "Excluir" }).click();
  await page.getByRole("button", { name: "Voltar para Código" }).click();
  await page.getByRole("button", { name: "Modelo padrão" }).waitFor();
});

// Goes through both ways in: a key that is refused with a message, then the sign-in with a code.
// The question where the agent shall work shows that the page has moved on by itself.
test("without a credential the page begins with the sign-in, and goes on to work after it", async () => {
  const page = await openPage(browser, folder, "account/signIn");
  await page.getByRole("textbox", { name: "Chave de API" }).fill("wrong");
  await page.getByRole("button", { name: "Usar esta chave" }).click();
  await page.getByRole("alert").filter({ hasText: "Informe uma chave de API válida." }).waitFor();
  await page.getByRole("button", { name: "Entrar com sua conta" }).click();
  await page.getByText("WXYZ-1234").waitFor();
  await page.getByRole("button", { name: "Abrir a página de novo" }).click();
  await page.getByRole("radiogroup", { name: "Onde o agente vai trabalhar?" }).waitFor();
});

test("a test of the connection and a key are for the server whose address stands there, saved or not", async () => {
  const page = await openPage(browser, folder, "account/signIn");
  // The address is only written, never saved. Both requests must carry it all the same, or the key
  // would go to a different server than the one shown.
  await page.getByRole("textbox", { name: "URL base" }).fill("https://other.example/llm");
  await page.getByRole("button", { name: "Testar" }).click();
  await page.getByRole("textbox", { name: "Chave de API" }).fill("key");
  await page.getByRole("button", { name: "Usar esta chave" }).click();
  // Picks the parameters of the two kinds of requests by the end of their method names. `toEqual`
  // then asks for exactly these two, in this order.
  const asked = () =>
    page.evaluate(
      `vorq.calls.filter(({ method }) => /test$|useApiKey$/.test(method)).map(({ params }) => params)`,
    );
  await expect
    .poll(asked)
    .toEqual([
      { baseUrl: "https://other.example/llm" },
      { apiKey: "key", baseUrl: "https://other.example/llm" },
    ]);
});

test("signing out by the menu takes no API key away without a question", async () => {
  const page = await openPage(browser, folder, "account/withApiKey");
  // Plays the menu's command. There is a key but no session here, so `signOut` in area.ts opens
  // the account page instead of sending the request.
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "signOut" } })`);
  await page.getByRole("button", { name: "Remover a chave" }).waitFor();
  await page.getByRole("button", { name: "Entrar com sua conta" }).waitFor();
  // Checked only after the page has reacted. Earlier, the answer would be false simply because
  // nothing had happened yet.
  expect(await page.evaluate(`vorq.calls.some(({ method }) => method === "app/auth/signOut")`)).toBe(false);
});

test("a refused sign-in says so, also to whoever works on with an API key", async () => {
  const page = await openPage(browser, folder, "account/withApiKey");
  await page.evaluate(`vorq.play.tell({ kind: "intent", intent: { kind: "signOut" } })`);
  const refused = { error: "A solicitação foi negada.", errorKind: "denied" };
  // `JSON.stringify` turns the message into source text for the evaluated string. `refused` is
  // spread last, so its error replaces the null of `AT_REST`.
  await page.evaluate(
    `vorq.play.tell(${JSON.stringify({ kind: "auth", state: { ...AT_REST, ...refused } })})`,
  );
  await page.getByRole("alert").filter({ hasText: refused.error }).waitFor();
});

test("a shortcut becomes another one, unless that is taken", async () => {
  const page = await openPage(browser, folder, "general/general");
  await page.getByRole("button", { name: "Atalhos" }).click();
  // The click starts the recording and the chord ends it. The name of the button begins with the
  // current chord, which changes during the test, so only the rest of it is matched.
  const press = async (chord: string) => {
    await page.getByRole("button", { name: /: mudar o atalho de “Voltar”/ }).click();
    await page.keyboard.press(chord);
  };
  await press("Control+b");
  await page.getByText("Ctrl B já é o atalho de “Mostrar ou esconder a barra lateral”.").waitFor();
  // The sidebar is still there: while recording, Ctrl B is only recorded and doesn't hide it.
  expect(await page.getByRole("navigation").isVisible()).toBe(true);
  // A refused chord leaves the recording on, and the button then has another name. Escape ends it,
  // so that `press` finds the button again.
  await page.keyboard.press("Escape");
  await press("Control+Shift+y");
  await page.getByRole("button", { name: "Ctrl ⇧ Y: mudar o atalho de “Voltar”" }).waitFor();
  // Now the chord is used and not recorded: it has to lead back to the page that was open before.
  await page.keyboard.press("Control+Shift+y");
  await page.getByRole("heading", { name: "Geral", level: 1 }).waitFor();
});

test("a preference of the project is written, changed and taken away", async () => {
  const page = await openPage(browser, folder, "memory/memory");
  await page.getByRole("button", { name: "Memória do projeto" }).click();
  await page.getByRole("textbox", { name: "Nova preferência" }).fill("Prefira tabelas.");
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("button", { name: "Editar: Prefira tabelas." }).click();
  const field = page.getByRole("textbox", { name: "Editar" });
  // A long text that is pasted is not cut: the host says that it is too long.
  await field.fill("x".repeat(3000));
  expect((await field.inputValue()).length).toBe(3000);
  await field.fill("Prefira listas.");
  // The form for a new preference has a button of the same name, so the one in the list entry is
  // asked for.
  await page.getByRole("listitem").getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("button", { name: "Excluir: Prefira listas." }).click();
  await expect.poll(() => page.getByText("Prefira listas.").count()).toBe(0);
});

test("a form takes no text while it is being saved: it would be gone with the form", async () => {
  // In this state a save stays pending until the test calls `save()` in the page, which leaves
  // time to type meanwhile.
  const page = await openPage(browser, folder, "cloud/saving");
  await page.getByRole("button", { name: "Novo ambiente" }).click();
  await page.getByRole("textbox", { name: "Nome" }).fill("Loja");
  await page.keyboard.press("Enter");
  const script = page.getByRole("textbox", { name: /^Script/ });
  // Sends single key presses. `fill` would wait until the field can be edited and so would never
  // get to the check.
  await script.pressSequentially("npm ci");
  expect(await script.inputValue()).toBe("");
  await page.evaluate("save()");
  await page.getByRole("heading", { name: "Ambientes" }).waitFor();
});

// The draft has to outlast both a visit to another page and a reload. Only "Cancelar" throws it
// away.
test("a subagent that is being written is there again after a look elsewhere and a reload", async () => {
  const page = await openPage(browser, folder, "subagents/everywhere");
  const instructions = page.getByRole("textbox", { name: "Instruções" });
  const begin = async () => {
    await page.getByRole("button", { name: "Subagentes" }).click();
    await page.getByRole("button", { name: "Novo subagente" }).click();
  };
  await begin();
  await instructions.fill("Uma.\nDuas.");
  const limit = page.getByRole("spinbutton").first();
  await limit.fill("");
  await limit.blur();
  // A limit that is left empty goes back to 20 when the field loses the focus.
  expect(await limit.inputValue()).toBe("20");
  await page.getByRole("button", { name: "Habilidades" }).click();
  await begin();
  expect(await instructions.inputValue()).toBe("Uma.\nDuas.");
  await page.reload();
  await begin();
  expect(await instructions.inputValue()).toBe("Uma.\nDuas.");
  await page.getByRole("button", { name: "Cancelar" }).click();
  await begin();
  expect(await instructions.inputValue()).toBe("");
});

test("the memory comes as soon as the account is confirmed", async () => {
  const page = await openPage(browser, folder, "memory/unconfirmed");
  // The waiting state has to be seen first; otherwise the field could have been there before the
  // message came.
  await page.getByText("assim que o servidor confirmar sua conta").waitFor();
  await page.evaluate(
    `vorq.play.tell(${JSON.stringify({ kind: "auth", state: { ...AT_REST, revision: 9 } })})`,
  );
  await page.getByRole("textbox", { name: "Nova preferência" }).waitFor();
});

test("a preference that is written while another window writes one is kept at the second try", async () => {
  const page = await openPage(browser, folder, "memory/changedElsewhere");
  await page.getByRole("textbox", { name: "Nova preferência" }).fill("Respostas curtas.");
  await page.getByRole("button", { name: "Salvar" }).click();
  // The refused save also brings in what the other window wrote, "Nada de emojis.", while the text
  // written here stays in its field for the second try.
  await page.getByRole("alert").filter({ hasText: "outra janela" }).waitFor();
  await page.getByText("Nada de emojis.").waitFor();
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("listitem").filter({ hasText: "Respostas curtas." }).waitFor();
  // The field is emptied only once the preference has been kept.
  expect(await page.getByRole("textbox", { name: "Nova preferência" }).inputValue()).toBe("");
});

test("a recorded run shows what took the time, and leads back to its row", async () => {
  const page = await openPage(browser, folder, "traces/traces");
  await page.getByRole("button", { name: "Rastros de execução" }).click();
  // By the name, which the arrow's button covers.
  await page.getByText("Frete some com um item só").first().click({ force: true });
  await page.getByText("Modelo 1 min 41 s").waitFor();
  // The line of the longest command is a button that leads to the details of that step.
  await page.getByRole("button", { name: /^Comando 58 s/ }).click();
  await page.getByText("carrinho com um item e cupom").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Execuções gravadas" }).waitFor();
  // After Escape the focus is on the run from which one came, not at the top of the list.
  expect(await page.evaluate("document.activeElement.ariaLabel")).toMatch(/^Frete some com um item só, /);
});

test("what the system tells and where links open is chosen at once", async () => {
  const page = await openPage(browser, folder, "general/general");
  await page.getByRole("button", { name: "Notificações" }).click();
  await page.getByRole("radio", { name: "Nunca" }).check({ force: true });
  await page.getByRole("switch", { name: "Quando o agente faz uma pergunta" }).click();
  await page.getByRole("button", { name: "Navegador e links" }).click();
  const web = page.getByRole("radiogroup", { name: "Páginas da web" });
  await web.getByRole("radio", { name: "Painel lateral" }).check({ force: true });
  // An expression for the page: the changes that each save request carried, in the order of the
  // requests.
  const saved = `vorq.calls.filter(({ method }) => method === "app/settings/save").map(({ params }) => params.patch)`;
  // There is no save button here. Each choice sends its own request with just the one setting that
  // changed, so nothing else is overwritten.
  await expect
    .poll(() => page.evaluate(saved))
    .toEqual([
      { turnNotifications: "never" },
      { questionNotifications: false },
      { webLinkDestination: "built-in" },
    ]);
});

test("usage tells what is left of each budget and what each model cost", async () => {
  const page = await openPage(browser, folder, "usage/usage");
  await page.getByRole("button", { name: "Uso e orçamento" }).click();
  // The budget is used up, 120,00 of 120,00, and has to be shown as blocked.
  await page.getByText(/^Bloqueado: 120,00 de 120,00/).waitFor();
  // The name of a row is put together from its cells, so one pattern checks the model and its
  // amount in the same row.
  await page.getByRole("row", { name: /^sonda-3-grande .*31,86/ }).waitFor();
});

test("a new version is told at the foot of the sidebar, and installed from there", async () => {
  const page = await openPage(browser, folder, "updates/available");
  // The notice is in the sidebar of the work area, so the settings have to be left first.
  await page.getByRole("button", { name: "Voltar para Código" }).click();
  await page.getByRole("button", { name: /0\.4\.0/ }).click();
  await page.getByRole("button", { name: "Atualizar e reiniciar" }).click();
  // The test ends at the download message; the restart itself is not part of it.
  await page.getByText("Baixando a versão 0.4.0").waitFor();
});
