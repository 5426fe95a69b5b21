import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { stateDirName } from "../../shared/brand/brand-record.ts";
import type { SkillSource } from "../../shared/prompts/skill-envelope.ts";
import { isByOthers } from "../files/others-files.ts";
import { RecentReadings, SeenPaths } from "../files/seen-paths.ts";
import { namedStoreRoot } from "../state/state-directory.ts";
import { ScanBudget } from "./scan-budget.ts";
import type { SkillOrigin } from "./skill.ts";
import { encodeIdPart } from "./skill-ids.ts";

/** The skills that come with the product, by the names of their folders. */
export const PRECONFIGURED_SKILLS: readonly string[] = ["pdf", "docx", "pptx", "xlsx"];
const ADMIN_SKILLS = "/etc/codex/skills";
const MAX_NESTED_DEPTH = 6;
const GENERATED_DIRECTORIES: readonly string[] = [
  ...["node_modules", "vendor", "dist", "build", "out", "target", "coverage", ".cache", ".next"],
];

/** A folder that contains the folders of skills. */
export interface SkillRoot extends SkillOrigin {
  root: string;
  idPrefix: string;
  source: SkillSource | ((folderName: string) => SkillSource);
  /** Whether other folders in it are searched too. */
  recursive: boolean;
  /** Skip the folder "synced", which is listed as a place of its own. */
  skipSynced?: true;
  /** Skills outside of this folder are ignored. */
  boundary?: string;
}

export type SkillPlace = Omit<SkillRoot, "presentationOrder">;

/** The places where the agents on this machine keep their skills. */
export interface SkillEnvironment {
  home: string;
  codexHome: string;
  claudeConfigDir: string;
  /** The product's own skills. */
  managedSkills: string;
  managedLabel: string;
  /** The state folder with the plugins. */
  storeRoot: string;
}

export function skillEnvironment(): SkillEnvironment {
  const { HOME, CODEX_HOME, CLAUDE_CONFIG_DIR, VORQ_CODE_HOME } = process.env;
  const home = resolve(HOME || homedir());
  // Not `storeRoot()`: looking for skills must not create folders.
  const named = namedStoreRoot();
  const codeHome = resolve(VORQ_CODE_HOME || home);
  return {
    home,
    codexHome: resolve(CODEX_HOME || join(home, ".codex")),
    claudeConfigDir: resolve(CLAUDE_CONFIG_DIR || join(home, ".claude")),
    managedSkills: named ? join(resolve(named), "skills") : join(codeHome, stateDirName(), "skills"),
    managedLabel: named ? "$VORQ_STORE_ROOT/skills" : `$VORQ_CODE_HOME/${stateDirName()}/skills`,
    storeRoot: named ? resolve(named) : join(homedir(), stateDirName()),
  };
}

/** The folder in which skills are installed. */
export const skillsDirectory = () => skillEnvironment().managedSkills;

/** The skill folders of the folder itself, of those above it in its repository, and of those inside it. */
export async function projectPlaces(cwd: string): Promise<SkillPlace[]> {
  // The folder is "" for a session without a project, and a name for one in the cloud.
  if (!isAbsolute(cwd)) return [];
  const start = resolve(cwd);
  const folders = projectFolders(start);
  const repository = folders.at(-1) ?? start;
  const own = folders.flatMap((folder): SkillPlace[] => {
    const owner = relative(repository, folder).split(sep).join("/") || "root";
    if (isUnsafeIdentity(owner)) return [];
    return [
      {
        ...{ root: join(folder, ".agents", "skills"), provider: "agents", family: "codex" },
        ...{ scope: "project", source: "project", recursive: true },
        idPrefix: `project/agents/${encodeIdPart(owner)}`,
        locationLabel: `${owner}:.agents/skills`,
      },
      claudeProjectPlace(folder, owner),
    ];
  });
  const nested = (await nestedClaudeFolders(start)).flatMap((folder): SkillPlace[] => {
    const owner = relative(start, folder).split(sep).join("/");
    return isUnsafeIdentity(owner) ? [] : [{ ...claudeProjectPlace(folder, owner), claudeOwner: owner }];
  });
  return [...own, ...nested];
}

const claudeProjectPlace = (folder: string, owner: string): SkillPlace => ({
  ...{ root: join(folder, ".claude", "skills"), provider: "claude", family: "claude" },
  ...{ scope: "project", source: "project", recursive: false, skipSynced: true },
  idPrefix: `project/claude/${encodeIdPart(owner)}`,
  locationLabel: `${owner}:.claude/skills`,
});

export function globalPlaces(environment: SkillEnvironment): SkillPlace[] {
  const { home, codexHome, claudeConfigDir } = environment;
  return [
    {
      ...{ root: join(home, ".agents", "skills"), idPrefix: "global/agents", provider: "agents" },
      ...{ family: "codex", scope: "global", source: "user", recursive: true },
      locationLabel: "~/.agents/skills",
    },
    {
      ...{ root: join(codexHome, "skills"), idPrefix: "global/codex", provider: "codex" },
      ...{ family: "codex", scope: "global", source: "user", recursive: true },
      locationLabel: "$CODEX_HOME/skills",
    },
    {
      ...{ root: join(codexHome, "skills", ".system"), idPrefix: "global/codex-system", provider: "codex" },
      ...{ family: "codex", scope: "global", source: "preconfigured", recursive: true },
      locationLabel: "$CODEX_HOME/skills/.system",
    },
    {
      ...{ root: join(claudeConfigDir, "skills"), idPrefix: "global/claude", provider: "claude" },
      ...{ family: "claude", scope: "global", source: "user", recursive: false, skipSynced: true },
      locationLabel: "$CLAUDE_CONFIG_DIR/skills",
    },
    {
      ...{ root: join(claudeConfigDir, "skills", "synced"), idPrefix: "global/claude-sync" },
      ...{ provider: "claude-sync", family: "claude", scope: "global", source: "user", recursive: false },
      locationLabel: "$CLAUDE_CONFIG_DIR/skills/synced",
    },
    managedPlace(environment),
    {
      ...{ root: ADMIN_SKILLS, idPrefix: "admin/codex", provider: "codex", family: "codex" },
      ...{ scope: "admin", source: "preconfigured", recursive: true, locationLabel: ADMIN_SKILLS },
    },
  ];
}

export const managedPlace = ({ managedSkills, managedLabel }: SkillEnvironment): SkillPlace => ({
  ...{ root: managedSkills, idPrefix: "global/vorq", provider: "vorq", family: "vorq", scope: "global" },
  source: (folderName) =>
    PRECONFIGURED_SKILLS.includes(folderName.toLowerCase()) ? "preconfigured" : "user",
  ...{ recursive: false, locationLabel: managedLabel },
});

/** Whether a name contains characters that change its appearance or break the line. */
export const isUnsafeIdentity = (text: string) =>
  /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/.test(text);

/** The folder and those above it up to the repository's root; only the folder itself outside of a repository. */
function projectFolders(start: string): string[] {
  const folders: string[] = [];
  for (let folder = start; ; folder = dirname(folder)) {
    folders.push(folder);
    const marker = join(folder, ".git");
    if (existsSync(marker)) return isByOthers(marker, start) ? [start] : folders;
    if (dirname(folder) === folder) return [start];
  }
}

/** Cached, since it is needed at every "/" that the person types and the project may be large. */
const nestedFolders = new RecentReadings<string[]>(4);

/** Folders below `cwd` that contain a ".claude" folder. */
async function nestedClaudeFolders(cwd: string): Promise<string[]> {
  const known = nestedFolders.recall(cwd);
  if (known) return known;
  const seen = new SeenPaths();
  const budget = new ScanBudget();
  const found: string[] = [];
  let level = [cwd];
  for (let depth = 0; depth < MAX_NESTED_DEPTH; depth++) {
    const next: string[] = [];
    for (const folder of level) {
      if (budget.isSpent) break;
      if (budget.needsPause) await budget.pause();
      seen.see(folder);
      for (const { name, isLink } of budget.foldersIn(folder)) {
        if (isLink) continue;
        if (name === ".claude" && depth > 0) found.push(folder);
        const isEntered = !name.startsWith(".") && !GENERATED_DIRECTORIES.includes(name.toLowerCase());
        if (isEntered) next.push(join(folder, name));
      }
    }
    level = next;
  }
  found.sort();
  nestedFolders.keep(cwd, seen, found);
  return found;
}
