/*
 * Turns pasted text into a preview of connectors and saves the selected ones through
 * connectorList. The text is read again at each render, so the preview follows the typing without
 * state of its own. Only the person's explicit choices and the errors of the last attempt are
 * stored, both by connector name. Saving goes through the selection one by one, and the page is
 * left only when nothing failed.
 */
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import type { McpServerDraft, McpSettingsSnapshot } from "../../../shared/connectors/connector-records.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure } from "../../ui/action.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { hostOf } from "./connector-row.tsx";
import { givenTo, programText, readDefinitions } from "./definitions.ts";
import { connectorList } from "./state.ts";
import { texts } from "./texts.ts";

interface PasteProps {
  settings: McpSettingsSnapshot;
  back: () => void;
  done: () => void;
}

/** Reads connectors from pasted documentation, and adds those that the person selects. */
export function PasteDefinition({ settings: { servers }, back, done }: PasteProps) {
  const { host } = useWorkbench();
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => field.current?.focus(), []);
  // Kept as a secret, since the text may contain keys.
  const { form, change, forget } = useKeptForm("pasted connectors", () => ({ definition: "" }), [
    "definition",
  ]);
  const { definition } = form;
  // Forgets the kept text before going, both on cancelling and after everything was added. The
  // link at the top calls back directly and doesn't forget it.
  const leave = (go: () => void) => {
    forget();
    go();
  };
  const [choices, setChoices] = useState<Record<string, boolean>>({});
  const [problems, setProblems] = useState<Record<string, string>>({});
  const [isBusy, setBusy] = useState(false);
  // Has three outcomes besides a filled list: undefined for an empty field, which shows nothing,
  // null for text that wasn't understood, and an empty list when no connector is in it.
  const found = definition.trim() === "" ? undefined : readDefinitions(definition);
  const isKnown = (name: string) => servers.some((server) => server.name === name);
  // Until the person decides, a new connector is selected and one whose name is already in use is
  // not, because adding it would replace the existing one.
  const isChosen = ({ name }: McpServerDraft) => choices[name] ?? !isKnown(name);
  const chosen = found?.filter(isChosen) ?? [];
  // Saves one after another, since each answer replaces the shared settings. An error is noted
  // under the connector's name and doesn't stop the rest.
  const add = async () => {
    setBusy(true);
    const failed: Record<string, string> = {};
    for (const server of chosen) {
      try {
        // Clears the variables of a replaced connector: its keys were meant for that one alone.
        const former = servers.find(({ name }) => name === server.name)?.storedVariables ?? [];
        // The draft's own values are spread later and win: with A and B stored and a draft that
        // sets B to k, the save sends an empty A and k for B.
        const taken = Object.fromEntries(former.map((name) => [name, ""]));
        await connectorList(host).save({ ...server, variables: { ...taken, ...server.variables } });
      } catch (error) {
        failed[server.name] = errorMessage(error);
      }
    }
    setBusy(false);
    // Replaces the earlier errors as a whole, so a connector that succeeds on a second try loses
    // its old message.
    setProblems(failed);
    if (Object.keys(failed).length === 0) leave(done);
    // Only the failed ones stay selected.
    else setChoices(Object.fromEntries(chosen.map(({ name }) => [name, name in failed])));
  };
  return (
    <>
      <PageTop title={texts.paste()} up={{ title: texts.add(), go: back }} />
      <p class="dim lead">{texts.pasteLead()}</p>
      <textarea
        ref={field}
        class="text-field definition"
        rows={10}
        spellcheck={false}
        aria-label={texts.definition()}
        value={definition}
        onInput={({ currentTarget: { value } }) => change({ definition: value })}
      />
      {found === null && <Failure message={texts.notJson()} />}
      {found && <h2>{found.length === 0 ? texts.noneFound() : texts.found(found.length)}</h2>}
      {found?.map((server) => {
        const { name, transport, url = "", variables = {} } = server;
        const isProgram = transport === "stdio";
        const secrets = Object.keys(variables).join(", ");
        // Only a connector with an address sends values to one; for a program, the command line is
        // shown instead.
        const given = isProgram ? [] : givenTo(server);
        return (
          <div class="field found" key={name}>
            <label class="check">
              <input
                type="checkbox"
                checked={isChosen(server)}
                onChange={({ currentTarget: { checked } }) => setChoices({ ...choices, [name]: checked })}
              />
              <b>{name}</b>
            </label>
            <span class="faint">{isProgram ? texts.isProgram() : hostOf(url)}</span>
            {isProgram && <small>{texts.runs(programText(server))}</small>}
            {given.length > 0 && <small>{texts.isGiven(given.join(", "))}</small>}
            {secrets !== "" && <small>{texts.keptAs(secrets)}</small>}
            {isKnown(name) && <small>{texts.takesPlace()}</small>}
            <Failure message={problems[name] ?? null} />
          </div>
        );
      })}
      <div class="actions form-end">
        <button type="button" class="button quiet" onClick={() => leave(back)}>
          {texts.cancel()}
        </button>
        <button type="button" class="button main" disabled={isBusy || chosen.length === 0} onClick={add}>
          {texts.addSome(chosen.length)}
        </button>
      </div>
    </>
  );
}
