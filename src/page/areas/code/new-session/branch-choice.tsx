/*
 * Shows which branch a new session starts from and, unless the folder is elsewhere, a switch for a
 * separate copy with a field for its new branch. The state lives in the given GitChoice: reading
 * its signals renders this again, and the inputs write back to it. Nothing is drawn until the
 * branches are known; a refusal or an empty list gives a short text instead.
 */
import { isElsewhere } from "../../../../shared/places/place.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { Icon } from "../../../ui/icons.tsx";
import { ChoiceMenu } from "../../../ui/surfaces/popup.tsx";
import type { GitChoice } from "./git-choice.ts";
import { texts } from "./texts.ts";

export function BranchChoice({ git, folder }: { git: GitChoice; folder: string }) {
  const { projects } = useWorkbench();
  const branches = git.branches.value;
  if (!branches) return null;
  // Comes before the empty list, because a failed read sets a refusal and an empty list together
  // and would otherwise pass for a folder without Git.
  if (git.refusal.value) return <span class="refusal removed">{git.refusal}</span>;
  if (branches.length === 0) {
    const inProject = projects.repositories.value.has(folder) ? texts.noCommits() : texts.noGit();
    return <span class="cut faint">{folder === "" ? texts.ownFolder() : inProject}</span>;
  }
  // The wish for a copy outlasts a change of folder, so it is masked here; prepFor() makes the
  // same exception.
  const isSeparate = git.isSeparate.value && !isElsewhere(folder);
  const base = git.base.value;
  // The host then gives the new branch another name.
  const isTaken = branches.includes(git.newBranch.value.trim());
  // Whether the name is taken is known at each render, while git.problem waits for check() on
  // blur, so the former goes first.
  const problem = isTaken ? texts.branchTaken() : git.problem.value;
  return (
    <>
      <Icon name="branch" />
      <ChoiceMenu
        name={texts.branch()}
        label={isSeparate ? texts.startFrom(base) : texts.branchIs(base)}
        choices={branches.map((branch) => ({ value: branch, label: branch }))}
        chosen={base}
        choose={(branch) => {
          git.base.value = branch;
        }}
      />
      {!isElsewhere(folder) && (
        <label class="check button" title={texts.worktreeHelp()}>
          <input
            type="checkbox"
            checked={isSeparate}
            onChange={(event) => git.separate(event.currentTarget.checked)}
          />
          {texts.worktree()}
        </label>
      )}
      {isSeparate && (
        <input
          class="text-field branch-name"
          aria-label={texts.newBranch()}
          title={problem || texts.newBranch()}
          aria-invalid={problem !== ""}
          value={git.newBranch.value}
          onInput={(event) => {
            git.newBranch.value = event.currentTarget.value;
          }}
          onBlur={() => git.check()}
        />
      )}
      {isSeparate && problem && <span class="removed">{problem}</span>}
    </>
  );
}
