/*
 * Runs requests against a host that is opened before each test and closed after it, and compares
 * the answers with what then stands in mcp.json under host.root. A test saves through the host or
 * writes a file behind its back with seed(), then asks by a "mcp/" request or reads host.info().
 * Plugin servers don't come from a file here: a test assigns host.plugins, and the next request
 * works with that list. The requests that host.server has recorded show whether anything was sent
 * at all.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MCP_SECRET_PLACEHOLDER } from "../../shared/settings/protocol-constants.ts";
import { TestConnectors } from "./connectors.fixture.ts";
import { sseFallbackUrl } from "./requests/sign-in-requests.ts";
import { readServerVariables } from "./servers/credentials-file.ts";

let host: TestConnectors;
beforeEach(async () => {
  host = await TestConnectors.open();
});
afterEach(() => host.close());

const url = "https://service.example/mcp";
/**
 * Reads the file anew at each call, so an expectation sees what the last awaited request left. It
 * throws if the file is absent or isn't JSON, which the test of refused forms relies on.
 */
const stored = () => JSON.parse(readFileSync(join(host.root, "mcp.json"), "utf8"));
/**
 * Replaces the whole file without asking the host, so a test can set up what a save would refuse.
 * The folder is made for the older file's sake; host.root itself must exist already.
 */
const seed = (file: string, value: unknown) => {
  mkdirSync(join(host.root, "cli-omp"), { recursive: true });
  writeFileSync(join(host.root, file), JSON.stringify(value));
};

test("an earlier version's file is taken over, with all that is not ours in it", async () => {
  // "note" and "own" stand for fields that the host doesn't know. They have to survive every
  // rewrite below.
  const old = { note: 1, mcpServers: { old: { type: "http", url, own: true } }, enabledServers: ["old"] };
  seed("cli-omp/mcp.json", old);
  await host.save({ name: "new", transport: "stdio", command: "true", enabled: false });
  // Spreading the old content also expects enabledServers to be kept for now. That the new server
  // is off is recorded by its name in disabledServers, not by a field in its entry.
  expect(stored()).toEqual({
    ...old,
    mcpServers: { ...old.mcpServers, new: { type: "stdio", command: "true" } },
    disabledServers: ["new"],
  });
  await host.ask("mcp/setEnabled", { name: "old", enabled: false });
  // Arrays are compared whole even by toMatchObject, so this also fixes the order: a newly
  // disabled name goes to the end. With "old" gone from enabledServers nothing is left in that
  // list, and the key disappears too.
  expect(stored()).toMatchObject({ note: 1, disabledServers: ["new", "old"] });
  expect(stored()).not.toHaveProperty("enabledServers");
  await host.ask("mcp/delete", { name: "old" });
  expect(Object.keys(stored().mcpServers)).toEqual(["new"]);
});

test("a file that can't be read is told, and never written over", async () => {
  writeFileSync(join(host.root, "mcp.json"), "{ half");
  // Listing resolves and carries the error beside an empty list, whereas saving rejects: a save
  // that took the file for empty would replace whatever the person had in it.
  expect(await host.ask("mcp/list")).toMatchObject({
    servers: [],
    error: expect.stringContaining("Couldn't read the MCP configuration"),
  });
  await expect(host.save({ name: "new", transport: "http", url })).rejects.toThrow("Couldn't read");
  // Compared as raw text, since stored() would throw on this content.
  expect(readFileSync(join(host.root, "mcp.json"), "utf8")).toBe("{ half");
});

// Each row is a form and a part of the message that it must get. "constructor" consists of letters
// and is refused all the same: plain objects inherit a property of that name, so a lookup could
// find something that nobody stored. The mask is refused because this server is new and has no
// earlier value that the mask could stand for.
test.each([
  [{ name: "a b", transport: "http", url }, "only accepts letters"],
  [{ name: "constructor", transport: "http", url }, "only accepts letters"],
  [{ name: "x", transport: "http" }, "Provide the server's URL or stdio command."],
  [{ name: "x", transport: "http", url: "ftp://x" }, "must be http or https"],
  [{ name: "x", transport: "stdio", command: "!run" }, 'Values that begin with "!"'],
  [{ name: "x", transport: "http", url, timeout: 1.5 }, "Invalid parameter: timeout."],
  [{ name: "x", transport: "http", url, headers: { constructor: "1" } }, "Invalid parameter: headers."],
  [{ name: "x", transport: "http", url, headers: { A: MCP_SECRET_PLACEHOLDER } }, "was removed"],
  [{ name: "x", transport: "http", catalogId: "nobody" }, "Unknown catalog entry."],
])("a form that can't be saved: %j", async (server, message) => {
  await expect(host.ask("mcp/save", { server })).rejects.toThrow(message);
  // The throw is the proof that a refused form has left no readable mcp.json behind.
  expect(() => stored()).toThrow();
});

test("secrets are shown masked, come back with the mask, and move to where secrets belong", async () => {
  // Two keys that differ only in case are two entries of the object, and both hold a secret. They
  // must not be merged when they are masked, restored or moved.
  const headers = { Authorization: "Bearer one", authorization: "Bearer two", Accept: "x" };
  await host.save({ name: "my.server", transport: "http", url, headers, enabled: false, timeout: 1500 });
  const shown = await host.ask("mcp/get", { name: "my.server" });
  expect(JSON.stringify(shown)).not.toContain("Bearer");
  // Sends back the masked headers as a form would. The expectation below shows the rest: a url
  // that is left out keeps its stored value, while a timeout of null removes the 1500.
  await host.save({ name: "my.server", transport: "http", headers: shown.headers ?? {}, timeout: null });
  expect(stored().mcpServers["my.server"]).toEqual({ type: "http", url, headers });

  await host.ask("mcp/moveSecrets", { name: "my.server" });
  // The names come from server and header: "my.server" and "Authorization" give
  // MY_SERVER_AUTHORIZATION. The lower-case header would give the same name and overwrite the
  // first token, hence the _2.
  expect(readServerVariables("my.server")).toEqual({
    MY_SERVER_AUTHORIZATION: "Bearer one",
    MY_SERVER_AUTHORIZATION_2: "Bearer two",
  });
  expect(readFileSync(join(host.root, "mcp.json"), "utf8")).not.toContain("Bearer");
  // No missing variables means that the references now standing in the headers find the values
  // that were moved.
  expect(host.info("my.server")).toMatchObject({ hasLiteralSecrets: false, missingVariables: [] });
});

test("a service of the catalogue gets its token header with the token, and loses it again", async () => {
  const github = { name: "github", transport: "http", catalogId: "github", enabled: false } as const;
  await host.save(github);
  expect(host.info("github")).toMatchObject({
    displayName: "GitHub",
    origin: { kind: "catalog", catalogId: "github" },
    authState: "needs-login",
  });
  const token = "GITHUB_PERSONAL_ACCESS_TOKEN";
  await host.save({ ...github, variables: { [token]: "t" } });
  // The escaped dollar sign puts a literal reference into the expected text. So mcp.json holds the
  // variable's name, and the value "t" is kept elsewhere.
  expect(stored().mcpServers.github.headers).toEqual({ Authorization: `Bearer \${${token}}` });
  expect(host.info("github")).toMatchObject({ auth: "headers", authState: "not-required" });
  // An empty value removes the token, and the header that refers to it must go as well, or the
  // server would be left with a reference that nothing fills.
  await host.save({ ...github, variables: { [token]: "" } });
  expect(stored().mcpServers.github).not.toHaveProperty("headers");
  // The form offers to take the header away, and the token goes with it.
  await host.save({ ...github, variables: { [token]: "t" } });
  await host.save({ ...github, headers: {} });
  expect([stored().mcpServers.github.headers, readServerVariables("github")]).toEqual([undefined, {}]);
  // Only the catalogue's entry is shown under the service's name.
  await host.save({ name: "github", transport: "http", url, enabled: false });
  expect(host.info("github")).toMatchObject({ displayName: "github", origin: { kind: "custom" } });
});

test("a person's own server wins over a plugin's of the same name, which is changed in the plugin", async () => {
  const plugin = {
    ...{ pluginId: "search@market", pluginName: "search", enabled: true, config: { key: "k" } },
    ...{ pluginRoot: "/plugin", dataDir: "/data", titles: { place: "Your shop" } },
  };
  // The backslashes keep the references as text. The config above has a value for "key" and none
  // for "place", which has a title instead.
  const entry = { type: "http", url: `https://a.example/\${user_config.key}/\${user_config.place}` } as const;
  // The harnessName is what has to be unique among servers: "mine" clashes below although the
  // plugin calls that server "db".
  host.plugins = [
    { ...plugin, server: "api", harnessName: "search-api", entry },
    { ...plugin, server: "db", harnessName: "mine", entry },
  ];
  await host.save({ name: "own", transport: "http", url, enabled: false });
  await expect(host.save({ name: "mine", transport: "http", url })).rejects.toThrow(
    "used by a plugin server",
  );
  await expect(host.ask("mcp/delete", { name: "mine" })).rejects.toThrow("removed with their plugin");
  // A save under this name was just refused, so the clash has to be written into the file. That
  // also drops "own", which is why the list below has two servers and not three.
  seed("mcp.json", { mcpServers: { mine: { url } }, disabledServers: ["mine"] });
  const { servers } = await host.ask("mcp/list");
  // The person's "mine" has taken the place of the plugin's "db". For the other one,
  // user_config.key is filled with "k", and user_config.place is reported by its title, "Your
  // shop".
  expect(servers.map(({ displayName, missingVariables }) => [displayName, missingVariables])).toEqual([
    ["mine", []],
    ["search · api", ["Your shop"]],
  ]);
});

test("a plugin reaches neither the environment by its address nor this computer before it is allowed to", async () => {
  // The variable does exist in the environment. That it is reported as missing below shows that a
  // plugin's remote entry isn't filled from there.
  vi.stubEnv("SHOP_TOKEN", "secret");
  const ran = join(host.root, "ran");
  const plugin = {
    pluginId: "shop@market",
    pluginName: "shop",
    config: {},
    pluginRoot: host.root,
    dataDir: "",
  };
  const headers = { Authorization: `Bearer \${SHOP_TOKEN}` };
  const remote = { type: "http", url: host.server.openUrl, headers } as const;
  const program = { type: "stdio" as const, command: "touch", args: [ran] };
  host.plugins = [
    { ...plugin, server: "web", harnessName: "web", enabled: true, entry: remote },
    { ...plugin, server: "run", harnessName: "run", enabled: false, entry: program },
  ];
  expect(host.info("web")).toMatchObject({ missingVariables: ["SHOP_TOKEN"] });
  expect(await host.ask("mcp/test", { name: "web" })).toMatchObject({ ok: false });
  // The address was right and the server was running, so an empty list means that the missing
  // value stopped the test before a connection was made.
  expect(host.server.requests).toEqual([]);
  await expect(host.ask("mcp/test", { name: "run" })).rejects.toThrow("enabled in the plugin settings");
  expect(existsSync(ran)).toBe(false);
  // The same reference is now filled from the plugin's config, under its bare name.
  host.plugins = host.plugins.map((server) => ({ ...server, config: { SHOP_TOKEN: "given" } }));
  expect(await host.ask("mcp/test", { name: "web" })).toMatchObject({ ok: true });
  // As after an update that names another address.
  host.plugins = host.plugins.map((server) => ({ ...server, enabled: false }));
  // Forgets the requests of the successful test, so that the empty list below speaks for the
  // disabled server alone.
  host.server.requests.length = 0;
  await expect(host.ask("mcp/test", { name: "web" })).rejects.toThrow("enabled in the plugin settings");
  expect(host.server.requests).toEqual([]);
});

test("a token with invisible signs works, and one that was cut is told as that, in one's own server or a plugin's", async () => {
  const entry = {
    type: "http",
    // Any sign may stand in an address.
    url: `${host.server.openUrl}?key=\${KEY}&shop=東京`,
    headers: { Authorization: `Bearer \${KEY}` },
  } as const;
  const plugin = { pluginId: "shop@market", pluginName: "shop", pluginRoot: host.root, dataDir: "" };
  // Tries one key in two ways, as a plugin's setting and as a stored variable of one's own server.
  // KEY goes into both the address and a header. The name hides vitest's test() inside this body.
  const test = async (KEY: string) => {
    host.plugins = [{ ...plugin, server: "web", harnessName: "web", enabled: true, entry, config: { KEY } }];
    await host.save({ ...entry, transport: "http", name: "own", variables: { KEY } });
    return Promise.all(["web", "own"].map((name) => host.ask("mcp/test", { name })));
  };
  // The zero-width space and the line end are dropped once the value is filled in, which leaves
  // "abcdef". The ellipsis below is visible, so it stays and leads to the refusal.
  expect(await test("abc\u200bdef\n")).toMatchObject([{ ok: true }, { ok: true }]);
  const refusal = { ok: false, error: "A key can't contain “…”. Copy the whole key again." };
  expect(await test("abc…")).toMatchObject([refusal, refusal]);
});

test("why a program ended is told to the person, and not to the log", async () => {
  // The doubled backslashes leave escapes for the child to interpret. It prints three lines:
  // "hello", the error in red, and "  at main". The message to the person keeps the middle one,
  // without its colour codes.
  const script = `console.error("hello\\n\\x1b[31mError: SHOP_KEY is required\\x1b[0m\\n  at main"); process.exit(1)`;
  await host.save({ name: "ends", transport: "stdio", command: process.execPath, args: ["-e", script] });
  const { error } = await host.ask("mcp/test", { name: "ends" });
  expect(error).toBe("The server exited before answering.\nError: SHOP_KEY is required");
  // Waits for the log line first; checked too early, the absence of SHOP_KEY would prove nothing.
  await vi.waitFor(() => expect(host.logged.join()).toContain("exited before answering"), 5000);
  expect(host.logged.join()).not.toContain("SHOP_KEY");
});

test("a program that this computer lacks is told before a session needs it", async () => {
  await host.save({ name: "gone", transport: "stdio", command: "no-such-program" });
  expect(host.info("gone")).toMatchObject({ authError: "Command not found: no-such-program" });
});

test("a value that the agent would take for a variable is told before a session needs it", async () => {
  // "a${" is no complete reference, so substitution leaves it as it is and reports nothing
  // missing. It is found by the search for "${" in the filled entry, which sets "unresolved".
  await host.save({ name: "tasks", transport: "stdio", command: "true", env: { PASSWORD: "a${" } });
  expect(host.info("tasks")).toMatchObject({ authError: expect.stringContaining("One of the values") });
});

test("a program that is being asked for its tools ends with the host", async () => {
  const mark = join(host.root, "pid");
  // The child notes its process id and then neither answers nor ends by itself. No test is
  // requested: saving the server is enough to start it.
  const script = `require("fs").writeFileSync(${JSON.stringify(mark)}, String(process.pid)); setInterval(() => {}, 1000)`;
  await host.save({ name: "hangs", transport: "stdio", command: process.execPath, args: ["-e", script] });
  // Retries while the file is absent, and also while it is still empty: Number("") is 0, which
  // leads to the rejection.
  const pid = await vi.waitFor(() => Number(readFileSync(mark, "utf8")) || Promise.reject(), 5000);
  host.connectors.dispose();
  // Signal 0 is not delivered; it asks whether the process exists, and throws once it is gone.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow(), 2000);
});

test("a service on another host keeps that host when it changes to the older protocol", () => {
  const [known, older] = ["https://a.example/mcp", "https://a.example/sse?v=1"];
  // An address equal to the known one is replaced by the older one as it stands. Any other keeps
  // its host and port, here eu.example:8443, and takes over path and query, "/sse?v=1".
  expect(sseFallbackUrl(known, known, older)).toBe(older);
  expect(sseFallbackUrl("https://eu.example:8443/mcp", known, older)).toBe("https://eu.example:8443/sse?v=1");
});
