/*
 * Lays out the window from the workbench's signals. The current place selects the main area, the
 * layout selects the side panel and the sidebar's width, and the dialog signal selects a surface
 * drawn over them. Nothing is kept here except whether the window is narrow, so other code changes
 * the picture by setting those signals. The sidebar can be hidden by choice or because a panel
 * needs its room, and the button to show it and the notice then move into the page.
 */
import { useEffect, useState } from "preact/hooks";
import type { Tab } from "../../shared/shortcuts/shell-intent.ts";
import { shellCopy } from "../language.ts";
import type { MainArea, SurfaceArea } from "../store/area.ts";
import { panelsOf, useWorkbench } from "../store/workbench.ts";
import { Announcer } from "../ui/announce.tsx";
import { Guarded } from "../ui/guarded.tsx";
import { Icon } from "../ui/icons.tsx";
import { WaitsElsewhere } from "../ui/waits-elsewhere.tsx";
import { NARROW } from "./commands.ts";
import { Notice } from "./notice.tsx";
import { SidePanel } from "./side-panel.tsx";
import { SidebarEdge } from "./sidebar-edge.tsx";
import { AreaSwitch, SidebarFoot } from "./sidebar-parts.tsx";
import { TitleBar } from "./title-bar.tsx";
import "./frame.css";

/** The window's content: title bar, sidebar and the open area. */
export function Frame() {
  const workbench = useWorkbench();
  const { areas, dialog, go, host, layout } = workbench;
  const place = go.place.value;
  const areaOf = (tab: Tab) =>
    areas.find((candidate): candidate is MainArea => candidate.kind === "main" && candidate.tab === tab);
  const area = areaOf(place.tab);
  const { customTitleBar } = host.bootstrap;
  // Has to stay above the early return below, since hooks must be called in the same order in
  // every drawing.
  const isNarrow = useMedia(NARROW);
  if (!area) return null;
  const isWork = place.tab !== "settings";
  const width = layout.sidebarWidth.value;
  // Stays undefined when the layout names a panel that is not among the current ones; the window
  // is then drawn as if none were open.
  const panel = panelsOf(workbench).find(({ id }) => id === layout.panel.value);
  // In a narrow window a panel hides the sidebar without touching sidebarHidden, so the sidebar
  // comes back by itself once the panel closes or the window gets wider.
  const isHidden = layout.sidebarHidden.value || (isNarrow && panel !== undefined);
  // An area without a sidebar of its own shows the one of the agent area. The capital letters are
  // needed for JSX to treat these as components and not as HTML elements.
  const { sidebar: Sidebar = areaOf("agent")?.sidebar, main: Main } = area;
  // When no surface has the id in dialog, this is undefined and no dialog is drawn. Closing one
  // sets the signal back to null.
  const Surface = areas.find(
    (candidate): candidate is SurfaceArea => candidate.kind === "surface" && candidate.id === dialog.value,
  )?.surface;
  return (
    <>
      {customTitleBar && <TitleBar />}
      <div class={`columns${isHidden ? " without-sidebar" : ""}${panel ? " with-panel" : ""}`}>
        {!isHidden && (
          <nav
            class="sidebar"
            data-region
            aria-label={shellCopy.railLabel()}
            style={width === null ? undefined : { width: `${width}px` }}
          >
            {isWork && <AreaSwitch />}
            {Sidebar && <Sidebar />}
            <Notice />
            {isWork && <SidebarFoot />}
            <SidebarEdge />
          </nav>
        )}
        <main class="page">
          {isHidden && (
            <button
              type="button"
              class="button only-icon show-sidebar"
              aria-label={shellCopy.showSidebar()}
              title={shellCopy.showSidebar()}
              onClick={() => workbench.carryOut({ kind: "toggleSidebar" })}
            >
              <Icon name="sidebar" />
              <WaitsElsewhere />
            </button>
          )}
          {isHidden && <Notice />}
          <Guarded place={place}>
            <Main />
          </Guarded>
        </main>
        {panel && <SidePanel open={panel} />}
      </div>
      {Surface && <Surface close={() => (dialog.value = null)} />}
      <Announcer />
    </>
  );
}

/**
 * Tells whether a media query matches, and draws the component again when that changes.
 */
function useMedia(condition: string): boolean {
  // Asked at once and not only in the effect, so that the first drawing already has the right
  // layout.
  const [isMet, setMet] = useState(() => window.matchMedia(condition).matches);
  useEffect(() => {
    const media = window.matchMedia(condition);
    const look = () => setMet(media.matches);
    media.addEventListener("change", look);
    // The window may have changed its size since the first drawing.
    look();
    // Without this, each changed condition or removed component would leave a listener behind.
    return () => media.removeEventListener("change", look);
  }, [condition]);
  return isMet;
}
