import { isCustomModel } from "../../shared/models/harness-provider.ts";
import type { Tab } from "../../shared/shortcuts/shell-intent.ts";
import { tabLabel } from "../../shared/shortcuts/shortcuts.ts";
import { shellCopy, text } from "../language.ts";
import { updatesOf } from "../store/updates.ts";
import { useWorkbench } from "../store/workbench.ts";
import { Icon, type IconName } from "../ui/icons.tsx";
import { WaitsElsewhere } from "../ui/waits-elsewhere.tsx";
import { percentText } from "../words/amounts.ts";

/** Switches between code and chat, if both exist. */
export function AreaSwitch() {
  const { areas, go } = useWorkbench();
  const tabs = (["agent", "chat"] as const).filter((tab) =>
    areas.some((area) => area.kind === "main" && area.tab === tab),
  );
  if (tabs.length < 2) return null;
  // The tab for scheduled tasks also shows the sessions.
  const shown = go.place.value.tab === "chat" ? "chat" : "agent";
  return (
    <div class="switch">
      {tabs.map((tab) => (
        <button
          type="button"
          class="button"
          key={tab}
          aria-current={shown === tab ? "page" : undefined}
          onClick={() => go.toTab(tab)}
        >
          {tab === "agent" ? shellCopy.modeAgentTitle() : shellCopy.modeChatTitle()}
          {tab === "agent" && shown === "chat" && <WaitsElsewhere />}
        </button>
      ))}
    </div>
  );
}

const FOOT: readonly [Tab, IconName][] = [
  ["schedules", "clock"],
  ["settings", "gear"],
];

export function SidebarFoot() {
  const { areas, go } = useWorkbench();
  return (
    <div class="foot">
      <Practice />
      <NewVersion />
      {FOOT.filter(([tab]) => areas.some((area) => area.kind === "main" && area.tab === tab)).map(
        ([tab, icon]) => (
          <button
            type="button"
            class="button"
            key={tab}
            aria-current={go.place.value.tab === tab ? "page" : undefined}
            onClick={() => go.toTab(tab)}
          >
            <Icon name={icon} />
            {labelOf(tab)}
            {tab === "settings" && <Spent />}
          </button>
        ),
      )}
    </div>
  );
}

/** Shown until the new version is installed. */
function NewVersion() {
  const { go, host } = useWorkbench();
  const { status, version } = updatesOf(host).value;
  if (status !== "available") return null;
  return (
    <button type="button" class="button" onClick={() => go.toTab("settings", "updates")}>
      <Icon name="reload" />
      {text(`Nova versão: ${version}`, `New version: ${version}`)}
    </button>
  );
}

/** The used part of the budget, with a link to the details. */
function Spent() {
  const { budget, host } = useWorkbench();
  const spend = budget.summary.value?.primary?.spend;
  // The practice gateway costs nothing.
  if (!spend || host.bootstrap.practice === "gateway") return null;
  return (
    <kbd class={spend.status === "blocked" ? "removed" : undefined}>
      {text("Orçamento", "Budget")} {percentText(spend.pct)}
    </kbd>
  );
}

/** Warns that the answers are only for practice, so that they are not taken for real ones. */
function Practice() {
  const { go, host, settings } = useWorkbench();
  if (host.bootstrap.practice === "gateway") {
    // Chats always ask the gateway; only the agent can use other providers' models.
    const isChat = go.place.value.tab === "chat";
    if (!isChat && isCustomModel(settings.current.value.model)) return null;
    const page = isChat ? "account" : "models";
    return (
      <button type="button" class="button practice" onClick={() => go.toTab("settings", page)}>
        {text("Modelo de prática · usar outro", "Practice model · use another")}
      </button>
    );
  }
  if (host.bootstrap.practice !== "harness") return null;
  const help = text(
    "Ele segue poucas regras fixas. A variável VORQ_OMP_BIN diz qual agente usar.",
    "It follows a few fixed rules. The variable VORQ_OMP_BIN names the agent to use.",
  );
  return (
    <p class="practice" title={help}>
      {text("Agente de prática", "Practice agent")}
    </p>
  );
}

/** `text` reads the language, so that the label is rendered again when that changes. */
const labelOf = (tab: Tab) => text("", "") + tabLabel(tab);
