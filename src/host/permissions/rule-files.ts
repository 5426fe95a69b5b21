import { mkdirSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { stateDirName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { RuleScope } from "../../shared/permissions/rule-offer.ts";
import { asArray, asRecord, str } from "../../shared/text/json-values.ts";
import { canonicalPath } from "../files/path-containment.ts";
import { writePrivateFile } from "../files/private-file.ts";
import { readJsonResult, withJsonFileLock } from "../state/json-file.ts";
import { storeRoot } from "../state/state-directory.ts";
import {
  isRuleablePatternKey,
  isScopeAllowedForPattern,
  type PermissionPattern,
} from "./patterns/permission-pattern.ts";
import { isToolName } from "./patterns/tool-pattern.ts";

const MAX_RULES_PER_FILE = 512;
/** The file comes with the repository, and reading it blocks the host. */
const MAX_FILE_BYTES = 1_048_576;
const MAX_CREATED_AT = 40;
const MAX_NOTE = 200;
const DIGEST = /^[0-9a-f]{64}$/;

export type RuleDecision = "allow" | "deny";

export interface PermissionRule {
  pattern: string;
  decision: RuleDecision;
  tool: string;
  /** ISO 8601, or "" when unknown. */
  createdAt: string;
  note?: string;
}

export interface RuleFileRead {
  file: string;
  present: boolean;
  /** The content is unusable: there are no rules, and the file must not be overwritten. */
  corrupt: boolean;
  /** The SHA-256 of the file's text. */
  hash?: string;
  rules: PermissionRule[];
}

/**
 * The files with the rules for one repository, including the person's general ones. Paths that are absent have
 * defaults.
 */
export interface RuleLocations {
  repoRoot: string;
  repoFile?: string;
  userFile?: string;
  blessedFile?: string;
}

export function locations(where: RuleLocations): Required<RuleLocations> {
  const repoRoot = resolve(where.repoRoot);
  return {
    repoRoot,
    repoFile: where.repoFile ?? join(repoRoot, stateDirName(), "permissions.json"),
    userFile: where.userFile ?? join(storeRoot(), "permissions.json"),
    blessedFile: where.blessedFile ?? join(storeRoot(), "permissions-blessed.json"),
  };
}

/**
 * Whether the repository can have a rule file of its own. It can't when that would be the person's, as in the home
 * folder.
 */
export function hasRepositoryScope(where: RuleLocations): boolean {
  const { repoFile, userFile } = locations(where);
  return fileIdentity(repoFile) !== fileIdentity(userFile);
}

export function readRuleFile(file: string): RuleFileRead {
  const read = readJsonResult(file, MAX_FILE_BYTES);
  if (read.status === "missing") return { file, present: false, corrupt: false, rules: [] };
  if (read.status === "corrupt") return { file, present: true, corrupt: true, rules: [] };
  const content = asRecord(read.value);
  const entries = asArray(content?.rules);
  const known = { file, present: true, hash: read.version };
  if (content?.version !== 1 || !entries) return { ...known, corrupt: true, rules: [] };
  const rules = entries.slice(0, MAX_RULES_PER_FILE).map(validRule);
  return { ...known, corrupt: false, rules: rules.filter((rule) => rule !== null) };
}

/**
 * The digests of the repository rule files that the person has approved, by path. The workbench never writes this
 * file, since a program that could would be able to approve its own rules.
 */
export function readBlessedLedger(file: string): Map<string, string> {
  const read = readJsonResult(file);
  const content = asRecord(read.status === "ok" ? read.value : null);
  const entries = content?.version === 1 ? Object.entries(asRecord(content.blessed) ?? {}) : [];
  return new Map(entries.filter((entry): entry is [string, string] => DIGEST.test(str(entry[1]))));
}

export type RuleWriteResult =
  | { ok: true; file: string; rule: PermissionRule }
  | { ok: false; reason: "not-ruleable" | "scope-refused" | "no-repository" }
  | { ok: false; reason: "exists"; file: string };

/** Stores an answer as a rule and replaces one for the same pattern. Throws when the file can't be written. */
export function addPermissionRule(
  where: RuleLocations,
  scope: RuleScope,
  { key, ruleable, tool }: PermissionPattern,
  decision: RuleDecision,
  now = () => new Date(),
): RuleWriteResult {
  if (!ruleable || !isRuleablePatternKey(key)) return { ok: false, reason: "not-ruleable" };
  if (!isScopeAllowedForPattern(key, scope)) return { ok: false, reason: "scope-refused" };
  if (scope === "repo" && !hasRepositoryScope(where)) return { ok: false, reason: "no-repository" };
  const file = locations(where)[scope === "repo" ? "repoFile" : "userFile"];
  const write = (): RuleWriteResult => {
    const { rules, corrupt } = readRuleFile(file);
    if (corrupt) throw unusableRuleFile(file);
    const known = rules.filter((rule) => rule.pattern === key);
    if (known.some((rule) => rule.decision === decision)) return { ok: false, reason: "exists", file };
    const rule = { pattern: key, decision, tool, createdAt: now().toISOString() };
    const others = rules.filter((other) => other.pattern !== key);
    writeRuleFile(file, [...others, rule].slice(-MAX_RULES_PER_FILE));
    return { ok: true, file, rule };
  };
  return withJsonFileLock(fileIdentity(file), write, { ensureDirectory: false });
}

function writeRuleFile(file: string, rules: readonly PermissionRule[]): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writePrivateFile(file, `${JSON.stringify({ version: 1, rules }, null, 2)}\n`);
}

function validRule(value: unknown): PermissionRule | null {
  const { pattern, decision, tool, createdAt, note } = asRecord(value) ?? {};
  if (typeof pattern !== "string" || !isRuleablePatternKey(pattern)) return null;
  if (decision !== "allow" && decision !== "deny") return null;
  if (typeof tool !== "string" || !isToolName(tool)) return null;
  return {
    pattern,
    decision,
    tool,
    createdAt: typeof createdAt === "string" && createdAt.length <= MAX_CREATED_AT ? createdAt : "",
    ...(typeof note === "string" && note.length <= MAX_NOTE ? { note } : {}),
  };
}

/** Equal for two paths that lead to the same file. */
function fileIdentity(file: string): string {
  const path = canonicalPath(file);
  return process.platform === "win32" || process.platform === "darwin" ? path.toLowerCase() : path;
}

function unusableRuleFile(file: string): Error {
  return new Error(
    t(
      `O arquivo de regras de permissão está corrompido e não foi alterado: ${file}`,
      `The permission rule file is corrupt and was left unchanged: ${file}`,
    ),
  );
}
