/*
 * Keeps a person's changes to presets in one JSON file and merges them into the presets on
 * reading. Reading checks the whole file, lays each stored entry over its preset and computes a
 * revision from the merged definition. Updates and resets both go through changeOverrides, which
 * takes the lock, compares the revision, writes the file and reads the result again. The presets
 * themselves are not modified; a reset just removes an entry.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import type {
  SubagentDefinition,
  SubagentIdentity,
  SubagentInfo,
} from "../../../shared/subagents/subagent-definition.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { writePrivateFile } from "../../files/private-file.ts";
import { withJsonFileLock } from "../../state/json-file.ts";
import { readSubagentText, subagentDirectory } from "../storage.ts";
import { SubagentRevisionError, SubagentValidationError } from "./definition-errors.ts";
import { subagentRevision } from "./definition-file.ts";
import { bundledSubagents } from "./presets.ts";
import {
  DEFINITION_FIELDS,
  definitionOf,
  type SubagentDefinitionOptions,
  validateSubagentDefinition,
} from "./validate-definition.ts";

/** The fields of a preset that a person may change. */
const CHANGEABLE = ["enabled", "model", "thoughtLevel"] as const;
export const OVERRIDES_FILE = "overrides.json";

/**
 * A field that is missing from an entry keeps the preset's own value.
 */
type PresetOverride = Partial<Pick<SubagentDefinition, (typeof CHANGEABLE)[number]>>;

interface PresetOverrides extends JsonRecord {
  schemaVersion: 1;
  presets: Record<string, PresetOverride>;
}

/** The presets, with the person's changes applied. */
export function personalPresetSubagents(options: SubagentDefinitionOptions = {}): SubagentInfo[] {
  const { presets } = readOverrides(join(subagentDirectory(options.root), OVERRIDES_FILE));
  return bundledSubagents().map((preset) => {
    // This says that an entry exists, not that it differs: an entry that repeats the preset's own
    // values counts as overridden too.
    const overridden = Object.hasOwn(presets, preset.name);
    // Later fields win, so the entry goes last. Without an entry, false is spread, which adds
    // nothing.
    const changed = { ...definitionOf(preset), ...(overridden && presets[preset.name]) };
    // The merged definition is validated with the caller's options, whereas readOverrides checks
    // entries without them.
    const definition = validateSubagentDefinition(changed, options);
    // The revision covers preset and changes together, so it differs after either one changes.
    // Switching enabled from true to false, for example, is enough to make an older identity
    // outdated.
    return { ...preset, ...definition, overridden, revision: subagentRevision(JSON.stringify(definition)) };
  });
}

/** The preset for an identity; throws if it has changed since the person saw it. */
export function findPreset(
  { id, source, revision }: SubagentIdentity,
  options: SubagentDefinitionOptions,
): SubagentInfo {
  // The scope isn't compared here; callers in other functions check it before they come to this
  // point.
  const preset = personalPresetSubagents(options).find(
    (known) => known.id === id && known.source.path === source.path,
  );
  if (!preset) {
    throw new SubagentValidationError(
      t("O agente preconfigurado não foi encontrado.", "The bundled agent was not found."),
    );
  }
  if (preset.revision !== revision) throw new SubagentRevisionError();
  return preset;
}

export function updatePreset(
  identity: SubagentIdentity,
  definition: SubagentDefinition,
  options: SubagentDefinitionOptions,
): SubagentInfo {
  return changeOverrides(identity, options, (presets, preset) => {
    const isFixed = (field: string) => !(CHANGEABLE as readonly string[]).includes(field);
    // The caller sends a full definition, so fixed fields are compared with the current ones
    // instead of being ignored, which would lose an edit without a word. Comparing them as JSON
    // treats two separate lists with the same content as equal.
    const isChanged = DEFINITION_FIELDS.filter(isFixed).some(
      (field) => JSON.stringify(definition[field]) !== JSON.stringify(preset[field]),
    );
    if (isChanged) {
      throw new SubagentValidationError(
        t(
          "Duplique um agente predefinido para editar suas instruções, ferramentas ou limites.",
          "Duplicate a preset to edit its instructions, tools or limits.",
        ),
      );
    }
    const { enabled, model, thoughtLevel } = definition;
    // Replaces the whole entry of this preset and keeps the others. JSON.stringify drops undefined
    // fields on saving, so for such a field the preset's own value applies again.
    return { ...presets, [preset.name]: { enabled, model, thoughtLevel } };
  });
}

/** Removes the person's changes of a preset. */
export async function resetSubagentPreset(
  identity: SubagentIdentity,
  options: SubagentDefinitionOptions = {},
): Promise<SubagentInfo> {
  if (identity.source.scope !== "preset") {
    throw new SubagentValidationError(
      t(
        "Somente agentes preconfigurados têm personalizações que podem ser redefinidas.",
        "Only a bundled agent has resettable overrides.",
      ),
    );
  }
  return changeOverrides(identity, options, (presets, preset) => {
    // Copies the other entries. If this preset has none, the result has the same content as
    // before.
    const { [preset.name]: _dropped, ...others } = presets;
    return others;
  });
}

type Presets = PresetOverrides["presets"];

function changeOverrides(
  identity: SubagentIdentity,
  options: SubagentDefinitionOptions,
  change: (presets: Presets, preset: SubagentInfo) => Presets,
): SubagentInfo {
  const file = join(subagentDirectory(options.root, "agents", true), OVERRIDES_FILE);
  return withJsonFileLock(file, () => {
    // Runs inside the lock, so the revision is compared with the state that the write below
    // replaces.
    const preset = findPreset(identity, options);
    const stored = readOverrides(file);
    // Only presets is replaced; other fields at the top of the stored file are kept.
    const changed = { ...stored, presets: change(stored.presets, preset) };
    writePrivateFile(file, `${JSON.stringify(changed, null, 2)}\n`);
    // Reads the presets again because the write has changed the revision, and the caller needs the
    // new one for its next change.
    const now = personalPresetSubagents(options).find(({ id }) => id === preset.id);
    return now ?? preset;
  });
}

/** Throws for any error in the file, since saving over it would lose the person's changes. */
function readOverrides(file: string): PresetOverrides {
  // A missing file is normal and means that no preset has been changed.
  if (!existsSync(file)) return { schemaVersion: 1, presets: {} };
  const stored = asRecord(parseOverrides(file));
  const presets = asRecord(stored?.presets);
  if (stored?.schemaVersion !== 1 || !presets) {
    throw new SubagentValidationError(
      t("Personalizações de agentes predefinidos inválidas.", "Invalid preset overrides."),
    );
  }
  // A Map finds just the names put into it, while a plain object would also answer to inherited
  // ones such as "constructor".
  const known = new Map(bundledSubagents().map((preset) => [preset.name, preset]));
  for (const [name, value] of Object.entries(presets)) {
    const preset = known.get(name);
    const entry = asRecord(value);
    const isOverride = (key: string) => (CHANGEABLE as readonly string[]).includes(key);
    // One bad entry makes the whole file invalid, and so does an entry for a name that isn't among
    // the presets.
    if (!preset || !entry || !Object.keys(entry).every(isOverride)) {
      throw new SubagentValidationError(
        t("Campos de personalização de agentes predefinidos inválidos.", "Invalid preset override fields."),
      );
    }
    // Called for its errors alone. An entry holds a few fields at most, so it is laid over its
    // preset to be checked as a complete definition.
    validateSubagentDefinition({ ...definitionOf(preset), ...entry });
  }
  return stored as PresetOverrides;
}

function parseOverrides(file: string): unknown {
  try {
    // A file that can't be read and one that isn't valid JSON lead to the same message.
    return JSON.parse(readSubagentText(file));
  } catch {
    throw new SubagentValidationError(
      t(
        "Personalizações de agentes predefinidos inválidas. Corrija overrides.json antes de alterar os agentes predefinidos.",
        "Invalid preset overrides. Repair overrides.json before changing presets.",
      ),
    );
  }
}
