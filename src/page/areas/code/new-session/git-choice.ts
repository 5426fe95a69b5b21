import { effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { GitPrep } from "../../../../shared/git/repo-info.ts";
import { isElsewhere } from "../../../../shared/places/place.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { asRecord, str } from "../../../../shared/text/json-values.ts";
import type { Host } from "../../../host/bridge.ts";
import { onePer } from "../../../store/one-per.ts";
import { keepChoice, type Session } from "../../../store/session/session.ts";

/** The branch of a new session, and whether it works in a copy of the folder. */
export interface GitChoice {
  /** Empty for a folder without Git, null until that is known. */
  readonly branches: ReadonlySignal<readonly string[] | null>;
  /** Why the branches of a repository can't be read. */
  readonly refusal: ReadonlySignal<string>;
  readonly current: ReadonlySignal<string>;
  readonly base: Signal<string>;
  readonly isSeparate: ReadonlySignal<boolean>;
  readonly newBranch: Signal<string>;
  /** Why the new branch can't have this name. */
  readonly problem: ReadonlySignal<string>;
  read(folder: string, isInReach: boolean): void;
  separate(isSeparate: boolean): void;
  check(): Promise<void>;
  /** A promise while a large folder has not told its branches yet. */
  chosen(): GitPrep | undefined | Promise<GitPrep | undefined>;
}

/** Kept with the session, so that the choice survives a failed start and a look at another session. */
export const gitChoiceOf = onePer(createGitChoice, (_host, session) => session);

function createGitChoice(host: Host, session: Session): GitChoice {
  const kept = asRecord(session.choices.peek().git);
  const branches = signal<readonly string[] | null>(null);
  const refusal = signal("");
  const current = signal("");
  const base = signal(str(kept?.base));
  const isSeparate = signal(kept?.isSeparate === true);
  const newBranch = signal(str(kept?.newBranch));
  const problem = signal("");
  let cwd = str(kept?.folder);
  let reading = Promise.resolve();
  effect(() => {
    const isChosen = base.value !== "" && (isSeparate.value || base.value !== current.value);
    const chosen = {
      folder: cwd,
      base: base.value,
      isSeparate: isSeparate.value,
      newBranch: newBranch.value,
    };
    keepChoice(session, "git", isChosen ? chosen : undefined);
  });

  const read = async (folder: string, isInReach: boolean) => {
    const isKnown = folder === cwd && base.peek() !== "";
    cwd = folder;
    if (!isKnown) {
      branches.value = folder === "" ? [] : null;
      refusal.value = "";
      base.value = "";
      newBranch.value = "";
      problem.value = "";
    }
    if (folder === "" || !isInReach) return;
    const [{ repo, refusal: refused = "" }, known] = await Promise.all([
      host.request("git/info", { cwd: folder, isBrief: true }),
      host.request("git/branches", { cwd: folder }),
    ]);
    // Another folder may have been chosen meanwhile.
    if (cwd !== folder) return;
    refusal.value = refused;
    branches.value = repo ? known.branches : [];
    if (!repo || known.branches.length === 0) {
      base.value = "";
      return;
    }
    // Only a branch that the person has chosen stays, also when it is gone: the start then fails.
    const isChosen = isKnown && base.peek() !== current.peek();
    current.value = repo.currentBranch;
    if (!isChosen) base.value = repo.currentBranch;
    if (isSeparate.peek()) await suggest(folder);
  };
  const suggest = async (folder: string) => {
    const { branch } = await host.request("git/suggest", { cwd: folder });
    if (cwd === folder && newBranch.peek() === "") newBranch.value = branch;
  };

  const prepFor = (): GitPrep | undefined => {
    if (base.peek() === "") return undefined;
    if (isSeparate.peek() && !isElsewhere(cwd)) {
      return { worktree: true, branch: newBranch.peek().trim(), baseBranch: base.peek() };
    }
    return base.peek() === current.peek() ? undefined : { worktree: false, branch: base.peek() };
  };

  return {
    branches,
    refusal,
    current,
    base,
    isSeparate,
    newBranch,
    problem,
    read(folder, isInReach) {
      reading = read(folder, isInReach).catch((error) => {
        if (cwd !== folder || branches.peek()) return;
        // The failure does not mean that there is no repository.
        refusal.value = errorMessage(error);
        branches.value = [];
      });
    },
    separate(wanted) {
      isSeparate.value = wanted;
      if (wanted) void suggest(cwd).catch(() => undefined);
    },
    async check() {
      const name = newBranch.peek();
      const answer = await host.request("git/validateBranch", { cwd, name });
      if (newBranch.peek() === name) problem.value = answer.ok ? "" : answer.reason;
    },
    chosen() {
      const isKnown = branches.peek() !== null || base.peek() !== "";
      if (isKnown || !isSeparate.peek() || isElsewhere(cwd)) return prepFor();
      return reading.then(() => {
        // Without a copy, the agent would work where the person did not want it.
        if (refusal.peek() !== "") throw new Error(refusal.peek());
        return prepFor();
      });
    },
  };
}
