// Starts the practice gateway and the practice connector, and says where the practice harness lies: [--port N] [--log].
// With --log both tell what they do, one line an event.
import { copyFileSync, mkdirSync, mkdtempSync, openSync, readSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { importTypeScript } from "./run.mjs";
import { root, setUp } from "./setup.mjs";

await setUp();
const harness = await placeHarness();
const { baseUrl } = await importTypeScript(join(root, "stand-ins/gateway/main.ts"));
const { openUrl, privateUrl, program } = await startConnector();
const host = await placeRemoteHost();
console.log(`harness at ${harness}
connector at ${openUrl}, with a sign-in at ${privateUrl}, and as a command: node ${program}
marketplace at ${await placeMarketplace()}: add it in the settings, under Plugins

To use them, start the workbench with
  VORQ_PRACTICE_GATEWAY="${baseUrl}" VORQ_OMP_BIN="${harness}"${process.argv.includes("--log") ? ` STANDIN_LINES="${followHarness()}"` : ""} npm start
If its settings already name a gateway, enter the address above there, with the key "practice".
A connector is added in the settings too: "use the tool tasks_add with buy milk" then uses it.
The gateway has computers for cloud sessions, with two repositories: offer the cloud in the settings, under Cloud.

For a host to practise with, set these two before "npm start" as well, and connect a new session to ana@estufa and the folder ~/dados:
  PATH="${host.folder}/bin:$PATH" VORQ_REMOTE_PINS="${host.environment.VORQ_REMOTE_PINS}"`);

/** On the same port each time, if it is free: the workbench keeps the address. */
async function startConnector() {
  const folder = join(root, "stand-ins/connectors");
  const { startConnectorServer } = await importTypeScript(join(folder, "connector-server.ts"));
  const { placeTaskProgram } = await importTypeScript(join(folder, "task-program.ts"));
  const server = await startConnectorServer(28101).catch(() => startConnectorServer());
  return { ...server, program: await placeTaskProgram(join(root, "dist/stand-ins")) };
}

/** The harness where the build puts it too, made from the present sources. */
async function placeHarness() {
  const { harnessExecutable } = await importTypeScript(join(root, "stand-ins/harness/executable.ts"));
  const file = join(root, "dist/stand-ins/omp");
  mkdirSync(join(root, "dist/stand-ins"), { recursive: true });
  // A harness that is running keeps its file.
  copyFileSync(await harnessExecutable(), `${file}.new`);
  renameSync(`${file}.new`, file);
  return file;
}

/** This machine with another home, behind an `ssh` of its own. */
async function placeRemoteHost() {
  const { PracticeHost } = await importTypeScript(join(root, "stand-ins/remote-host/remote-host.ts"));
  return PracticeHost.place(join(root, "dist/stand-ins/remote-host"));
}

/** A repository with a plugin to practise with. */
async function placeMarketplace() {
  const { makeMarketplace } = await importTypeScript(join(root, "stand-ins/marketplace/marketplace.ts"));
  const folder = join(root, "dist/stand-ins/marketplace");
  rmSync(folder, { recursive: true, force: true });
  makeMarketplace(folder);
  return folder;
}

/** Prints the lines that every harness writes into a common file, and removes the file at the end. */
function followHarness() {
  const folder = mkdtempSync(join(tmpdir(), "stand-ins-"));
  const file = join(folder, "harness.log");
  const lines = openSync(file, "a+", 0o600);
  const chunk = Buffer.alloc(64 * 1024);
  setInterval(() => {
    for (let size = readSync(lines, chunk); size > 0; size = readSync(lines, chunk)) {
      process.stdout.write(chunk.subarray(0, size));
    }
  }, 200);
  process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
  return file;
}
