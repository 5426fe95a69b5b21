import { statSync } from "node:fs";
import type { RuleScope } from "../../shared/permissions/rule-offer.ts";
import { log } from "../diagnostics/log.ts";
import { type PermissionPattern, patternKindOf } from "./patterns/permission-pattern.ts";
import {
  hasRepositoryScope,
  locations,
  type PermissionRule,
  type RuleFileRead,
  type RuleLocations,
  readBlessedLedger,
  readRuleFile,
} from "./rule-files.ts";

const MAX_CACHED_REPOSITORIES = 16;

/** The rules that apply in one repository. */
interface RuleSnapshot {
  repoRoot: string;
  /** Quarantined: the person has not approved this exact content, so its rules have no effect. */
  repo: RuleFileRead & { quarantined: boolean; blessedHash?: string };
  user: RuleFileRead;
}

type ScopedRule = PermissionRule & { scope: RuleScope };

export interface RuleVerdict {
  decision: "allow" | "deny" | "prompt";
  reason: "deny-rule" | "allow-rule" | "no-rule" | "not-ruleable" | "suspended";
  match?: ScopedRule;
  /** Rules that would have applied if their file were not quarantined. */
  suppressed: ScopedRule[];
}

/** The rules' decision on a pattern. A refusal in either file wins over an approval in the other. */
export function evaluatePermission(
  pattern: PermissionPattern,
  { repo, user }: RuleSnapshot,
  { suspended = false }: { suspended?: boolean } = {},
): RuleVerdict {
  if (suspended) return { decision: "prompt", reason: "suspended", suppressed: [] };
  const key = pattern.refusedAs ?? pattern.key;
  if (!pattern.ruleable && !pattern.refusedAs)
    return { decision: "prompt", reason: "not-ruleable", suppressed: [] };
  const matching = (rules: readonly PermissionRule[], scope: RuleScope): ScopedRule[] =>
    rules
      .filter((rule) => rule.pattern === key && (pattern.ruleable || rule.decision === "deny"))
      .map((rule) => ({ ...rule, scope }));
  const ofRepository = matching(repo.rules, "repo");
  // A tool's pattern contains folders of one repository, so the person's general rules don't apply to it.
  const ofUser = patternKindOf(key) === "cmd" ? matching(user.rules, "user") : [];
  const active = repo.quarantined ? ofUser : [...ofRepository, ...ofUser];
  const suppressed = repo.quarantined ? ofRepository : [];
  const match = active.find((rule) => rule.decision === "deny") ?? active[0];
  if (!match)
    return { decision: "prompt", reason: pattern.ruleable ? "no-rule" : "not-ruleable", suppressed };
  return { decision: match.decision, reason: `${match.decision}-rule`, match, suppressed };
}

function loadRuleSnapshot(where: RuleLocations): RuleSnapshot {
  const { repoRoot, repoFile, userFile, blessedFile } = locations(where);
  const repo = hasRepositoryScope(where)
    ? readRuleFile(repoFile)
    : { file: repoFile, present: false, corrupt: false, rules: [] };
  const user = readRuleFile(userFile);
  for (const { file, corrupt } of [repo, user]) {
    if (corrupt) log("permissions", "arquivo de regras corrompido, sem efeito:", file);
  }
  const blessedHash = readBlessedLedger(blessedFile).get(repoFile);
  const isBlessed = !repo.corrupt && repo.hash !== undefined && repo.hash === blessedHash;
  return {
    repoRoot,
    repo: {
      ...repo,
      quarantined: repo.present && !isBlessed,
      ...(blessedHash === undefined ? {} : { blessedHash }),
    },
    user,
  };
}

interface RuleReader {
  snapshot(repoRoot: string): RuleSnapshot;
}

/** Caches a repository's rules until one of the three files changes. */
export function createCachedRuleReader(where: Omit<RuleLocations, "repoRoot"> = {}): RuleReader {
  const known = new Map<string, { signature: string; snapshot: RuleSnapshot }>();
  return {
    snapshot(repoRoot) {
      const here = locations({ ...where, repoRoot });
      const signature = [here.repoFile, here.userFile, here.blessedFile].map(fileSignature).join("#");
      const last = known.get(repoRoot);
      if (last?.signature === signature) return last.snapshot;
      const snapshot = loadRuleSnapshot(here);
      if (known.size > MAX_CACHED_REPOSITORIES) known.clear();
      known.set(repoRoot, { signature, snapshot });
      return snapshot;
    },
  };
}

function fileSignature(file: string): string {
  try {
    const { ino, mtimeNs, size } = statSync(file, { bigint: true });
    return `${ino}:${mtimeNs}:${size}`;
  } catch {
    return "-";
  }
}
