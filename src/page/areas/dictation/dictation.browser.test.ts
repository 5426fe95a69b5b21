/*
 * Runs dictation in a real browser against the built page, with a fake microphone and a fake
 * transcription answer. Both tests share one page, and the second starts from where the first left
 * it, so their order matters. The helpers decide when a microphone opens, which lets a test leave
 * the session before or after that moment.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BUILT_PAGE, openPage, startBrowser } from "../../../../scripts/page-browser.mjs";

const folder = BUILT_PAGE;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  browser = await startBrowser();
  page = await openPage(browser, folder, "code/start");
  // Microphones that open when the test says so, and a gateway that fails until `answer` is set.
  await page.evaluate(`{
    globalThis.opened = [];
    globalThis.waiting = [];
    navigator.mediaDevices.getUserMedia = async () => {
      const { stream } = new AudioContext().createMediaStreamDestination();
      opened.push(...stream.getTracks());
      await new Promise((done) => waiting.push(done));
      return stream;
    };
    const { request } = vorq;
    vorq.request = async (method, params) => {
      if (method !== "speech/transcribe") return request(method, params);
      if (!globalThis.answer) throw new Error("O gateway não respondeu.");
      return { text: answer };
    };
  }`);
});
afterAll(() => browser?.close());

/**
 * splice(0) empties the list while reading it, so a later call releases only requests made since.
 */
const openMicrophones = () => page.evaluate("for (const open of waiting.splice(0)) open()");
/**
 * Tracks stay listed after they stop, as "ended"; one that still records is "live".
 */
const microphones = () => page.evaluate("opened.map(({ readyState }) => readyState)");
const button = (name: string) => page.getByRole("button", { name, exact: true });
const goElsewhere = async () => {
  const title = "Reduzir o tempo de abertura";
  await page
    .getByRole("navigation")
    .getByRole("button", { name: new RegExp(`^${title}`) })
    .click();
  await page.getByRole("heading", { name: title }).waitFor();
};
const comeBack = async () => {
  await page.keyboard.press("Control+n");
  await page.getByRole("heading", { name: "Nova sessão" }).waitFor();
};
const field = () => page.getByRole("textbox", { name: "Mensagem para o agente" });

test("no microphone stays open for a person who left at once or pressed the button twice", async () => {
  await button("Ditar").click();
  await goElsewhere();
  await openMicrophones();
  // Leaving cleared the opening state, so the late recording had to be cancelled as soon as it
  // existed.
  await expect.poll(microphones).toEqual(["ended"]);
  await comeBack();
  await button("Ditar").focus();
  // The second press comes while the first is still opening and must not start another recording.
  for (const key of ["Enter", "Enter"]) await page.keyboard.press(key);
  await openMicrophones();
  await button("Cancelar").click();
  await expect.poll(microphones).not.toContain("live");
});

test("what was said and not written down waits where it was said", async () => {
  await button("Ditar").click();
  await openMicrophones();
  await button("Inserir").waitFor();
  await goElsewhere();
  expect(await page.getByRole("region", { name: "Ditar" }).count()).toBe(0);
  await comeBack();
  // Leaving ended the recording and sent it; the failure waited in the session along with the
  // sound.
  await page.getByText("O gateway não respondeu.").waitFor();
  // Goes to whatever has the focus, so this also shows that the retry button did not take it from
  // the message field.
  await page.keyboard.type("Anote:");
  await page.evaluate('globalThis.answer = "comprar pão"');
  await button("Tentar novamente").click();
  // The blank after the colon is added by the dictation, not typed.
  await expect.poll(() => field().inputValue()).toBe("Anote: comprar pão");
});
