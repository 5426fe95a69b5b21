/*
 * Draws the start page of the plugin settings: the plugins in use here, those installed elsewhere
 * that can be taken over, and the marketplaces. For each plugin in use, conditionOf boils its data
 * and a possible upgrade down to one mark, one text and at most one helpful button. Rows send
 * their requests themselves and show their own failures. Opening a plugin or the install page is
 * left to the callbacks, because the parent decides which page is shown.
 */
import { useId } from "preact/hooks";
import type { PluginInfo, PluginSettingsSnapshot } from "../../../shared/plugins/plugin-settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import type { MarkState } from "../../ui/mark.tsx";
import { Marketplaces } from "./marketplaces.tsx";
import { isElsewhere, isHere, pluginState, type Upgrade } from "./state.ts";
import { texts } from "./texts.ts";

interface ListProps {
  settings: PluginSettingsSnapshot;
  open: (id: string) => void;
  /**
   * Only switches to the install page; no request is sent from this button.
   */
  install: () => void;
}

export function PluginList({ settings, open, install }: ListProps) {
  const { plugins, marketplaces } = settings;
  const here = plugins.filter(isHere);
  // Only this list demands the installed flag. A plugin in the list above may lack it, and
  // conditionOf then marks it as failed.
  const elsewhere = plugins.filter((plugin) => isElsewhere(plugin) && plugin.installed);
  return (
    <>
      <PageTop title={texts.title()}>
        <button type="button" class="button main" onClick={install}>
          <Icon name="plus" />
          {texts.install()}
        </button>
      </PageTop>
      <p class="dim lead">{texts.intro()}</p>
      {here.length === 0 && <p class="faint">{texts.none()}</p>}
      <ul>
        {here.map((plugin) => (
          <InstalledRow key={plugin.id} plugin={plugin} open={() => open(plugin.id)} />
        ))}
      </ul>
      {elsewhere.length > 0 && (
        <>
          <h2>{texts.fromClaudeCode()}</h2>
          <ul>
            {elsewhere.map((plugin) => (
              <ElsewhereRow key={plugin.id} plugin={plugin} open={open} />
            ))}
          </ul>
        </>
      )}
      <Marketplaces marketplaces={marketplaces} />
    </>
  );
}

/**
 * Of the three actions, only install sends a request, with the plugin's own id. Filling in and
 * reviewing both open the plugin's page, where the form and the connectors are. The toggle and the
 * arrow are drawn whatever the condition is.
 */
function InstalledRow({ plugin, open }: { plugin: PluginInfo; open: () => void }) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const id = useId();
  const { name, displayName, version, enabled } = plugin;
  const { mark, text, action } = conditionOf(plugin, pluginState(host).upgrades.value.get(plugin.id));
  return (
    <>
      <TaskRow name={displayName} id={id} version={version} mark={mark} state={text} isOff={!enabled}>
        {action === "install" ? (
          <button
            type="button"
            class="button quiet"
            disabled={isBusy}
            onClick={() => run(() => host.request("plugins/install", { id: plugin.id }))}
          >
            {texts.installAgain()}
          </button>
        ) : (
          action && (
            <button type="button" class="button quiet" onClick={open}>
              {action === "fill" ? texts.fill() : texts.review()}
            </button>
          )
        )}
        <Toggle
          labelledBy={id}
          isOn={enabled}
          turn={(isOn) =>
            void run(() => host.request("plugins/setEnabled", { id: plugin.id, enabled: isOn }))
          }
        />
        <IconButton icon="right" name={texts.open(name)} press={open} />
      </TaskRow>
      <Failure message={problem} />
    </>
  );
}

/**
 * Made by conditionOf and drawn by InstalledRow. Without an action, the row has no extra button.
 */
interface Condition {
  mark: MarkState;
  text: string;
  /** The action that helps. */
  action?: "install" | "fill" | "review";
}

/** The state of a plugin; a fault that keeps it from working comes first. */
function conditionOf(plugin: PluginInfo, upgrade: Upgrade | undefined): Condition {
  const { installed, error = "", enabled, userConfig, missingVariables, source } = plugin;
  // This comes before the other checks, so the switch and missing values do not matter for a
  // plugin that is not installed. One from a local source shows its error without an install
  // button.
  if (!installed) return { mark: "failed", text: error, ...(source !== "local" && { action: "install" }) };
  // A plugin that is off asks for nothing: missing values, changed connectors and errors are
  // reported only once it is on.
  if (!enabled) return { mark: "idle", text: texts.off() };
  // Titles read better than variable names, so missingVariables is used only if no required field
  // is unset. With "API key" unset and "user_config.api_key" missing, the text names just "API
  // key".
  const titles = userConfig.filter(({ required, set }) => required && !set).map(({ title }) => title);
  const missing = titles.length > 0 ? titles : missingVariables;
  if (missing.length > 0) {
    return { mark: "waits", text: texts.missing(missing.join(", ")), action: "fill" };
  }
  // An upgrade on its own is no reason to wait. It has to hold at least one former command, which
  // the plugin's page then compares with the present one.
  if (upgrade && upgrade.commands.size > 0) {
    return { mark: "waits", text: texts.connectorChanged(), action: "review" };
  }
  return error ? { mark: "failed", text: error } : { mark: "idle", text: contentsText(plugin) };
}

/**
 * A group with a count of zero gives false and is filtered out. One connector and two skills make
 * two parts with a dot between them; a plugin with none of the three gives an empty string.
 */
function contentsText({ components: { mcpServers, skills, commands } }: PluginInfo): string {
  const parts = [
    mcpServers.length > 0 && texts.connectors(mcpServers.length),
    skills.length > 0 && texts.skills(skills.length),
    commands.length > 0 && texts.commands(commands.length),
  ].filter((part) => part !== false);
  return parts.join(" · ");
}

/**
 * Taking a plugin over is an ordinary install with its present id. The page is then opened with
 * the id from the answer, so a plugin that gets a new id here is still found. The state text
 * filters out empty parts because contentsText may return "".
 */
function ElsewhereRow({ plugin, open }: { plugin: PluginInfo; open: (id: string) => void }) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const adopt = () => run(async () => open((await host.request("plugins/install", { id: plugin.id })).id));
  return (
    <>
      <TaskRow
        name={plugin.displayName}
        version={plugin.version}
        state={[contentsText(plugin), texts.filesStay()].filter(Boolean).join(" · ")}
      >
        <button type="button" class="button quiet" disabled={isBusy} onClick={adopt}>
          {texts.useHere()}
        </button>
      </TaskRow>
      <Failure message={problem} />
    </>
  );
}
