/*
 * Draws the settings: a sidebar with the pages in groups, and the chosen page beside it. Both
 * sides ask `shownPage`, which works the page out from the current place, so they can't disagree.
 * A press in the sidebar only changes the place; `returns` is the one state that they share
 * besides it.
 */
import { signal } from "@preact/signals";
import { useLayoutEffect } from "preact/hooks";
import { shellCopy } from "../../language.ts";
import type { SettingsArea } from "../../store/area.ts";
import { useWorkbench, type Workbench } from "../../store/workbench.ts";
import { Icon } from "../../ui/icons.tsx";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { Loaded } from "../../ui/loaded.tsx";
import { WaitsElsewhere } from "../../ui/waits-elsewhere.tsx";
import { texts } from "./texts.ts";
import "./settings.css";

/**
 * The order of the groups in the sidebar. A page whose group is missing here would get no entry.
 */
const GROUPS = ["app", "account", "agent", "connections"] as const;

/** Counts the presses on the open page's own entry: each leads back to the page's beginning. Its forms are kept. */
const returns = signal(0);

const pagesOf = ({ areas }: Workbench) =>
  areas.filter((area): area is SettingsArea => area.kind === "settings");

/**
 * Falls back to the first page when the place names none that exists, or when its tab is "agent".
 * Undefined only if there are no settings pages.
 */
function shownPage(workbench: Workbench): SettingsArea | undefined {
  const place = workbench.go.place.value;
  const pages = pagesOf(workbench);
  return pages.find(({ id }) => place.tab !== "agent" && place.page === id) ?? pages[0];
}

export function SettingsSidebar() {
  const workbench = useWorkbench();
  const { go } = workbench;
  const list = useRoving<HTMLDivElement>();
  const current = shownPage(workbench);
  useLayoutEffect(() => {
    // Pages can also be chosen elsewhere, in the palette for example.
    const entry = list.current?.querySelector<HTMLElement>("[aria-current]");
    // Scrolls only as far as needed, and not at all if the entry is in view.
    entry?.scrollIntoView({ block: "nearest" });
    // The element that led here is gone, and the focus with it: the visible page's entry gets the focus, so that the
    // arrow keys work.
    if (document.activeElement === document.body) entry?.focus({ preventScroll: true });
  }, [current]);
  return (
    <>
      <button type="button" class="button" onClick={() => go.toHome()}>
        <Icon name="left" />
        {shellCopy.backTo(go.home.value === "chat" ? shellCopy.modeChatTitle() : shellCopy.modeAgentTitle())}
        <WaitsElsewhere />
      </button>
      <div class="list settings-pages" ref={list}>
        {GROUPS.map((group) => {
          const pages = pagesOf(workbench).filter((page) => page.group === group);
          // A group without pages gets no heading.
          if (pages.length === 0) return null;
          return (
            <section key={group}>
              <h2>{texts.groups[group]()}</h2>
              {pages.map((page) => (
                <button
                  type="button"
                  class="button"
                  key={page.id}
                  data-stop
                  tabIndex={-1}
                  aria-current={page === current ? "page" : undefined}
                  onClick={() => {
                    // The place stays the same in this case, so going there would change nothing;
                    // the count does.
                    if (page === current) returns.value += 1;
                    go.toTab("settings", page.id);
                  }}
                >
                  {page.title()}
                </button>
              ))}
            </section>
          );
        })}
      </div>
    </>
  );
}

/**
 * The count is part of the key of `Loaded`: when it goes from 0 to 1, the page is built anew and
 * begins at its start.
 */
export function Settings() {
  const page = shownPage(useWorkbench());
  if (!page) return null;
  return (
    <div class="form" data-region>
      {!page.drawsTitle && <h1>{page.title()}</h1>}
      <Loaded key={`${page.id} ${returns.value}`} load={page.load} props={{}} />
    </div>
  );
}
