/*
 * Shows and edits the preferences kept for the chosen project, and whether they are used there and
 * elsewhere. Memory reads the state from the host and hands it to Preferences, or shows why there
 * is none. Each change to the project goes out with the revisions it was based on, and the state
 * in the reply replaces the old one; a failed change leads to a fresh read. Unsaved texts live in
 * kept forms under their own names, so they can outlast the component that shows them.
 */
import type { ComponentChildren } from "preact";
import { useEffect, useState } from "preact/hooks";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { AnswerOf } from "../../../shared/protocol/requests.ts";
import {
  PROJECT_MEMORY_MAX_ENTRIES,
  type ProjectMemoryEntry,
  type ProjectMemoryState,
} from "../../../shared/sessions/project-memory.ts";
import { ProjectChoice, useChosenProject } from "../../pieces/project-choice.tsx";
import { SignInButton } from "../../pieces/sign-in-button.tsx";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { Field, Pick, Toggle } from "../../ui/forms/field.tsx";
import { isFormKept, useKeptForm } from "../../ui/forms/kept-form.ts";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { folderName } from "../../words/folders.ts";
import { agoText } from "../../words/times.ts";
import { texts } from "./texts.ts";
import "./memory.css";

/** The person's preferences for the agent, by project. */
export default function Memory() {
  const { account, host } = useWorkbench();
  const project = useChosenProject();
  // Read only so that the effect below runs again when the sign-in changes, since the answer
  // depends on the account.
  const { revision } = account.signIn.value;
  const { run, problem } = useAction();
  // Undefined until the first answer, when neither the list nor a reason is drawn. After that, a
  // null state comes with a reason.
  const [answer, setAnswer] = useState<AnswerOf<"memory/list">>();
  const read = () => run(async () => setAnswer(await host.request("memory/list", { cwd: project })));
  // `void` drops the promise, since an effect may return nothing but a cleanup function.
  useEffect(() => void read(), [project, revision]);
  return (
    <div class="memory">
      <PageTop title={texts.title()}>
        <ProjectChoice />
      </PageTop>
      <p class="dim lead">{texts.intro()}</p>
      <Failure message={problem} />
      {answer?.state === null && <Without reason={answer.reason} />}
      {answer?.state && (
        <Preferences
          key={answer.state.scope.id}
          project={project}
          state={answer.state}
          changed={(state) => setAnswer({ state })}
          readAgain={read}
        />
      )}
    </div>
  );
}

/**
 * Explains why there is no state. The button is offered only where signing in would help.
 */
function Without({ reason }: { reason: keyof typeof texts.without }) {
  const { settings } = useWorkbench();
  // Signed in, but the gateway has not confirmed the account yet.
  if (reason === "sign-in" && settings.current.value.hasSession) return <p>{texts.unconfirmed()}</p>;
  return (
    <div class="field">
      <span>{texts.without[reason]()}</span>
      {reason === "sign-in" && <SignInButton isQuiet />}
    </div>
  );
}

interface PreferencesProps {
  project: string;
  state: ProjectMemoryState;
  /**
   * Takes the state from the host's reply, so a successful change needs no second read.
   */
  changed: (state: ProjectMemoryState) => void;
  /**
   * Fetches the state anew, for cases where no usable one came back.
   */
  readAgain: () => Promise<unknown>;
}

function Preferences({ project, state, changed, readAgain }: PreferencesProps) {
  const { host, projects, sessions } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  // Preferences is keyed by the scope, so this starts as false for another project and an open
  // question cannot carry over to it.
  const [isClearing, setClearing] = useState(false);
  const { entries, enabledOverride, defaultEnabled } = state;
  // Says which scope and revisions the person was looking at. It is built on each render, so after
  // a change the next request carries the new revisions.
  const guard = {
    cwd: project,
    expectedScopeId: state.scope.id,
    expectedRevision: state.revision,
    expectedDefaultRevision: state.defaultRevision,
  };
  // Runs one change and tells whether it worked. The forms rely on that answer: they let go of the
  // typed text only on true.
  const change = async (act: () => Promise<{ state: ProjectMemoryState }>) => {
    const isDone = await run(async () => changed((await act()).state));
    // Another window may have changed it: read again, so that the next attempt is based on that.
    if (!isDone) await readAgain();
    return isDone;
  };
  // Only a subagent may be at work, or wait for an answer.
  const isAtWork = ({ id, status }: SessionMeta) =>
    status === "running" || ["running", "waiting"].includes(sessions.activities.value[id]?.state ?? "");
  // The preferences also apply in the project's working copies.
  const running = sessions.list.value.filter(
    (meta) => isAtWork(meta) && projects.projectOf(meta.copyOf ?? meta.cwd) === project,
  );
  const warning = running.length > 0 && (
    <p class="dim">
      <Mark state="runs" />
      {texts.endsRuns(running.length)}
    </p>
  );
  // Changes the account's default, not this project, so it does not send the guard. The id and
  // revision it needs are fetched just before.
  const setDefault = (enabled: boolean) =>
    run(async () => {
      const defaults = (await host.request("memory/defaults")).state;
      if (!defaults) return;
      const { id: expectedDefaultsId, revision: expectedRevision } = defaults;
      await host.request("memory/setDefaults", { expectedDefaultsId, expectedRevision, enabled });
      // The reply is not used, and the guard includes the default's revision; without this read
      // the next change would carry an old one.
      await readAgain();
    });
  return (
    <>
      <Field label={texts.useHere(folderName(project))}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["inherit", texts.uses.inherit()],
              ["yes", texts.uses.yes()],
              ["no", texts.uses.no()],
            ]}
            chosen={enabledOverride === null ? "inherit" : enabledOverride ? "yes" : "no"}
            choose={(use) => {
              // Turns the choice back into the stored form: "inherit" becomes null, "yes" true and
              // "no" false.
              const enabled = use === "inherit" ? null : use === "yes";
              void change(() => host.request("memory/setEnabled", { ...guard, enabled }));
            }}
          />
        )}
      </Field>
      <Field label={texts.useElsewhere()} help={texts.accountDefault()}>
        {(id) => <Toggle labelledBy={id} isOn={defaultEnabled} turn={setDefault} />}
      </Field>
      <h2>
        {texts.preferences()}
        <small>{texts.ofMost(entries.length, PROJECT_MEMORY_MAX_ENTRIES)}</small>
      </h2>
      <ul>
        {entries.map((entry) => (
          <Preference
            key={entry.id}
            entry={entry}
            isBusy={isBusy}
            save={(text) => change(() => host.request("memory/save", { ...guard, text, id: entry.id }))}
            remove={() => change(() => host.request("memory/delete", { ...guard, id: entry.id }))}
          />
        ))}
      </ul>
      {entries.length < PROJECT_MEMORY_MAX_ENTRIES && (
        <TextForm
          name={texts.newPreference()}
          keptAs={`new preference ${state.scope.id}`}
          isBusy={isBusy}
          save={(text) => change(() => host.request("memory/save", { ...guard, text }))}
        >
          {warning}
        </TextForm>
      )}
      {/* Below the form: with a long text, what stands above it is out of sight. */}
      <Failure message={problem} />
      {entries.length > 0 && (
        <div class="actions last">
          <button type="button" class="button" onClick={() => setClearing(true)}>
            {texts.clear()}
          </button>
        </div>
      )}
      {isClearing && (
        <Question
          title={texts.clearTitle()}
          close={() => setClearing(false)}
          yes={texts.remove()}
          act={() => void change(() => host.request("memory/clear", guard))}
        >
          <p>{texts.clearDetail(folderName(project))}</p>
          {warning}
        </Question>
      )}
    </>
  );
}

interface PreferenceProps {
  entry: ProjectMemoryEntry;
  isBusy: boolean;
  /**
   * Resolves to false when the change failed, which keeps the editor open.
   */
  save: (text: string) => Promise<boolean>;
  remove: () => void;
}

function Preference({ entry, isBusy, save, remove }: PreferenceProps) {
  const { layout } = useWorkbench();
  // The entry's id is part of the name, so each preference has its own draft.
  const keptAs = `preference ${entry.id}`;
  // Opens in editing mode if an unsaved draft is still there, so that a person who left the page
  // finds the text again. The function form checks this only once.
  const [isEditing, setEditing] = useState(() => isFormKept(layout, keptAs));
  if (isEditing) {
    return (
      <li class="editing">
        <TextForm
          name={texts.edit()}
          keptAs={keptAs}
          text={entry.text}
          isBusy={isBusy}
          save={async (text) => {
            const isSaved = await save(text);
            // Closes only after a successful save; otherwise the typed text stays in front of the
            // person.
            if (isSaved) setEditing(false);
            return isSaved;
          }}
          cancel={() => setEditing(false)}
        />
      </li>
    );
  }
  return (
    <li>
      <p dir="auto">{entry.text}</p>
      <span class="faint">{agoText(entry.updatedAt, minuteClock.value)}</span>
      <button
        type="button"
        class="button only-icon"
        aria-label={`${texts.edit()}: ${entry.text}`}
        title={texts.edit()}
        onClick={() => setEditing(true)}
      >
        <Icon name="pencil" />
      </button>
      <button
        type="button"
        class="button only-icon"
        aria-label={`${texts.remove()}: ${entry.text}`}
        title={texts.remove()}
        disabled={isBusy}
        onClick={remove}
      >
        <Icon name="cross" />
      </button>
    </li>
  );
}

interface TextFormProps {
  name: string;
  /** The name under which the unsaved text is kept. */
  keptAs: string;
  /**
   * The text to start from; left out for a new preference.
   */
  text?: string;
  isBusy: boolean;
  save: (text: string) => Promise<boolean>;
  /**
   * Without this the form has no cancel button, as with the one for a new preference, which is
   * always open.
   */
  cancel?: () => void;
  children?: ComponentChildren;
}

/**
 * Serves both for editing an entry and for adding one. The children stand beside the buttons,
 * where the warning about running sessions goes.
 */
function TextForm({ name, keptAs, text: before = "", isBusy, save, cancel, children }: TextFormProps) {
  // The starting text is used only if no draft is kept under this name.
  const { form, change, forget } = useKeptForm(keptAs, () => ({ text: before }));
  const { text } = form;
  // Blanks at the ends do not count: with "Use tabs" before, " Use tabs " is unchanged. An empty
  // text counts as unchanged too, so a preference cannot be emptied by saving; it has to be
  // removed.
  const isUnchanged = text.trim() === "" || text.trim() === before;
  return (
    <form
      {...savedWith(async () => {
        // Checked here as well as on the button, so an unchanged text does not reach save()
        // however the form is submitted. The draft is dropped only after success; for a new
        // preference that also clears the field for the next one.
        if (!isUnchanged && (await save(text.trim()))) forget();
      }, isBusy)}
    >
      <textarea
        rows={2}
        aria-label={name}
        placeholder={texts.placeholder()}
        value={text}
        onInput={(event) => change({ text: event.currentTarget.value })}
      />
      <div class="actions">
        <span class="grow">{children}</span>
        {cancel && (
          <button
            type="button"
            class="button"
            onClick={() => {
              // Without this the draft would remain, and the entry would open in editing mode the
              // next time it is drawn afresh.
              forget();
              cancel();
            }}
          >
            {texts.cancel()}
          </button>
        )}
        <button type="submit" class="button main" disabled={isBusy || isUnchanged}>
          {texts.save()}
        </button>
      </div>
    </form>
  );
}
