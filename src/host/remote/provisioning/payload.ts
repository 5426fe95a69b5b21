/*
 * Checks a bundle of skills, plugins, MCP servers and model providers before it passes between a
 * person's machine and a host. Control starts in `validatePayload`, which tests version and size,
 * then each list in turn, and last the credentials, which are compared with the servers and
 * plugins already checked. Skills and plugins share one `BundleFiles`, so the file limits count
 * for the whole bundle. The given object is changed in place and answered: server entries,
 * providers and credential variables are replaced by checked copies. A fault is thrown as a
 * translated error, and by then earlier parts may already be replaced.
 */
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { HARNESS_PROVIDER_APIS, type HarnessProviderModel } from "../../../shared/models/harness-provider.ts";
import { parseModelThoughtLevels } from "../../../shared/models/thought-levels.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { validateMcpServerName } from "../../connectors/servers/server-entry.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { customHarnessModelThoughtLevels, type HarnessProvider } from "../../models/custom-providers.ts";
import { parsePluginId, validPluginVersion } from "../../plugins/registry/plugin-names.ts";
import type { PluginRegistryEntry } from "../../plugins/registry/registry.ts";
import { SKILL_NAME } from "../../skills/skill.ts";
import { safePath } from "./bundle-path.ts";
import { portableServer, portableUrl, refuseLocalPath, variableMap } from "./portable-server.ts";

/** The tools and credentials that a person takes along to a host. Checked by `validatePayload` on both sides. */
export interface RemoteToolPayload {
  /**
   * Any other value is refused, so a change of this format needs a new number on both sides.
   */
  version: 1;
  skills: { id: string; name: string; files: RemoteToolFile[] }[];
  plugins: {
    id: string;
    /**
     * Its name and marketplace must agree with those in `id`, or the plugin is refused.
     */
    entry: Omit<PluginRegistryEntry, "installPath" | "adopted">;
    files: RemoteToolFile[];
  }[];
  /**
   * A name may occur once among the servers; `credentials.servers` refers to it.
   */
  mcpServers: { name: string; entry: McpServerEntry; enabled: boolean }[];
  providers: HarnessProvider[];
  credentials?: RemoteCredentials;
  /** The person's key, which the host stores. */
  gateway?: { baseUrl: string; apiKey: string };
  /** The person's session, which the host only keeps while its program runs. */
  transientGateway?: { baseUrl: string; headers: { cookie: string } };
}

export interface RemoteToolFile {
  path: string;
  /** In base64. */
  data: string;
  executable: boolean;
}

/**
 * The outer key is the kind of tool, the inner one the name of a server or the id of a plugin that
 * is in the same payload.
 */
export type RemoteCredentials = Record<
  "servers" | "plugins",
  Record<string, { variables: Record<string, string> }>
>;

/**
 * Counts the four lists together: 30 skills, 20 plugins, 10 servers and 4 providers just pass, and
 * one more item of whatever kind is refused.
 */
export const MAX_ITEMS = 64;
export const MAX_FILES = 1024;
/**
 * Measured on the decoded bytes, not on the base64 text.
 */
export const MAX_FILE_BYTES = 2 * 1024 * 1024;
/**
 * Base64 makes 8 MiB into about 10.7 MiB, which still fits under the 12 MiB for the whole payload
 * and leaves some room for the rest. Raise one limit only together with the other.
 */
export const MAX_BUNDLE_BYTES = 8 * 1024 * 1024;
const MAX_PAYLOAD_BYTES = 12 * 1024 * 1024;
/**
 * Compared with a string's `length`, thus in UTF-16 units and not in bytes.
 */
const MAX_KEY_LENGTH = 16_384;
const MAX_COOKIE_LENGTH = 32_768;

/**
 * Compared with single parts of a path, so `lib/node_modules/x.js` is refused as well as a folder
 * at the top.
 */
const OMITTED_FOLDERS = [".git", "node_modules", ".ssh", ".aws", ".azure", ".gnupg", "__pycache__"];
/**
 * Matches the whole name: `.env` and `.env.local` stay, while `.environment` may go.
 */
const SECRET_FILE =
  /^(?:\.env(?:\..*)?|\.netrc|\.npmrc|\.pypirc|credentials(?:\.json)?|auth\.json|id_(?:rsa|ed25519|ecdsa)(?:\.pub)?)$/i;
const KEY_FILE = /\.(?:pem|key|p12|pfx)$/i;

/** Generated and secret files, which are never sent. */
export const staysHere = (name: string) =>
  OMITTED_FOLDERS.includes(name) || SECRET_FILE.test(name) || KEY_FILE.test(name);

/** Checks the payload, changes it into its normal form and answers it; throws the first fault. */
export function validatePayload(value: unknown): RemoteToolPayload {
  const payload = asRecord(value);
  // The version is tested first, so a value that is no record is refused before it is turned into
  // text. The size is that of the UTF-8 JSON.
  if (payload?.version !== 1 || Buffer.byteLength(JSON.stringify(payload)) > MAX_PAYLOAD_BYTES) {
    throw new Error(
      t(
        "Pacote de ferramentas remotas inválido ou grande demais.",
        "Invalid or oversized remote tool payload.",
      ),
    );
  }
  // The destructured names must keep the order of the kinds listed here, since the cast hides a
  // mix-up from the type checker.
  const [skills, plugins, servers, providers] = (
    ["skills", "plugins", "mcpServers", "providers"] as const
  ).map((kind) => {
    const items = asArray(payload[kind]);
    // An empty list passes; only a missing or malformed one is refused. Every kind must therefore
    // be present, even without items.
    if (items) return items;
    throw new Error(t("Pacote de ferramentas remotas inválido.", "Invalid remote tool payload."));
  }) as [unknown[], unknown[], unknown[], unknown[]];
  if (skills.length + plugins.length + servers.length + providers.length > MAX_ITEMS) {
    throw new Error(t("Ferramentas demais no pacote remoto.", "Too many tools in the remote payload."));
  }
  // One counter for skills and plugins; a new one for each tool would give every tool the full
  // limits.
  const files = new BundleFiles();
  checkEach(skills, (skill, names) => checkSkill(skill, names, files));
  checkEach(plugins, (plugin, ids) => checkPlugin(plugin, ids, files));
  checkEach(servers, checkServer);
  // Providers are rebuilt from their known fields, so unknown fields are dropped, while skills and
  // plugins remain the objects that were given.
  payload.providers = checkEach(providers, checkProvider);
  // Comes after the servers and plugins, whose names it relies on. Because of `in`, a
  // `credentials` key that is present without a usable value is refused and not taken as absent.
  if ("credentials" in payload) checkCredentials(payload.credentials, servers, plugins);
  if (payload.gateway !== undefined) checkGateway(asRecord(payload.gateway));
  if (payload.transientGateway !== undefined) checkAccount(asRecord(payload.transientGateway), payload);
  return payload as unknown as RemoteToolPayload;
}

/** `seen` contains the names of earlier items. */
function checkEach<Result>(
  items: readonly unknown[],
  check: (item: JsonRecord | null, seen: Set<string>) => Result,
): Result[] {
  // New for each call, so a name need only be unique within its own list: a server may be called
  // like a skill, and two providers may offer the same model id.
  const seen = new Set<string>();
  return items.map((item) => check(asRecord(item), seen));
}

function checkSkill(skill: JsonRecord | null, names: Set<string>, files: BundleFiles): void {
  const name = str(skill?.name);
  const isSound = typeof skill?.id === "string" && skill.id.length <= 512 && SKILL_NAME.test(name);
  // `isFirst` stands last because it also records the name. Lower case makes names that differ
  // only in case count as duplicates.
  if (!skill || !isSound || !isFirst(names, name.toLowerCase())) {
    throw new Error(t("Habilidade remota inválida ou duplicada.", "Invalid or duplicate remote skill."));
  }
  // The paths keep their case and are compared whole, so neither `skill.md` nor `docs/SKILL.md`
  // will do.
  if (!files.take(skill.files).includes("SKILL.md")) {
    throw new Error(t("SKILL.md ausente no pacote.", "SKILL.md is missing from the bundle."));
  }
}

function checkPlugin(plugin: JsonRecord | null, ids: Set<string>, files: BundleFiles): void {
  const id = str(plugin?.id);
  const identity = parsePluginId(id);
  const entry = asRecord(plugin?.entry);
  // The id is the key and the entry repeats its parts, so both must tell the same name and
  // marketplace.
  const isSound =
    identity &&
    entry?.name === identity.name &&
    entry.marketplace === identity.marketplace &&
    validPluginVersion(str(entry.version)) &&
    typeof entry.enabled === "boolean" &&
    typeof entry.installedAt === "string" &&
    typeof entry.lastUpdated === "string";
  if (!plugin || !isSound || !isFirst(ids, id)) {
    throw new Error(t("Plugin remoto inválido ou duplicado.", "Invalid or duplicate remote plugin."));
  }
  // Settings are plain texts that may hold a path of the sender's machine, which would mean
  // nothing on the host. A missing `config` counts as no settings.
  for (const setting of Object.values(variableMap(entry.config))) refuseLocalPath(setting);
  if (!files.take(plugin.files).includes(".claude-plugin/plugin.json")) {
    throw new Error(
      t("Manifesto de plugin ausente no pacote.", "Plugin manifest is missing from the bundle."),
    );
  }
}

function checkServer(server: JsonRecord | null, names: Set<string>): void {
  const name = str(server?.name);
  // The validator answers undefined for a good name, hence the comparison instead of a plain truth
  // test.
  const isSound = validateMcpServerName(name) === undefined && typeof server?.enabled === "boolean";
  if (!server || !isSound || !isFirst(names, name)) {
    throw new Error(
      t("Servidor MCP remoto inválido ou duplicado.", "Invalid or duplicate remote MCP server."),
    );
  }
  // Credentials are kept, since this payload may carry them. `isPlugins` stays false, so a server
  // with a working directory is refused here.
  server.entry = portableServer(server.entry, { includeCredentials: true });
}

function checkProvider(provider: JsonRecord | null, ids: Set<string>): HarnessProvider {
  const id = str(provider?.id);
  const name = str(provider?.name);
  // Answers the known constant itself, which gives the type; an unknown API yields undefined and
  // is refused below.
  const api = HARNESS_PROVIDER_APIS.find((known) => known === provider?.api);
  const models = asArray(provider?.models) ?? [];
  const { apiKey } = provider ?? {};
  const isSound =
    /^user-[a-z0-9-]{1,80}$/.test(id) &&
    isTextUpTo(name, 120) &&
    models.length >= 1 &&
    models.length <= 128 &&
    (apiKey === undefined || (typeof apiKey === "string" && apiKey.length <= MAX_KEY_LENGTH));
  if (!isSound || !api || !isFirst(ids, id)) {
    throw new Error(t("Provedor remoto inválido ou duplicado.", "Invalid or duplicate remote provider."));
  }
  // The inner `checkEach` has its own set, so model ids must be unique within this provider only.
  const checked = checkEach(models, (model, known) => {
    const sound = checkModel(model, known);
    customHarnessModelThoughtLevels(api, sound);
    return sound;
  });
  const baseUrl = portableUrl(provider?.baseUrl);
  // The field `apiKey` is left out when there is no key, instead of being present as undefined.
  return { id, name, baseUrl, api, models: checked, ...(asString(apiKey) && { apiKey: str(apiKey) }) };
}

function checkModel(model: JsonRecord | null, ids: Set<string>): HarnessProviderModel {
  const { id, name, contextWindow, maxTokens, supportsImages, thoughtLevels } = model ?? {};
  // Undefined means that the model names no levels, null that they could not be parsed; only null
  // is a fault.
  const levels = thoughtLevels === undefined ? undefined : parseModelThoughtLevels(thoughtLevels);
  const isSound =
    isTextUpTo(id, 240) &&
    isTextUpTo(name, 120) &&
    isCount(contextWindow) &&
    isCount(maxTokens) &&
    (supportsImages === undefined || typeof supportsImages === "boolean") &&
    levels !== null;
  if (!isSound || !isFirst(ids, id)) {
    throw new Error(t("Modelo remoto inválido.", "Invalid remote model."));
  }
  // `supportsImages` is compared with undefined so that an explicit false survives; a truth test
  // would drop it.
  return {
    ...{ id, name, contextWindow, maxTokens },
    ...(supportsImages !== undefined && { supportsImages }),
    ...(levels && { thoughtLevels: levels }),
  };
}

function checkCredentials(value: unknown, servers: readonly unknown[], plugins: readonly unknown[]): void {
  const credentials = asRecord(value);
  // Pairs each map of credentials with the names it may use, so that the loop below treats servers
  // and plugins alike.
  const owners = [
    [asRecord(credentials?.servers), new Set(servers.map((server) => asRecord(server)?.name))],
    [asRecord(credentials?.plugins), new Set(plugins.map((plugin) => asRecord(plugin)?.id))],
  ] as const;
  // Both maps are required, even if one of them is empty.
  if (owners.some(([held]) => !held)) {
    throw new Error(t("Credenciais de ferramentas inválidas.", "Invalid tool credentials."));
  }
  for (const [held, known] of owners) {
    for (const [name, stored] of Object.entries(held ?? {})) {
      const entry = asRecord(stored);
      if (!entry || !known.has(name)) {
        throw new Error(
          t("Credenciais de uma ferramenta não selecionada.", "Credentials belong to an unselected tool."),
        );
      }
      // Writes the checked copy back into the payload; an entry without variables gets an empty
      // map.
      entry.variables = variableMap(entry.variables);
    }
  }
}

function checkGateway(gateway: JsonRecord | null): void {
  // Called for its error only: it answers the same text that it was given, so nothing needs
  // storing.
  portableUrl(gateway?.baseUrl);
  if (!isTextUpTo(gateway?.apiKey, MAX_KEY_LENGTH)) {
    throw new Error(t("Chave do gateway inválida.", "Invalid gateway API key."));
  }
}

function checkAccount(account: JsonRecord | null, payload: JsonRecord): void {
  portableUrl(account?.baseUrl);
  const headers = asRecord(account?.headers) ?? {};
  // The joined keys equal `cookie` only if that is the sole header, in lower case. Line breaks and
  // NUL are refused because an HTTP header value can't contain them.
  const isSound =
    Object.keys(headers).join() === "cookie" &&
    isTextUpTo(headers.cookie, MAX_COOKIE_LENGTH) &&
    !/[\r\n\0]/.test(headers.cookie);
  if (!isSound) throw new Error(t("Credencial temporária inválida.", "Invalid temporary credential."));
  // The host gets either a key to store or a session to keep for a while, not both.
  if (payload.gateway !== undefined) {
    throw new Error(t("Credenciais do gateway conflitantes.", "Conflicting gateway credentials."));
  }
}

/** The files of all tools together. */
class BundleFiles {
  /**
   * Both totals grow over all calls of `take` and are never reset, so an instance serves one
   * payload.
   */
  #count = 0;
  #bytes = 0;

  /** Checks one tool's files and answers their paths. */
  take(value: unknown): string[] {
    const files = asArray(value);
    if (!files) throw new Error(t("Arquivos de ferramenta inválidos.", "Invalid tool files."));
    const paths = files.map((file) => this.#check(asRecord(file)));
    // Lower case, because `README.md` and `readme.md` would be one file on a file system that
    // ignores case.
    const taken = new Set(paths.map((path) => path.toLowerCase()));
    if (taken.size < paths.length) {
      throw new Error(t("Caminhos duplicados no pacote remoto.", "Duplicate paths in remote bundle."));
    }
    // With the files `a` and `a/b`, the folder `a` above the second is already taken by the first,
    // and no disk can hold both.
    const isFolderToo = (path: string) => foldersAbove(path).some((folder) => taken.has(folder));
    if ([...taken].some(isFolderToo)) {
      throw new Error(
        t("Há conflito entre arquivo e pasta no pacote.", "The bundle has a file and directory conflict."),
      );
    }
    return paths;
  }

  #check(file: JsonRecord | null): string {
    if (typeof file?.executable !== "boolean" || typeof file.data !== "string") {
      throw new Error(t("Arquivo de ferramenta inválido.", "Invalid tool file."));
    }
    const path = safePath(file.path);
    // Tests every part of the path, so a listed folder excludes whatever lies below it.
    if (path.split("/").some(staysHere)) {
      throw new Error(
        t(
          "O pacote contém um arquivo privado ou gerado.",
          "The bundle contains a private or generated file.",
        ),
      );
    }
    const bytes = Buffer.from(file.data, "base64");
    // `Buffer.from` skips characters that are not base64 instead of failing. Encoding again shows
    // the difference: `QQ` decodes to one byte but comes back as `QQ==`, so it is refused.
    if (bytes.toString("base64") !== file.data) {
      throw new Error(t("Conteúdo base64 inválido.", "Invalid base64 content."));
    }
    this.#count += 1;
    this.#bytes += bytes.length;
    // The totals already include this file. A file of exactly 2 MiB passes, as does a bundle of
    // exactly 8 MiB.
    if (bytes.length > MAX_FILE_BYTES || this.#bytes > MAX_BUNDLE_BYTES || this.#count > MAX_FILES) {
      throw new Error(
        t("O pacote remoto excede os limites de arquivos.", "The remote bundle exceeds file limits."),
      );
    }
    return path;
  }
}

const isTextUpTo = (value: unknown, maximum: number): value is string =>
  typeof value === "string" && value !== "" && value.length <= maximum;

/**
 * Refuses 0, negative numbers, fractions, and integers from 2 ** 53 up, which a number can't hold
 * exactly.
 */
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

/**
 * Tests and records in one step. `add` answers the set, so the second half is always true and only
 * serves to store the name.
 */
function isFirst(seen: Set<string>, name: string): boolean {
  return !seen.has(name) && seen.add(name) !== undefined;
}
