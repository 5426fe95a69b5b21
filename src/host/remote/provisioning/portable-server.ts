/*
 * Turns an MCP server entry into one that can run on another machine, or throws a translated error
 * that tells the person what to change. `portableServer` parses the entry and hands it by
 * transport to `portableProgram` or `portableAddress`, which build new objects from the fields
 * they know. Secrets are kept, replaced by `${NAME}` or refused, depending on
 * `includeCredentials`. The checks for variables, URLs and local paths are shared with the
 * validation of the payload.
 */
import { entryTransport, type McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { asRecord } from "../../../shared/text/json-values.ts";
import { VARIABLE_NAME } from "../../connectors/servers/variables.ts";
import { parseServerEntry } from "../../plugins/package/server-declarations.ts";
import { haveCredentials, isPlaceholder } from "./credentials.ts";

const MAX_VARIABLES = 64;
const MAX_VALUE_LENGTH = 16_384;
const MAX_URL_LENGTH = 2048;
const LOCAL_PATH = /^(?:[A-Za-z]:[\\/]|\/|~[\\/]|\.{1,2}[\\/])/;
/**
 * The variable must be the whole text or be followed by a slash, so `${CLAUDE_PLUGIN_ROOT}x` does
 * not match.
 */
const PLUGIN_PATH = /^\$\{CLAUDE_PLUGIN_(?:ROOT|DATA)\}(?:\/|$)/;

/** A copy of a map from variables to texts. */
export function variableMap(value: unknown): Record<string, string> {
  // Undefined means no variables, while null or another type that is no record is a fault.
  const record = value === undefined ? {} : asRecord(value);
  const variables = Object.entries(record ?? {});
  const isSound = ([name, text]: [string, unknown]) =>
    VARIABLE_NAME.test(name) && typeof text === "string" && text.length <= MAX_VALUE_LENGTH;
  if (!record || variables.length > MAX_VARIABLES || !variables.every(isSound)) {
    throw new Error(t("Variáveis remotas inválidas.", "Invalid remote variables."));
  }
  return Object.fromEntries(variables) as Record<string, string>;
}

export function portableUrl(value: unknown): string {
  if (typeof value !== "string" || value.length > MAX_URL_LENGTH) {
    throw new Error(t("URL remota inválida.", "Invalid remote URL."));
  }
  // `new URL` throws its own error on malformed text; asking first leads to the translated message
  // below.
  const url = URL.canParse(value) ? new URL(value) : undefined;
  const isPlain =
    url && /^https?:$/.test(url.protocol) && !url.username && !url.password && !url.search && !url.hash;
  // Answers the text as written, not the form that `URL` would make of it, such as one with a
  // slash added.
  if (isPlain) return value;
  throw new Error(
    t(
      "Use uma URL HTTP(S) sem credenciais nem parâmetros de consulta. Configure segredos como variáveis.",
      "Use an HTTP(S) URL without credentials or query parameters. Configure secrets as variables.",
    ),
  );
}

/** Throws when the text contains a local path, also after "--option=". */
export function refuseLocalPath(text: string): void {
  const value = text.replace(/^--[^=]+=/, "");
  if (!LOCAL_PATH.test(value) && !/file:\/\//i.test(value)) return;
  throw new Error(
    t(
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the person writes it so
      "A configuração MCP usa um caminho local. Use um comando disponível no PATH remoto ou caminhos ${CLAUDE_PLUGIN_ROOT} do plugin.",
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the person writes it so
      "MCP configuration uses a local path. Use a command available on the remote PATH or plugin ${CLAUDE_PLUGIN_ROOT} paths.",
    ),
  );
}

interface PortableOptions {
  /** If false, secrets are replaced by names of variables, or refused where that can't be done. */
  includeCredentials: boolean;
  /** The entry is a plugin's: only these may refer to files of their own. */
  isPlugins?: boolean;
}

/** Changes the entry so that it works on another machine. */
export function portableServer(
  raw: unknown,
  { includeCredentials, isPlugins = false }: PortableOptions,
): McpServerEntry {
  // The parser answers a string instead of an entry when it finds a fault.
  const entry = parseServerEntry("remote", raw);
  if (typeof entry === "string") {
    throw new Error(
      t("Configuração MCP inválida para transferência.", "Invalid MCP configuration for transfer."),
    );
  }
  const portable =
    entryTransport(entry) === "stdio"
      ? portableProgram(entry, includeCredentials, isPlugins)
      : portableAddress(entry, includeCredentials);
  // Both helpers leave the timeout out, so it is added here for either transport. Other fields
  // that they don't copy are lost.
  return { ...portable, ...(entry.timeout !== undefined && { timeout: entry.timeout }) };
}

function portableProgram(
  { command = "", args = [], cwd, env }: McpServerEntry,
  includeCredentials: boolean,
  isPlugins: boolean,
): McpServerEntry {
  // `npx server` is refused: the arguments belong in `args`, where each is checked on its own.
  if (command === "" || /\s/.test(command)) {
    throw new Error(
      t(
        "Use um executável MCP sem argumentos no campo comando.",
        "Use an MCP executable without arguments in the command field.",
      ),
    );
  }
  for (const text of [command, ...args]) refuseLocalPath(text);
  // Only arguments are refused outright. Variables and headers have a name from which a
  // placeholder can be made, an argument has none.
  if (!includeCredentials && haveCredentials(args)) {
    throw new Error(
      t(
        "O comando MCP contém um argumento de credencial. Use variáveis ou autorize credenciais.",
        "The MCP command contains a credential argument. Use variables or enable credential transfer.",
      ),
    );
  }
  // A working directory is accepted only for a plugin's entry and only below the plugin's own
  // folders, since other folders need not exist on the host.
  if (cwd !== undefined && !(isPlugins && PLUGIN_PATH.test(cwd))) {
    throw new Error(
      t(
        // biome-ignore lint/suspicious/noTemplateCurlyInString: the person writes it so
        "O diretório MCP é local. Remova-o ou use ${CLAUDE_PLUGIN_ROOT}.",
        // biome-ignore lint/suspicious/noTemplateCurlyInString: the person writes it so
        "The MCP working directory is local. Remove it or use ${CLAUDE_PLUGIN_ROOT}.",
      ),
    );
  }
  const variables = Object.entries(variableMap(env)).map(([name, value]) => {
    refuseLocalPath(value);
    // Empty values and existing placeholders reveal nothing and stay. Without credentials, a
    // `TOKEN` of `abc` becomes `${TOKEN}`, so the name remains and the value does not travel.
    const isSecret = !includeCredentials && value !== "" && !isPlaceholder(value);
    return [name, isSecret ? `\${${name}}` : value] as const;
  });
  return {
    type: "stdio",
    command,
    args: [...args],
    ...(cwd !== undefined && { cwd }),
    ...(variables.length > 0 && { env: Object.fromEntries(variables) }),
  };
}

function portableAddress(entry: McpServerEntry, includeCredentials: boolean): McpServerEntry {
  const { headers } = entry;
  const portable = { type: entryTransport(entry), url: portableUrl(entry.url) };
  if (!headers) return portable;
  const pairs = Object.entries(headers).map(([name, value]) => {
    // The name is limited to letters, digits and hyphens, so that the variable made from it below
    // is well formed.
    if (!/^[A-Za-z0-9-]{1,100}$/.test(name) || value.length > MAX_VALUE_LENGTH) {
      throw new Error(t("Cabeçalhos MCP inválidos.", "Invalid MCP headers."));
    }
    if (includeCredentials || isPlaceholder(value)) return [name, value] as const;
    // The value of `X-Api-Key` becomes `${REMOTE_HEADER_X_API_KEY}`; the header itself keeps its
    // name.
    return [name, `\${REMOTE_HEADER_${name.toUpperCase().replaceAll("-", "_")}}`] as const;
  });
  return { ...portable, headers: Object.fromEntries(pairs) };
}
