/*
 * Creates, reads, changes and deletes personal agent files, and passes requests for presets on to
 * the overrides. A caller names an agent by an identity with its path and revision; personalFile
 * checks the path and textOfRevision compares the revision with the file's current content.
 * Changes to personal files do these checks inside a lock on the folder, so nothing that takes the
 * same lock can come between check and write. After a write the caller gets a new revision, which
 * it needs for its next change.
 */
import { lstatSync, readdirSync, realpathSync, rmSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import type {
  SubagentDefinition,
  SubagentIdentity,
  SubagentInfo,
} from "../../../shared/subagents/subagent-definition.ts";
import { writePrivateFile } from "../../files/private-file.ts";
import { withJsonFileLock } from "../../state/json-file.ts";
import { readSubagentText, subagentDirectory } from "../storage.ts";
import { SubagentRevisionError, SubagentValidationError } from "./definition-errors.ts";
import {
  parseSubagentDefinition,
  serializeSubagentDefinition,
  subagentId,
  subagentInfo,
  subagentRevision,
} from "./definition-file.ts";
import { findPreset, updatePreset } from "./preset-overrides.ts";
import {
  definitionOf,
  type SubagentDefinitionOptions,
  validateSubagentDefinition,
} from "./validate-definition.ts";

// The person's own subagents, one file each. The same functions also change presets.

export async function createSubagent(
  input: unknown,
  options: SubagentDefinitionOptions = {},
): Promise<SubagentInfo> {
  // Invalid input is refused before the folder or its lock is touched.
  const definition = validateSubagentDefinition(input, options);
  const folder = subagentDirectory(options.root, "agents", true);
  return locked(folder, () => {
    // Must run under the same lock as the write, or two calls could both find the name free.
    assertUnused(folder, definition.name);
    return write(join(folder, `${definition.name}.md`), definition);
  });
}

export async function readSubagent(
  identity: SubagentIdentity,
  options: SubagentDefinitionOptions = {},
): Promise<SubagentInfo> {
  if (identity.source.scope === "preset") return findPreset(identity, options);
  const file = personalFile(identity, options);
  const text = textOfRevision(file, identity.revision);
  // The given revision can be returned as it is, because the line above has just matched it
  // against the text.
  return subagentInfo(parseSubagentDefinition(text, options), identity.source, identity.revision);
}

export async function updateSubagent(
  identity: SubagentIdentity,
  input: unknown,
  options: SubagentDefinitionOptions = {},
): Promise<SubagentInfo> {
  const definition = validateSubagentDefinition(input, options);
  if (identity.source.scope === "preset") return updatePreset(identity, definition, options);
  const folder = subagentDirectory(options.root);
  return locked(folder, () => {
    const current = personalFile(identity, options);
    // Called for its check alone: it throws if the file has changed since the caller read it.
    textOfRevision(current, identity.revision);
    // The agent's own file is left out, so saving without a new name isn't taken as a conflict.
    assertUnused(folder, definition.name, current);
    const renamed = join(folder, `${definition.name}.md`);
    // If Review.md declares "review" and the file system ignores case, review.md is the same file.
    // Without this check, the rmSync below would delete what has just been written.
    const target = isSameFile(renamed, current) ? current : renamed;
    const written = write(target, definition);
    // The old file goes last, so a failed write leaves the previous definition in place.
    if (target !== current) rmSync(current);
    return written;
  });
}

export async function setSubagentEnabled(
  identity: SubagentIdentity,
  enabled: boolean,
  options: SubagentDefinitionOptions = {},
): Promise<SubagentInfo> {
  const current = await readSubagent(identity, options);
  // The definition is read without the lock, but the update compares the same revision again and
  // throws if the file has changed meanwhile.
  return updateSubagent(identity, { ...definitionOf(current), enabled }, options);
}

export async function deleteSubagent(
  identity: SubagentIdentity,
  options: SubagentDefinitionOptions = {},
): Promise<void> {
  locked(subagentDirectory(options.root), () => {
    // Path and revision are checked first, so a file edited since it was shown is not deleted.
    const file = personalFile(identity, options);
    textOfRevision(file, identity.revision);
    rmSync(file);
  });
}

/** Locks the whole folder, under a name that no definition has. */
const locked = <T>(folder: string, operation: () => T extends PromiseLike<unknown> ? never : T): T =>
  withJsonFileLock(join(folder, ".definitions"), operation);

function write(file: string, definition: SubagentDefinition): SubagentInfo {
  const text = serializeSubagentDefinition(definition);
  writePrivateFile(file, text);
  // The revision comes from the exact text written, so it matches what textOfRevision computes
  // when it reads the file back.
  return subagentInfo(definition, { scope: "personal", path: file }, subagentRevision(text));
}

/** The file for an identity; throws for one outside the personal folder. */
function personalFile({ id, source }: SubagentIdentity, options: SubagentDefinitionOptions): string {
  const { scope, path } = source;
  if (scope !== "personal") {
    throw new SubagentValidationError(
      t(
        "Somente arquivos de agentes pessoais podem ser editados ou excluídos.",
        "Only personal agent files may be edited or deleted.",
      ),
    );
  }
  // The path comes from the caller, so it must be absolute, without parts such as "..", and
  // directly in the personal folder. Comparing the id with one derived from the source rejects an
  // identity whose parts don't belong together.
  const isOwn =
    resolve(path) === path &&
    dirname(path) === subagentDirectory(options.root) &&
    /\.md$/i.test(path) &&
    id === subagentId(source);
  if (!isOwn) {
    throw new SubagentValidationError(
      t(
        "A identidade do agente está fora do armazenamento pessoal.",
        "The agent identity is outside personal storage.",
      ),
    );
  }
  // The path check looks at the text of the path alone, so a link in the folder that leads
  // elsewhere has to be refused here. lstatSync also throws if the file is gone.
  if (lstatSync(path).isSymbolicLink()) {
    throw new SubagentValidationError(
      t("Os arquivos de agentes não podem ser links simbólicos.", "Agent files must not be symbolic links."),
    );
  }
  return path;
}

function textOfRevision(file: string, revision: string): string {
  const text = readSubagentText(file);
  // Compares content rather than file times, so saving a file unchanged doesn't make an identity
  // outdated.
  if (subagentRevision(text) !== revision) throw new SubagentRevisionError();
  return text;
}

/** Throws if a file has this name, or declares it in its content. */
function assertUnused(folder: string, name: string, except?: string): void {
  const isTaken = readdirSync(folder).some((entry) => {
    const file = join(folder, entry);
    if (file === except || !/\.md$/i.test(entry)) return false;
    // Both tests are needed, since a file name can differ from the name declared inside: notes.md
    // may declare "review". The file name is compared in lower case because Review.md and
    // review.md can be the same file.
    return entry.toLowerCase() === `${name}.md` || declaredName(file) === name;
  });
  if (!isTaken) return;
  throw new SubagentValidationError(
    t(`Já existe um agente pessoal chamado ${name}.`, `A personal agent named ${name} already exists.`),
    "name",
  );
}

function declaredName(file: string): string | undefined {
  try {
    return parseSubagentDefinition(readSubagentText(file)).name;
  } catch {
    // An invalid file declares no name.
    return undefined;
  }
}

/** Whether both paths are the same file: some file systems ignore case, for instance. */
function isSameFile(candidate: string, file: string): boolean {
  try {
    // Resolves both paths to what is on disk. For an ordinary rename the new path doesn't exist
    // yet, so this throws and the answer is false.
    return realpathSync.native(candidate) === realpathSync.native(file);
  } catch {
    return false;
  }
}
