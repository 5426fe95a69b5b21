/*
 * Keeps one file per account with its default, and one per project and account with the project's
 * own setting and preferences. Reads combine the two: the project's setting wins, and without one
 * the default applies. Changes take both locks, read again, compare the caller's guard with what
 * is stored, and write the whole record with the next revision. A missing file counts as an empty
 * record of revision 0, while a file that fails a check raises an error and is left as it is.
 */
import { randomUUID } from "node:crypto";
import { chmodSync, lstatSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import {
  PROJECT_MEMORY_MAX_ENTRIES,
  PROJECT_MEMORY_MAX_PROMPT_LENGTH,
  PROJECT_MEMORY_MAX_TEXT_LENGTH,
  PROJECT_MEMORY_MAX_TOTAL_TEXT_LENGTH,
  type ProjectMemoryAccount,
  type ProjectMemoryDefaults,
  type ProjectMemoryEntry,
  type ProjectMemoryScope,
  type ProjectMemoryState,
} from "../../shared/sessions/project-memory.ts";
import { asRecord, str } from "../../shared/text/json-values.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { storeRoot, writeFailure } from "../state/state-directory.ts";
import { preferencesPrompt, validEntries, validText } from "./memory-entries.ts";
import { corruptMemory, foreignScope, ProjectMemoryError } from "./memory-error.ts";
import { defaultsId, normalizeAccount, preferencesScope, validScope } from "./memory-scope.ts";

/** The preferences with which a child was started. If a new snapshot differs in any way, the child is out of date. */
export interface ProjectMemorySnapshot {
  /**
   * The scope that was asked for. For a working copy this is its own id, although the other fields
   * come from its project.
   */
  scopeId: string;
  revision: number;
  /** 0 when the project has its own setting. */
  defaultRevision: number;
  enabled: boolean;
  /**
   * Empty when memory is off as well as when there are no preferences.
   */
  prompt: string;
}

/** The state that the caller saw; a change is refused when it is out of date. */
export interface ProjectMemoryGuard {
  expectedScopeId: string;
  /**
   * 0 when no file had been written yet.
   */
  expectedRevision: number;
  /** 0 when absent. */
  expectedDefaultRevision?: number;
}

/**
 * Both expected values come from `inspectDefaults`. The id catches a change of account, the
 * revision a change of the stored default.
 */
interface ProjectMemoryDefaultsChange {
  expectedDefaultsId: string;
  expectedRevision: number;
  enabled: boolean;
}

/** A stored record and its file's version, which is null when there is no file. */
interface Stored<State> {
  state: State;
  version: string | null;
}

/**
 * The preferences that a person has saved, by project and account. Nothing is cached, since other windows change the
 * same files. The account's lock is always taken before the project's.
 */
export class ProjectMemoryStore {
  /**
   * When undefined, `storeRoot()` is asked at each access instead of once at construction.
   */
  readonly #root: string | undefined;

  constructor(root?: string) {
    this.#root = root;
  }

  inspectDefaults(account: ProjectMemoryAccount): ProjectMemoryDefaults {
    const { id, file } = this.#accountFile(account);
    return readDefaults(id, file).state;
  }

  setDefaults(account: ProjectMemoryAccount, change: ProjectMemoryDefaultsChange): ProjectMemoryDefaults {
    const { identity, id, file } = this.#accountFile(account);
    // Compared before the lock is taken: another id means that the caller was looking at another
    // account's default.
    if (change?.expectedDefaultsId !== id) throw foreignScope();
    return withJsonFileLock(file, () => {
      // Read inside the lock, so that no other holder of it can write between this comparison and
      // the write below.
      const { state, version } = readDefaults(id, file);
      if (change.expectedRevision !== state.revision) {
        throw new ProjectMemoryError(
          "conflict",
          t(
            "O padrão de memória mudou em outra janela. Recarregue antes de salvar.",
            "The memory default changed in another window. Reload before saving.",
          ),
        );
      }
      const { enabled } = change;
      // A value of another type would be stored and then make `readDefaults` reject the file as
      // corrupt.
      if (typeof enabled !== "boolean") {
        throw new ProjectMemoryError("invalid", t("Padrão de memória inválido.", "Invalid memory default."));
      }
      const revision = nextRevision(state.revision);
      const stored = { schemaVersion: 1, account: identity, id, enabled, revision };
      if (!writeJson(file, stored, version)) {
        throw new ProjectMemoryError(
          "storage",
          writeFailure(
            t("Não foi possível salvar o padrão de memória.", "Could not save the memory default."),
          ).message,
        );
      }
      return { id, enabled, revision };
    });
  }

  inspect(scope: ProjectMemoryScope): ProjectMemoryState {
    if (!validScope(scope)) throw foreignScope();
    const { id, file } = this.#accountFile(scope);
    const project = this.#file(scope.id);
    // Reads without a lock: this runs every second for each session, and a lock would block the thread for a
    // millisecond.
    for (let defaults = readDefaults(id, file); ; ) {
      // Suppose the default is turned on after the first read. The state built here would still
      // say off, so the differing version leads to another round with the new default. Without a
      // file both versions are null, which counts as unchanged.
      const { state } = readScope(scope, project, defaults.state);
      const now = readDefaults(id, file);
      if (now.version === defaults.version) return state;
      // The two files only fit together if the account's has not changed in between.
      defaults = now;
    }
  }

  /**
   * Takes the preferences from the project of a working copy, but keeps the id of the scope passed
   * in. With its own setting a project reports 0 as the default's revision, so a change of the
   * account's default leaves its snapshot equal and its child up to date.
   */
  snapshot(scope: ProjectMemoryScope): ProjectMemorySnapshot {
    const state = this.inspect(preferencesScope(scope));
    const { enabled, enabledOverride, revision, defaultRevision, entries } = state;
    return {
      scopeId: scope.id,
      revision,
      defaultRevision: enabledOverride === null ? defaultRevision : 0,
      enabled,
      prompt: enabled ? preferencesPrompt(entries) : "",
    };
  }

  /** Null removes the project's own setting, so that the account's applies again. */
  setEnabled(
    scope: ProjectMemoryScope,
    guard: ProjectMemoryGuard,
    enabled: boolean | null,
  ): ProjectMemoryState {
    return this.#change(scope, guard, (state) => {
      if (enabled !== null && typeof enabled !== "boolean") {
        throw new ProjectMemoryError(
          "invalid",
          t("Consentimento de memória inválido.", "Invalid memory consent."),
        );
      }
      // `false` is a setting of its own and stays; only null falls back to the default.
      return { ...state, enabledOverride: enabled, enabled: enabled ?? state.defaultEnabled };
    });
  }

  /** Adds a preference, or replaces the one with this id. */
  save(scope: ProjectMemoryScope, guard: ProjectMemoryGuard, text: string, id?: string): ProjectMemoryState {
    return this.#change(scope, guard, (state) => ({ ...state, entries: withPreference(state, text, id) }));
  }

  delete(scope: ProjectMemoryScope, guard: ProjectMemoryGuard, id: string): ProjectMemoryState {
    return this.#change(scope, guard, (state) => {
      const entries = state.entries.filter((entry) => entry.id !== id);
      // An equal length means that no entry had this id. Throwing here, inside the change, keeps
      // the file and its revision as they were.
      if (entries.length === state.entries.length) throw missingPreference();
      return { ...state, entries };
    });
  }

  /**
   * Removes the preferences but keeps the project's setting. Like `delete`, it also works while
   * memory is off.
   */
  clear(scope: ProjectMemoryScope, guard: ProjectMemoryGuard): ProjectMemoryState {
    return this.#change(scope, guard, (state) => ({ ...state, entries: [] }));
  }

  /**
   * The one path by which a project's file is changed. The callback gets the state just read under
   * both locks and returns the new one; if it throws, nothing is written. The revision goes up
   * even when the callback changes nothing, so a guard can't be used for a second change.
   */
  #change(
    scope: ProjectMemoryScope,
    guard: ProjectMemoryGuard,
    change: (state: ProjectMemoryState) => ProjectMemoryState,
  ): ProjectMemoryState {
    if (!validScope(scope) || guard?.expectedScopeId !== scope.id) throw foreignScope();
    const account = this.#accountFile(scope);
    const file = this.#file(scope.id);
    const changeLocked = () => {
      const defaults = readDefaults(account.id, account.file).state;
      const { state, version } = readScope(scope, file, defaults);
      const { expectedRevision, expectedDefaultRevision = 0 } = guard;
      // The default counts too: a person who saw memory as off by default should not change it
      // unaware that it has since been turned on. The state holds the default's real revision,
      // even where a snapshot would say 0.
      if (expectedRevision !== state.revision || expectedDefaultRevision !== state.defaultRevision) {
        throw new ProjectMemoryError(
          "conflict",
          t(
            "A memória mudou em outra janela. Recarregue antes de salvar.",
            "Memory changed in another window. Reload before saving.",
          ),
        );
      }
      const revision = nextRevision(state.revision);
      // The revision comes after the callback's result, so that a callback can't keep the old one.
      const changed = { ...change(state), revision };
      const { enabledOverride, entries } = changed;
      // Stores the project's own setting but not the resulting `enabled` or the default. Those are
      // worked out at each read, so a later change of the default takes effect without touching
      // this file.
      if (!writeJson(file, { schemaVersion: 2, scope, enabledOverride, revision, entries }, version)) {
        throw new ProjectMemoryError(
          "storage",
          writeFailure(
            t(
              "Não foi possível salvar a memória. Recarregue antes de tentar novamente.",
              "Could not save memory. Reload before trying again.",
            ),
          ).message,
        );
      }
      return changed;
    };
    // Holding the account's lock as well keeps the default from changing between the comparison
    // and the write.
    return withJsonFileLock(account.file, () => withJsonFileLock(file, changeLocked));
  }

  /**
   * Also accepts a scope, since `normalizeAccount` picks out the account's fields. Thus all
   * projects of an account lead to the same file.
   */
  #accountFile(account: ProjectMemoryAccount) {
    const identity = normalizeAccount(account);
    if (!identity) throw foreignScope();
    const id = defaultsId(identity);
    return { identity, id, file: this.#file(`defaults-${id}`) };
  }

  /** The path of a private file. Throws when the file or its folder is a link. */
  #file(name: string): string {
    const folder = join(this.#root ?? storeRoot(), "project-memory");
    let isFolder: boolean;
    try {
      // The mode applies when the folder is created; the `chmodSync` below brings an existing one
      // to the same permissions.
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      // `lstatSync` looks at a link itself, so a link to a folder is not taken for one. It must
      // come before `chmodSync`, which would change the link's target.
      isFolder = lstatSync(folder).isDirectory();
      if (isFolder) chmodSync(folder, 0o700);
    } catch {
      throw new ProjectMemoryError(
        "storage",
        t(
          "Não foi possível abrir o armazenamento privado de memória.",
          "Could not open private memory storage.",
        ),
      );
    }
    const file = join(folder, `${name}.json`);
    // Stands outside the `try`, where this error would be replaced by the one about storage.
    if (!isFolder || !keepPrivate(file)) throw corruptMemory();
    return file;
  }
}

/**
 * Answers whether the path may be used, and limits an existing file to its owner. A missing file
 * is fine, as the first write creates it. A link, a folder or a failed `chmodSync` is not.
 */
function keepPrivate(file: string): boolean {
  try {
    const stats = lstatSync(file, { throwIfNoEntry: false });
    if (!stats) return true;
    if (!stats.isFile()) return false;
    chmodSync(file, 0o600);
    return true;
  } catch {
    return false;
  }
}

function readDefaults(id: string, file: string): Stored<ProjectMemoryDefaults> {
  const read = readJsonResult(file);
  // Only a missing file means "off". An unreadable one must not, or the next save would replace
  // it.
  if (read.status === "missing") return { state: { id, enabled: false, revision: 0 }, version: null };
  const stored = read.status === "ok" ? asRecord(read.value) : null;
  const owner = normalizeAccount(stored?.account);
  // The id is checked twice: against the one asked for, and against one computed from the stored
  // account. A file copied under another name or with an edited account fails.
  const sound = stored?.schemaVersion === 1 && stored.id === id && owner && defaultsId(owner) === id;
  if (read.status !== "ok" || !sound) throw corruptMemory();
  const { enabled, revision } = stored;
  if (typeof enabled !== "boolean" || !isRevision(revision)) throw corruptMemory();
  return { state: { id, enabled, revision }, version: read.version };
}

function readScope(
  scope: ProjectMemoryScope,
  file: string,
  defaults: ProjectMemoryDefaults,
): Stored<ProjectMemoryState> {
  const inherited = {
    scope: { ...scope },
    defaultEnabled: defaults.enabled,
    defaultRevision: defaults.revision,
  };
  const read = readJsonResult(file);
  if (read.status === "missing") {
    const state = {
      ...inherited,
      enabledOverride: null,
      enabled: defaults.enabled,
      revision: 0,
      entries: [],
    };
    return { state, version: null };
  }
  const stored = read.status === "ok" ? asRecord(read.value) : null;
  // `validScope` computes the id from the stored folder and account, so editing either one alone
  // makes the file corrupt.
  if (read.status !== "ok" || !stored || !validScope(stored.scope)) throw corruptMemory();
  const { schemaVersion, revision, entries } = stored;
  // In version 1 there was no default for the account, so `enabled` is the project's own setting.
  const override = schemaVersion === 1 ? stored.enabled : stored.enabledOverride;
  // Null is accepted in version 2 only. A version 2 file without `enabledOverride` is corrupt and
  // doesn't count as "no setting of its own".
  const sound =
    (schemaVersion === 1 || schemaVersion === 2) &&
    stored.scope.id === scope.id &&
    (typeof override === "boolean" || (schemaVersion === 2 && override === null)) &&
    isRevision(revision) &&
    validEntries(entries);
  if (!sound) throw corruptMemory();
  const state: ProjectMemoryState = {
    ...inherited,
    enabledOverride: override,
    enabled: override ?? defaults.enabled,
    revision,
    entries: entries.map((entry) => ({ ...entry, source: { kind: "manual" } })),
  };
  return { state, version: read.version };
}

/**
 * Returns a new list and leaves the state's own untouched. Whether memory is on through the
 * project's setting or the account's default makes no difference here.
 */
function withPreference(state: ProjectMemoryState, wanted: unknown, id: string | undefined) {
  if (!state.enabled) {
    throw new ProjectMemoryError(
      "disabled",
      t(
        "Ative a memória deste projeto e desta conta antes de salvar uma preferência.",
        "Enable memory for this project and account before saving a preference.",
      ),
    );
  }
  // Trimmed first, because `validText` refuses outer spaces. A text of nothing but spaces becomes
  // empty and is refused.
  const text = str(wanted).trim();
  if (!validText(text)) {
    throw new ProjectMemoryError(
      "invalid",
      t(
        `Escreva uma preferência entre 1 e ${PROJECT_MEMORY_MAX_TEXT_LENGTH} caracteres.`,
        `Enter a preference between 1 and ${PROJECT_MEMORY_MAX_TEXT_LENGTH} characters.`,
      ),
    );
  }
  const replaced = id === undefined ? undefined : state.entries.find((entry) => entry.id === id);
  // An unknown id is not added as new: the entry may have been deleted in another window.
  if (id !== undefined && !replaced) throw missingPreference();
  // The clock may have been set back since.
  const at = Math.max(Date.now(), replaced?.updatedAt ?? 0);
  // An edit keeps the id and the creation time and counts as a new approval. If an entry was last
  // updated at 1000 and the clock now says 900, `at` is 1000, which keeps the order of times that
  // `validEntries` demands.
  const saved: ProjectMemoryEntry = {
    id: replaced?.id ?? randomUUID(),
    text,
    createdAt: replaced?.createdAt ?? at,
    updatedAt: at,
    approvedAt: at,
    source: { kind: "manual" },
  };
  const entries = replaced
    ? state.entries.map((entry) => (entry === replaced ? saved : entry))
    : [...state.entries, saved];
  checkLimits(entries);
  return entries;
}

/**
 * Tests the prompt's length first to give it a message of its own. The texts and times are already
 * valid by then, so what remains for `validEntries` to refuse is the count or the total length.
 */
function checkLimits(entries: ProjectMemoryEntry[]): void {
  if (preferencesPrompt(entries).length > PROJECT_MEMORY_MAX_PROMPT_LENGTH) {
    throw new ProjectMemoryError(
      "invalid",
      t(
        "As preferências e suas atribuições excedem o limite de contexto da memória. Reduza ou exclua uma preferência.",
        "The preferences and their attribution exceed the memory context limit. Shorten or delete a preference.",
      ),
    );
  }
  if (validEntries(entries)) return;
  const [count, characters] = [PROJECT_MEMORY_MAX_ENTRIES, PROJECT_MEMORY_MAX_TOTAL_TEXT_LENGTH];
  throw new ProjectMemoryError(
    "invalid",
    t(
      `A memória aceita até ${count} preferências e ${characters} caracteres no total. Reduza ou exclua uma preferência.`,
      `Memory supports up to ${count} preferences and ${characters} total characters. Shorten or delete a preference.`,
    ),
  );
}

const missingPreference = () =>
  new ProjectMemoryError("invalid", t("A preferência não existe mais.", "The preference no longer exists."));

/**
 * Starts at 1, since 0 stands for a missing file; a stored 0 is corrupt.
 */
const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 1;

/**
 * One step further the number would no longer pass `isRevision`, and the file just written could
 * not be read again.
 */
function nextRevision(revision: number): number {
  if (revision >= Number.MAX_SAFE_INTEGER) throw corruptMemory();
  return revision + 1;
}
