import type { GitPrep } from "../../../../shared/git/repo-info.ts";
import { t } from "../../../../shared/language/ui-language.ts";
import { failure } from "../../../git/command/git-failure.ts";
import { currentBranch, repositoryFolders } from "../../../git/repository.ts";
import type { Engine } from "../../state/engine.ts";

/**
 * Fails when a new session would switch the branch of a folder in which an agent works or is about to: its next edits
 * and commits would land on a branch that it knows nothing of.
 */
export async function assertBranchIsFree(
  { family, openings, registry, worker }: Engine,
  folder: string,
  git: GitPrep,
  startup: AbortController,
): Promise<void> {
  const starting = openings.foldersBefore(startup);
  const branch = git.branch?.trim() ?? "";
  const current = await currentBranch(folder);
  if (git.worktree || branch === "" || current === null || branch === current) return;
  // A subagent may still work after its parent's turn.
  const working = [...family].flatMap(({ table }) => table.all().filter(({ run }) => run !== undefined));
  // So may agents of another window.
  const elsewhere = registry.workedOnBesides(worker).flatMap((id) => registry.getEntry(id) ?? []);
  const rootOf = async (cwd: string) => (await repositoryFolders(cwd))?.root;
  const folders = [...working, ...elsewhere].map(({ cwd }) => cwd);
  const taken = await Promise.all([...starting, ...folders].map(rootOf));
  if (!taken.includes(await rootOf(folder))) return;
  throw failure(
    t(`Não foi possível mudar para a branch “${branch}”.`, `Couldn't switch to branch “${branch}”.`),
    t(
      "Um agente está trabalhando nesta pasta, e o trabalho dele iria para a outra branch.",
      "An agent is working in this folder, and its work would end up on the other branch.",
    ),
    t(
      "Espere ele terminar, ou marque “worktree” para trabalhar em paralelo.",
      "Wait until it has finished, or turn on “worktree” to work in parallel.",
    ),
  );
}
