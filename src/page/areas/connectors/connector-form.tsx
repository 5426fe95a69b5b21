/*
 * Edits a connector, new or stored, in a form and saves it through the list of connectors.
 * `ConnectorForm` gets the stored record from the host and turns it into a `Draft` with `draftOf`;
 * only then does `LoadedForm` mount, with that draft as its start. The parts of the form read the
 * draft and report changes through `change`, without state of their own. On saving, `sentOf` turns
 * the draft back into what the host takes, and a stored connector is compared with the host's
 * present record before it is overwritten.
 */
import { useEffect, useRef, useState } from "preact/hooks";
import type {
  EditableMcpServer,
  McpServerDraft,
  McpServerInfo,
} from "../../../shared/connectors/connector-records.ts";
import { secretVariableName } from "../../../shared/connectors/secret-names.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, Pick, TextField, ValueInput } from "../../ui/forms/field.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { expectOwnNames } from "../../ui/forms/own-names.ts";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { UnsavedNote } from "../../ui/forms/unsaved-note.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { readCommand } from "./definitions.ts";
import { connectorList, missingValues } from "./state.ts";
import { texts } from "./texts.ts";
import { isKept, isSecretPair, type PairKind, pairsOf, recordOf, type ValuePair } from "./value-pairs.ts";

/** A connector as the form shows it. */
interface Draft {
  name: string;
  transport: McpServerDraft["transport"];
  /**
   * The address and the command are both kept, whatever the transport, so switching the kind and
   * back loses nothing that was typed. `sentOf` sends only the one that fits.
   */
  url: string;
  command: string;
  /** One argument on each line. */
  args: string;
  /** The stored arguments, which may contain line breaks and so can't be taken from the lines. */
  storedArgs: readonly string[];
  cwd: string;
  /** In seconds. */
  timeout: string;
  /**
   * Used with an address, as `env` is with a program. Only the list that fits the transport is
   * sent.
   */
  headers: ValuePair[];
  env: ValuePair[];
  /** New values of variables. */
  values: Record<string, string>;
  /**
   * Names of the variables that have a stored value. The values themselves are not in the draft,
   * so the form shows dots as a placeholder for them.
   */
  storedVariables: readonly string[];
  /**
   * Set when the connector came from the catalogue; it decides which account fields are offered.
   */
  catalogId: string | undefined;
}

interface FormProps {
  /** Absent for a new connector. */
  server: McpServerInfo | undefined;
  back: () => void;
  done: () => void;
}

export function ConnectorForm(props: FormProps) {
  const { server } = props;
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  // A new connector has its empty draft at the first render. For a stored one this stays undefined
  // until the host has answered.
  const [stored, setStored] = useState<Draft | undefined>(() => (server ? undefined : draftOf()));
  // Runs only on mounting, so another `server` needs a new mount of the form to be loaded.
  useEffect(() => {
    if (server)
      void run(async () => setStored(draftOf(await host.request("mcp/get", { name: server.name }))));
  }, []);
  // `LoadedForm` has to mount with the draft at hand, because its hooks take it as their first
  // value. Until then, or if the request fails, only the title and the message are there.
  if (stored) return <LoadedForm {...props} stored={stored} />;
  return (
    <>
      <Head {...props} />
      <Failure message={problem} />
    </>
  );
}

/**
 * Its way up differs: a stored connector was opened from the list, a new one from the page for
 * adding.
 */
function Head({ server, back }: FormProps) {
  const title = server ? texts.configureTitle(server.displayName) : texts.byHand();
  return <PageTop title={title} up={{ title: server ? texts.title() : texts.add(), go: back }} />;
}

function LoadedForm({ stored, ...props }: FormProps & { stored: Draft }) {
  const { server, back, done } = props;
  const { host } = useWorkbench();
  const list = connectorList(host);
  const { run, problem, isBusy } = useAction();
  // The draft is kept under the connector's name. A new one has no name yet, so new connectors
  // share a single key.
  const {
    form: draft,
    isUnsaved,
    change,
    forget,
  } = useKeptForm(`connector ${server?.name ?? ""}`, () => stored, ALL_FIELDS);
  // What the person is taken to know of the stored connector. It is a ref because a change to it
  // needs no new render.
  const seen = useRef(stored);
  /** The first attempt fails when another window has changed the connector since the form was opened. */
  const ensureSeen = async (name: string) => {
    // One that was deleted there is added again.
    const now = await host.request("mcp/get", { name }).then(draftOf, () => seen.current);
    // Comparing the texts works because both sides come from `draftOf`, which sets the fields in a
    // fixed order.
    if (JSON.stringify(now) === JSON.stringify(seen.current)) return;
    // Must be set before the error is thrown. The next attempt then compares with the newer record
    // and goes through, unless that has changed once more.
    seen.current = now;
    throw new Error(texts.isChanged());
  };
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => form.current?.querySelector("input")?.focus(), []);
  // Drops the kept draft before going, both after saving and on "Cancel". The way up in `Head`
  // calls `back` directly, so the draft is not forgotten there.
  const leave = (go: () => void) => {
    forget();
    go();
  };
  const isProgram = draft.transport === "stdio";
  const offered = list.variablesOf(draft.catalogId);
  // Values the connector still lacks, without those that have a field among the account's
  // variables already; otherwise the same name would get two fields. A new connector has none.
  const missing = (server ? missingValues(server) : []).filter(
    (name) => !offered.some((variable) => variable.name === name),
  );
  const save = async () => {
    // The steps go from cheap to final: `sentOf` checks the draft, a new name is compared with the
    // list, a stored connector with the host, and only then is anything saved. An error in any
    // step skips the rest.
    const isSaved = await run(async () => {
      const sent = sentOf(draft);
      // Compares the name without its outer spaces, as it would be saved. A stored connector is
      // left out of this check, since it would find itself.
      const isTaken = !server && list.settings.value?.servers.some(({ name }) => name === sent.name);
      if (isTaken) throw new Error(texts.isTaken());
      if (server) await ensureSeen(server.name);
      await list.save(sent);
    });
    // After a failure the form stays open with its draft, so the person can correct it and try
    // again.
    if (isSaved) leave(done);
  };
  return (
    <form ref={form} class="connector-form" {...savedWith(save, isBusy)}>
      <Head {...props} />
      <UnsavedNote isUnsaved={isUnsaved} />
      {offered.length > 0 && (
        <>
          <h2>{texts.account()}</h2>
          {offered.map(({ name, title, hint, sensitive }) => (
            <Field key={name} label={title} help={hint}>
              {(id) => (
                <ValueInput
                  isSecret={sensitive}
                  labelledBy={id}
                  value={draft.values[name] ?? ""}
                  change={(value) => change({ values: { ...draft.values, [name]: value } })}
                  {...(draft.storedVariables.includes(name) && { placeholder: "••••••••" })}
                />
              )}
            </Field>
          ))}
        </>
      )}
      {missing.length > 0 && (
        <>
          <h2>{texts.missingValues()}</h2>
          {missing.map((name) => (
            <Field key={name} label={name}>
              {(id) => (
                <ValueInput
                  isSecret
                  labelledBy={id}
                  value={draft.values[name] ?? ""}
                  change={(value) => change({ values: { ...draft.values, [name]: value } })}
                />
              )}
            </Field>
          ))}
        </>
      )}
      <h2>{server && isProgram ? texts.howItStarts() : texts.where()}</h2>
      {!server && (
        <>
          <TextField
            label={texts.name()}
            help={texts.nameHelp()}
            value={draft.name}
            change={(name) => change({ name })}
          />
          <Field label={texts.kind()}>
            {(id) => (
              <Pick
                labelledBy={id}
                choices={[
                  ["http", texts.anAddress()],
                  ["stdio", texts.aCommand()],
                ]}
                chosen={isProgram ? "stdio" : "http"}
                choose={(transport) => change({ transport })}
              />
            )}
          </Field>
        </>
      )}
      {isProgram ? (
        <ProgramFields draft={draft} change={change} />
      ) : (
        <AddressFields draft={draft} change={change} />
      )}
      <TextField
        label={texts.timeLimit()}
        help={texts.timeLimitHelp()}
        value={draft.timeout}
        change={(timeout) => change({ timeout })}
        inputMode="decimal"
        placeholder="30"
      />
      <Pairs kind={isProgram ? "env" : "headers"} draft={draft} change={change} />
      <Failure message={problem} />
      <div class="actions form-end">
        <button type="button" class="button quiet" onClick={() => leave(back)}>
          {texts.cancel()}
        </button>
        <button type="submit" class="button main" disabled={isBusy}>
          {server ? texts.save() : texts.addNow()}
        </button>
      </div>
    </form>
  );
}

interface PartProps {
  draft: Draft;
  /**
   * Takes only the fields that change. A field that holds a list or a record must be given whole,
   * which is why the callers spread the old `values` into the new ones.
   */
  change: (changed: Partial<Draft>) => void;
}

/**
 * The protocol is written to the same `transport` field as the choice between address and program.
 * "http" and "sse" both count as an address, so picking either keeps these fields in view.
 */
function AddressFields({ draft, change }: PartProps) {
  return (
    <>
      <TextField label={texts.address()} value={draft.url} change={(url) => change({ url })} />
      <Field label={texts.protocol()} help={texts.protocolHelp()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["http", "HTTP"],
              ["sse", "SSE"],
            ]}
            chosen={draft.transport}
            choose={(transport) => change({ transport })}
          />
        )}
      </Field>
    </>
  );
}

/**
 * Changes the arguments as one text and leaves `storedArgs` alone, so `sentOf` can still tell
 * whether they were edited.
 */
function ProgramFields({ draft, change }: PartProps) {
  return (
    <>
      <TextField label={texts.command()} value={draft.command} change={(command) => change({ command })} />
      <Field label={texts.arguments()} help={texts.argumentsHelp()}>
        {(id) => (
          <textarea
            class="text-field"
            rows={3}
            spellcheck={false}
            aria-labelledby={id}
            value={draft.args}
            onInput={({ currentTarget: { value } }) => change({ args: value })}
          />
        )}
      </Field>
      <TextField label={texts.folder()} value={draft.cwd} change={(cwd) => change({ cwd })} />
    </>
  );
}

/**
 * One editor for headers and environment variables. `kind` is also the name of the draft's field,
 * so it selects both what is read and what is written.
 */
function Pairs({ kind, draft, change }: PartProps & { kind: PairKind }) {
  const pairs = draft[kind];
  const set = (changed: ValuePair[]) => change({ [kind]: changed });
  // Pairs have no id, so a row is known by its position. The list is copied rather than changed in
  // place.
  const edit = (at: number, changed: Partial<ValuePair>) =>
    set(pairs.map((pair, index) => (index === at ? { ...pair, ...changed } : pair)));
  const secret = pairs.find((pair) => isSecretPair(kind, pair));
  const someKept = pairs.some(isKept);
  // The note about secrets names a variable for the first secret pair only, and gives way to the
  // note on stored values as soon as one pair is kept. The filter removes the `false` and
  // `undefined` that unmet conditions leave behind.
  const help = [
    secret && !someKept && texts.secretsHelp(secretVariableName(draft.name, secret.name)),
    someKept && texts.storedHelp(),
    kind === "headers" && pairs.length === 0 && texts.signInHelp(),
  ].filter((sentence) => typeof sentence === "string");
  return (
    <>
      <h2>{kind === "headers" ? texts.headers() : texts.environment()}</h2>
      <div class="pairs">
        {pairs.map((pair, index) => {
          const isSecret = isSecretPair(kind, pair);
          // The index is the key because names are edited here and may be empty or equal. With the
          // name as key, each typed letter would replace the row and lose the focus.
          return (
            <div class="pair" key={index}>
              <input
                class="text-field"
                spellcheck={false}
                aria-label={texts.name()}
                value={pair.name}
                onInput={({ currentTarget: { value } }) => edit(index, { name: value })}
              />
              <span class="pair-value">
                <ValueInput
                  isSecret={isSecret}
                  label={texts.value()}
                  value={pair.value}
                  change={(value) => edit(index, { value })}
                  {...(isKept(pair) && { placeholder: "••••••••" })}
                />
                {isSecret && <Icon name="lock" />}
              </span>
              <IconButton
                icon="cross"
                name={texts.takeAway(pair.name)}
                press={() => set(pairs.filter((_, at) => at !== index))}
              />
            </div>
          );
        })}
        <button type="button" class="button" onClick={() => set([...pairs, { name: "", value: "" }])}>
          <Icon name="plus" />
          {kind === "headers" ? texts.header() : texts.variable()}
        </button>
        {help.length > 0 && <small>{help.join(" ")}</small>}
      </div>
    </>
  );
}

/** Kept as secrets, since any field may contain keys. */
const ALL_FIELDS = Object.keys(draftOf()) as (keyof Draft)[];

/**
 * Without an argument it gives the empty draft of a new connector. `ALL_FIELDS` calls it while the
 * module loads.
 */
function draftOf(stored?: EditableMcpServer): Draft {
  const {
    name = "",
    transport = "http",
    url = "",
    command = "",
    args = [],
    cwd = "",
    timeout,
  } = stored ?? {};
  // Every field has to be present here, even as undefined like `catalogId`, because `ALL_FIELDS`
  // is read from the keys. The host's milliseconds become seconds: 1500 is shown as "1.5", and no
  // limit as an empty field.
  return {
    ...{ name, transport, url, command, cwd, values: {} },
    ...{ storedVariables: stored?.storedVariables ?? [], catalogId: stored?.catalogId },
    args: args.join("\n"),
    storedArgs: args,
    timeout: timeout === undefined ? "" : String(timeout / 1000),
    headers: pairsOf("headers", stored?.headers),
    env: pairsOf("env", stored?.env),
  };
}

/** Fails when a header or variable would be lost. */
function sentOf(draft: Draft): McpServerDraft {
  const { transport, url, command, args, storedArgs, cwd, values, catalogId } = draft;
  const name = draft.name.trim();
  // Invalid numbers become 0, which the host refuses with a message.
  const milliseconds = Math.round(Number(draft.timeout.replace(",", ".")) * 1000) || 0;
  // An empty field gives null, not 0. "1,5" is read with a point and gives 1500, while "abc" gives
  // 0.
  const timeout = draft.timeout.trim() === "" ? null : milliseconds;
  const kind = transport === "stdio" ? "env" : "headers";
  // Has to come before `recordOf`: a record holds one value for each name, so of two pairs with
  // the same name only one would remain.
  expectOwnNames(draft[kind]);
  const { record, variables } = recordOf(kind, name, draft[kind]);
  // Stored arguments are sent as they were if the text is unchanged. A single argument "a\nb"
  // shows as two lines: untouched, it is still one argument, but after any edit the text is split
  // into "a" and "b", and empty lines are dropped.
  const place =
    transport === "stdio"
      ? {
          ...readCommand(
            command,
            args === storedArgs.join("\n") ? storedArgs : args.split("\n").filter((line) => line !== ""),
          ),
          cwd: cwd.trim(),
        }
      : { url: url.trim() };
  // An empty field leaves the stored value as it is.
  const given = Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ""));
  // The variables that come from the pairs are spread last, so they win over a value typed for the
  // same name. `catalogId` is left out altogether when there is none.
  return {
    ...{ name, transport, ...place, [kind]: record, timeout, variables: { ...given, ...variables } },
    ...(catalogId !== undefined && { catalogId }),
  };
}
