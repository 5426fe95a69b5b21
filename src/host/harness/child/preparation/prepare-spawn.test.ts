/*
 * Exercises the preparation of a harness child from end to end: it writes settings and provider
 * files into a temporary home, lets a local gateway answer for the models, and reads back the
 * files that a spawn leaves on disk. Further groups call the choice of a model and the rendering
 * of the two YAML documents directly, without a gateway. Global state is shared through the
 * environment variables, the log sink and the shim, so it is set before each test and undone after
 * it. Within a test, settings and providers must be written before the spawn that should see them.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { parse } from "yaml";
import { type Gateway, startGateway } from "../../../../../stand-ins/gateway/gateway.ts";
import { setLogSink } from "../../../diagnostics/log.ts";
import { temporaryFolder } from "../../../files/temporary-folder.fixture.ts";
import { harnessProvidersFile } from "../../../models/custom-providers.ts";
import { writeJson } from "../../../state/json-file.ts";
import { settingsFile } from "../../../state/state-directory.ts";
import { stopShim } from "../../gateway-shim/shim-server.ts";
import { renderHarnessConfig, renderHarnessModels } from "./config-documents.ts";
import { harnessModelFromCatalogue, resolveHarnessModelSelection } from "./model-selection.ts";
import { prepareHarnessSpawn, type SpawnConnectors } from "./prepare-spawn.ts";
import { harnessRuntimeDir, snapshotHarnessSpawn } from "./runtime-directory.ts";

const logged: string[] = [];
const closing: (() => unknown)[] = [];

// The fresh state root also matters for the sweep of old folders, which remembers in module state
// the runtime directories it has done: a root used twice would not be swept again.
beforeEach(() => {
  logged.length = 0;
  setLogSink((scope, ...parts) => logged.push([scope, ...parts].join(" ")));
  const home = temporaryFolder();
  vi.stubEnv("HOME", home);
  vi.stubEnv("VORQ_STORE_ROOT", join(home, "state"));
});
afterEach(async () => {
  stopShim();
  // `splice(0)` empties the list as it hands over the entries, so that a later test doesn't close
  // the same gateway twice.
  for (const close of closing.splice(0)) await close();
  vi.unstubAllEnvs();
  setLogSink();
});

async function signedIn(): Promise<Gateway> {
  const gateway = await startGateway();
  closing.push(() => gateway.close());
  writeJson(settingsFile(), { baseUrl: gateway.baseUrl, apiKey: "practice" });
  return gateway;
}

const model = (id: string, further = {}) => ({ id, name: id, contextWindow: 9, maxTokens: 8, ...further });
/**
 * `further` is spread last, so that its `models` replace the default list and are not added to it.
 */
const provider = (id: string, further = {}) => ({
  ...{ id, name: id, baseUrl: "http://mine/v1", api: "openai-completions" as const, models: [model("m")] },
  ...further,
});
/**
 * The order counts: user-b is second, hence its key's variable is VORQ_HARNESS_PROVIDER_2_KEY. Its
 * model id has a slash of its own, which makes the selector "user-b/m/1".
 */
const registry = {
  version: 1 as const,
  providers: [
    provider("user-a"),
    provider("user-b", {
      apiKey: "secret",
      models: [model("m/1", { supportsImages: true, thoughtLevels: ["off", "low"] })],
    }),
  ],
};

test("a conversation can be read after its model is gone, and with no model on offer at all", async () => {
  const wanted = "old/model";
  const offline = await prepareHarnessSpawn(wanted, { readOnly: true });
  // The selections are computed before the placeholder model is put into the choices, so they stay
  // empty although models.yml has an entry.
  expect(offline.modelSelections).toEqual([]);
  expect(parse(readFileSync(offline.modelsFile, "utf8")).providers.vorq.models[0].id).toBe(
    offline.providerModelId,
  );
  await signedIn();
  await expect(prepareHarnessSpawn(wanted)).rejects.toThrow(wanted);
  // With a list at hand, reading falls back to its first entry, where the ordinary start above
  // fails and names the model.
  expect((await prepareHarnessSpawn(wanted, { readOnly: true })).modelId).toBe("practice");
});

test("a spawn holds every model and its own private files", async () => {
  await signedIn();
  writeJson(harnessProvidersFile(), registry);
  // The spaces around the selector are trimmed before it is compared, and the recorded model id
  // has none.
  const prepared = await prepareHarnessSpawn(" user-b/m/1 ", { cwd: temporaryFolder() });
  expect(prepared).toMatchObject({
    modelId: "user-b/m/1",
    providerId: "user-b",
    providerModelId: "m/1",
    contextWindow: 9,
    environment: { VORQ_HARNESS_PROVIDER_2_KEY: "secret" },
  });
  // The gateway's two models come first, then those of the providers in the registry's order.
  const selectors = ["practice", "practice-text", "user-a/m", "user-b/m/1"];
  expect(prepared.modelSelections.map(({ selector }) => selector)).toEqual(selectors);
  expect(prepared.modelChoices.map(({ id }) => id)).toEqual(selectors);

  const files = [prepared.configFile, prepared.modelsFile, prepared.mcpFile];
  // The mask drops the file type bits from the mode; 0o600 lets the owner alone read and write.
  for (const file of files) expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(prepared.modelsFile, "utf8")).not.toContain("secret");
  expect(JSON.parse(readFileSync(prepared.mcpFile, "utf8"))).toEqual({ mcpServers: {} });

  // A prepared spawn can itself be copied: the new folder is made from `runtimeDir` and the
  // process id, so it lies beside the first and not inside it. The path of the system prompt is
  // dropped, since that text belongs to one child.
  const copy = snapshotHarnessSpawn({ ...prepared, systemPromptFile: "/prompt" });
  expect(copy.agentDir).not.toBe(prepared.agentDir);
  expect(copy).not.toHaveProperty("systemPromptFile");
  expect(readFileSync(copy.configFile, "utf8")).toBe(readFileSync(prepared.configFile, "utf8"));
  expect(() => snapshotHarnessSpawn({ ...prepared, mcpFile: "/nowhere" })).toThrow("ENOENT");
  // Two folders remain, of `prepared` and `copy`. The third attempt had already copied two files
  // when reading "/nowhere" failed, and its folder was removed again.
  expect(readdirSync(dirname(copy.agentDir)).filter((name) => name.startsWith("session-"))).toHaveLength(2);
});

test("connectors: what can't be given is left out and said so", async () => {
  await signedIn();
  const connectors: SpawnConnectors = {
    managedMcpServers: () => [],
    mcpProxyRequired: () => true,
    // A failing proxy doesn't fail the spawn: the error is logged and the connectors are rendered
    // without a proxy address.
    ensureMcpProxy: async () => {
      throw new Error("no port");
    },
    // Returns the shielded names as the file's content, so that the test can read from disk what
    // was passed in. The tool list holds a duplicate and a name with a space to show that neither
    // reaches config.yml.
    renderChildMcpConfig: (_, options) => ({
      json: JSON.stringify(options.shieldedEnv),
      servers: ["notes"],
      omitted: [{ name: "mail", reason: "no proxy" }],
      approvalTools: ["mcp__notes_b", "mcp__notes_a", "mcp__notes_b", "no name"],
    }),
  };
  const prepared = await prepareHarnessSpawn("practice", { permissionMode: "auto", connectors });
  expect(readFileSync(prepared.mcpFile, "utf8")).toBe('["VORQ_OMP_KEY"]');
  expect(parse(readFileSync(prepared.configFile, "utf8"))).toMatchObject({
    modelRoles: { vision: "vorq/practice" },
    tools: { xdev: true, approval: { mcp__notes_a: "prompt", mcp__notes_b: "prompt" } },
  });
  // The proxy's line comes first because the proxy is awaited while the inputs are gathered,
  // before the connectors are rendered.
  expect(logged).toEqual([
    "omp connector proxy unavailable; proxied servers left out: no port",
    "omp connector mail left out of this spawn: no proxy",
  ]);
});

test("a model that is not on offer fails, and leaves no files", async () => {
  await signedIn();
  await expect(prepareHarnessSpawn("gone")).rejects.toThrow(
    "Não foi possível preparar o agente do VORQ Code: Modelo indisponível para o agente do VORQ Code: gone",
  );
  // The model is chosen before the first folder is made, so a refusal has nothing to clean up.
  expect(existsSync(harnessRuntimeDir())).toBe(false);
});

test("a model that the account got since the list was read is on offer", async () => {
  const gateway = await signedIn();
  // Fetches a list without "new" first. The next call then misses the model and has to ask for the
  // list again.
  await resolveHarnessModelSelection("practice");
  gateway.play({ route: "/models", body: { data: [{ id: "new", model_type: "llm" }] } });
  expect(await resolveHarnessModelSelection("new")).toMatchObject({ modelId: "new" });
});

test("without the network the reason is told, not that there are no models", async () => {
  writeJson(settingsFile(), { baseUrl: "http://127.0.0.1:9/v1", apiKey: "practice" });
  // The empty choice would otherwise end in "no model is available" and the named one in "model
  // unavailable"; the gateway's own error takes precedence over both.
  for (const wanted of ["", "practice"]) {
    await expect(prepareHarnessSpawn(wanted)).rejects.toThrow("ECONNREFUSED");
    await expect(resolveHarnessModelSelection(wanted)).rejects.toThrow("ECONNREFUSED");
  }
});

// The failed listing is kept as `unlisted` and thrown in place of the error about the model.
test("without an account that is told, not that the model is missing", async () => {
  await expect(prepareHarnessSpawn("practice")).rejects.toThrow("Chave de API não configurada");
});

test("of a model of one's own it is told that the file with the providers can't be read", async () => {
  await signedIn();
  // The spawn reads the providers quietly and merely finds no user-a/m. The file is then read a
  // second time by the strict reader, whose error gives the reason.
  writeJson(harnessProvidersFile(), { ...registry, version: 2 });
  await expect(prepareHarnessSpawn("user-a/m")).rejects.toThrow("provedores locais contém dados inválidos");
});

test("folders of host processes that are gone are swept, once", async () => {
  await signedIn();
  const runtimeDir = harnessRuntimeDir();
  const add = (...owners: unknown[]) => {
    for (const owner of owners) mkdirSync(join(runtimeDir, `agent-vscode-${owner}`), { recursive: true });
  };
  // "x" is no number, and 2 ** 30 is 1073741824, far above Linux's highest possible process id of
  // 4194304. The parent process is running, so its folder has to stay.
  add("x", 1, 2 ** 30, process.ppid);
  await prepareHarnessSpawn("practice");
  const kept = [`agent-vscode-${process.pid}`, `agent-vscode-${process.ppid}`, "sessions"];
  expect(readdirSync(runtimeDir).sort()).toEqual(kept.sort());
  // The runtime directory is already marked as swept, so the same stale name now survives a second
  // spawn.
  add("x");
  await prepareHarnessSpawn("practice");
  expect(existsSync(join(runtimeDir, "agent-vscode-x"))).toBe(true);
});

describe("a configuration of the project's own", () => {
  const home = () => process.env.HOME ?? "";
  const prepareIn = (cwd: string) => prepareHarnessSpawn("practice", { cwd });
  // The file may be empty, because a folder counts as a configuration as soon as it has an entry,
  // whatever that contains.
  const plant = (...path: string[]) => {
    const folder = join(home(), ...path);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "config.yml"), "");
  };

  // The first row plants in the parent of the working folder, the second in the working folder
  // itself. There "state/harness" is the path from the home folder to the private files, which the
  // harness would also look up from the project.
  test.each([
    [["work", ".omp"], ".omp/"],
    [["work", "deep", "state", "harness"], "state/harness/"],
  ])("%j refuses the folder", async (path, name) => {
    plant(...path);
    const cwd = join(home(), "work/deep");
    mkdirSync(cwd, { recursive: true });
    // The message names a folder above by its canonical path, and the temporary folder may be
    // reached through a symbolic link.
    const place = path.includes("deep") ? "Esta pasta" : realpathSync(join(home(), "work"));
    await expect(prepareIn(cwd)).rejects.toThrow(`${place} contém uma configuração ${name}`);
  });

  // The administrator can list everything.
  test.skipIf(process.platform === "win32" || process.getuid?.() === 0)(
    "counts although its files can't be listed",
    async () => {
      plant("work", ".omp");
      // 0o311 gives the owner write and enter but not read: listing fails, while "/." inside the
      // folder can still be reached, which counts as a configuration.
      chmodSync(join(home(), "work/.omp"), 0o311);
      await expect(prepareIn(join(home(), "work"))).rejects.toThrow(
        "Esta pasta contém uma configuração .omp/",
      );
      chmodSync(join(home(), "work/.omp"), 0o700);
    },
  );

  // The walk upwards stops before the home folder, so from there it checks nothing, and from
  // "work" it checks just that folder, whose `.omp` has no entries.
  test("does not count in the home folder, nor when it is empty", async () => {
    await signedIn();
    plant(".omp");
    mkdirSync(join(home(), "work/.omp"), { recursive: true });
    await prepareIn(home());
    await prepareIn(join(home(), "work"));
  });

  // The second round is the telling one: by then the first has filled the private folder, and only
  // the comparison of canonical paths keeps it from being refused.
  test("the private one is no such configuration, wherever it lies", async () => {
    const folder = temporaryFolder();
    for (const name of ["home", "project"]) mkdirSync(join(folder, name));
    vi.stubEnv("HOME", join(folder, "home"));
    vi.stubEnv("VORQ_STORE_ROOT", join(folder, "state"));
    await signedIn();
    // From the project, the relative path between the home folder and the private files leads to the private files
    // too.
    for (let round = 0; round < 2; round++) await prepareIn(join(folder, "project"));
  });
});

describe("the model", () => {
  // "user-a/m" is also the selector of a provider's model. The gateway's entries are searched
  // first and win, as the fourth row below shows. "auto" stands last, so the default isn't simply
  // the first entry.
  const catalogue = ["b", "user-a/m", "auto"];
  const choose = (preferred: string | undefined, models = catalogue) =>
    harnessModelFromCatalogue(preferred, models, registry);

  test.each([
    [undefined, "auto", "vorq"],
    ["openai-codex/old", "auto", "vorq"],
    ["b", "b", "vorq"],
    ["user-a/m", "user-a/m", "vorq"],
    ["user-b/m/1", "m/1", "user-b"],
  ])("%s is %s of %s", (preferred, modelId, providerId) => {
    expect(choose(preferred)).toMatchObject({ modelId, providerId });
  });

  test("the last one used comes before the default, and is never replaced", () => {
    writeJson(settingsFile(), { model: "b" });
    expect(choose("").selector).toBe("b");
    // The default "auto" is on offer here, yet the missing "b" from the settings is an error.
    expect(() => choose("", ["auto"])).toThrow(": b");
  });

  test("without the gateway the person's own models remain, or none", () => {
    expect(choose("", []).selector).toBe("user-a/m");
    expect(() => harnessModelFromCatalogue("", [], { version: 1, providers: [] })).toThrow("nenhum modelo");
    // "m/1" exists, but under user-b: the whole selector has to match, not its parts.
    expect(() => choose("user-a/m/1")).toThrow("user-a/m/1");
  });
});

describe("documents", () => {
  const none = { version: 1 as const, providers: [] };

  // The first id has quotes and a colon, which must survive YAML. "off" is no effort, so a model
  // with nothing else gets no `thinking`. If `supportsImages` is absent, a gateway model accepts
  // images and a provider's own model doesn't.
  test("models.yml", () => {
    const choices = [
      { id: 'quarnel:"x"', thoughtLevels: ["off" as const, "low" as const, "high" as const] },
      { id: "openai:gpt-5", thoughtLevels: ["off" as const], supportsImages: false },
    ];
    expect(parse(renderHarnessModels("http://shim", choices, registry))).toEqual({
      providers: {
        vorq: {
          baseUrl: "http://shim",
          api: "openai-responses",
          apiKey: "VORQ_OMP_KEY",
          authHeader: true,
          models: [
            {
              ...{ id: 'quarnel:"x"', name: 'quarnel:"x"', contextWindow: 128_000, maxTokens: 32_768 },
              ...{ input: ["text", "image"], thinking: { mode: "effort", efforts: ["low", "high"] } },
            },
            { id: "openai:gpt-5", name: "openai:gpt-5", contextWindow: 272_000, maxTokens: 32_768 },
          ],
        },
        "user-a": {
          ...{ baseUrl: "http://mine/v1", api: "openai-completions", auth: "none", authHeader: false },
          models: [model("m")],
        },
        "user-b": {
          ...{ baseUrl: "http://mine/v1", api: "openai-completions" },
          ...{ apiKey: "VORQ_HARNESS_PROVIDER_2_KEY", authHeader: true },
          models: [
            model("m/1", { input: ["text", "image"], thinking: { mode: "effort", efforts: ["low"] } }),
          ],
        },
      },
    });
    expect(renderHarnessModels("http://shim", [], none)).toBe("providers: {}\n");
  });

  test("config.yml asks before connector tools in two modes only", () => {
    const render = (permissionMode: "always-ask" | "accept-files" | undefined, approvalTools = ["t"]) =>
      renderHarnessConfig(none, {
        permissionMode,
        approvalTools,
        hasConnectors: false,
        visionModel: undefined,
      });
    // Compares raw text, not parsed YAML, to pin the quotes around the tool name and the place of
    // the block.
    expect(render("accept-files")).toContain('tools:\n  xdev: false\n  approval:\n    "t": prompt\nask:\n');
    // The third text uses a mode that does ask, but "a b" isn't a usable tool name; with no name
    // left the whole `approval` block is omitted.
    for (const text of [render("always-ask"), render(undefined), render("accept-files", ["a b"])]) {
      expect(text).toContain("tools:\n  xdev: false\nask:\n  enabled: true\nastGrep:\n  enabled: true\n");
      expect(parse(text)).toMatchObject({ enabledModels: ["vorq/*"], extensions: [] });
    }
  });
});
