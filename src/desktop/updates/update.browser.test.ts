/*
 * Runs a whole update as a person would: an installed package of version 0.1.5 finds 0.2.0 on a
 * local HTTPS server, refuses an altered copy, then installs the true one and restarts. `answers`
 * links setup and test, since the server looks it up at each request and the test swaps the file
 * there between the two attempts. The certificate and the manifest must be in place before the
 * workbench starts.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "../testing/running-workbench.ts";
import { packApplication } from "./packed-application.fixture.ts";

const NAME = `VORQ-Code-0.2.0-${process.arch === "x64" ? "x86_64" : process.arch}.AppImage`;

const folder = mkdtempSync(join(tmpdir(), "updates-"));
/**
 * The spaces in the folder and the file name make the update cope with paths that need quoting.
 */
const installed = join(folder, "my apps", "VORQ Code.AppImage");
const inside = (name: string) => join(folder, name);
const answers = new Map<string, Buffer>();
let server: Server;
let workbench: RunningWorkbench;

beforeAll(async () => {
  // Node checks an IP address against a certificate's alternative names and not its common name,
  // so the address must be in `subjectAltName`.
  const subject = ["-subj", "/CN=127.0.0.1", "-addext", "subjectAltName=IP:127.0.0.1", "-days", "2"];
  const keys = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];
  const files = ["-keyout", inside("key.pem"), "-out", inside("certificate.pem")];
  execFileSync("openssl", ["req", "-x509", ...keys, ...subject, ...files], { stdio: "ignore" });
  const certificate = { key: readFileSync(inside("key.pem")), cert: readFileSync(inside("certificate.pem")) };
  server = createServer(certificate, ({ url = "" }, response) => {
    const answer = answers.get(url);
    response.writeHead(answer ? 200 : 404).end(answer);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const releases = `https://127.0.0.1:${(server.address() as AddressInfo).port}/code`;

  mkdirSync(join(installed, ".."));
  packApplication(installed, { version: "0.1.5", releases });
  packApplication(inside(NAME), { version: "0.2.0", releases });
  // Size and checksum come from the true file. The altered answer has the same length, so the size
  // fits and the checksum has to tell them apart.
  const release = readFileSync(inside(NAME));
  const asset = {
    ...{ surface: "desktop", os: "linux", arch: process.arch, format: "appimage", name: NAME },
    ...{ url: `${releases}/v0.2.0/${NAME}`, size: release.length },
    sha256: createHash("sha256").update(release).digest("hex"),
  };
  const product = { id: "vorq-code", name: "VORQ Code" };
  const manifest = { schemaVersion: 1, product, version: "0.2.0", assets: [asset] };
  answers.set("/code/latest/manifest.json", Buffer.from(JSON.stringify(manifest)));
  // The file was altered on the way.
  answers.set(`/code/v0.2.0/${NAME}`, Buffer.concat([release.subarray(0, -1), Buffer.from("!")]));

  // Downloads go to `tmpdir()`, which follows `TMPDIR`, so `afterAll` removes what is left of them
  // with the rest.
  mkdirSync(inside("temporary"));
  workbench = await RunningWorkbench.start({
    environment: { NODE_EXTRA_CA_CERTS: inside("certificate.pem"), TMPDIR: inside("temporary") },
    program: [installed],
  });
  // Request paths begin with a slash, so this entry only keeps the true bytes for the second
  // attempt.
  answers.set("release", release);
});
afterAll(async () => {
  await workbench?.close();
  server?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const runningId = () => Number(readFileSync(`${installed}.pid`, "utf8"));

test("an altered release is refused, the true one takes the place of the running application", async () => {
  const first = runningId();
  await workbench.page.getByRole("button", { name: "Nova versão: 0.2.0" }).click();
  await workbench.page.getByText("Esta é a versão 0.1.5.").waitFor();
  await workbench.page.getByRole("button", { name: "Atualizar e reiniciar" }).click();
  await workbench.page.getByText("O download ficou incompleto.").waitFor();
  expect(runningId()).toBe(first);

  answers.set(`/code/v0.2.0/${NAME}`, answers.get("release") ?? Buffer.of());
  await workbench.page.getByRole("button", { name: "Tentar novamente" }).click();
  await expect.poll(runningId, { timeout: 30_000 }).not.toBe(first);
  const second = runningId();
  try {
    await workbench.drive();
    await workbench.page.getByRole("button", { name: "Ajustes" }).click();
    await workbench.page.getByRole("button", { name: "Atualizações" }).click();
    await workbench.page.getByText("Esta é a versão 0.2.0.").waitFor();
    await workbench.page.getByText("Nenhuma versão nova").waitFor();
    // No old version, partial copy or other leftover may stay beside the application.
    await expect
      .poll(() => readdirSync(join(installed, "..")).sort())
      .toEqual(["VORQ Code.AppImage", "VORQ Code.AppImage.pid"]);
  } finally {
    // The update started this process, not the test, and it must be gone before `afterAll` deletes
    // its files.
    process.kill(second);
    await expect.poll(() => isRunning(second), { timeout: 10_000 }).toBe(false);
  }
});

function isRunning(id: number): boolean {
  try {
    // Signal 0 sends nothing and only asks whether the process exists. The call throws once it is
    // gone.
    return process.kill(id, 0);
  } catch {
    return false;
  }
}
