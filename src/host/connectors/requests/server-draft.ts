/*
 * Turns what the page sends about a connector into an entry for the registry, in three steps that
 * the save request runs in order. mcpServerDraft checks types and sizes and copies known fields
 * only. mergeDraft then fills gaps from the stored entry and replaces masks with the stored
 * secrets. entryFromDraft finally adds what the catalogue knows and builds the entry. Throughout,
 * an absent field means "leave as it is", while an empty list or record means "remove", so the two
 * must not be mixed up.
 */
import { type McpCatalogEntry, mcpCatalogEntry } from "../../../shared/connectors/catalogue.ts";
import type { McpServerDraft } from "../../../shared/connectors/connector-records.ts";
import {
  entryTransport,
  type McpServerEntry,
  SERVER_TRANSPORTS,
  type ServerTransport,
} from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { missingParam, required } from "../../../shared/protocol/required-param.ts";
import { MCP_SECRET_PLACEHOLDER } from "../../../shared/settings/protocol-constants.ts";
import { asArray, asRecord } from "../../../shared/text/json-values.ts";
import { FORBIDDEN_JSON_KEYS } from "../../state/json-file.ts";
import { buildMcpServerEntry, readServerEntry } from "../servers/server-entry.ts";
import type { CustomMcpServer } from "../servers/server-registry.ts";
import { referencedVariables } from "../servers/variables.ts";

/**
 * Compared with string length, so it counts UTF-16 units and not bytes. It applies to single
 * texts, including one argument or one header value.
 */
const MAX_TEXT = 4096;
const MAX_LIST = 64;
const MAX_RECORD = 32;
/**
 * The characters that HTTP allows in a field name; spaces, colons and line breaks are therefore
 * refused.
 */
const HEADER_NAME = /^[A-Za-z0-9!#$%&'*+.^_|~`-]{1,256}$/;
/**
 * One leading letter or underscore and up to 255 further characters. The names of variables are
 * checked with it too.
 */
const ENV_NAME = /^[A-Za-z_][A-Za-z0-9_]{0,255}$/;

type Texts = Record<string, string>;

/**
 * The message names the field but not the value sent, which may be a secret.
 */
export const invalidParameter = (field: string) =>
  new Error(t(`Parâmetro inválido: ${field}.`, `Invalid parameter: ${field}.`));

/** The name of a server from a request, checked. */
export function serverName(value: unknown): string {
  const name = required(value, "name");
  if (name.length <= MAX_TEXT) return name;
  // A name that is too long gets the same error as one that is missing.
  throw missingParam("name");
}

/** What the page sends of a server, checked. */
export function mcpServerDraft(value: unknown): McpServerDraft {
  const draft = asRecord(value);
  if (!draft) throw invalidParameter("server");
  // Null is treated like a field that wasn't sent. The timeout is the exception and is handled
  // apart further down.
  const isAbsent = (field: string) => draft[field] === undefined || draft[field] === null;
  const name = serverName(draft.name);
  const transport = SERVER_TRANSPORTS.find((known) => known === draft.transport);
  if (!transport) throw invalidParameter("transport");
  const read: McpServerDraft = { name, transport };
  for (const field of ["url", "command", "cwd", "catalogId"] as const) {
    const text = draft[field];
    // An empty text counts as not sent, except for cwd: there it is kept, so that mergeDraft
    // doesn't bring the stored folder back.
    if (isAbsent(field) || (text === "" && field !== "cwd")) continue;
    if (!isShortText(text)) throw invalidParameter(field);
    read[field] = text;
  }
  if (!isAbsent("args")) {
    const args = asArray(draft.args);
    // An empty list passes and stays in the draft; it says that the program gets no arguments, so
    // the stored ones are not restored.
    if (!args || args.length > MAX_LIST || !args.every(isShortText)) throw invalidParameter("args");
    read.args = args;
  }
  const names = { headers: HEADER_NAME, env: ENV_NAME, variables: ENV_NAME };
  for (const field of ["headers", "env", "variables"] as const) {
    if (isAbsent(field)) continue;
    // A value that isn't a record is replaced by one entry with an empty name. Neither pattern
    // accepts that name, so the field is refused below.
    const entries = Object.entries(asRecord(draft[field]) ?? { "": "" });
    const isUsable = ([key, text]: [string, unknown]) =>
      names[field].test(key) && !FORBIDDEN_JSON_KEYS.includes(key) && isShortText(text);
    if (entries.length > MAX_RECORD || !entries.every(isUsable)) throw invalidParameter(field);
    read[field] = Object.fromEntries(entries) as Texts;
  }
  const { timeout, enabled } = draft;
  // Null removes a stored timeout. The default in mergeDraft replaces undefined only, so null
  // survives the merge, and entryFromDraft then leaves the timeout out.
  if (timeout === null) read.timeout = null;
  else if (timeout !== undefined) {
    // Text is not converted: "30" is refused just like 0, -5 and 1.5.
    if (!Number.isInteger(timeout) || Number(timeout) <= 0) throw invalidParameter("timeout");
    read.timeout = Number(timeout);
  }
  if (!isAbsent("enabled")) {
    if (typeof enabled !== "boolean") throw invalidParameter("enabled");
    read.enabled = enabled;
  }
  return read;
}

const isShortText = (value: unknown): value is string =>
  typeof value === "string" && value.length <= MAX_TEXT;

/** Whether the draft still holds a mask that the page was shown in place of a secret. */
export const carriesPlaceholder = ({ headers = {}, env = {} }: McpServerDraft) =>
  [...Object.values(headers), ...Object.values(env)].includes(MCP_SECRET_PLACEHOLDER);

/** The draft, with stored values for what it leaves out. */
export function mergeDraft(draft: McpServerDraft, existing: CustomMcpServer | undefined): McpServerDraft {
  if (!existing) return draft;
  const stored = readServerEntry(existing.entry);
  const env = restored(draft.env, stored.env);
  // These defaults apply to undefined alone, so an empty cwd, a null timeout and enabled set to
  // false all win over the stored values.
  const { cwd = stored.cwd, timeout = stored.timeout, enabled = existing.enabled } = draft;
  return {
    ...draft,
    ...(draft.transport === "stdio" ? storedProgram(draft, stored) : storedAddress(draft, stored)),
    ...(env && { env }),
    ...(cwd !== undefined && { cwd }),
    ...(timeout !== undefined && { timeout }),
    enabled,
  };
}

function storedAddress(draft: McpServerDraft, stored: McpServerEntry): Partial<McpServerDraft> {
  const headers = restored(draft.headers, stored.headers);
  const storedTransport = entryTransport(stored);
  // A service of the catalogue for which only the older protocol works keeps its address for that.
  const keeps = storedTransport === draft.transport || draft.catalogId !== undefined;
  // The address is kept only if the page sent none. Suppose the draft says http and the stored
  // entry is sse: with a catalogue id, both the stored url and sse are returned and override the
  // draft; without one, the old url is not reused.
  const isKept = draft.url === undefined && stored.url !== undefined && storedTransport !== "stdio" && keeps;
  return {
    ...(headers && { headers }),
    ...(isKept && stored.url !== undefined && { url: stored.url, transport: storedTransport }),
  };
}

function storedProgram(draft: McpServerDraft, { command, args }: McpServerEntry): Partial<McpServerDraft> {
  // With a command of its own the draft takes nothing from the stored program, so old arguments
  // are not handed to a different command.
  if (draft.command !== undefined || command === undefined) return {};
  return { command, ...(draft.args === undefined && args && { args }) };
}

/** Puts the stored secrets back where the page sent its masks. */
function restored(given: Texts | undefined, stored: Texts = {}): Texts | undefined {
  // Leaving the record out keeps all stored values; sending an empty one gives an empty result and
  // so removes them.
  if (!given) return Object.keys(stored).length > 0 ? stored : undefined;
  return Object.fromEntries(
    Object.entries(given).flatMap(([name, value]) => {
      if (value !== MCP_SECRET_PLACEHOLDER) return [[name, value] as const];
      const secret = Object.hasOwn(stored, name) ? stored[name] : undefined;
      // A mask with nothing stored under its name is dropped, so that the mask is not saved as if
      // it were a value.
      return secret === undefined ? [] : [[name, secret] as const];
    }),
  );
}

/** The entry that the merged draft describes; the catalogue fills in what it leaves out. */
export function entryFromDraft(draft: McpServerDraft, variables: Texts): McpServerEntry {
  const catalogued = draft.catalogId === undefined ? undefined : mcpCatalogEntry(draft.catalogId);
  if (draft.catalogId !== undefined && !catalogued) {
    throw new Error(t("Entrada do catálogo desconhecida.", "Unknown catalog entry."));
  }
  const { transport, cwd, env, timeout, enabled } = draft;
  const isRemote = transport !== "stdio";
  const url = draft.url ?? cataloguedUrl(catalogued, transport);
  const command = draft.command ?? catalogued?.command;
  // The catalogue's arguments belong to its own command. A draft with another command and no
  // arguments gets an empty list.
  const args = draft.args ?? (draft.command === undefined ? catalogued?.args : []) ?? [];
  // Headers are judged against the stored variables overlaid with the draft's, so a value entered
  // or emptied in this form already counts.
  return buildMcpServerEntry({
    ...(isRemote && url !== undefined && { url }),
    ...(isRemote && { transport }),
    headers: headersOf(draft.headers ?? {}, catalogued?.headers, { ...variables, ...draft.variables }),
    command: command === undefined ? [] : [command, ...args],
    ...(env && { env }),
    ...(cwd !== undefined && { cwd }),
    ...(typeof timeout === "number" && { timeout }),
    disabled: enabled === false,
  });
}

/**
 * For sse the special address is preferred, with the general one as fallback; other transports use
 * the general one.
 */
const cataloguedUrl = (entry: McpCatalogEntry | undefined, transport: ServerTransport) =>
  (transport === "sse" ? entry?.sseUrl : undefined) ?? entry?.url;

/** The given headers, and those of the catalogue whose variables all have a value. */
function headersOf(given: Texts, catalogued: Texts = {}, variables: Texts): Texts {
  // A header without references is usable, because the check of an empty list succeeds.
  const isUsable = (value: string) =>
    referencedVariables(value).every((name) => Object.hasOwn(variables, name) && variables[name] !== "");
  // A header that the catalogue doesn't know stays even if its variable has no value. One that it
  // knows needs its values: with "Bearer ${KEY}" and KEY empty, it is neither kept here nor added
  // below. With KEY filled it is present, still as a reference.
  const kept = Object.entries(given).filter(
    ([name, value]) => !Object.hasOwn(catalogued, name) || isUsable(value),
  );
  const added = Object.entries(catalogued).filter(
    ([name, value]) => !Object.hasOwn(given, name) && isUsable(value),
  );
  return Object.fromEntries([...kept, ...added]);
}
