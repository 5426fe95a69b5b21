/*
 * Shows the subagents for the chosen project and switches between the list, the page of one
 * subagent and the form for a new one. `shown` decides: undefined means the list, a text is the id
 * of an open subagent, and an object is the draft of a new one. The data comes from one host
 * answer, which also holds the models and tools on offer and the problems found in files. The
 * views don't alter that answer themselves; they send their change to the host and have it read
 * again.
 */
import { useEffect, useId, useState } from "preact/hooks";
import type { AnswerOf } from "../../../shared/protocol/requests.ts";
import type {
  SubagentDefinition,
  SubagentDiscovery,
  SubagentInfo,
  SubagentScope,
} from "../../../shared/subagents/subagent-definition.ts";
import { ProjectChoice, useChosenProject } from "../../pieces/project-choice.tsx";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { folderName } from "../../words/folders.ts";
import { subagentRole } from "../../words/subagent-roles.ts";
import { SubagentForm } from "./subagent-form.tsx";
import { SubagentPage } from "./subagent-page.tsx";
import { shortName, texts } from "./texts.ts";
import "./subagents.css";

/**
 * The draft behind the button to add a subagent. The form merges edits into new objects, so this
 * constant can be used again. Its 600 seconds appear there as 10 minutes.
 */
const EMPTY: SubagentDefinition = {
  schemaVersion: 1,
  name: "",
  description: "",
  enabled: true,
  color: "accent",
  model: "inherit",
  thoughtLevel: "inherit",
  tools: "inherit",
  maxTurns: 20,
  timeoutSeconds: 600,
  systemPrompt: "",
};

/** The roles that the agent can delegate to, grouped by source. */
export default function Subagents() {
  const { host, sessions } = useWorkbench();
  const project = useChosenProject();
  // Without a chosen project the key is left out instead of being sent as `undefined`. The same
  // object is handed down and spread into the requests of the other views.
  const folder = project ? { cwd: project } : {};
  const { run, problem } = useAction();
  const [listed, setListed] = useState<AnswerOf<"subagents/list">>();
  /** The id of the subagent that is open, or the new one being written. */
  const [shown, show] = useState<string | SubagentDefinition>();
  // `peek` reads the sessions without subscribing, so a change among them doesn't redraw the page.
  // They are looked up again at each read.
  const read = () =>
    run(async () => {
      // Only a session knows the tools of the connectors.
      const session = sessions.list.peek().find(({ cwd }) => cwd === project);
      // The session id is extra: if no session has the project's folder, the request goes out
      // without it.
      const request = { ...folder, ...(session && { sessionId: session.id }) };
      setListed(await host.request("subagents/list", request));
    });
  useEffect(() => void read(), [project]);

  if (!listed) return <Failure message={problem} />;
  const { agents } = listed.discovery;
  // Reads first and leaves afterwards, so the list appears with the saved or deleted subagent
  // already up to date. The form waits for this before it forgets its working copy.
  const close = async () => {
    await read();
    show(undefined);
  };
  // An id is a string and the list is undefined, so an object can only be a draft.
  if (typeof shown === "object") {
    return <SubagentForm draft={shown} folder={folder} offered={listed} changed={read} close={close} />;
  }
  // Looks the subagent up in the latest answer, so an open page gets its new values after each
  // read. An id that is gone, as after a deletion, finds nothing, and the list is drawn.
  const opened = agents.find(({ id }) => id === shown);
  // `show` also serves as `duplicate`: it gets a definition and so replaces this page with the
  // form for a new subagent. The key gives each subagent fresh hook state, so that an error from
  // one doesn't appear on another.
  if (opened) {
    return (
      <SubagentPage
        key={opened.id}
        agent={opened}
        folder={folder}
        offered={listed}
        changed={read}
        duplicate={show}
        close={close}
      />
    );
  }
  const from = (scope: SubagentScope) => agents.filter(({ source }) => source.scope === scope);
  // A row opens its subagent by passing its id to `show`.
  const group = (title: string, scope: SubagentScope) => (
    <Group title={title} agents={from(scope)} folder={folder} open={show} changed={read} />
  );
  return (
    <div class="subagents">
      <PageTop title={texts.title()}>
        <ProjectChoice />
        <button type="button" class="button main" onClick={() => show(EMPTY)}>
          <Icon name="plus" />
          {texts.add()}
        </button>
      </PageTop>
      <p class="dim lead">{texts.intro()}</p>
      <Failure message={problem} />
      {group(texts.groups.personal(), "personal")}
      {group(texts.ofProject(folderName(project)), "project")}
      {group(texts.groups.preset(), "preset")}
      {group(texts.groups.plugin(), "plugin")}
      <Problems {...listed.discovery} />
    </div>
  );
}

interface GroupProps {
  title: string;
  agents: readonly SubagentInfo[];
  folder: { cwd?: string };
  open: (id: string) => void;
  changed: () => Promise<unknown>;
}

/**
 * Draws nothing for an empty group, not even the heading. What the rows need for their requests
 * passes through in `rest`.
 */
function Group({ title, agents, ...rest }: GroupProps) {
  if (agents.length === 0) return null;
  return (
    <>
      <h2>{title}</h2>
      <ul class="brief who">
        {agents.map((agent) => (
          <Row key={agent.id} agent={agent} {...rest} />
        ))}
      </ul>
    </>
  );
}

/**
 * Has its own action state, so that an error appears below the subagent it belongs to. A subagent
 * that isn't effective is drawn as off, has no toggle and tells what hides it in place of its
 * role.
 */
function Row({
  agent,
  folder,
  open,
  changed,
}: Omit<GroupProps, "title" | "agents"> & { agent: SubagentInfo }) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const label = useId();
  const { id, name, color, enabled, effective, source } = agent;
  const role = subagentRole(agent);
  // Covers presets as well as personal subagents: these are the two scopes that can be switched
  // from the list. Rows of the other two show where they come from.
  const isOwn = source.scope === "personal" || source.scope === "preset";
  const turn = (isOn: boolean) =>
    run(async () => {
      await host.request("subagents/setEnabled", { ...folder, identity: agent, enabled: isOn });
      await changed();
    });
  return (
    <>
      <li class={enabled && effective ? "" : "off"}>
        <Icon name="agent" class={`who-${color}`} />
        <b id={label}>{shortName(agent)}</b>
        <span class="cut dim" title={role}>
          {effective ? role : hiddenText(agent)}
        </span>
        <span class="actions">
          {isOwn && effective && (
            <Toggle labelledBy={label} isOn={enabled} turn={(isOn) => void turn(isOn)} />
          )}
          {source.scope === "project" && <span class="faint">.agents/agents</span>}
          {source.scope === "plugin" && <span class="faint">{source.pluginId?.split("@")[0]}</span>}
          <IconButton icon="right" name={texts.openNamed(name)} press={() => open(id)} />
        </span>
      </li>
      <Failure message={problem} />
    </>
  );
}

/**
 * Explains why a subagent isn't effective. The scope of the one that shadows it selects the
 * wording: the recorded preset "design" is shadowed by the project's and gets `hiddenBy.project`.
 */
function hiddenText({ shadowedBy }: SubagentInfo): string {
  // Tested before the scope, because an id that begins with "invalid:" has a wording of its own.
  // Without `shadowedBy` the result is undefined, and the next line falls back to "personal".
  if (shadowedBy?.id.startsWith("invalid:")) return texts.hiddenByTwo();
  return texts.hiddenBy[shadowedBy?.source.scope ?? "personal"]();
}

/**
 * Files in the project are shown relative to it, for example as ".agents/agents/tradutor.md"; a
 * path that doesn't contain the folder stays whole. The key joins path and message, so one file
 * can have several problems with different messages.
 */
function Problems({ cwd, diagnostics }: SubagentDiscovery) {
  if (diagnostics.length === 0) return null;
  return (
    <>
      <h2>{texts.problems()}</h2>
      <ul>
        {diagnostics.map(({ path, message }) => (
          <TaskRow key={path + message} name={path.replace(`${cwd}/`, "")} mark="failed" state={message} />
        ))}
      </ul>
    </>
  );
}
