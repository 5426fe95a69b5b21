import { useSignalEffect } from "@preact/signals";
import { fileLabel } from "../../../../shared/shell-texts/tool-texts.ts";
import type { Session } from "../../../store/session.ts";
import { hasModel } from "../../../store/settings.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { chordText } from "../../../ui/chords.ts";
import { Icon, type IconName } from "../../../ui/icons.tsx";
import { focusConsole } from "../../../ui/regions.ts";
import { Console } from "../console/console.tsx";
import { Problem } from "../problem.tsx";
import { BranchChoice } from "./branch-choice.tsx";
import { gitChoiceOf } from "./git-choice.ts";
import { homeRelative } from "./paths.ts";
import { texts } from "./texts.ts";
import "./new-session.css";

const SHOWN_FOLDERS = 6;

export function NewSession({ session }: { session: Session }) {
  const { go, host, projects, settings } = useWorkbench();
  const git = gitChoiceOf(host, session);
  useSignalEffect(() => projects.suggest(session));
  useSignalEffect(() => git.read(session.folder.value));
  const pick = async () => {
    const folder = await projects.pick();
    if (folder) projects.choose(session, folder);
    focusConsole();
  };
  return (
    <>
      <div class="start">
        <div class="where">
          <h2>{texts.where()}</h2>
          <Places session={session} />
          <div class="actions">
            <button type="button" class="button quiet" onClick={pick}>
              <Icon name="folder" />
              {texts.chooseFolder()}
              <kbd>{chordText("CmdOrCtrl+O")}</kbd>
            </button>
          </div>
          {!hasModel({
            ...settings.current.value,
            model: session.model.value || settings.current.value.model,
          }) && (
            <div class="sign-in">
              <p class="grow">{texts.signIn()}</p>
              <button type="button" class="button quiet" onClick={() => go.toTab("settings", "account")}>
                {texts.signInAction()}
              </button>
            </div>
          )}
        </div>
      </div>
      <div class="dock">
        <Problem session={session} />
        <Console session={session} git={git.chosen}>
          <BranchChoice git={git} folder={session.folder.value} />
        </Console>
      </div>
    </>
  );
}

function Places({ session }: { session: Session }) {
  const { projects } = useWorkbench();
  const folders = projects.recent.value.slice(0, SHOWN_FOLDERS);
  const chosen = session.folder.value;
  const shown = chosen === "" || folders.includes(chosen) ? folders : [chosen, ...folders];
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
      <Place
        icon="thought"
        name={texts.noProject()}
        detail={texts.noProjectDetail()}
        isChosen={chosen === ""}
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
  children?: preact.ComponentChildren;
}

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
  const repo = useWorkbench().projects.repositories.value.get(folder);
  if (!repo) return null;
  return <>{`${repo.currentBranch} · ${repo.isDirty ? texts.changed() : texts.clean()}`}</>;
}
