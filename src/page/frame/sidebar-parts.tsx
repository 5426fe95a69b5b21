import { isCustomModel } from "../../shared/models/harness-provider.ts";
import type { Tab } from "../../shared/shortcuts/shell-intent.ts";
import { tabLabel } from "../../shared/shortcuts/shortcuts.ts";
import { updatesOf } from "../store/updates.ts";
import { useWorkbench } from "../store/workbench.ts";
import { Icon, type IconName } from "../ui/icons.tsx";
import { shellCopy, text } from "../ui/text.ts";
import { percentText } from "../ui/words/amounts.ts";

/** Between code and chat, as soon as there are both. */
export function AreaSwitch() {
  const { areas, go } = useWorkbench();
  const tabs = (["agent", "chat"] as const).filter((tab) =>
    areas.some((area) => area.kind === "main" && area.tab === tab),
  );
  if (tabs.length < 2) return null;
  // Beside the scheduled tasks stand the sessions.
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

/** Until it is installed. */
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

/** How much of the budget is gone, where one finds the rest of it. */
function Spent() {
  const { budget } = useWorkbench();
  const spend = budget.summary.value?.primary?.spend;
  if (!spend) return null;
  return (
    <kbd class={spend.status === "blocked" ? "removed" : undefined}>
      {text("Orçamento", "Budget")} {percentText(spend.pct)}
    </kbd>
  );
}

/** Whoever takes the practice answers for real ones would think little of the agent. */
function Practice() {
  const { go, host, settings } = useWorkbench();
  if (host.bootstrap.practice === "gateway") {
    if (isCustomModel(settings.current.value.model)) return null;
    return (
      <button type="button" class="button practice" onClick={() => go.toTab("settings", "models")}>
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

/** Read with the page's language, so that a new one draws it again. */
const labelOf = (tab: Tab) => text("", "") + tabLabel(tab);
