/*
 * Opens documents of several kinds in a running workbench and checks how they are drawn, how they
 * follow their files and how well they are kept apart from the window. All tests share one
 * workbench and one session, begun before them. Each writes its file into the project, opens it
 * from the list of changes and then looks into the frame that draws it. Later writes to the same
 * file are noticed when a window gets a focus event, which the tests send themselves.
 */
import { randomBytes } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { FrameLocator } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "../testing/running-workbench.ts";
import { chartParts, packParts, pdfFile, slideParts, wordParts } from "./office-file.fixture.ts";

/**
 * The small part of a canvas's drawing context that is needed to see whether something was drawn.
 */
interface Pixels {
  getImageData(...area: number[]): { data: Uint8ClampedArray };
}

let workbench: RunningWorkbench;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
});
afterAll(() => workbench?.close());

/** Adds a document to the project and opens it from the list of changes. */
async function open(name: string, bytes: string | Buffer): Promise<FrameLocator> {
  const { page, project } = workbench;
  writeFileSync(join(project, name), bytes);
  const changes = page.getByRole("tab", { name: "Alterações" });
  // The tab exists only while the panel is open; otherwise the button opens it. The check doesn't
  // wait, so it tells the state of this moment.
  if (await changes.isVisible()) await changes.click();
  else await page.getByRole("button", { name: "Alterações", exact: true }).click();
  const panel = page.getByRole("complementary", { name: "Alterações" });
  // The file was written a moment ago, and the list must be read again to contain it.
  await panel.getByRole("button", { name: "Atualizar" }).click();
  await panel.getByTitle(name).click();
  await panel.getByRole("button", { name: "Ver documento" }).click();
  // The frame is looked up anew at each use, so the result stays usable when the document is drawn
  // again.
  return page.frameLocator("iframe");
}

test("a document of each kind is drawn, and follows its file", async () => {
  const { project } = workbench;
  const pdf = await open("frete.pdf", pdfFile(["Prazos", "Devolucoes"]));
  await pdf.getByText("Prazos").waitFor();
  await pdf.getByRole("textbox", { name: "Página" }).fill("2");
  await pdf.getByRole("textbox", { name: "Página" }).press("Enter");
  await pdf.getByText("Devolucoes").waitFor();
  // In a long document, distant pages are drawn when needed, and the page number follows the scrolling.
  writeFileSync(
    join(project, "frete.pdf"),
    pdfFile(Array.from({ length: 1200 }, (_, at) => `Folha ${at + 1}.`)),
  );
  // Makes the window look at the file again, as when the person returns from another program.
  await workbench.page.evaluate("window.dispatchEvent(new Event('focus'))");
  await pdf.getByText("Folha 1.").waitFor();
  const field = pdf.getByRole("textbox", { name: "Página" });
  await field.fill("1111");
  await field.press("Enter");
  await pdf.getByText("Folha 1111.").waitFor();
  await pdf.getByRole("main").press("Home");
  await pdf.getByText("Folha 1.").waitFor();
  // The number changes only after the scrolling, so it is asked for repeatedly.
  await expect.poll(() => field.inputValue()).toBe("1");
  writeFileSync(join(project, "frete.pdf"), pdfFile(["Outro texto"]));
  // So it is when the person had last clicked into the document.
  await pdf.locator("body").evaluate("window.dispatchEvent(new Event('focus'))");
  await pdf.getByText("Outro texto").waitFor();
  // A wider page fits the panel like the others, and doesn't push them out of it.
  const mixed = pdfFile(["Em pe", "Mais larga"])
    .toString("latin1")
    .replace(/595 842(?!.*595 842)/s, "999 842");
  // The pattern finds the last page size in the file. The new size has as many characters as the
  // old one, so all positions within the PDF stay right, and latin1 turns each byte into one
  // character and back without loss.
  writeFileSync(join(project, "frete.pdf"), Buffer.from(mixed, "latin1"));
  await workbench.page.evaluate("window.dispatchEvent(new Event('focus'))");
  await pdf.getByText("Mais larga").waitFor();
  // The width by which the content exceeds its room; 0 means that nothing is pushed out.
  const hidden = () => pdf.getByRole("main").evaluate((room) => room.scrollWidth - room.clientWidth);
  expect(await hidden()).toBe(0);
  // It is also drawn if the panel becomes narrower while the page is being read.
  const long = pdfFile([...Array(9).fill("Em pe"), "No fim"])
    .toString("latin1")
    .replace(/595 842(?!.*595 842)/s, "999 842");
  writeFileSync(join(project, "frete.pdf"), Buffer.from(long, "latin1"));
  await workbench.page.evaluate("window.dispatchEvent(new Event('focus'))");
  await pdf.getByText("de 10").waitFor();
  // Messages to the worker are held back for 200 ms while the room scrolls to its end. After 100
  // ms the margin narrows the room, so the change falls into the drawing of the last page. Then
  // the real function is back in place, and only the messages sent in between were late.
  await pdf.getByRole("main").evaluate(`(async () => {
    const room = document.querySelector(".room");
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function (...message) {
      setTimeout(() => postMessage.apply(this, message), 200);
    };
    room.scrollTop = room.scrollHeight;
    await new Promise((done) => setTimeout(done, 100));
    Worker.prototype.postMessage = postMessage;
    room.style.marginRight = "50px";
  })()`);
  await pdf.getByText("No fim").waitFor();

  // The picture is ten inches wide, at 914400 units to the inch, which is more than the panel
  // offers.
  const size = 'cx="9144000" cy="914400"';
  const picture = `<pic><blipFill><blip/></blipFill><spPr><xfrm><ext ${size}/></xfrm></spPr></pic>`;
  const drawing = `<extent ${size}/><graphic><graphicData>${picture}</graphicData></graphic>`;
  // The text closes its own element and opens a new one at the end, so that the drawing lands
  // between two valid pieces of text.
  const text = `Prezada Ana</w:t><w:drawing><inline>${drawing}</inline></w:drawing><w:t>`;
  const letter = await open("carta.docx", packParts(wordParts(text)));
  await letter.getByText("Prezada Ana").waitFor();
  const widthOf = async (name: string) => (await letter.locator(name).boundingBox())?.width ?? 0;
  // The page's real width is larger than the panel.
  expect(await widthOf("img")).toBeLessThan(await widthOf("section"));
  // A wide table can be scrolled.
  const overflow = "getComputedStyle(document.querySelector('section')).overflowX";
  expect(await letter.locator("section").evaluate(overflow)).toBe("auto");
  const slides = await open("ideia.pptx", packParts(slideParts(["Um", "Dois"])));
  await slides.getByRole("button", { name: "Próxima" }).click();
  await slides.getByRole("img", { name: "Slide 2" }).waitFor();
  const rows = [
    ["Loja", "Total"],
    ["Centro", 40],
    ["Soma", "=B2+2"],
    ["Prazo", "=DATE(2026,1,2)"],
    ["Tabela", "=SUM(Vendas[Total])"],
  ];
  // The series has only a reference and no stored values, so the chart depends on the cells, among
  // them the calculated one.
  const series =
    "<c:ser><c:tx><c:v>Vendas</c:v></c:tx><c:val><c:numRef><c:f>Março!$B$2:$B$3</c:f></c:numRef></c:val></c:ser>";
  const sheet = await open("vendas.xlsx", packParts(chartParts(rows, `<c:barChart>${series}</c:barChart>`)));
  // B2 holds 40, so "=B2+2" must show 42. The date appears with the day first, and the reference
  // to a table is the formula that can't be calculated.
  await sheet.getByRole("cell", { name: "42", exact: true }).waitFor();
  await sheet.getByRole("cell", { name: "02/01/2026" }).waitFor();
  await sheet.getByText("Algumas fórmulas não puderam ser calculadas.").waitFor();
  const chart = sheet.getByRole("img", { name: "Gráfico Vendas" });
  const isDrawn = () =>
    chart.evaluate((element) => {
      const canvas = element as unknown as { getContext(kind: string): Pixels };
      // An untouched canvas consists of zeros, so any other byte proves that something was drawn.
      return canvas.getContext("2d").getImageData(0, 0, 400, 200).data.some(Boolean);
    });
  await expect.poll(isDrawn).toBe(true);
  // The semicolon inside the quotes belongs to the text, and the doubled quotes become single
  // ones.
  const table = await open("lista.csv", 'nome;nota\n"Rui; o ""bom""";9\n');
  await table.getByRole("cell", { name: 'Rui; o "bom"' }).waitFor();
  await table.getByRole("columnheader", { name: "nota" }).waitFor();
  // Only rows near the visible ones are rendered: the second text appears if the table stays at its end.
  for (const last of ["antes", "depois"]) {
    writeFileSync(join(project, "lista.csv"), `${"x\n".repeat(400)}${last}`);
    await workbench.page.evaluate("window.dispatchEvent(new Event('focus'))");
    // Only the first round moves to the end. In the second, the new last row is found only if the
    // new content kept that position.
    if (last === "antes") {
      await table.getByRole("cell", { name: "x" }).first().waitFor();
      await table.getByRole("main").press("End");
    }
    await table.getByRole("cell", { name: last }).waitFor();
  }
  // The selection can cover only the rows that are rendered, yet the copy must contain all 401
  // lines. An event with its own data holder keeps the computer's clipboard out of it.
  const copied = await table.getByRole("main").evaluate(`(() => {
    getSelection().selectAllChildren(document.body);
    const clipboardData = new DataTransfer();
    document.body.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true }));
    return clipboardData.getData("text/plain");
  })()`);
  expect(copied).toBe(`${"x\n".repeat(400)}depois`);
});

test("what draws a document reaches no network and can't hold up the window", async () => {
  const { gateway, page } = workbench;
  await (await open("preso.csv", "a,b\n")).getByText("a").waitFor();
  // The document is the only frame besides the page itself.
  const frame = page.frames().find((candidate) => candidate !== page.mainFrame());
  if (!frame) throw new Error("The document has no frame.");
  const leak = `${gateway.origin}/leak`;
  // With "no-cors", a mere lack of permission from the other server wouldn't reject the request,
  // so a rejection means that it was stopped earlier.
  const outcomes = await frame.evaluate(`Promise.allSettled([
    fetch("${leak}", { mode: "no-cors" }),
    import("${leak}"),
    new Promise((done, fail) => Object.assign(new Image(), { src: "${leak}", onload: done, onerror: fail })),
  ]).then((all) => all.map(({ status }) => status))`);
  expect(outcomes).toEqual(["rejected", "rejected", "rejected"]);
  // These ways out report no usable result, so the gateway's list of requests has to show that
  // nothing arrived.
  await frame.evaluate(`navigator.sendBeacon("${leak}"), open("${leak}"), void (location.href = "${leak}")`);
  await page.waitForTimeout(200);
  expect(gateway.requests.filter(({ path }) => path.startsWith("/leak"))).toEqual([]);
  // The loop never ends, so it must not be awaited. The catch takes the error that comes when the
  // frame goes away.
  frame.evaluate("for (;;);").catch(() => {});
  await page.getByRole("tab", { name: "Alterações" }).click();
  // The field accepts text while the document's frame is still stuck in its loop.
  await page.getByRole("textbox", { name: "Mensagem do commit" }).fill("ainda escreve");
  await page.getByRole("textbox", { name: "Mensagem do commit" }).fill("");
});

test("a refused document costs a sentence", async () => {
  const { page } = workbench;
  // The beginning is that of a PDF, but nothing readable follows.
  await open("quebrado.pdf", "%PDF-1.7\nnada");
  await page.getByRole("alert").filter({ hasText: "O conteúdo não corresponde à extensão." }).waitFor();
  await open("falso.docx", "x");
  await page.getByRole("alert").filter({ hasText: "O conteúdo não corresponde à extensão." }).waitFor();
});

test("the open document follows an undo", async () => {
  const { page } = workbench;
  const table = await open("metas.csv", "Centro\n");
  await table.getByText("Centro").waitFor();
  const request = "troque Centro por Sul em metas.csv";
  // Takes the focus out of the document before the request is written.
  await page.getByRole("textbox", { name: "Mensagem para o agente" }).click();
  await workbench.write(request);
  // Neither the list nor the window is refreshed here: the agent's change has to reach the open
  // document by itself, and so does the undo below.
  await table.getByText("Sul").waitFor();
  await page.getByRole("heading", { name: request, level: 2 }).hover();
  await page
    .getByRole("region", { name: request })
    .getByRole("button", { name: "Desfazer alterações" })
    .click();
  await page.getByRole("dialog").getByRole("button", { name: "Desfazer", exact: true }).click();
  await table.getByText("Centro").waitFor();
});

test("a large document holds up no other request", async () => {
  const { page } = workbench;
  // The loop runs on in the page while the document opens, asks for the settings again and again,
  // and remembers the longest wait. It isn't awaited, or the test would stop here.
  await page.evaluate(`
    globalThis.slowest = 0;
    globalThis.asking = true;
    void (async () => {
      while (asking) {
        const start = performance.now();
        await vorq.app("app/settings/get");
        slowest = Math.max(slowest, performance.now() - start);
        await new Promise((done) => setTimeout(done, 5));
      }
    })();
  `);
  const start = Date.now();
  // Random bytes can't be made smaller by compression, so the full 24 MiB have to be moved.
  const large = await open("grande.pdf", pdfFile(["Muito longo"], randomBytes(24 * 1024 * 1024)));
  await large.getByText("Muito longo").waitFor();
  // Normally 30 ms, but on a slow machine everything takes longer, the document too.
  const limit = Math.max(400, (Date.now() - start) / 4);
  // Ends the loop and returns the longest wait in one step. If opening took 2 s, 500 ms are
  // allowed; after 1 s a quarter would be 250 ms, so the 400 ms apply.
  expect(await page.evaluate("asking = false, slowest")).toBeLessThan(limit);
});
