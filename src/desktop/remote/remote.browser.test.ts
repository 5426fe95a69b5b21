/*
 * Drives one running workbench against one practice host, both set up once and shared by the
 * tests. The tests build on each other and must run in order: the first attaches the folder and
 * starts a session, and the second goes on in that session and restarts the application. The third
 * commits what the first two left in the folder. The last rewrites the host's `ssh` script and
 * never restores it, so a test that needs a working connection cannot follow it.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PracticeHost } from "../../../stand-ins/remote-host/remote-host.ts";
import { RunningWorkbench, untilReleased } from "../testing/running-workbench.ts";

let host: PracticeHost;
let workbench: RunningWorkbench;
beforeAll(async () => {
  // The host comes first because the workbench is started with its environment.
  host = await PracticeHost.place(mkdtempSync(join(tmpdir(), "host-")));
  workbench = await RunningWorkbench.start({ environment: host.environment });
});
// The optional calls cover a setup that failed before one of the two was assigned.
afterAll(async () => {
  await workbench?.close();
  await host?.close();
});

test("connects to a host, and a turn there outlives the connection", async () => {
  const { page } = workbench;
  await page.keyboard.press("Control+n");
  // The command in this prompt runs until a file named `pronto` appears, which lets the test
  // decide when the turn may go on.
  await page.keyboard.type(`${untilReleased("pronto")}, depois pergunte`);
  await page.getByRole("button", { name: "Conectar a um host…" }).click();
  await page.getByRole("textbox", { name: "Host" }).fill("ana@estufa");
  await page.getByRole("textbox", { name: "Pasta" }).fill("~/dados");
  // Checking a box moves nothing: a second click must not meet another box.
  const key = page.getByRole("checkbox", { name: "Chave de API do gateway" });
  const place = await key.boundingBox();
  await key.check();
  expect(await key.boundingBox()).toEqual(place);
  await page.getByRole("button", { name: "Conectar", exact: true }).click();
  await page.getByRole("radio", { name: /dados.*estufa/, checked: true }).waitFor();

  // The prompt was typed before the connection dialog opened, so Enter also shows that the draft
  // survived attaching a host.
  await page.keyboard.press("Enter");
  await workbench.consent();
  await workbench.read("Executando");
  // The cut comes before the file is written, so the command is surely still running when the
  // connection breaks. The question and the answer below can then only arrive over a new
  // connection.
  host.cut();
  writeFileSync(join(host.home, "dados/pronto"), "");
  const question = await workbench.card(/Qual cor/);
  await question.getByText("Verde").click();
  await question.getByRole("button", { name: "Responder" }).click();
  await workbench.read(/Rodei until/);
  await workbench.read(/Você respondeu: Verde/);
  // While the session is at work, it stands elsewhere in the list.
  const heading = page.getByRole("navigation").getByRole("heading", { name: "dados · ana@estufa" });
  await expect.poll(() => heading.count()).toBe(1);
});

test("what was said while the host was away reaches it, and all is there after a restart", async () => {
  await workbench.write("rode `sleep 2`");
  await workbench.consent();
  await workbench.read("Executando");
  // Set before the cut, so that no attempt to reconnect can succeed in between.
  host.isReachable = false;
  host.cut();
  await workbench.write("depois leia preco.txt");
  await workbench.page.getByText("Sem conexão com ana@estufa.").waitFor();
  host.isReachable = true;
  await workbench.page.getByRole("button", { name: "Reconectar" }).click();
  await workbench.read(/Li preco.txt/);

  await workbench.write("crie notas.txt com uma ideia");
  await workbench.read(/Escrevi notas.txt/);
  await workbench.page.getByRole("button", { name: "Alterações", exact: true }).click();
  await workbench.page.locator(".review").getByText("uma ideia").waitFor();
  await workbench.page.getByRole("button", { name: "Terminal", exact: true }).click();

  await workbench.end();
  // Slows the host only for the coming start, so that the keys below are typed while the terminal
  // is still waiting. They must be kept until a shell exists to take them.
  host.delaySeconds = 1;
  await workbench.open();
  // The panel is open again, and its terminal waits for the connection.
  const terminal = workbench.page.getByRole("textbox", { name: "Entrada do terminal" });
  await terminal.focus();
  await terminal.pressSequentially("pwd\n");
  const lines = workbench.page.locator(".xterm-rows");
  await lines.filter({ hasText: `${host.home}/dados` }).waitFor();
  await workbench.page.getByRole("button", { name: "Fechar o painel lateral" }).click();
  // This is the session of the first test. The second never began a new one, so its reply about
  // `preco.txt` belongs to the same history.
  await workbench.page
    .getByRole("navigation")
    .getByRole("button", { name: /^rode `?until/ })
    .click();
  await workbench.read(/Li preco.txt/);
});

test("changes on another host are committed there, with a message that is written here", async () => {
  const { page } = workbench;
  const folder = join(host.home, "dados");
  // The host's home is a folder on this machine, so git can work on it directly, without the
  // connection.
  const git = (...words: string[]) => execFileSync("git", words, { cwd: folder, encoding: "utf8" });
  git("config", "user.name", "Ana");
  git("config", "user.email", "ana@example.com");
  // Commits what the earlier tests left behind. The edit below is then the only change, as the
  // button "Commit de 1 arquivo" requires.
  git("add", "--all");
  git("commit", "--quiet", "--message", "Mais cedo");

  await page.keyboard.press("Control+n");
  await page.getByRole("radio", { name: /dados.*estufa/ }).check({ force: true });
  await workbench.write("troque 10 por 12 em preco.txt");
  await workbench.read(/Alterei preco.txt/);

  await page.getByRole("button", { name: "Alterações", exact: true }).click();
  const panel = page.getByRole("complementary", { name: "Alterações" });
  await panel.getByRole("button", { name: "Escrever a mensagem" }).click();
  const message = panel.getByRole("textbox", { name: "Mensagem do commit" });
  // The field is empty until the message has been generated, and reading it at once would give "".
  await expect.poll(() => message.inputValue()).not.toBe("");
  const written = await message.inputValue();
  await panel.getByRole("button", { name: "Commit de 1 arquivo" }).click();
  await panel.getByText(/Commit \w{7} criado/).waitFor();
  // `%s` yields only the subject, so this comparison holds for a message of one line.
  expect(git("log", "--format=%s", "-1").trim()).toBe(written);
});

test("a host that answers nonsense keeps nobody from beginning a session elsewhere", async () => {
  const { page } = workbench;
  const ssh = join(host.folder, "bin/ssh");
  // Trailing newlines go so that the pipe joins the script's last command instead of starting a
  // line of its own.
  const honest = readFileSync(ssh, "utf8").trimEnd().replace("exec env", "env");
  // Turns `"branches":["main"]` into `"branches":5` in the host's replies. `-u` keeps sed from
  // holding replies back in its buffer. Overwriting the existing file leaves its executable bit as
  // it was.
  writeFileSync(ssh, `${honest} | sed -u 's/"branches":[[][^]]*]/"branches":5/'\n`);
  host.cut();
  await page.keyboard.press("Control+n");
  await page.getByRole("radio", { name: /loja/ }).check({ force: true });
  await page.getByRole("radio", { name: /dados.*estufa/ }).check({ force: true });
  await page.getByText("Não foi possível mostrar isto.").waitFor();
  // The broken view must give way once a healthy folder is chosen again.
  await page.getByRole("radio", { name: /loja/ }).check({ force: true });
  await page.getByRole("button", { name: /Na branch main/ }).waitFor();
});
