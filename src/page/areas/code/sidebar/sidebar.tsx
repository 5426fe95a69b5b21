import { type Signal, useComputed, useSignal } from "@preact/signals";
import { useState } from "preact/hooks";
import type { SessionMeta } from "../../../../shared/protocol/agent-events.ts";
import type { MenuBarRow } from "../../../../shared/protocol/shell-protocol.ts";
import { activityCopy, shellCopy } from "../../../language.ts";
import { SidebarTop } from "../../../pieces/sidebar-top.tsx";
import { SignInButton } from "../../../pieces/sign-in-button.tsx";
import { requestName } from "../../../store/conversation/attachments.ts";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { minuteClock, secondClock } from "../../../ui/clock.ts";
import { MoreRow } from "../../../ui/conversation/more-row.tsx";
import { RenameField, useFocusAfterRename } from "../../../ui/conversation/rename-field.tsx";
import { useCurrentInSight } from "../../../ui/current-row.ts";
import { Icon } from "../../../ui/icons.tsx";
import { useRoving } from "../../../ui/keyboard/roving.ts";
import { Mark, type MarkState } from "../../../ui/mark.tsx";
import { menuPlace } from "../../../ui/surfaces/menu-place.ts";
import { moreText } from "../../../words/amounts.ts";
import { folderName } from "../../../words/folders.ts";
import { agoText, elapsedText } from "../../../words/times.ts";
import { DeleteDialog, renameSession, showSessionMenu } from "../session-menu.tsx";
import { MARKS } from "../session-state.ts";
import { texts } from "../texts.ts";
import { isNow, projectFolder, projectsOf } from "./groups.ts";

const SHOWN_SESSIONS = 5;
/** How many more sessions are shown at once: an old project has thousands, which take seconds to render. */
const MORE_SESSIONS = 100;

/** What the person is doing with a row. Kept outside of it, since the row moves when its run ends. */
interface Doing {
  /** The session being renamed, and the name typed so far. */
  renamed: Signal<string | null>;
  written: Signal<string | null>;
  deleted: Signal<SessionMeta | null>;
}

export function CodeSidebar() {
  const { carryOut, go, sessions, settings } = useWorkbench();
  const place = go.place.value;
  const isNew =
    place.tab === "agent" && place.session.id.value === null && place.session.turns.value.length === 0;
  const list = useRoving<HTMLDivElement>();
  // Not by its id: the row of a session that gets one moves before it stays in "Now".
  useCurrentInSight(list, place.tab === "agent" && !isNew && place.session);
  return (
    <>
      <SidebarTop
        label={shellCopy.menuNewSession()}
        isNew={isNew}
        begin={() => carryOut({ kind: "newSession" })}
      />
      <div class="list" ref={list}>
        <AllSessions />
        {sessions.withheld.value > 0 ? (
          <div class="hint">
            <p>{texts.withheld(sessions.withheld.value)}</p>
            {!settings.current.value.hasSession && <SignInButton isQuiet />}
          </div>
        ) : (
          sessions.isKnown.value &&
          sessions.list.value.length + sessions.starting.value.length === 0 && (
            <p class="hint">{texts.noSessions()}</p>
          )
        )}
      </div>
    </>
  );
}

function AllSessions() {
  const { projects: known, sessions } = useWorkbench();
  const doing: Doing = {
    renamed: useSignal(null),
    written: useSignal(null),
    deleted: useSignal(null),
  };
  const rows = sessions.now.value.sessions.filter(isNow);
  // Only these values, since the times of running sessions change the rows every second.
  const elsewhere = useComputed(() =>
    [
      ...sessions.now.value.sessions.filter(isNow).map(({ id }) => id),
      ...sessions.starting.value.map(({ id }) => id.value),
    ].join("\n"),
  );
  const projects = useComputed(() => {
    const ids = elsewhere.value.split("\n");
    return projectsOf(
      sessions.list.value.filter(({ id }) => !ids.includes(id)),
      known.projectOf,
    );
  });
  return (
    <>
      <Now rows={rows} starting={sessions.starting.value} doing={doing} />
      {projects.value.map(({ folder, sessions: group }) => (
        <Project key={folder} folder={folder} name={folderName(folder)} sessions={group} doing={doing} />
      ))}
      {sessions.archived.value.length > 0 && (
        <Project
          folder=":archived"
          name={texts.archived()}
          sessions={sessions.archived.value}
          doing={doing}
          startsFolded
        />
      )}
      {doing.deleted.value && (
        <DeleteDialog
          meta={doing.deleted.value}
          close={() => {
            doing.deleted.value = null;
          }}
        />
      )}
    </>
  );
}

interface NowProps {
  rows: readonly MenuBarRow[];
  starting: readonly Session[];
  doing: Doing;
}

function Now({ rows, starting, doing }: NowProps) {
  const { projects, sessions } = useWorkbench();
  const folderOf = (meta: SessionMeta) => projectFolder(meta, projects.projectOf);
  // Who has several projects can't tell from a title alone which one a session is about.
  const areSeveral = useComputed(() => new Set(sessions.list.value.map(folderOf)).size > 1).value;
  if (rows.length + starting.length === 0) return null;
  return (
    <section>
      <h2>{texts.now()}</h2>
      <ul>
        {starting.map((session) => (
          <StartingRow key={session} session={session} />
        ))}
        {rows.map((row) => {
          const meta = sessions.list.value.find(({ id }) => id === row.id);
          if (!meta) return null;
          const project = areSeveral ? folderName(folderOf(meta)) : undefined;
          return <SessionRow key={row.id} meta={meta} row={row} project={project} doing={doing} />;
        })}
      </ul>
    </section>
  );
}

/** A session that the host has not listed yet, shown so that it can be opened. */
function StartingRow({ session }: { session: Session }) {
  const { go } = useWorkbench();
  const place = go.place.value;
  const request = session.turns.value[0]?.request;
  return (
    <li>
      <button
        type="button"
        class="row"
        data-stop
        tabIndex={-1}
        aria-current={place.tab === "agent" && place.session === session ? "page" : undefined}
        onClick={() => go.toSession(session)}
      >
        <Mark state="runs" />
        <span class="cut">{request && requestName(request)}</span>
        <span />
        <small class="cut">{activityCopy.activityStarting()}</small>
      </button>
    </li>
  );
}

interface ProjectProps {
  folder: string;
  name: string;
  sessions: readonly SessionMeta[];
  doing: Doing;
  /** The project starts folded, so the layout stores that it was opened and not that it was folded. */
  startsFolded?: boolean;
}

function Project({ folder, name, sessions, doing, startsFolded = false }: ProjectProps) {
  const { go, layout } = useWorkbench();
  const place = go.place.value;
  const [more, setMore] = useState(0);
  const isKept = layout.foldedProjects.value.includes(folder);
  const isOpen = isKept === startsFolded;
  const toggle = () => {
    const others = layout.foldedProjects.peek().filter((other) => other !== folder);
    layout.foldedProjects.value = isKept ? others : [...others, folder];
  };
  // The latest sessions stay visible however many are pinned.
  const most = SHOWN_SESSIONS + sessions.filter(({ pinned }) => pinned).length;
  // One more row takes no more room than the button that would show it.
  const isShort = sessions.length <= most + 1;
  const shown = sessions.filter(
    ({ id }, index) =>
      isShort || index < most + more || (place.tab === "agent" && place.session.id.value === id),
  );
  const hidden = sessions.length - shown.length;
  return (
    <section>
      <h2>
        <button
          type="button"
          data-stop
          tabIndex={-1}
          aria-expanded={isOpen}
          title={startsFolded ? name : folder}
          onClick={toggle}
        >
          <Icon name={isOpen ? "folder" : "right"} />
          <span class="cut">{name}</span>
        </button>
      </h2>
      {isOpen && (
        <ul aria-label={texts.sessionsOf(name)}>
          {shown.map((meta) => (
            <SessionRow key={meta.id} meta={meta} doing={doing} />
          ))}
          {hidden > 0 && <MoreRow text={moreText(hidden)} onClick={() => setMore(more + MORE_SESSIONS)} />}
          {!isShort && more > 0 && <MoreRow text={texts.fewerSessions()} onClick={() => setMore(0)} />}
        </ul>
      )}
    </section>
  );
}

interface SessionRowProps {
  meta: SessionMeta;
  /** Set in the list "Now": tells the session's state. */
  row?: MenuBarRow;
  /** The project's name, where the row doesn't stand below it. */
  project?: string | undefined;
  doing: Doing;
}

function SessionRow({ meta, row, project, doing }: SessionRowProps) {
  const workbench = useWorkbench();
  const { go, sessions } = workbench;
  const isRenaming = doing.renamed.value === meta.id;
  const title = useFocusAfterRename(isRenaming);
  const rename = () => {
    doing.renamed.value = meta.id;
  };
  const remove = () => {
    doing.deleted.value = meta;
  };
  // Rendered again only when its own state changes, since there are hundreds of rows and agents report each step.
  const isCurrent = useComputed(
    () => go.place.value.tab === "agent" && go.place.value.session.id.value === meta.id,
  ).value;
  const told = useComputed(() => sessions.activities.value[meta.id]?.state).value;
  const unseen = useComputed(() => sessions.activities.value[meta.id]?.unseen).value;
  const state = row?.state ?? told ?? meta.status;
  const mark: MarkState = (row?.unseen ?? unseen) && state === "finished" ? "unseen" : MARKS[state];

  if (isRenaming) {
    return (
      <li class="row">
        <Mark state={mark} />
        <RenameField
          name={texts.sessionName()}
          title={meta.title}
          canBeEmpty
          written={doing.written}
          done={(name) => {
            doing.renamed.value = null;
            void renameSession(workbench, meta.id, name);
          }}
        />
      </li>
    );
  }
  return (
    <li>
      <button
        type="button"
        ref={title}
        class={`row ${mark}`}
        data-stop
        tabIndex={-1}
        aria-current={isCurrent ? "page" : undefined}
        title={meta.title}
        onClick={() => go.toSession(meta.id)}
        onKeyDown={(event) => {
          if (event.key !== "F2") return;
          event.preventDefault();
          rename();
        }}
        onContextMenu={(event) => {
          event.preventDefault();
          void showSessionMenu(workbench, meta, menuPlace(event), { rename, remove });
        }}
      >
        <Mark state={mark} />
        <Title title={meta.title} />
        <span class="number">
          {meta.pinned && <PinSign />}
          <RowTime meta={meta} row={row} />
        </span>
        {row && <small class="cut">{[project, rowText(row)].filter(Boolean).join(" · ")}</small>}
        {!row && mark === "failed" && <span class="hidden-text">{activityCopy.runFailed()}</span>}
      </button>
    </li>
  );
}

/** Copies of a session only differ in the number at the end of the title, so that is never cut. */
function Title({ title }: { title: string }) {
  const [, name = title, number] = /^(.*\S)(\s\(\d+\))$/s.exec(title) ?? [];
  return (
    <span class="title" dir="auto">
      <span class="cut">{name}</span>
      {number}
    </span>
  );
}

const PinSign = () => (
  <span class="pin" role="img" aria-label={texts.pinned()}>
    <Icon name="pin" />
  </span>
);

function RowTime({ meta, row }: { meta: SessionMeta; row: MenuBarRow | undefined }) {
  const { sessions } = useWorkbench();
  const isLive = row !== undefined && (row.state === "running" || row.state === "waiting");
  // An open session shows the same time as its console, which counts from the click on "send".
  const since = isLive ? (sessions.byKey(meta.id)?.startedAt.value ?? row.startedAt) : null;
  if (since !== null) return <>{elapsedText(secondClock.value - since)}</>;
  return <>{agoText(meta.updatedAt, minuteClock.value)}</>;
}

const rowText = ({ label, receipt }: MenuBarRow) =>
  receipt ? shellCopy.sessionStatus(label, receipt) : label;
