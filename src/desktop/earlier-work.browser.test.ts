/*
 * Works through a browser page to check that sessions, references, pictures and unsent input can
 * be found again later, partly after the program has been ended and opened anew. The tests share
 * one workbench, started once, so sessions pile up from test to test. After a restart they go on
 * with the page that `restart` returns, or read `workbench.page` again.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

/** One blue dot. */
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR42mPQyp4AAAHoASYrF1svAAAAAElFTkSuQmCC",
  "base64",
);

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
});
afterAll(() => workbench.close());

/**
 * The page is read only after opening, so that callers get the one that belongs to the new run.
 */
async function restart(): Promise<Page> {
  await workbench.end();
  await workbench.open();
  return workbench.page;
}

/** The marked place of a search, and whether one can see it. */
const FOUND_PLACE = `(() => {
  const [place] = CSS.highlights.get("found-place") ?? [];
  const box = place?.getBoundingClientRect();
  const sight = document.querySelector(".timeline").getBoundingClientRect();
  return [place?.toString(), box?.top >= sight.top && box?.bottom <= sight.bottom];
})()`;

test("a phrase from an old session leads back to where it was said", async () => {
  await workbench.begin("procure por 10");
  await workbench.read(/aparece em 1 linha/);
  // Five more exchanges after the phrase keep it from being the end of its session, and the
  // session begun next is the more recent one at the restart.
  for (const name of ["um", "dois", "três", "quatro", "cinco"]) {
    await workbench.write(`crie ${name}.txt com texto`);
    await workbench.read(`Escrevi ${name}.txt`);
  }
  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
  const page = await restart();

  await page.keyboard.press("Control+k");
  // Typed in capitals although the session has small letters, so the search must ignore case. The
  // marked text is still expected as it was written.
  await page.keyboard.type("APARECE em 1");
  await page.getByRole("option", { name: /procure por 10/ }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "procure por 10", level: 1 }).waitFor();
  // Polled because the mark may come later than the heading. Without a mark the script gives no
  // text and false, and the poll goes on.
  await expect.poll(() => page.evaluate(FOUND_PLACE)).toEqual(["aparece em 1", true]);
});

test("a new session can use what an earlier one found out", async () => {
  const { page } = workbench;
  await workbench.begin("leia preco.txt");
  await workbench.read(/Li preco.txt/);
  await page.keyboard.press("Control+n");
  await page.keyboard.type("continue #leia");
  await page.getByRole("option", { name: /leia preco.txt/ }).waitFor();
  await page.keyboard.press("Enter");
  await workbench.write("e resuma");
  // The pattern `[\s\S]*` also crosses line breaks, which a plain dot would not.
  await workbench.read(/Da outra tarefa:[\s\S]*Li preco\.txt/);
  const title = "continue #leia preco.txt e resuma";
  // Choosing the option has turned `#leia` into `#leia preco.txt`. The whole sentence must stand
  // in two headings.
  expect(await page.getByRole("heading", { name: title }).count()).toBe(2);
});

test("an attached picture is there after a restart, and when its request is edited", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+n");
  await page
    .locator("input[type=file]")
    .setInputFiles({ name: "Tela.png", mimeType: "image/png", buffer: PICTURE });
  await page.getByRole("button", { name: "Remover Tela.png" }).waitFor();
  await workbench.write("leia preco.txt");
  await workbench.read(/Li preco.txt/);

  const again = await restart();
  // An image that could not be loaded has a natural width of 0, so 1 shows that the one-pixel
  // picture itself is back and not just its element.
  const width = () => again.evaluate("document.querySelector('.timeline .picture img')?.naturalWidth");
  await expect.poll(width).toBe(1);

  await again.getByRole("heading", { name: "leia preco.txt", level: 2 }).hover();
  await again.getByRole("button", { name: "Editar o pedido" }).click();
  await again.getByRole("textbox", { name: "Editar o pedido" }).fill("liste os arquivos");
  await again.keyboard.press("Enter");
  await workbench.read(/arquivos?: /);
  await expect.poll(width).toBe(1);
});

test("a picture that would take the window a minute to draw is attached without a preview", async () => {
  const { page } = workbench;
  // A copy, since the next line writes into it and other tests still attach `PICTURE`.
  const buffer = Buffer.from(PICTURE);
  // A PNG keeps its width at byte 16 and its height at byte 20, both big-endian. The picture now
  // claims 20,000 by 20,000, or 400 million pixels, while the file stays tiny.
  for (const side of [16, 20]) buffer.writeUInt32BE(20_000, side);
  await page.keyboard.press("Control+n");
  await page.locator("input[type=file]").setInputFiles({ name: "Mapa.png", mimeType: "image/png", buffer });
  const picture = page.getByText("Sem prévia");
  await picture.waitFor();
  await page.getByRole("button", { name: "Remover Mapa.png" }).click();
  await picture.waitFor({ state: "detached" });
});

test("an answer and a picture that were not sent are there again", async () => {
  const own = () => workbench.page.getByRole("textbox", { name: "Outra resposta" });
  await workbench.begin("pergunte");
  await workbench.card(/Qual cor/);
  await own().fill("Verde-água, como no logotipo");
  // Leaves the session with the answer typed but not sent, then comes back to it through the
  // navigation.
  await workbench.page.keyboard.press("Control+n");
  await workbench.page.getByRole("navigation").getByRole("button", { name: "pergunte" }).click();
  await expect.poll(() => own().inputValue()).toBe("Verde-água, como no logotipo");

  // Both helpers read `workbench.page` when called, so they serve before and after the restart.
  const chat = () => workbench.page.getByRole("button", { name: "Chat", exact: true }).click();
  const picture = () => workbench.page.getByRole("button", { name: "Remover imagem 1" });
  await chat();
  await workbench.page
    .locator("input[type=file]")
    .setInputFiles({ name: "Tela.png", mimeType: "image/png", buffer: PICTURE });
  await picture().waitFor();

  const page = await restart();
  await chat();
  await picture().waitFor();
  await page.getByRole("button", { name: "Código", exact: true }).click();
  await page.getByRole("navigation").getByRole("button", { name: "pergunte" }).click();
  // The answer was for an agent that has ended, so it moves to the message field.
  await expect
    .poll(() => page.locator("textarea[data-console]").inputValue())
    .toBe("Verde-água, como no logotipo");
});
