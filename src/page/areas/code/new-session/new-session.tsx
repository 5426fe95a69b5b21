/*
 * Draws a session that has not begun, with the places to work in above and the console below. A
 * chosen place goes to projects.choose(); effects that follow session.folder then let the
 * GitChoice read the branches, which BranchChoice displays, and git.chosen is handed to the
 * console. While one of the ways to connect is open, its view takes the place of the list and the
 * console is told to wait.
 */
import { useSignalEffect } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { fileLabel } from "../../../../shared/activity-texts/tool-texts.ts";
import { CLOUD_FOLDER, isElsewhere } from "../../../../shared/places/place.ts";
import { SignInButton } from "../../../pieces/sign-in-button.tsx";
import { hasModel } from "../../../store/account/settings.ts";
import type { Session } from "../../../store/session/session.ts";
import { placeAreaOf, placeAreas, useWorkbench } from "../../../store/workbench.ts";
import { Guarded } from "../../../ui/guarded.tsx";
import { Icon, type IconName } from "../../../ui/icons.tsx";
import { chordText } from "../../../ui/keyboard/chords.ts";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { Console } from "../console/console.tsx";
import { Problem } from "../problem.tsx";
import { BranchChoice } from "./branch-choice.tsx";
import { gitChoiceOf } from "./git-choice.ts";
import { homeRelative } from "./paths.ts";
import { texts } from "./texts.ts";
import "./new-session.css";

/**
 * Limits the recent folders; a chosen folder beyond them is added on top, so seven rows of this
 * kind are possible.
 */
const SHOWN_FOLDERS = 6;

export function NewSession({ session }: { session: Session }) {
  const workbench = useWorkbench();
  const { account, host, hosts, projects, settings } = workbench;
  const { error, errorKind } = account.signIn.value;
  const git = gitChoiceOf(host, session);
  // Areas without a way drop out through the empty array. Their isOpen stays a signal here, so
  // that the buttons below can write to it.
  const ways = placeAreas(workbench).flatMap(({ id, way }) =>
    way ? { id, isOpen: way.isOpen(workbench), label: way.label, view: way.view } : [],
  );
  const way = ways.find(({ isOpen }) => isOpen.value);
  const isCloud = session.folder.value === CLOUD_FOLDER;
  const Choice = placeAreaOf(workbench, session.folder.value)?.choice;
  // Each read has its own catch, so one place that fails does not keep the others from being read.
  useEffect(() => {
    // A place that can't be read is not offered; its page in the settings says why.
    for (const { read } of placeAreas(workbench)) void read?.(workbench).catch(() => undefined);
  }, [workbench]);
  useSignalEffect(() => projects.suggest(session));
  // A function and not a value, so that the effects and the render each ask again when they run,
  // and an effect also follows the signals read on the way.
  const isInReach = () => hosts.reach(session.folder.value) !== undefined;
  // Out of reach, git.read() stops after resetting its state for a new folder. The effect runs
  // again when session.folder changes, which replaces the branches of the former folder.
  useSignalEffect(() => git.read(session.folder.value, isInReach()));
  // Example: the branch shown is "main" and the repository now reports "dev", so the branches are
  // read again. A base that the person chose survives this, because the folder is the same;
  // otherwise the base moves to "dev".
  useSignalEffect(() => {
    // The person may have switched to another branch in a terminal.
    const branch = projects.repositories.value.get(session.folder.value)?.currentBranch;
    // Peeked, since git.read() itself sets this signal and would start the effect once more. It is
    // empty until a first read has finished, and then there is nothing to compare.
    const shown = git.current.peek();
    if (branch && shown && branch !== shown) git.read(session.folder.value, isInReach());
  });
  // Without a folder as the answer, the session keeps its place; the focus goes to the console in
  // both cases.
  const pick = async () => {
    const folder = await projects.pick();
    if (folder) projects.choose(session, folder);
    focusConsole();
  };
  // This return has to stay below all hooks: a way opens and closes between renders, and Preact
  // needs the same hooks in the same order each time.
  if (way) {
    return (
      <>
        <div class="start">
          <div class="where">
            <way.view session={session} />
          </div>
        </div>
        <div class="dock">
          <Console session={session} git={git.chosen} waits>
            <span class="faint">{texts.afterConnecting()}</span>
          </Console>
        </div>
      </>
    );
  }
  return (
    <>
      <div class="start">
        <div class="where">
          <h2>{texts.where()}</h2>
          <Places session={session} />
          {Choice && <Choice session={session} />}
          <div class="actions">
            <button type="button" class="button quiet" onClick={pick}>
              <Icon name="folder" />
              {texts.chooseFolder()}
              <kbd>{chordText("CmdOrCtrl+O")}</kbd>
            </button>
            {ways.map(({ id, label, isOpen }) => (
              <button
                type="button"
                class="button quiet"
                key={id}
                onClick={() => {
                  // Renders again with this way as the open one, so the early return above takes
                  // over.
                  isOpen.value = true;
                }}
              >
                {label()}
              </button>
            ))}
          </div>
          {!hasModel({
            ...settings.current.value,
            model: session.model.value || settings.current.value.model,
          }) && (
            <div class="sign-in">
              {/* After a sign-out, conversations of the account may be hidden: this tells the person why. */}
              <p class="grow">{(errorKind === "expired-session" && error) || texts.signIn()}</p>
              <SignInButton isQuiet />
            </div>
          )}
        </div>
      </div>
      <div class="dock">
        <Problem session={session} />
        <Console session={session} git={git.chosen}>
          {isCloud || !projects.isDecided(session) ? null : isInReach() ? (
            <Guarded place={session.folder.value}>
              <BranchChoice git={git} folder={session.folder.value} />
            </Guarded>
          ) : (
            <span class="faint">{texts.branchesLater()}</span>
          )}
        </Console>
      </div>
    </>
  );
}

function Places({ session }: { session: Session }) {
  const workbench = useWorkbench();
  const { projects } = workbench;
  const folders = projects.recent.value.slice(0, SHOWN_FOLDERS);
  const chosen = session.folder.value;
  const elsewhere = placeAreas(workbench).flatMap((area) => area.places(workbench));
  // The empty folder and those elsewhere have rows of their own further down, so they must not be
  // added to the recent ones.
  const isShown = chosen === "" || folders.includes(chosen) || isElsewhere(chosen);
  // With six recent folders and a chosen one that is not among them, the chosen one comes first
  // and seven rows appear. Without it, no row would be marked as chosen.
  const shown = isShown ? folders : [chosen, ...folders];
  return (
    <div class="places" role="radiogroup" aria-label={texts.where()} data-region>
      {shown.map((folder) => (
        <Place
          key={folder}
          icon="folder"
          name={fileLabel(folder)}
          detail={homeRelative(folder)}
          title={folder}
          isChosen={folder === chosen}
          choose={() => projects.choose(session, folder)}
        >
          <Branch folder={folder} />
        </Place>
      ))}
      {elsewhere.map(({ folder, icon, name, detail, kind }) => (
        <Place
          key={folder}
          icon={icon}
          name={name}
          detail={detail}
          title={detail}
          isChosen={folder === chosen}
          choose={() => projects.choose(session, folder)}
        >
          {kind}
        </Place>
      ))}
      <Place
        icon="thought"
        name={texts.noProject()}
        detail={texts.noProjectDetail()}
        isChosen={chosen === "" && projects.isDecided(session)}
        choose={() => projects.choose(session, "")}
      />
    </div>
  );
}

interface PlaceProps {
  icon: IconName;
  name: string;
  detail: string;
  title?: string;
  isChosen: boolean;
  choose: () => void;
  /**
   * The dim text at the end of the row: the branch for a local folder, the kind for a place
   * elsewhere, nothing for no project.
   */
  children?: preact.ComponentChildren;
}

/**
 * The label wraps the radio button, so a click anywhere on the row chooses it. The mark follows
 * isChosen, which the caller derives from the session, and no state is kept here.
 */
function Place({ icon, name, detail, title, isChosen, choose, children }: PlaceProps) {
  return (
    <label class="place" title={title}>
      <input class="hidden-text" type="radio" name="place" checked={isChosen} onChange={choose} />
      <Icon name={icon} />
      <b>{name}</b>
      <span class="cut faint">{detail}</span>
      <span class="dim">{children}</span>
    </label>
  );
}

function Branch({ folder }: { folder: string }) {
  const { projects } = useWorkbench();
  // The list is always truthy, even when empty; the condition is there to read the signal, which
  // subscribes the effect to it.
  useSignalEffect(() => {
    // Depends on the list of folders: when that was read again, an agent may have changed them.
    if (projects.recent.value) void projects.look(folder);
  });
  const repo = projects.repositories.value.get(folder);
  // A folder without an entry in the repositories gets no text, and its row stays without a
  // branch.
  if (!repo) return null;
  return <>{`${repo.currentBranch} · ${repo.isDirty ? texts.changed() : texts.clean()}`}</>;
}
