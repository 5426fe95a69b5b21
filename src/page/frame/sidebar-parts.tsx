import type { Tab } from "../../shared/shortcuts/shell-intent.ts";
import { tabLabel } from "../../shared/shortcuts/shortcuts.ts";
import { useWorkbench } from "../store/workbench.ts";
import { Icon, type IconName } from "../ui/icons.tsx";
import { shellCopy, text } from "../ui/text.ts";

/** Between code and chat, as soon as there are both. */
export function AreaSwitch() {
  const { areas, go } = useWorkbench();
  const tabs = (["agent", "chat"] as const).filter((tab) =>
    areas.some((area) => area.kind === "main" && area.tab === tab),
  );
  if (tabs.length < 2) return null;
  return (
    <div class="switch">
      {tabs.map((tab) => (
        <button
          type="button"
          class="button"
          key={tab}
          aria-current={go.place.value.tab === tab ? "page" : undefined}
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
          </button>
        ),
      )}
    </div>
  );
}

/** Read with the page's language, so that a new one draws it again. */
const labelOf = (tab: Tab) => text("", "") + tabLabel(tab);
