// biome-ignore-all lint/suspicious/noTemplateCurlyInString: references to variables are written so
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { prepareRemoteTools } from "../../desktop/remote/tools/provisioning.ts";
import {
  readOauthCredential,
  readServerVariables,
  setOauthCredential,
  setServerVariables,
} from "../../host/connectors/servers/credentials-file.ts";
import { listCustomMcpServers, saveCustomMcpServer } from "../../host/connectors/servers/server-registry.ts";
import { temporaryFolder } from "../../host/files/temporary-folder.fixture.ts";
import { readHarnessProviderRegistry, saveHarnessProvider } from "../../host/models/custom-providers.ts";
import { pluginMcpServers } from "../../host/plugins/plugin-servers.ts";
import { readPluginRegistry, updatePluginRegistry } from "../../host/plugins/registry/registry.ts";
import { haveCredentials } from "../../host/remote/provisioning/credentials.ts";
import { validatePayload } from "../../host/remote/provisioning/payload.ts";
import { portableServer } from "../../host/remote/provisioning/portable-server.ts";
import { getDesktopSettings, saveDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { readJson } from "../../host/state/json-file.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { GATEWAY_KEY_PROVIDER, type RemoteToolSelection } from "../../shared/remote/remote-workspace.ts";
import { applyRemoteProvisioning } from "./apply.ts";

const NOTHING = { skills: [], plugins: [], mcpServers: [], providers: [], includeCredentials: false };
const signal = new AbortController().signal;

let folder: string;
let here: string;
let there: string;
beforeEach(() => {
  folder = temporaryFolder();
  [here, there] = [join(folder, "here"), join(folder, "there")];
  vi.stubEnv("VORQ_STORE_ROOT", here);
  vi.stubEnv("PATH", `${folder}/bin:${process.env.PATH}`);
  program("bin/estoque");
  setLanguage("en");
});
afterEach(() => {
  vi.unstubAllEnvs();
  setLanguage("pt-BR");
});

function write(path: string, content: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
}
function program(path: string): void {
  write(path, "#!/bin/sh\n");
  chmodSync(join(folder, path), 0o755);
}
const send = async (selection: Partial<RemoteToolSelection>) =>
  applyRemoteProvisioning(
    JSON.parse(JSON.stringify(await prepareRemoteTools({ ...NOTHING, ...selection }))),
    there,
    signal,
  );

test("skills and plugins arrive whole, without what is secret or of this machine", async () => {
  write("here/skills/notas/SKILL.md", "---\nname: notas\ndescription: d\n---\n");
  program("here/skills/notas/bin/run");
  write("here/skills/notas/.env", "KEY=1");
  write("here/skills/notas/node_modules/x.js", "");
  write("care/.claude-plugin/plugin.json", '{"name":"care","userConfig":{"api_token":{"default":"t"}}}');
  write(
    "care/.mcp.json",
    '{"mcpServers":{"care":{"command":"${CLAUDE_PLUGIN_ROOT}/serve","env":{"KEY":"secret"}}}}',
  );
  program("care/serve");
  const dates = { installedAt: "2026-01-01", lastUpdated: "2026-01-01" };
  updatePluginRegistry(here, ({ plugins }) => {
    plugins["care@shop"] = {
      ...{ name: "care", marketplace: "shop", version: "1.0.0", enabled: true, ...dates },
      installPath: join(folder, "care"),
      config: { api_token: "mine", place: "south" },
    };
  });
  await send({ skills: ["global/vorq/notas"], plugins: ["care@shop"] });

  expect(readdirSync(join(there, "skills/notas"), { recursive: true }).sort()).toEqual([
    "SKILL.md",
    "bin",
    "bin/run",
  ]);
  expect(lstatSync(join(there, "skills/notas/bin/run")).mode & 0o777).toBe(0o700);
  const [server] = pluginMcpServers(there);
  expect(readPluginRegistry(there).plugins["care@shop"]).toMatchObject({ config: { place: "south" } });
  expect(server).toMatchObject({ enabled: false, entry: { env: { KEY: "${KEY}" } } });
  expect(server?.entry.command).toMatch(/remote\/[0-9a-f]{24}\/serve$/);
  expect(JSON.stringify(server)).not.toMatch(`${join(folder, "care")}|secret`);
  expect(readdirSync(there).filter((name) => name.startsWith(".remote"))).toEqual([]);

  write("care/.mcp.json", '{"mcpServers":{"care":{"url":"https://a.test/mcp?key=1"}}}');
  await expect(send({ plugins: ["care@shop"] })).rejects.toThrow("care: Use an HTTP(S) URL without");
  write("care/.mcp.json", '{"mcpServers":{"api":{"command":"nowhere-to-be-found"}}}');
  await expect(send({ plugins: ["care@shop"] })).rejects.toThrow("or deselect care.");
});

test("secrets travel only when the person says so, and never outlive what they belong to", async () => {
  saveCustomMcpServer("estoque", { command: "estoque", env: { TOKEN: "mine" } }, here);
  setServerVariables("estoque", { OTHER: "two" }, here);
  await send({ mcpServers: ["estoque"] });
  expect(listCustomMcpServers(there)[0]?.entry).toMatchObject({ env: { TOKEN: "${TOKEN}" } });
  expect(readServerVariables("estoque", there)).toEqual({});

  await send({ mcpServers: ["estoque"], includeCredentials: true });
  expect(readServerVariables("estoque", there)).toEqual({ OTHER: "two" });
  const grant = {
    serverUrl: "https://a.test",
    tokenEndpoint: "https://a.test/t",
    clientId: "c",
    accessToken: "a",
  };
  setOauthCredential("estoque", grant, there);
  await send({ mcpServers: ["estoque"], includeCredentials: true });
  expect(readOauthCredential("estoque", there)).toEqual(grant);
  saveCustomMcpServer("estoque", { url: "https://b.test/mcp" }, here);
  await send({ mcpServers: ["estoque"] });
  expect(readOauthCredential("estoque", there)).toBeUndefined();
  expect(readServerVariables("estoque", there)).toEqual({});
});

test("providers keep a key for as long as they stay in one place", async () => {
  const model = { id: "m", name: "M", contextWindow: 1000, maxTokens: 100 };
  const draft = {
    name: "Own",
    baseUrl: "https://a.test/v1",
    api: "openai-responses",
    models: [model],
  } as const;
  const save = (changes: object) =>
    saveHarnessProvider({ ...draft, models: [model], apiKey: "", clearApiKey: false, ...changes }, here)
      .providers[0]?.id;
  const id = save({ apiKey: "mine" }) ?? "";
  const key = () => readHarnessProviderRegistry(there).providers[0]?.apiKey;
  await send({ providers: [id], includeCredentials: true });
  await send({ providers: [id] });
  expect(key()).toBe("mine");
  save({ id, baseUrl: "https://b.test/v1" });
  await send({ providers: [id] });
  expect(key()).toBeUndefined();
});

test("the gateway's key is kept there, a lent account is not", async () => {
  saveDesktopSettings({ baseUrl: "https://gateway.test/api", apiKey: "key" });
  await expect(prepareRemoteTools({ ...NOTHING, providers: [GATEWAY_KEY_PROVIDER] })).rejects.toThrow(
    "Enable credential transfer",
  );
  await send({ providers: [GATEWAY_KEY_PROVIDER], includeCredentials: true });
  const stored = () => readJson(join(there, "settings.json"));
  expect(stored()).toEqual({ baseUrl: "https://gateway.test/api", apiKey: "key" });
  expect(getDesktopSettings().apiKey).toBe("key");

  const transientGateway = { baseUrl: "https://other.test/api", headers: { cookie: "session=1" } };
  const payload = { version: 1, skills: [], plugins: [], mcpServers: [], providers: [], transientGateway };
  expect(await applyRemoteProvisioning(payload, there, signal)).toEqual({ transientGateway });
  expect(stored()).toEqual({ baseUrl: "https://other.test/api" });
});

test("a refusal leaves everything as it was", async () => {
  saveCustomMcpServer("estoque", { command: "estoque" }, here);
  await send({ mcpServers: ["estoque"] });
  const before = readFileSync(join(there, "mcp.json"), "utf8");
  saveCustomMcpServer("ausente", { command: "nowhere-to-be-found" }, here);
  write("here/skills/notas/SKILL.md", "---\nname: notas\ndescription: d\n---\n");
  await expect(send({ skills: ["global/vorq/notas"], mcpServers: ["ausente"] })).rejects.toThrow(
    'Install "nowhere-to-be-found" on the remote host or deselect ausente.',
  );
  saveCustomMcpServer("local", { command: "node", args: ["/home/ana/server.js"] }, here);
  await expect(send({ mcpServers: ["estoque", "local"] })).rejects.toThrow(
    "local: MCP configuration uses a local path.",
  );
  expect(readFileSync(join(there, "mcp.json"), "utf8")).toBe(before);
  expect(readdirSync(there)).not.toContain("skills");

  symlinkSync("/tmp", join(there, "skills"));
  await expect(send({ skills: ["global/vorq/notas"] })).rejects.toThrow(
    "Symbolic links cannot be provisioned.",
  );
  symlinkSync("/etc/passwd", join(here, "skills/notas/passwd"));
  await expect(send({ skills: ["global/vorq/notas"] })).rejects.toThrow(
    "notas: Symbolic links cannot be transferred.",
  );
});

test.each<[string[], boolean]>([
  [["--port", "80", "notes"], false],
  [["--token", "abc"], true],
  [["--token", "${TOKEN}"], false],
  [["--api-key=abc"], true],
  [["-H", "Authorization: Bearer abc"], true],
  [["-HAuthorization: Bearer ${TOKEN}"], false],
  [["--header", "Cookie: a=${A}; b=2"], true],
  [["-u", "ana:${PASSWORD}"], true],
  [["https://host.test/?access_token=abc"], true],
  [["https://ana:secret@host.test"], true],
  [["https://host.test/?page=2#key=${KEY}"], false],
  [["${BASE}/?sig=abc"], true],
  [["Bearer abc"], true],
])("arguments %j hold secrets: %s", (args, expected) => {
  expect(haveCredentials(args)).toBe(expected);
});

test.each([
  [{ command: "/usr/bin/python" }, "local path"],
  [{ command: "python", args: ["--file=~/notes"] }, "local path"],
  [{ command: "python", cwd: "/srv" }, "directory is local"],
  [{ command: "python -m x" }, "without arguments"],
  [{ command: "python", args: ["--token=abc"] }, "credential argument"],
  [{ url: "https://host.test/?key=1" }, "without credentials"],
])("%j stays here: %s", (entry, reason) => {
  expect(() => portableServer(entry, { includeCredentials: false })).toThrow(reason);
});

test("an address keeps its secrets by name", () => {
  const entry = { url: "https://host.test/mcp", headers: { "X-Api-Key": "abc" } };
  expect(portableServer(entry, { includeCredentials: false }).headers).toEqual({
    "X-Api-Key": "${REMOTE_HEADER_X_API_KEY}",
  });
});

const skillOf = (...paths: string[]) => ({
  skills: [{ id: "s", name: "s", files: paths.map((path) => ({ path, data: "", executable: false })) }],
});
test.each<[object, string]>([
  [skillOf("skill.md"), "SKILL.md is missing"],
  [skillOf("SKILL.md", "skill.md"), "Duplicate paths"],
  [skillOf("SKILL.md", "docs", "Docs/a.md"), "file and directory conflict"],
  [skillOf("SKILL.md", "../a"), "Invalid path"],
  [skillOf("SKILL.md", "a/.ENV.local"), "private or generated file"],
  [skillOf("SKILL.md", ...Array.from({ length: 1024 }, (_, index) => `${index}`)), "exceeds file limits"],
  [{ credentials: { servers: { other: {} }, plugins: {} } }, "unselected tool"],
  [{ mcpServers: Array(65).fill({}) }, "Too many tools"],
  [{ gateway: { baseUrl: "https://a.test", apiKey: "" } }, "Invalid gateway API key."],
])("a payload is refused: %#", (part, reason) => {
  const payload = { version: 1, skills: [], plugins: [], mcpServers: [], providers: [], ...part };
  expect(() => validatePayload(payload)).toThrow(reason);
});

test("a program that somebody installed since the host began to work is found", async () => {
  vi.stubEnv("HOME", folder);
  vi.stubEnv("SHELL", "/bin/sh");
  write(".profile", "PATH=$HOME/.local/bin:$PATH\n");
  program(".local/bin/relogio");
  saveCustomMcpServer("relogio", { command: "relogio" });
  await send({ mcpServers: ["relogio"] });
  expect(listCustomMcpServers(there)).toMatchObject([{ name: "relogio" }]);
});
