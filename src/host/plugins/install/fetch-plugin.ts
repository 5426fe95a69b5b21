/*
 * Gets a plugin's folder from the marketplace or from a fresh clone, and copies it to the target
 * only once it is known to hold a manifest. A clone goes through the staging folder first, and its
 * commit is the result; a marketplace folder gives undefined.
 */
import { realpathSync } from "node:fs";
import { join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { containedPath } from "../package/contained-path.ts";
import { hasPluginManifest } from "../package/manifest.ts";
import { gitClone } from "./git-clone.ts";
import type { PluginSource } from "./marketplace-listing.ts";
import { copyPluginTree } from "./plugin-copy.ts";

/** Puts a plugin's files into `target`; answers the commit when they come from a repository of their own. */
export async function fetchPlugin(
  source: PluginSource,
  marketplaceRoot: string,
  staging: string,
  target: string,
): Promise<string | undefined> {
  if (source.kind === "relative") {
    const { path } = source;
    const folder = containedPath(realpathSync(marketplaceRoot), path);
    if (!folder || !hasPluginManifest(folder)) {
      throw new Error(
        t(
          `O caminho "${path}" do marketplace não contém um plugin.`,
          `The marketplace path "${path}" does not contain a plugin.`,
        ),
      );
    }
    await copyPluginTree(folder, target);
    return undefined;
  }
  // This folder must not exist yet, as cloning creates it. It is not removed here, even after a
  // failure, so staging is the caller's to clear.
  const clone = join(staging, "clone");
  // A "github" source passes neither ref nor sha, so it gets the head of the repository's default
  // branch.
  const commit = await gitClone(source.url, clone, {
    ref: source.kind === "git-subdir" ? source.ref : undefined,
    sha: source.kind === "github" ? undefined : source.sha,
  });
  const cloned = realpathSync(clone);
  const folder = source.kind === "git-subdir" ? containedPath(cloned, source.path) : cloned;
  if (!folder || !hasPluginManifest(folder)) {
    throw new Error(
      t(
        "O repositório do plugin não contém .claude-plugin/plugin.json ou .codex-plugin/plugin.json no caminho esperado.",
        "The plugin repository has no .claude-plugin/plugin.json or .codex-plugin/plugin.json at the expected path.",
      ),
    );
  }
  await copyPluginTree(folder, target);
  return commit;
}
