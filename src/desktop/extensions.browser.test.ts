/*
 * Checks plugins, skills, workflows and subagents through the window of one running workbench, and
 * partly through the files in its store and project. The plugin tests depend on their order: the
 * first installs `release-care` and allows its command and hook, the next ones use its skill, then
 * a changed version is published, and at last the plugin is removed. What they share is the
 * workbench and a marketplace folder beside the project. The tests after them begin their own work
 * and do not need the plugin.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { makeMarketplace, pluginFile, publishMarketplace } from "../../stand-ins/marketplace/marketplace.ts";
import { RunningWorkbench } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;
let marketplace: string;
beforeAll(async () => {
  workbench = await RunningWorkbench.start();
  marketplace = join(dirname(workbench.project), "workshop");
  makeMarketplace(marketplace);
});
// The workbench is undefined if its start failed, and the question mark keeps a second error from
// covering the first.
afterAll(() => workbench?.close());

/**
 * Leaves the page in the settings. Tests that go on with a session must press `Voltar para Código`
 * first.
 */
async function toSettings(name: string): Promise<void> {
  const { page } = workbench;
  await page.getByRole("button", { name: "Ajustes" }).click();
  await page.getByRole("button", { name, exact: true }).first().click();
}

test("a plugin is installed, and nothing of it runs before the person allowed just that", async () => {
  const { page } = workbench;
  await toSettings("Plugins");
  await page.getByRole("button", { name: "Adicionar" }).first().click();
  await page.getByRole("textbox", { name: "Endereço do marketplace" }).fill(marketplace);
  await page.keyboard.press("Enter");
  await page.getByText(`1 plugin · ${marketplace}`).waitFor();
  await page.getByRole("button", { name: "Instalar plugin" }).click();
  // Without `exact`, the name would also match `Instalar plugin`, since names are otherwise
  // compared by part.
  await page.getByRole("button", { name: "Instalar", exact: true }).click();

  await page.getByRole("heading", { name: "release-care", level: 1 }).waitFor();
  // The full command, with the version in its path, has to be readable while its switch is still
  // off.
  await page.getByText(/^node .*\/release-care\/1\.0\.0\/connector\/versions\.mjs$/).waitFor();
  const command = page.getByRole("switch", { name: "versions" });
  expect(await command.isChecked()).toBe(false);
  await page.getByText("/release-care:release-notes").waitFor();
  await page.getByText("release-reviewer").waitFor();
  await command.click();
  // The tool is counted only once the switch is on.
  await page.getByText(/^1 ferramenta · Ligado/).waitFor();

  await page.getByRole("button", { name: "Voltar para Código" }).click();
  // Allowing the command did not cover the hook: it asks on its own, and its card names the script
  // that would run.
  await workbench.begin("liste os arquivos");
  const card = await workbench.card(/Permitir hook de release-care@workshop/);
  await card.getByText("merge-marks.sh").waitFor();
  await card.getByRole("button", { name: "Permitir nesta sessão" }).click();
  await workbench.timeline.getByRole("button", { name: /Hook ao terminar.*concluído/ }).click();
  await workbench.read("No merge marks are left.");
});

test("a skill is called by its name, with the words that follow it", async () => {
  const { page, gateway } = workbench;
  await page.keyboard.type("/release-n");
  await page
    .getByRole("option", { name: /release-notes/ })
    .first()
    .waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("para a equipe");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: /release-notes para a equipe/, level: 2 }).waitFor();
  // The test never types this sentence, so finding it in a request body shows that the skill's
  // text was sent along and not just its name.
  const asked = () => gateway.requests.some(({ body }) => body.includes("Leave out what no user notices"));
  await expect.poll(asked).toBe(true);
});

test("skills of the application and of the account are switched on and off", async () => {
  const { page, store } = workbench;
  // Looks at the disk, not the switch: on must put the skill's file into the store, off must take
  // it away. Polled, since this happens some time after the click.
  const installed = (name: string) => existsSync(join(store, "skills", name, "SKILL.md"));
  await toSettings("Habilidades");
  for (const name of ["pdf", "business-letter"]) {
    await page.getByRole("switch", { name }).click();
    await expect.poll(() => installed(name)).toBe(true);
  }
  await page.getByText("/release-care:release-notes").waitFor();
  await page.getByRole("switch", { name: "pdf" }).click();
  await expect.poll(() => installed("pdf")).toBe(false);
  await page.getByRole("button", { name: "Voltar para Código" }).click();
  await page.keyboard.type("/busi");
  await page.getByRole("option", { name: /business-letter/ }).waitFor();
  // Takes back the five characters of `/busi`, so that nothing is left in the field for the next
  // test.
  for (let letter = 0; letter < 5; letter++) await page.keyboard.press("Backspace");
});

test("a version that changed withdraws the consent to its hook and to its command", async () => {
  const { page } = workbench;
  const manifest = pluginFile(marketplace, ".claude-plugin/plugin.json");
  // Each call replaces only the first match: the version becomes 1.1.0, and the command gets
  // `--quiet` as one more argument.
  const changed = readFileSync(manifest, "utf8")
    .replace("1.0.0", "1.1.0")
    .replace('.mjs"', '.mjs", "--quiet"');
  writeFileSync(manifest, changed);
  // The hook gets other contents and also ends with 1, so the same test sees the new question and
  // the report of a failure.
  writeFileSync(pluginFile(marketplace, "hooks/merge-marks.sh"), "echo changed; exit 1\n");
  // Comes after both writes, so that what is published contains them.
  publishMarketplace(marketplace);

  await toSettings("Plugins");
  await page.getByRole("button", { name: "Abrir release-care" }).click();
  await page.getByRole("button", { name: "Procurar versão nova" }).click();
  await page.getByText("1.1.0, antes 1.0.0").waitFor();
  await page.getByText("O comando ou os arquivos dele mudaram nesta versão.").waitFor();
  await page.getByText(/versions\.mjs --quiet$/).waitFor();
  // The first test had switched this on, so being off now shows that the consent went with the old
  // version.
  expect(await page.getByRole("switch", { name: "versions" }).isChecked()).toBe(false);

  await page.getByRole("button", { name: "Voltar para Código" }).click();
  await workbench.write("liste os arquivos de novo");
  // The hook was allowed for the session before, yet its changed script has to ask again.
  const card = await workbench.card(/Permitir hook de release-care@workshop/);
  await card.getByRole("button", { name: "Permitir uma vez" }).click();
  await workbench.read("O hook TurnComplete de release-care@workshop falhou (failed).");
  await workbench.timeline.getByRole("button", { name: /Hook ao terminar.*falhou/ }).waitFor();
  await workbench.timeline.getByRole("button", { name: "Ver plugin" }).click();
  await page.getByRole("button", { name: "Abrir release-care" }).waitFor();
  await page.getByRole("button", { name: "Voltar para Código" }).click();
});

test("a plugin whose files are gone can be taken away", async () => {
  const { page, store } = workbench;
  // Deletes only the cached files. The plugin is still listed, now with the offer to install it
  // again.
  rmSync(join(store, "plugins/cache"), { recursive: true });
  await toSettings("Plugins");
  await page.getByRole("button", { name: "Instalar de novo" }).waitFor();
  await page.getByRole("button", { name: "Abrir release-care" }).click();
  await page.getByRole("button", { name: "Desinstalar…" }).click();
  // `exact` tells the confirming button from `Desinstalar…`, which opened the question.
  await page.getByRole("button", { name: "Desinstalar", exact: true }).click();
  await page.getByText("Nenhum plugin instalado.").waitFor();
});

/**
 * Waits for a card that matches and allows it this one time, so a later run of the same command
 * needs another call.
 */
const allow = async (card: RegExp) =>
  (await workbench.card(card)).getByRole("button", { name: "Permitir uma vez" }).click();

test("work is handed on, and how it was done can be read", async () => {
  await workbench.begin("peça uma revisão de preco.txt");
  await workbench.read(/pr-review: .*Li preco.txt/);
  await workbench.timeline.getByRole("button", { name: /^pr-review/ }).click();
  // This step is the subagent's own and is looked for after its entry has been opened.
  await workbench.timeline.getByRole("button", { name: /^Leu preco.txt/ }).waitFor();
});

test("what works in the background reports by itself", async () => {
  await workbench.write("peça uma revisão de preco.txt em segundo plano");
  // The first text only says that work has begun. The result must follow without another message
  // from the person.
  await workbench.read("pr-review trabalha em segundo plano.");
  await workbench.read(/Chegou o resultado de pr-review: .*Li preco.txt/);
});

test("a workflow goes on where it stopped, also after a restart", async () => {
  const { timeline } = workbench;
  // The check looks for a file beside the project that does not exist yet, so it fails after the
  // price has been changed.
  await workbench.begin("corrija preco.txt trocando 10 por 12 e confira com `test -e ../pronto`");
  await allow(/test quer executar/);
  await workbench.read("O fluxo parou: A verificação falhou.");
  await timeline.getByRole("button", { name: /^conferir.*não passou/ }).waitFor();
  // The edit stays although the check after it failed.
  expect(readFileSync(join(workbench.project, "preco.txt"), "utf8")).toBe("Preço: 12\n");

  await workbench.end();
  // Written while the program is down, so the repeated check finds it and passes.
  writeFileSync(join(workbench.project, "..", "pronto"), "");
  await workbench.open();
  await workbench.page
    .getByRole("navigation")
    .getByRole("button", { name: /^corrija/ })
    .click();
  await workbench.write("retome o fluxo");
  // Two consents in this order: one to repeat the stages, one for the command, which had been
  // allowed only once.
  await allow(/Repetir etapas/);
  await allow(/test quer executar/);
  await workbench.read("O fluxo chegou ao fim.");
  // Read from the workbench anew, because the `timeline` taken at the start dates from before the
  // restart.
  await workbench.timeline
    .getByRole("button", { name: /^Trabalhou/ })
    .last()
    .click();
  await workbench.timeline.getByRole("button", { name: /^Retomou o fluxo corrigir-e-conferir/ }).click();
  await workbench.timeline.getByRole("button", { name: /^conferir.*2ª tentativa · passou/ }).waitFor();
});

test("the person's own subagent can be called until it is switched off", async () => {
  const { page } = workbench;
  const toSubagents = async () => {
    await page.getByRole("button", { name: "Ajustes" }).click();
    await page.getByRole("button", { name: "Subagentes", exact: true }).click();
  };
  // Counts the person's subagent among the suggestions. It first waits for `performance`, which
  // shows that the list is open; otherwise a count of 0 could just mean that it came too early.
  const offered = async () => {
    await page.getByRole("button", { name: "Voltar para Código" }).click();
    await page.getByRole("textbox", { name: "Mensagem para o agente" }).fill("@a");
    await page.getByRole("option", { name: /^performance/ }).waitFor();
    return page.getByRole("option", { name: /^arquivista/ }).count();
  };
  await toSubagents();
  await page.getByRole("button", { name: "Novo subagente" }).click();
  await page.getByRole("textbox", { name: "Nome" }).waitFor();
  // Typed without a click, so the name field must already have the focus. The capital letter is
  // there to be refused.
  await page.keyboard.type("Arquivista");
  await page.getByRole("textbox", { name: "Descrição" }).fill("Acha decisões antigas");
  await page.getByRole("textbox", { name: "Instruções" }).fill("Leia as notas.");
  const save = page.getByRole("button", { name: "Salvar" });
  await save.click();
  const problem = page.getByRole("alert").filter({ hasText: "letras minúsculas" });
  // The position is measured from the top of the window, so a value above zero means that the
  // message is not scrolled away above it.
  await expect.poll(async () => (await problem.boundingBox())?.y).toBeGreaterThan(0);
  await page.getByRole("textbox", { name: "Nome" }).fill("arquivista");
  await save.click();
  expect(await offered()).toBe(1);

  await toSubagents();
  await page.getByRole("switch", { name: "arquivista" }).click();
  // Waits until the switch shows off before leaving, so that the count after it is not taken too
  // soon.
  await page.getByRole("switch", { name: "arquivista", checked: false }).waitFor();
  expect(await offered()).toBe(0);
});
