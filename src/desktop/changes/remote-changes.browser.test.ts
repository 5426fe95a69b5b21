/*
 * Drives the workbench's page against a practice host and checks that a commit made from the page
 * arrives in a repository there. One host and one workbench serve the test; the workbench takes
 * the host's environment when it starts, so the host has to be placed first. The result is read
 * with git directly, not from the page.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PracticeHost } from "../../../stand-ins/remote-host/remote-host.ts";
import { RunningWorkbench } from "../testing/running-workbench.ts";

let host: PracticeHost;
let workbench: RunningWorkbench;
beforeAll(async () => {
  host = await PracticeHost.place(mkdtempSync(join(tmpdir(), "host-")));
  workbench = await RunningWorkbench.start({ environment: host.environment });
});
afterAll(async () => {
  // If the setup failed halfway, what was never assigned is skipped here, so that its own error
  // stays visible.
  await workbench?.close();
  await host?.close();
});

test("changes on another host are committed there, with a message that is written here", async () => {
  const { page } = workbench;
  const folder = join(host.home, "dados");
  const git = (...words: string[]) => execFileSync("git", words, { cwd: folder, encoding: "utf8" });
  // Git wants an author for a commit; setting one in the repository makes the test independent of
  // the machine's own git configuration.
  git("config", "user.name", "Ana");
  git("config", "user.email", "ana@example.com");

  await page.keyboard.press("Control+n");
  await page.keyboard.type("troque 10 por 12 em preco.txt");
  await page.getByRole("button", { name: "Conectar a um host…" }).click();
  await page.getByRole("textbox", { name: "Host" }).fill("ana@estufa");
  await page.getByRole("textbox", { name: "Pasta" }).fill("~/dados");
  await page.getByRole("checkbox", { name: "Chave de API do gateway" }).check();
  await page.getByRole("button", { name: "Conectar", exact: true }).click();
  await page.getByRole("radio", { name: /dados.*estufa/, checked: true }).waitFor();
  await page.keyboard.press("Enter");
  await workbench.read(/Alterei preco.txt/);

  await page.getByRole("button", { name: "Alterações", exact: true }).click();
  const panel = page.getByRole("complementary", { name: "Alterações" });
  await panel.getByRole("button", { name: "Escrever a mensagem" }).click();
  const message = panel.getByRole("textbox", { name: "Mensagem do commit" });
  // The message arrives some time after the click. Read at once, the field could still be empty.
  await expect.poll(() => message.inputValue()).not.toBe("");
  const written = await message.inputValue();
  await panel.getByRole("button", { name: "Commit de 1 arquivo" }).click();
  await panel.getByText(/Commit \w{7} criado/).waitFor();
  expect(git("log", "--format=%s", "-1").trim()).toBe(written);
});
