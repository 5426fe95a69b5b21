/*
 * Turns what a plugin declares about hooks into a bounded list of commands plus diagnostics for
 * what was refused. The declaration is either an object in the manifest or one or more files
 * inside the plugin; both end in the same parser, which adds to one shared report. A refusal drops
 * the smallest part that it concerns, such as a path, an event, a group or a hook, and the rest
 * goes on. The limits on counts, sizes and times hold before a hook enters the report.
 */
import { existsSync, realpathSync } from "node:fs";
import { isAbsolute, relative, resolve } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { asArray, asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { UNSAFE_TEXT } from "../../shared/text/unsafe-text.ts";
import { isWithin } from "../files/path-containment.ts";
import type { SeenPaths } from "../files/seen-paths.ts";
import { parseUntrustedJson } from "../files/untrusted-json.ts";
import { type HookDeclaration, type HookEvent, MAX_LIFECYCLE_HOOKS } from "./hook-declaration.ts";
import { readHookFile } from "./hook-files.ts";

const DEFAULT_SOURCE = "hooks/hooks.json";
const MAX_DECLARATION_BYTES = 262_144;
const MAX_SOURCES = 8;
const MAX_SOURCE_LENGTH = 4096;
const MAX_COMMAND_LENGTH = 4096;
const DEFAULT_TIMEOUT_MS = 10_000;
const MAX_TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 32_768;
/**
 * Takes one separator along, so "${CLAUDE_PLUGIN_ROOT}/a.json" becomes the relative "a.json". A
 * second slash would stay and make the rest absolute, which is refused below.
 */
const PLUGIN_ROOT = /^\$\{CLAUDE_PLUGIN_ROOT\}[/\\]?/;

/**
 * Maps both accepted spellings to the internal event. In a Map, a key such as "constructor" finds
 * nothing, whereas a plain object would return an inherited member.
 */
const EVENTS = new Map<string, HookEvent>([
  ["TurnStart", "TurnStart"],
  ["UserPromptSubmit", "TurnStart"],
  ["TurnComplete", "TurnComplete"],
  ["Stop", "TurnComplete"],
]);

interface HookDeclarationReport {
  hooks: HookDeclaration[];
  /** Why hooks were refused, in the person's language. */
  diagnostics: string[];
}

/** The hooks of one plugin. `declared` is the part of its manifest about them. */
export function inspectHookDeclarations(
  pluginRoot: string,
  declared: unknown,
  seen?: SeenPaths,
): HookDeclarationReport {
  const report: HookDeclarationReport = { hooks: [], diagnostics: [] };
  const refuse = (diagnostic: string) => void report.diagnostics.push(diagnostic);
  let root: string;
  try {
    // Links in the plugin's own path are resolved here, once. Otherwise the comparison with the
    // real path further down would refuse every file of a plugin that is reached through a link.
    root = realpathSync(pluginRoot);
  } catch {
    refuse(t("O diretório do plugin está indisponível.", "Plugin directory is unavailable."));
    return report;
  }
  if (asRecord(declared)) {
    parseSource(declared, "manifest", report);
    return report;
  }
  // Only an absent declaration falls back to the default file. An empty list means no sources and
  // gives no hooks and no diagnostic.
  const paths =
    declared === undefined ? [DEFAULT_SOURCE] : typeof declared === "string" ? [declared] : asArray(declared);
  if (!paths || paths.length > MAX_SOURCES) {
    refuse(t("Caminhos de hooks inválidos.", "Invalid hook source paths."));
    return report;
  }
  const taken = new Set<string>();
  for (const path of paths) {
    if (typeof path !== "string" || path.length > MAX_SOURCE_LENGTH || UNSAFE_TEXT.test(path)) {
      refuse(t("Caminho de hook inválido.", "Invalid hook source path."));
      continue;
    }
    const named = path.replace(PLUGIN_ROOT, "");
    const candidate = resolve(root, named);
    // The absolute form is refused even if it points into the plugin, and "../" is caught after
    // resolving.
    if (isAbsolute(named) || !isWithin(root, candidate)) {
      refuse(t("A origem do hook está fora do plugin.", "Hook source escapes the plugin."));
      continue;
    }
    // Recorded before the check for existence, so that a default file which is not there yet is
    // among the seen paths too.
    seen?.see(candidate);
    if (declared === undefined && !existsSync(candidate)) continue;
    try {
      const source = relative(root, candidate);
      // The root is already real, so a difference means a link somewhere below it. An empty source
      // is the plugin folder itself, as for the path ".".
      if (realpathSync(candidate) !== candidate || source === "") throw new Error("Hook source is a symlink");
      // Resolved paths are compared, so "a.json" and "./a.json" count as one source and their
      // hooks are not added twice.
      if (taken.has(candidate)) continue;
      taken.add(candidate);
      const text = readHookFile(candidate, MAX_DECLARATION_BYTES).toString("utf8");
      parseSource(parseUntrustedJson(text), source, report);
    } catch {
      refuse(
        t(
          `Declarações de hooks ilegíveis ou inseguras: ${path}`,
          `Unreadable or unsafe hook declarations: ${path}`,
        ),
      );
    }
  }
  return report;
}

/** Adds the hooks that one document declares. */
function parseSource(value: unknown, source: string, { hooks, diagnostics }: HookDeclarationReport): void {
  const refuse = (diagnostic: string) => void diagnostics.push(diagnostic);
  const document = asRecord(value);
  // With a "hooks" object inside, its siblings, such as a description, are ignored. Without one,
  // each member of the document has to be an event.
  const events = asRecord(document?.hooks) ?? document;
  if (!events) {
    refuse(t(`Declarações de hooks inválidas: ${source}`, `Invalid hook declarations: ${source}`));
    return;
  }
  const declared = Object.entries(events);
  if (declared.length > MAX_LIFECYCLE_HOOKS) {
    refuse(t("Muitos eventos de hooks declarados.", "Too many declared hook events."));
    return;
  }
  for (const [key, member] of declared) {
    const event = EVENTS.get(key);
    const groups = asArray(member);
    if (!event || !groups || groups.length > MAX_LIFECYCLE_HOOKS) {
      // The key comes from the plugin, so the diagnostic shows at most 80 characters of it, with
      // "?" for unusual ones: "Pre Tool" becomes "Pre?Tool".
      const label = key.slice(0, 80).replace(/[^A-Za-z0-9_-]/g, "?");
      refuse(
        t(
          `Evento ou declaração de hook não suportado: ${label}`,
          `Unsupported hook event or declaration: ${label}`,
        ),
      );
      continue;
    }
    for (const [groupIndex, group] of groups.entries()) {
      const record = asRecord(group);
      if (!record || !matchesEverything(record.matcher)) {
        refuse(t(`Filtro de hook não suportado: ${key}`, `Unsupported hook matcher: ${key}`));
        continue;
      }
      // A group without a list of its own is taken as the hook itself, at index 0.
      const entries = asArray(record.hooks) ?? [record];
      if (entries.length > MAX_LIFECYCLE_HOOKS) {
        refuse(t(`Muitos hooks: ${key}`, `Too many hooks: ${key}`));
        continue;
      }
      for (const [index, entry] of entries.entries()) {
        // Comes before the validation, so a disabled hook may use unsupported features without a
        // diagnostic. The index still counts it, which keeps the ids of the hooks after it stable.
        if (asRecord(entry)?.enabled === false) continue;
        const hook = commandHook(asRecord(entry));
        if (!hook) {
          const place = `${key}/${groupIndex}/${index}`;
          refuse(t(`Hook de comando não suportado: ${place}`, `Unsupported command hook: ${place}`));
          continue;
        }
        // The list is shared by all sources of the plugin, so 10 hooks from one file leave room
        // for 6 from the next. Returning drops the rest of this source.
        if (hooks.length >= MAX_LIFECYCLE_HOOKS) {
          refuse(t("Muitos hooks de ciclo de vida.", "Too many lifecycle hooks."));
          return;
        }
        // The id holds the event's name as declared, not the mapped one, so "Stop" and
        // "TurnComplete" at the same positions stay apart.
        hooks.push({ id: `${source}:${key}:${groupIndex}:${index}`, event, ...hook, source });
      }
    }
  }
}

const matchesEverything = (matcher: unknown) => matcher === undefined || matcher === "" || matcher === "*";

/** The hook's command and limits; null when it uses something that is not supported. */
function commandHook(
  entry: JsonRecord | null,
): Pick<HookDeclaration, "command" | "timeoutMs" | "maxOutputBytes"> | null {
  if (entry?.type !== "command") return null;
  const { command } = entry;
  if (typeof command !== "string" || command.trim() === "") return null;
  if (command.length > MAX_COMMAND_LENGTH || UNSAFE_TEXT.test(command)) return null;
  if (entry.async !== undefined && entry.async !== false) return null;
  // Refused rather than ignored, since the command would otherwise run under other conditions than
  // it declares. Even null counts as present.
  if (["shell", "env", "args"].some((member) => entry[member] !== undefined)) return null;
  const timeoutMs = timeoutOf(entry);
  const maxOutputBytes = boundedInteger(entry.maxOutputBytes, MAX_OUTPUT_BYTES, MAX_OUTPUT_BYTES);
  return timeoutMs === null || maxOutputBytes === null ? null : { command, timeoutMs, maxOutputBytes };
}

/** "timeout" counts seconds, "timeoutMs" milliseconds. */
function timeoutOf({ timeout, timeoutMs }: JsonRecord): number | null {
  // A null timeoutMs counts as left out here. Next to a timeout it does not, and the hook is
  // refused.
  if (timeout === undefined)
    return boundedInteger(timeoutMs ?? undefined, DEFAULT_TIMEOUT_MS, MAX_TIMEOUT_MS);
  if (timeoutMs !== undefined || typeof timeout !== "number") return null;
  // The product must be a whole number of milliseconds within the limit: 0.5 gives 500, while 61
  // gives 61000 and is refused.
  return boundedInteger(timeout * 1000, DEFAULT_TIMEOUT_MS, MAX_TIMEOUT_MS);
}

/** From 1 on; null for any other value. */
function boundedInteger(value: unknown, fallback: number, maximum: number): number | null {
  // Only a missing value gets the fallback. One that is out of range is refused instead of being
  // clamped, and so is a number written as a string.
  if (value === undefined) return fallback;
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= maximum
    ? (value as number)
    : null;
}
