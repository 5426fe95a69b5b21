import { existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { t } from "../../../../shared/language/ui-language.ts";
import { canonicalPath } from "../../../files/path-containment.ts";
import { effectiveChildHome, relativeHarnessConfigDir } from "../command/environment.ts";
import { ProductHarnessResolutionError } from "../command/executable.ts";
import { harnessRuntimeDir } from "./runtime-directory.ts";

/** The name of the harness's configuration folder. */
const OWN_CONFIG_DIR = ".omp";

/**
 * Throws when the harness would find a configuration in or above the folder that overrides the private one: a project
 * could then switch off the agent's limits.
 */
export function assertNoProjectHarnessConfig(cwd: string, root?: string): void {
  const runtimeDir = harnessRuntimeDir(root);
  const configDir = relativeHarnessConfigDir(runtimeDir);
  const ownRuntime = canonicalPath(runtimeDir);
  const start = canonicalPath(cwd);
  for (const folder of foldersBelowHome(start, canonicalPath(effectiveChildHome()))) {
    // One above may be another person's, as in "/tmp", and nobody would look for it there.
    const place = folder === start ? t("Esta pasta", "This folder") : folder;
    if (hasEntries(join(folder, OWN_CONFIG_DIR))) throw refusal(place, OWN_CONFIG_DIR);
    const planted = join(folder, configDir);
    if (canonicalPath(planted) !== ownRuntime && hasEntries(planted)) throw refusal(place, configDir);
  }
}

/** The folder and those above it: up to the home folder, which is not included, or to the root. */
function foldersBelowHome(start: string, home: string): string[] {
  const folders: string[] = [];
  for (let folder = start; folder !== home; folder = dirname(folder)) {
    folders.push(folder);
    if (dirname(folder) === folder) break;
  }
  return folders;
}

function hasEntries(folder: string): boolean {
  try {
    return readdirSync(folder).length > 0;
  } catch {
    // Its files can't be listed, but the harness knows their names. It finds them if the folder can be entered.
    return existsSync(`${folder}/.`);
  }
}

const refusal = (place: string, name: string) =>
  new ProductHarnessResolutionError(
    t(
      `${place} contém uma configuração ${name}/ que substituiria o isolamento do agente. Remova ou renomeie a pasta para iniciar uma sessão aqui.`,
      `${place} contains ${name === OWN_CONFIG_DIR ? "an" : "a"} ${name}/ configuration that would override the agent's containment. Remove or rename it to start a session here.`,
    ),
  );
