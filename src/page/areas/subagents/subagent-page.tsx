/*
 * Shows one subagent, and hands a personal one over to the form. The others get a summary: a
 * preset can be switched, given another model and thinking level, and reset, while the rest can be
 * opened as a file. Both kinds can be duplicated. Nothing here waits for a save button, as each
 * change goes to the host at once through `act`, which then has the list read again so that a new
 * `agent` arrives.
 */
import { useId } from "preact/hooks";
import type { SubagentDefinition, SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import { numberText } from "../../language.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { subagentRole } from "../../words/subagent-roles.ts";
import { EffortChoice, ModelChoiceMenu, type Offered } from "./model-choice.tsx";
import { SubagentForm } from "./subagent-form.tsx";
import { shortName, texts, toolText } from "./texts.ts";

interface PageProps {
  agent: SubagentInfo;
  folder: { cwd?: string };
  offered: Offered;
  changed: () => Promise<unknown>;
  duplicate: (definition: SubagentDefinition) => void;
  close: () => Promise<void>;
}

/** One subagent. The person can edit their own; of a bundled one only the model, of others nothing. */
export function SubagentPage({ agent, folder, offered, changed, duplicate, close }: PageProps) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const label = useId();
  const definition = definitionOf(agent);
  const { scope } = agent.source;
  // Must stay below the hooks, which have to run in the same order on each render.
  if (scope === "personal") {
    return <SubagentForm known={agent} draft={definition} {...{ folder, offered, changed, close }} />;
  }
  const identity = { ...folder, identity: agent };
  const isPreset = scope === "preset";
  // Takes a function and not a promise, so that the request starts inside `run`, which handles its
  // failure. The list is read again only after a success; otherwise the page keeps the old values
  // and shows the error.
  const act = (request: () => Promise<unknown>) =>
    void run(async () => {
      await request();
      await changed();
    });
  // Sends the whole definition with the change merged in, since the menus report only the fields
  // that they alter. A new model arrives as `model` together with `thoughtLevel` "inherit", and
  // the other fields go back as they were read.
  const save = (change: Partial<SubagentDefinition>) =>
    act(() => host.request("subagents/save", { ...identity, definition: { ...definition, ...change } }));
  const { name, tools, maxTurns, timeoutSeconds, enabled, overridden } = agent;
  return (
    <div class="subagents">
      <PageTop title={shortName(agent)} up={{ title: texts.title(), go: () => void close() }}>
        <span id={label} class="hidden-text">
          {name}
        </span>
        {isPreset && (
          <Toggle
            labelledBy={label}
            isOn={enabled}
            turn={(isOn) => act(() => host.request("subagents/setEnabled", { ...identity, enabled: isOn }))}
          />
        )}
      </PageTop>
      <p class="dim lead">{subagentRole(agent)}</p>
      <Failure message={problem} />
      {isPreset && <ModelChoiceMenu definition={definition} models={offered.models} change={save} />}
      {isPreset && <EffortChoice definition={definition} models={offered.models} change={save} />}
      <Field label={texts.tools()}>{() => <span class="dim">{toolsText(tools)}</span>}</Field>
      <Field label={texts.limits()}>
        {() => <span class="dim">{texts.limitsOf(maxTurns, numberText(timeoutSeconds / 60))}</span>}
      </Field>
      <div class="actions finish">
        {isPreset && overridden && (
          <button
            type="button"
            class="button"
            onClick={() => act(() => host.request("subagents/reset", identity))}
          >
            {texts.reset()}
          </button>
        )}
        {!isPreset && (
          <button
            type="button"
            class="button"
            onClick={() => void run(() => host.request("subagents/openFile", identity))}
          >
            {texts.openFile()}
          </button>
        )}
        <span class="grow" />
        <button
          type="button"
          class="button quiet"
          onClick={() => duplicate({ ...definition, name: shortName(agent) })}
        >
          {texts.duplicate()}
        </button>
      </div>
    </div>
  );
}

/**
 * An empty list joins to an empty text, which is falsy, and so gets the wording of `noTools`.
 */
const toolsText = (tools: SubagentDefinition["tools"]) =>
  tools === "inherit" ? texts.toolsOfSession() : tools.map(toolText).join(" · ") || texts.noTools();

/** Removes the fields that the host has added. */
function definitionOf(agent: SubagentInfo): SubagentDefinition {
  // The fields are named only to keep them out of the rest. The result is sent when saving and
  // becomes the draft of a duplicate, so a further field that only `SubagentInfo` has must be
  // named here too, or it would travel along.
  const { id, source, revision, effective, shadowedBy, overridden, ...definition } = agent;
  return definition;
}
