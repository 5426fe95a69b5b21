/*
 * Drives the board and the terminals beside a conversation in a real window, with a real shell
 * behind them. All tests share one workbench and depend on their order: a later one finds the
 * panel, the focus and sometimes a running `cat -v` as the one before left them. Terminal tests
 * type a command and wait for its drawn output; `cat -v` makes the bytes that reach a program
 * visible.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;

beforeAll(async () => {
  // A plain shell with a fixed prompt, so that an empty terminal can be recognised by its text.
  workbench = await RunningWorkbench.start({ environment: { SHELL: "/bin/sh", PS1: "$ " } });
});
afterAll(() => workbench?.close());

test("agent and person draw on one board in turn", async () => {
  const { page } = workbench;
  const board = page.getByRole("complementary", { name: "Quadro" });
  await workbench.begin("desenhe Carrinho -> Total");
  // The board opens by itself.
  await board.getByText("Total", { exact: true }).waitFor();

  await board.getByRole("button", { name: "Escrever uma nota" }).click();
  // Text pasted from a document, with an invisible character.
  await page.keyboard.insertText("Falta o \f**frete**.");
  await board.getByRole("button", { name: "Salvar" }).click();
  // The form feed is gone, and the asterisks have become formatting.
  await board.getByText("Falta o frete.").waitFor();

  await page.getByRole("textbox", { name: "Mensagem para o agente" }).click();
  await workbench.write("desenhe Carrinho -> Frete -> Total");
  await board.getByText("Frete", { exact: true }).waitFor();
  // The agent's second drawing replaces its own part and leaves the person's note alone.
  expect(await board.getByText("Falta o frete.").count()).toBe(1);

  await board.getByRole("button", { name: "Escrever uma nota" }).click();
  await page.keyboard.insertText("E o cupom?");
  // This note is not saved with the button. Ending before the draft has been stored would lose it.
  await expect.poll(() => workbench.kept()).toContain("E o cupom?");
  await workbench.end();
  await workbench.open();
  // The earlier `page` and `board` belong to the window that has ended, so both are looked up
  // again.
  const again = workbench.page.getByRole("complementary", { name: "Quadro" });
  await again.getByText("Falta o frete.").waitFor();
  await again.getByText("Frete", { exact: true }).waitFor();
  expect(await again.getByRole("textbox").inputValue()).toBe("E o cupom?");
});

/**
 * Looks at all drawn rows together, which include the echo of the typed command. Commands
 * therefore print something they don't literally contain: `fim$((1+1))` is typed, `fim2` appears.
 */
const shows = (text: string | RegExp) =>
  workbench.page.locator(".xterm-rows").filter({ hasText: text }).waitFor();
const enter = async (line: string) => {
  await workbench.page.keyboard.type(line);
  await workbench.page.keyboard.press("Enter");
};

test("terminals stand in the session's folder, and go on while others are in sight", async () => {
  const { page } = workbench;
  await workbench.begin("oi");
  await workbench.read("Modelo de prática");
  await page.keyboard.press("Control+`");
  // Text typed right after the key combination, before the prompt appears, must arrive too.
  await enter("cat preco.txt; sleep 1; echo fim$((1+1))");
  await shows("Preço: 10");
  // Drawn text is invisible to screen readers.
  await page.getByRole("status").filter({ hasText: "Preço: 10" }).waitFor({ state: "attached" });

  await page.getByRole("button", { name: "Novo terminal" }).click();
  // Matches a screen with nothing but the prompt, so this is the new terminal and not the first
  // one.
  await shows(/^\$\s*$/);
  // Keys for the shell don't affect the window, and the other way round.
  await page.keyboard.type("echo perdido");
  // Clears the typed line in the shell. If the key didn't get there, `exit 3` would be added to
  // the echo and the shell would not end.
  await page.keyboard.press("Control+u");
  await enter("exit 3");
  await page.getByText("O terminal foi encerrado com o código 3.").waitFor();
  await page.getByRole("tab", { name: "loja", exact: true }).click();
  // The first terminal finished its command while the second one was in front.
  await shows("fim2");

  await page.keyboard.press("Control+`");
  await page.getByRole("complementary", { name: "Terminal" }).waitFor({ state: "detached" });
  // Closing the panel gives the focus back to the conversation.
  expect(await page.locator("[data-console]:focus").count()).toBe(1);
  await page.keyboard.press("Control+`");
  await shows("fim2");
  await page.getByRole("button", { name: "Fechar loja", exact: true }).click();
  await page.getByRole("button", { name: "Fechar loja 2" }).click();
  await page.getByText("Nenhum terminal em loja").waitFor();
});

test("an address that a program prints opens beside the conversation", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+`");
  await enter(`echo "Pronto em http://127.0.0.1:4179/inicio."`);
  // The echoed command begins with the prompt, so only the printed line begins with this word.
  const line = page
    .locator(".xterm-rows > div")
    .filter({ hasText: /^Pronto em/ })
    .locator("span")
    .first();
  // The element that takes the pointer is above the drawn text, so move to the middle of the address.
  const { x = 0, y = 0, width = 0, height = 0 } = (await line.boundingBox()) ?? {};
  // The terminal looks for a link when the pointer moves, so the move has to come before the
  // click.
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.click(x + width / 2, y + height / 2);
  await expect
    .poll(() => page.getByRole("textbox", { name: "Endereço" }).inputValue())
    .toContain("127.0.0.1:4179/inicio");
});

test("nothing in a pasted text passes for typed", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+`");
  // The printed sequence turns on bracketed paste, in which the terminal puts marks around pasted
  // text. The words after it show when the mode is on.
  await enter("clear; printf '\\033[?2004hcole aqui'; cat -v");
  await shows(/^\s*cole aqui\s*$/);
  // The pasted text carries its own end mark. Let through, it would make the program take `dois`
  // for typed input.
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "um\\u001b[201~\\ndois");
    document.activeElement.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  }`);
  await page.keyboard.press("Enter");
  await shows("dois^[[201~");
  // The mark inside the text has lost its escape character and is plain text. The real one stands
  // after `dois`.
  expect(await page.locator(".xterm-rows").innerText()).toContain("^[[200~um[201~");
});

test("no number that a program prints stops the window", async () => {
  const { page } = workbench;
  // Ends the `cat -v` of the test before; otherwise the next command would go to it and not to the
  // shell.
  await page.keyboard.press("Control+c");
  // Each letter ends a control sequence that asks for its action two billion times. The last word
  // appears only if the terminal gets through all of them.
  await enter(
    'clear; for act in I L M S T Z b; do printf "a\\033[2000000000$act"; done; echo; echo segue$((1+1))',
  );
  await shows("segue2");
});

test("of thousands of links that a program prints the last ones lead somewhere: all of them would stop the window", async () => {
  const { page } = workbench;
  // The shell's printf fills in %d and repeats the whole format for each argument, so `seq 3000`
  // makes 3000 links.
  const link = (word: string) => `\\033]8;;http://127.0.0.1:4179/%d\\007${word}\\033]8;;\\007`;
  await enter(
    `clear; printf '${link("primeiro")}\\n' 0; printf '${link("ultimo")}\\r' $(seq 3000); echo; echo todos$((1+1))`,
  );
  const addressOf = async (word: string) => {
    // Forced, because another element lies above the drawn text and takes the pointer.
    await page.locator(".xterm-rows span").getByText(word, { exact: true }).hover({ force: true });
    await page.waitForTimeout(100);
    return page.locator(".screen").getAttribute("title");
  };
  // The terminal may draw the first ones before it has taken all.
  await shows("todos2");
  expect(await addressOf("primeiro")).toBeFalsy();
  // The links end with a carriage return and overwrite each other, so the visible word belongs to
  // number 3000.
  expect(await addressOf("ultimo")).toBe("http://127.0.0.1:4179/3000");
});

test("a letter with a hundred accents takes several places, since drawing it in one would take too long", async () => {
  // `%.0s` prints nothing of its argument, which leaves one accent for each of the 100 numbers.
  // The last sequence asks the terminal for the cursor's position, and the answer arrives as
  // input.
  await enter("clear; printf 'a'; printf '\\314\\201%.0s' $(seq 100); printf '\\033[6n'; cat -v");
  // Column 11 means that ten places are taken; a single one would give column 2.
  await shows("^[[1;11R");
});

test("a program counts the columns of an emoji right, and gets what stands on the keys of another keyboard", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+c");
  await enter("clear; printf '😀\\033[6n'; cat -v");
  // The emoji is two columns wide, so the cursor stands in the third.
  await shows("^[[1;3R");
  // After changing the panel's width, the terminal keeps the focus.
  await page.getByRole("separator", { name: "Largura do painel lateral" }).click();
  // On this keyboard the bracket lies where others have the closing one. The character has to
  // decide, not the key's code: Control with it is Escape.
  await page.evaluate(`{
    const press = { key: "[", code: "BracketRight", keyCode: 221, ctrlKey: true, bubbles: true, cancelable: true };
    document.activeElement.dispatchEvent(new KeyboardEvent("keydown", press));
  }`);
  await page.keyboard.type("fim");
  await page.keyboard.press("Enter");
  // The R ends the earlier answer about the cursor, and ^[ is the Escape from the key press.
  await shows("R^[fim");

  // A letter with an accent, and the next one before the page has done anything else.
  await page.keyboard.type("N");
  // All events are sent in one go, so the `o` arrives before the terminal has had a pause to read
  // the composed letter from the field.
  await page.evaluate(`{
    const field = document.activeElement;
    const compose = (type, data) => field.dispatchEvent(new CompositionEvent(type, { data, bubbles: true }));
    compose("compositionstart", "");
    compose("compositionupdate", "ã");
    field.value += "ã";
    compose("compositionend", "ã");
    for (const [type, keyCode] of [["keydown", 79], ["keypress", 111]]) {
      const press = { key: "o", code: "KeyO", keyCode, charCode: 111, bubbles: true, cancelable: true };
      field.dispatchEvent(new KeyboardEvent(type, press));
    }
  }`);
  await page.keyboard.press("Enter");
  // M-C and M-# are how `cat -v` writes the two bytes of ã. Each letter has arrived once, and in
  // the order typed.
  await shows("NM-CM-#o");
});
