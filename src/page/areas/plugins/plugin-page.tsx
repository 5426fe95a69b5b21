/*
 * Shows one plugin and lets the person switch it, configure it, choose which connectors run,
 * upgrade it or uninstall it. The plugin's data comes in as a prop, while upgrades and live
 * connectors come from the state that pluginState returns for the host. After an upgrade, that
 * state holds the former version and the former commands, which the page sets against the present
 * ones. Foot starts upgrades and removal, and tells the parent when the id changes or the plugin
 * is gone.
 */
import { useEffect, useId, useState } from "preact/hooks";
import type { PluginInfo, PluginServerInfo } from "../../../shared/plugins/plugin-settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { revealed } from "../../text/revealed.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { Mark, type MarkState } from "../../ui/mark.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { Configuration } from "./configuration.tsx";
import { commandText, pluginState } from "./state.ts";
import { texts } from "./texts.ts";

interface PluginProps {
  plugin: PluginInfo;
  /** Called with the new id, if the newer version has another one. */
  renamed: (id: string) => void;
  close: () => void;
}

/** One installed plugin: its settings, its connectors, and what else it contains. */
export function PluginPage({ plugin, renamed, close }: PluginProps) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const state = pluginState(host);
  // The toggle needs an element to be labelled by, and PageTop gets the title only as a string. A
  // hidden copy of the name therefore carries this id.
  const name = useId();
  const { id, displayName, description, version, marketplace, homepage, enabled, servers, error } = plugin;
  // Describes what was there before the upgrade: the earlier version, and earlier commands by
  // server name.
  const upgrade = state.upgrades.value.get(id);
  // An upgrade entry with an unchanged version adds nothing. With version 2.1.0 and an upgrade
  // from 2.0.1, the earlier number is put after the present one.
  const former = upgrade && upgrade.version !== version ? `, ${texts.before(upgrade.version)}` : "";
  return (
    <>
      <PageTop title={displayName} up={{ title: texts.title(), go: close }}>
        <span id={name} class="hidden-text">
          {displayName}
        </span>
        <Toggle
          labelledBy={name}
          isOn={enabled}
          turn={(isOn) => void run(() => host.request("plugins/setEnabled", { id, enabled: isOn }))}
        />
      </PageTop>
      <p class="dim">{description}</p>
      <p class="faint origin">
        {[`${version}${former}`, marketplace].filter(Boolean).join(" · ")}
        {homepage && " · "}
        {homepage && (
          <a href={homepage} target="_blank" rel="noreferrer">
            {new URL(homepage).host}
          </a>
        )}
      </p>
      <Failure message={problem || error || null} />
      <Configuration plugin={plugin} />
      {servers.length > 0 && <h2>{texts.connectorsTitle()}</h2>}
      <ul>
        {servers.map((server) => (
          <Connector key={server.name} id={id} server={server} former={upgrade?.commands.get(server.name)} />
        ))}
      </ul>
      <AlsoBrings plugin={plugin} />
      <Foot plugin={plugin} renamed={renamed} close={close} />
    </>
  );
}

interface ConnectorProps {
  id: string;
  server: PluginServerInfo;
  /** The command that was allowed before it changed. */
  former: string | undefined;
}

/**
 * A stdio connector also shows its command below the row. If the former command differs from the
 * present one, both appear as a removed and an added line; if they are equal or there is no former
 * one, the present command appears once.
 */
function Connector({ id, server, former }: ConnectorProps) {
  const { host, go } = useWorkbench();
  const { run, problem } = useAction();
  const label = useId();
  const state = pluginState(host);
  const { name, enabled, transport } = server;
  // The harness name may belong to a connector of another origin. Only an entry that comes from
  // this very plugin counts as known, so the login state, error and tools of a namesake are never
  // shown as this connector's own.
  const named = state.connectors.value.get(server.harnessName);
  const isOwn = named?.origin.kind === "plugin" && named.origin.pluginId === id;
  const known = isOwn ? named : undefined;
  const needsLogin = enabled && known?.authState === "needs-login";
  const turn = (isOn: boolean) =>
    run(async () => {
      await host.request("plugins/setServerEnabled", { id, server: name, enabled: isOn });
      // Comes after the request, so a switch that the host refuses settles nothing.
      state.settle(id, name);
    });
  const address = known?.target ?? texts.remote();
  // The first case that fits wins, so the order is the priority. A connector that is off and whose
  // command has changed reads as changed, not as off. A name held by another connector comes
  // before login and errors, which are known only for the plugin's own connector.
  const [mark, text] = ((): [MarkState, string] => {
    // Compared with undefined and not by truthiness, so even an empty former command counts as a
    // change.
    if (former !== undefined) {
      return ["waits", transport === "stdio" ? texts.programChanged() : texts.addressChanged(address)];
    }
    if (!enabled) return ["idle", transport === "stdio" ? texts.programOff() : `${texts.off()} · ${address}`];
    if (named && !isOwn) return ["waits", texts.hiddenConnector(server.harnessName)];
    if (needsLogin) return ["waits", texts.needsLogin()];
    if (known?.authError) return ["failed", known.authError];
    // An unknown list and an empty one both give no prefix, so the text never speaks of zero
    // tools.
    const tools = known?.tools?.length ? `${texts.tools(known.tools.length)} · ` : "";
    if (transport === "stdio") return ["idle", tools + texts.programOn()];
    return ["idle", tools + address];
  })();
  return (
    <>
      <TaskRow name={name} id={label} mark={mark} state={text}>
        {needsLogin && (
          <button type="button" class="button quiet" onClick={() => go.toTab("settings", "connectors")}>
            {texts.connect()}
          </button>
        )}
        <Toggle labelledBy={label} isOn={enabled} turn={turn} />
      </TaskRow>
      {transport === "stdio" &&
        (former === undefined || former === commandText(server) ? (
          <pre class="runs-this">{revealed(commandText(server))}</pre>
        ) : (
          <pre class="command-change">
            <del>
              <b>−</b>
              {revealed(former)}
            </del>
            <ins>
              <b>+</b>
              {revealed(commandText(server))}
            </ins>
          </pre>
        ))}
      <Failure message={problem} />
    </>
  );
}

/**
 * Skills and commands are part of the plugin's data, but subagents have to be asked for. Until the
 * first answer arrives the list is empty, and its row is left out like that of any other empty
 * group.
 */
function AlsoBrings({ plugin }: { plugin: PluginInfo }) {
  const { host } = useWorkbench();
  const [subagents, setSubagents] = useState<readonly string[]>([]);
  const { id, name, version, components } = plugin;
  // The version is among the dependencies because an upgrade may keep the id and still bring other
  // subagents.
  useEffect(() => {
    const read = async () => {
      const { discovery } = await host.request("subagents/list", {});
      const own = discovery.resolved.filter(({ source }) => source.pluginId === id);
      // The match is greedy and cuts up to the last colon: "reports:sales:reader" becomes
      // "reader". A name without a colon stays whole.
      setSubagents(own.map((subagent) => subagent.name.replace(/^.*:/, "")));
    };
    // A failure goes to the console only; the rest of the page does not depend on this list.
    read().catch(console.error);
  }, [host, id, version]);
  // Uses name and not displayName: the skill "monthly" of the plugin "reports" becomes
  // "/reports:monthly".
  const slash = (names: readonly string[]) => names.map((skill) => `/${name}:${skill}`);
  const rows = [
    { title: texts.skillsTitle(), names: slash(components.skills) },
    { title: texts.commandsTitle(), names: slash(components.commands) },
    { title: texts.subagentsTitle(), names: subagents },
  ].filter(({ names }) => names.length > 0);
  return (
    <>
      <h2>{texts.brings()}</h2>
      <dl class="brings">
        {rows.map(({ title, names }) => (
          <>
            <dt>{title}</dt>
            <dd>
              {names.map((item) => (
                <code key={item}>{item}</code>
              ))}
            </dd>
          </>
        ))}
        <dt>{texts.hooksTitle()}</dt>
        <dd class="dim">{texts.hooks()}</dd>
        {components.unsupported.length > 0 && (
          <>
            <dt>{texts.unsupportedTitle()}</dt>
            <dd class="dim">{components.unsupported.map(texts.unsupported).join(", ")}</dd>
          </>
        )}
      </dl>
    </>
  );
}

/**
 * The upgrade and the removal share one busy state, so neither button can be pressed while the
 * other's request is running.
 */
function Foot({ plugin, renamed, close }: PluginProps) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const [isAsking, setAsking] = useState(false);
  const [news, setNews] = useState("");
  const { id, displayName, version = "", adopted } = plugin;
  const state = pluginState(host);
  // There are three outcomes. Another id is passed to renamed, so that the parent follows the
  // plugin. The same id with an unchanged upgrade entry means that there was nothing newer, and a
  // message says so. The same id with a new entry needs no message, because the page shows the
  // former version and commands itself.
  const upgrade = () =>
    run(async () => {
      // Cleared first, so that the answer to an earlier press is not left standing while a new
      // check runs.
      setNews("");
      // Kept for the comparison after the upgrade, which is by identity: a new entry counts as a
      // change even if its contents are equal.
      const before = state.upgrades.peek().get(id);
      const current = await state.upgrade(plugin);
      if (current !== id) renamed(current);
      else if (state.upgrades.peek().get(id) === before) setNews(texts.upToDate(version));
    });
  // The page closes only after the host has removed the plugin; if the request fails, it stays
  // open and shows the problem.
  const uninstall = () =>
    run(async () => {
      await host.request("plugins/uninstall", { id });
      close();
    });
  return (
    <>
      <div class="actions last">
        <button type="button" class="button quiet" disabled={isBusy} onClick={upgrade}>
          {isBusy && <Mark state="runs" />}
          {texts.newVersion()}
        </button>
        <span class="faint" role="status">
          {news}
        </span>
        <span class="grow" />
        <button type="button" class="button" disabled={isBusy} onClick={() => setAsking(true)}>
          {texts.uninstall()}
        </button>
      </div>
      <Failure message={problem} />
      {isAsking && (
        <Question
          title={texts.uninstallTitle(displayName)}
          yes={texts.uninstallNow()}
          act={uninstall}
          close={() => setAsking(false)}
        >
          <p>{adopted ? texts.uninstallAdopted() : texts.uninstallDetail()}</p>
        </Question>
      )}
    </>
  );
}
