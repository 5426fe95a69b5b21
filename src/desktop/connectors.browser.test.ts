/*
 * Takes two connectors through the workbench's own pages, from being added to being used by the
 * agent. Both tests share one workbench and one connector server, started together before them,
 * and reach the settings through the same helper. The first connects a service by its address and
 * follows it through sign-in, tool calls, an embedded view, disconnecting and a key. The second
 * pastes a command that is started on this computer, then looks for its secret in the stored
 * configuration and for its tool among those a subagent can get.
 */
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type ConnectorServer, startConnectorServer } from "../../stand-ins/connectors/connector-server.ts";
import { placeTaskProgram } from "../../stand-ins/connectors/task-program.ts";
import { RunningWorkbench } from "./testing/running-workbench.ts";

let workbench: RunningWorkbench;
let server: ConnectorServer;
/** Only the person's shell knows the programs in this folder. */
const programs = mkdtempSync(join(tmpdir(), "programs-"));
beforeAll(async () => {
  const SHELL = join(programs, "shell");
  writeFileSync(SHELL, `#!/bin/sh\nshift\nPATH="${programs}:$PATH" exec /bin/sh "$@"\n`, { mode: 0o755 });
  // The name leads to the Node that runs the tests. A command called "own-node" starts only if it
  // is looked up in the shell's PATH.
  symlinkSync(process.execPath, join(programs, "own-node"));
  // Without a terminal, as from an icon.
  const environment = { SHELL, TERM: "" };
  [workbench, server] = await Promise.all([RunningWorkbench.start({ environment }), startConnectorServer()]);
});
afterAll(async () => {
  // Either variable is still unset if starting failed, hence the optional calls. The folder goes
  // last, when nothing runs from it any longer.
  await workbench?.close();
  server?.close();
  rmSync(programs, { recursive: true });
});

async function toConnectors(): Promise<void> {
  const { page } = workbench;
  await page.keyboard.press("Control+n");
  await page.getByRole("button", { name: "Ajustes" }).click();
  await page.getByRole("button", { name: "Conectores", exact: true }).click();
}

test("a service is added, signed in to in the browser, used by the agent and by its own view", async () => {
  const { page } = workbench;
  await toConnectors();
  await page.getByRole("button", { name: "Adicionar conector" }).click();
  await page.getByRole("button", { name: "Adicionar Context7" }).click();
  // Without the exact match, "Adicionar" would also find "Adicionar conector" and "Adicionar
  // Context7", since names are otherwise matched by part.
  await page.getByRole("button", { name: "Adicionar", exact: true }).last().click();
  // A server on this computer replaces the real service.
  await page.getByRole("button", { name: "Mais sobre Context7" }).click();
  await page.getByRole("button", { name: "Configurar" }).last().click();
  await page.getByRole("textbox", { name: "Endereço" }).fill(server.privateUrl);
  await page.getByRole("button", { name: "Salvar" }).click();
  // "Conectar" is also a part of "Desconectar", so the name must match exactly.
  await page.getByRole("button", { name: "Conectar", exact: true }).click();
  const address = page.locator("code").filter({ hasText: "/authorize" });
  // The test plays the browser: it takes the sign-in address from the page and adds the person's
  // decision to its query. The page it gets back tells that the sign-in has ended.
  const url = (await address.textContent()) ?? "";
  const answer = await fetch(`${url}&decision=allow`);
  expect(await answer.text()).toContain("Você pode fechar esta aba");
  await page.getByText("4 ferramentas · conta conectada").waitFor();

  await workbench.begin("use a ferramenta tasks_add com comprar leite");
  const card = await workbench.card(/context/i);
  expect(await card.textContent()).toContain("comprar leite");
  await card.getByRole("button", { name: "Permitir uma vez" }).click();
  await workbench.read(/tasks_add respondeu: 2. \[ \] comprar leite/);

  await workbench.write("use a ferramenta tasks_board");
  await (await workbench.card(/context/i)).getByRole("button", { name: "Permitir uma vez" }).click();
  // The view's content lies in a frame within a frame, so both have to be passed.
  const view = page.frameLocator("iframe[title^='Interface']").frameLocator("iframe");
  await view.getByRole("button", { name: "Feito: comprar leite" }).click();
  // Consent for tasks_board doesn't extend to what its view calls: tasks_finish asks on its own.
  const question = await workbench.card(/chamada do aplicativo: tasks_finish/);
  await question.getByRole("button", { name: "Permitir uma vez" }).click();
  // The button goes away only when the result has come back to the view, so the call is on the
  // server's list by the next line.
  await view.getByRole("button", { name: "Feito: comprar leite" }).waitFor({ state: "detached" });
  expect(server.tasks.calls.at(-1)).toEqual({ name: "tasks_finish", args: { id: 2 } });

  await toConnectors();
  await page.getByRole("button", { name: "Mais sobre Context7" }).click();
  await page.getByRole("button", { name: "Desconectar" }).click();
  await page.getByText("Falta conectar sua conta").waitFor();
  // A key takes the place of the account, also when it comes later.
  await page.getByRole("button", { name: "Configurar" }).last().click();
  await page.getByLabel("Chave de API (opcional)").fill("k3y");
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByText("O token foi recusado pelo servidor").waitFor();
  // The refusal above is expected. What counts is that the server's last request carried the key
  // in this header.
  expect(server.requests.at(-1)).toMatchObject({ headers: { context7_api_key: "k3y" } });
});

test("a pasted command serves the agent at once, and its secret stays out of the configuration", async () => {
  const { page } = workbench;
  const program = await placeTaskProgram(workbench.store);
  await toConnectors();
  await page.getByRole("button", { name: "Adicionar conector" }).click();
  await page.getByRole("button", { name: "Colar definição" }).click();
  const tasks = { command: "own-node", args: [program], env: { TASKS_KEY: "s3cret" } };
  await page.getByRole("textbox", { name: "Definição" }).waitFor();
  // The field has the focus already, so text can be pasted at once.
  await page.keyboard.insertText(JSON.stringify({ mcpServers: { tarefas: tasks } }));
  // The name shown joins the connector's name and the variable's: "tarefas" and TASKS_KEY.
  await page.getByText("TAREFAS_TASKS_KEY").waitFor();
  await page.getByRole("button", { name: "Adicionar 1" }).click();
  await page.getByText("4 ferramentas · comando neste computador").waitFor();
  // The connector already runs here, so the secret has reached the program although the file lacks
  // it.
  expect(readFileSync(join(workbench.store, "mcp.json"), "utf8")).not.toContain("s3cret");

  await workbench.begin("use a ferramenta tarefas_tasks_list");
  await (await workbench.card(/tarefas/)).getByRole("button", { name: "Permitir uma vez" }).click();
  await workbench.read(/tasks_list respondeu: 1. \[ \] Regar as plantas/);

  await page.getByRole("button", { name: "Ajustes" }).click();
  await page.getByRole("button", { name: "Subagentes", exact: true }).click();
  await page.getByRole("button", { name: "Novo subagente" }).click();
  await page.getByText("Só estas").click();
  await page.getByRole("checkbox", { name: "tarefas_tasks_list" }).waitFor();
});
