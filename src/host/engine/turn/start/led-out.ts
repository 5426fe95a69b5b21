import { homedir } from "node:os";
import { basename, dirname, resolve } from "node:path";
import { t } from "../../../../shared/language/ui-language.ts";
import { linkTarget } from "../../../files/link-target.ts";
import { canonicalPath, pathInside } from "../../../files/path-containment.ts";
import { runGit } from "../../../git/command/run-git.ts";
import { isGitCheckout, isGitsOwn, resolveRepoRoot } from "../../../permissions/repository-root.ts";

/**
 * Throws when a link that git has put there leads from the folder out of its repository. A pull or another branch can
 * put one in place of a folder, and the agent would work on the person's other files unasked. Links that the person has
 * made don't count, nor do those of a repository that keeps the settings in the home folder.
 */
export async function assertNotLedOut(folder: string): Promise<void> {
  for (let path = resolve(folder); dirname(path) !== path; path = dirname(path)) {
    if (linkTarget(path) === null || !(await leadsOut(path))) continue;
    const place = canonicalPath(folder);
    throw new Error(
      t(
        `${folder} é um link que leva para fora do repositório: ${place}. Se o agente deve trabalhar ali, abra essa pasta.`,
        `${folder} is a link that leads out of the repository: ${place}. If the agent is to work there, open that folder.`,
      ),
    );
  }
}

async function leadsOut(link: string): Promise<boolean> {
  const folder = dirname(link);
  const root = resolveRepoRoot(folder);
  if (!isGitCheckout(root) || root === homedir()) return false;
  const inside = pathInside(link, root);
  // In git's own folder the agent could change the hooks and settings.
  if (inside !== null && !isGitsOwn(inside, root)) return false;
  const listed = await runGit(["--literal-pathspecs", "ls-files", "--stage", "--", basename(link)], folder);
  return listed.stdout.startsWith("120000 ");
}
