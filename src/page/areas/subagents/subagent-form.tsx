/*
 * Draws the form for a personal subagent, whether it exists already or is new, and saves it. The
 * working copy is held by `useKeptForm` together with the stored version it began from; the parts
 * of the form get the definition and hand back partial changes, which `change` merges into the
 * copy. Saving sends the whole copy, then closes the page and forgets the copy. If saving fails,
 * the subagents are read again, so that a newer stored revision can be noticed and loaded.
 */
import type { TargetedEvent } from "preact";
import { useId, useLayoutEffect, useRef, useState } from "preact/hooks";
import { SUBAGENT_COLORS } from "../../../shared/prompts/subagent-names.ts";
import type { SubagentDefinition, SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { useAction } from "../../ui/action.tsx";
import { Field, Pick, TextField, Toggle } from "../../ui/forms/field.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { UnsavedNote } from "../../ui/forms/unsaved-note.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Dialog } from "../../ui/surfaces/dialog.tsx";
import { EffortChoice, ModelChoiceMenu, type Offered } from "./model-choice.tsx";
import { texts, toolText } from "./texts.ts";

interface FormProps {
  /** Absent for a new subagent. */
  known?: SubagentInfo;
  /**
   * The first content of the form. For a new subagent its name is also part of the key under which
   * the form is kept.
   */
  draft: SubagentDefinition;
  folder: { cwd?: string };
  offered: Offered;
  /** Reads all subagents again. */
  changed: () => Promise<unknown>;
  /**
   * Must finish before the working copy is forgotten; see `leave`.
   */
  close: () => Promise<void>;
}

/**
 * Takes only the fields that change. Those left out keep the values they have in the form.
 */
type Change = (change: Partial<SubagentDefinition>) => void;

/** The form for one of the person's own subagents. */
export function SubagentForm({ known, draft, folder, offered, changed, close }: FormProps) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  /** `loaded` is the stored definition from when the form was opened. */
  const begin = () => ({ definition: draft, loaded: known });
  // The key keeps the copies of different subagents apart: the id for an existing one, the draft's
  // name for a new one. A new draft named "design" gets "subagent new design". The key uses
  // `draft` and not the edited definition, so typing another name doesn't move to another copy.
  const { form: written, ...kept } = useKeptForm(`subagent ${known?.id ?? `new ${draft.name}`}`, begin);
  const { definition, loaded } = written;
  const label = useId();
  const form = useRef<HTMLFormElement>(null);
  // Runs once, when the form appears. Only a new subagent gets the focus in its first text field;
  // opening an existing one leaves the focus alone.
  useLayoutEffect(() => {
    if (!known) form.current?.querySelector<HTMLElement>(".text-field")?.focus();
  }, []);
  // Starts from the `definition` of this render. Fields that change together must go into one
  // call, as the model menu does with model and level, because a second call from the same render
  // would overwrite the first.
  const change: Change = (part) => kept.change({ definition: { ...definition, ...part } });
  // The form is still on screen while `close` reads the list again, so the copy is kept until that
  // is done. If `close` rejects, the edits aren't forgotten.
  const leave = async () => {
    await close();
    kept.forget();
  };
  const save = async () => {
    const isSaved = await run(async () => {
      // Sends `loaded` and not `known` as the identity. It carries the revision that the edits are
      // based on, even if a later read has brought a newer one. A new subagent has no identity,
      // and the key is left out.
      await host.request("subagents/save", { ...folder, ...(loaded && { identity: loaded }), definition });
      await leave();
    });
    // Brings a fresh `known` after a failure without touching the edits. If its revision then
    // differs from that of `loaded`, the error message also offers to reload.
    if (!isSaved) await changed();
  };
  // Without the kept copy the form begins again from `begin`, with the version that was read last.
  // The person's edits are lost, so this happens only on their request.
  const reload = () => run(async () => kept.forget());
  return (
    <form ref={form} class="subagents" {...savedWith(save, isBusy)}>
      <PageTop title={known?.name ?? texts.add()} up={{ title: texts.title(), go: () => void close() }}>
        <span id={label} class="hidden-text">
          {known?.name ?? texts.add()}
        </span>
        <Toggle labelledBy={label} isOn={definition.enabled} turn={(enabled) => change({ enabled })} />
      </PageTop>
      <UnsavedNote isUnsaved={kept.isUnsaved} />
      {problem && (
        <div ref={intoSight} class="problem" role="alert">
          <p>{problem}</p>
          {known?.revision !== loaded?.revision && (
            <button type="button" class="button" onClick={() => void reload()}>
              {texts.reload()}
            </button>
          )}
        </div>
      )}
      <Words definition={definition} change={change} />
      <Tools definition={definition} offered={offered} change={change} />
      <h2>{texts.modelAndLimits()}</h2>
      <ModelChoiceMenu definition={definition} models={offered.models} change={change} />
      <EffortChoice definition={definition} models={offered.models} change={change} />
      <Limits definition={definition} change={change} />
      <Colour definition={definition} change={change} />
      <div class="actions finish">
        {known && <FileActions known={known} folder={folder} close={leave} />}
        <span class="grow" />
        <button type="button" class="button quiet" onClick={() => void leave()}>
          {texts.cancel()}
        </button>
        <button type="submit" class="button main" disabled={isBusy}>
          {texts.save()}
        </button>
      </div>
    </form>
  );
}

/** Scrolls to the error message at the beginning of the form, since the button to save is at its end. */
const intoSight = (message: HTMLElement | null) => {
  // The ref is called with null when the message goes away, hence the `?.`. As the function is
  // defined outside the component, it stays the same between renders and isn't called again on
  // each key press. With "nearest", a message that is already in view doesn't move the page.
  message?.scrollIntoView({ block: "nearest" });
};

interface PartProps {
  definition: SubagentDefinition;
  change: Change;
}

function Words({ definition, change }: PartProps) {
  // Builds the text area for either of the two long fields. `key` selects the value to show and
  // also names the field to change, so one handler serves both. The instructions pass no help, and
  // the small text is then left out.
  const area = (key: "description" | "systemPrompt", rows: number, label: string, help = "") => (
    <label class="wide-field">
      {label}
      {help && <small>{help}</small>}
      <textarea
        class="text-field"
        required
        rows={rows}
        value={definition[key]}
        onInput={(event) => change({ [key]: event.currentTarget.value })}
      />
    </label>
  );
  return (
    <>
      <h2>{texts.does()}</h2>
      <TextField
        label={texts.name()}
        help={texts.nameHelp()}
        required
        value={definition.name}
        change={(name) => change({ name })}
      />
      {area("description", 2, texts.description(), texts.descriptionHelp())}
      {area("systemPrompt", 8, texts.instructions())}
    </>
  );
}

/**
 * `tools` is either "inherit" or a list of ids, and the check boxes are drawn only for a list.
 * Choosing the list begins with "read", "grep" and "glob"; going back to "inherit" drops the ids
 * that were chosen. An empty list is kept as a list and doesn't turn into "inherit".
 */
function Tools({ definition: { tools }, offered, change }: PartProps & { offered: Offered }) {
  const chosen = tools === "inherit" ? [] : tools;
  // Also list tools that the definition names but that aren't available now.
  const ids = [...new Set([...offered.tools.map(({ id }) => id), ...chosen])];
  // With ["read", "grep"], checking "bash" gives ["read", "grep", "bash"], and unchecking "read"
  // then gives ["grep", "bash"]. A tool that isn't offered now loses its check box when it is
  // unchecked, since only `chosen` put it among the ids.
  const turn = (id: string, isOn: boolean) =>
    change({ tools: isOn ? [...chosen, id] : chosen.filter((other) => other !== id) });
  return (
    <>
      <h2>{texts.mayUse()}</h2>
      <Field label={texts.tools()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["inherit", texts.toolsOfSession()],
              ["list", texts.onlyThese()],
            ]}
            chosen={tools === "inherit" ? "inherit" : "list"}
            choose={(choice) => change({ tools: choice === "inherit" ? choice : ["read", "grep", "glob"] })}
          />
        )}
      </Field>
      {tools !== "inherit" && (
        <div class="boxes">
          {ids.map((id) => (
            <label key={id} class="check">
              <input
                type="checkbox"
                checked={chosen.includes(id)}
                onChange={(event) => turn(id, event.currentTarget.checked)}
              />
              <span class="cut">{toolText(id)}</span>
            </label>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * The time is stored in seconds but edited in minutes: 600 is shown as 10, and an entry of 0.5 is
 * stored as 30. Rounding keeps the seconds whole, so the smallest entry, 0.01, is 0.6 seconds and
 * is stored as 1.
 */
function Limits({ definition: { maxTurns, timeoutSeconds }, change }: PartProps) {
  // Attributes that both number inputs share. They listen to the change event, so a number reaches
  // the definition when its entry is finished and not at each key. `valueAsNumber` is NaN for an
  // emptied field, which must not get into the definition.
  const number = (id: string, value: number, changed: (value: number) => void) => ({
    class: "text-field number",
    type: "number" as const,
    "aria-labelledby": id,
    value,
    // An emptied field shows the value in force again.
    onChange: ({ currentTarget: { valueAsNumber: wanted } }: TargetedEvent<HTMLInputElement>) =>
      changed(Number.isNaN(wanted) ? value : wanted),
  });
  return (
    <>
      <Field label={texts.turns()}>
        {(id) => (
          <span class="limit">
            {texts.upTo()}
            <input {...number(id, maxTurns, (turns) => change({ maxTurns: turns }))} min={1} max={1000} />
          </span>
        )}
      </Field>
      <Field label={texts.time()}>
        {(id) => (
          <span class="limit">
            {texts.upTo()}
            <input
              {...number(id, timeoutSeconds / 60, (minutes) =>
                change({ timeoutSeconds: Math.round(minutes * 60) }),
              )}
              min={0.01}
              max={1440}
              step="any"
            />
            min
          </span>
        )}
      </Field>
    </>
  );
}

function Colour({ definition: { color }, change }: PartProps) {
  // Radio inputs exclude each other only if they have the same name. A generated one can't clash
  // with another group on the page.
  const name = useId();
  return (
    <Field label={texts.color()}>
      {(id) => (
        <span class="swatches" role="radiogroup" aria-labelledby={id}>
          {SUBAGENT_COLORS.map((one) => (
            <label key={one} class={`who-${one}`} title={texts.colors[one]()}>
              <input
                class="hidden-text"
                type="radio"
                name={name}
                aria-label={texts.colors[one]()}
                checked={one === color}
                onChange={() => change({ color: one })}
              />
              <Icon name="agent" />
            </label>
          ))}
        </span>
      )}
    </Field>
  );
}

/**
 * Needs a stored subagent, so the form leaves it out for a new one. The `close` it gets is the
 * form's `leave`: after a deletion the page closes and the unsaved edits of that subagent are
 * forgotten too.
 */
function FileActions({ known, folder, close }: Required<Pick<FormProps, "known" | "folder" | "close">>) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const [isAsking, setAsking] = useState(false);
  // Uses the version from the latest read, and not the `loaded` one that saving sends. The edits
  // in the form play no part in these requests.
  const identity = { ...folder, identity: known };
  return (
    <>
      <button
        type="button"
        class="button"
        onClick={() => void run(() => host.request("subagents/openFile", identity))}
      >
        {texts.openFile()}
      </button>
      <button type="button" class="button" onClick={() => setAsking(true)}>
        {texts.delete()}
      </button>
      {problem && <span class="removed">{problem}</span>}
      {isAsking && (
        <Dialog title={texts.deleteTitle(known.name)} close={() => setAsking(false)}>
          <p>{texts.deleteDetail()}</p>
          <div class="actions">
            <button type="button" class="button quiet" onClick={() => setAsking(false)}>
              {texts.cancel()}
            </button>
            <button
              type="button"
              class="button main"
              onClick={() => {
                // Closes the question before the request starts, so that an error, which is drawn
                // beside the buttons, isn't behind it.
                setAsking(false);
                void run(async () => {
                  // If this request fails, `close` isn't reached, and the form stays open with its
                  // edits.
                  await host.request("subagents/delete", identity);
                  await close();
                });
              }}
            >
              {texts.deleteNow()}
            </button>
          </div>
        </Dialog>
      )}
    </>
  );
}
