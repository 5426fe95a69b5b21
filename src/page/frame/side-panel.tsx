/*
 * Draws the open side panel with a movable edge, a row of tabs and the loaded content. It changes
 * nothing but the layout's signals: the frame reads the chosen id from them, looks up the panel
 * and passes it back in as open. The content is keyed by the panel's id, so switching tabs starts
 * it afresh and no state is carried from one panel to another.
 */
import { useLayoutEffect } from "preact/hooks";
import { text } from "../language.ts";
import type { PanelArea } from "../store/area.ts";
import { PANEL_WIDTH } from "../store/kept/layout.ts";
import { panelsOf, useWorkbench } from "../store/workbench.ts";
import { Guarded } from "../ui/guarded.tsx";
import { IconButton } from "../ui/icon-button.tsx";
import { useRoving } from "../ui/keyboard/roving.ts";
import { Loaded } from "../ui/loaded.tsx";
import { Edge } from "./edge.tsx";

/** The panel beside the conversation: changes, browser, terminal and others, one at a time. */
export function SidePanel({ open }: { open: PanelArea }) {
  const workbench = useWorkbench();
  const { go, layout } = workbench;
  const tabs = useRoving<HTMLDivElement>();
  // Brings the chosen tab into view before the browser paints, also when the panel was opened from
  // elsewhere than this row. With "nearest", a tab that is already visible doesn't move.
  useLayoutEffect(() => {
    const tab = tabs.current?.querySelector(`[aria-selected="true"]`);
    tab?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [open.id]);
  const place = go.place.value;
  // Null stands for the usual width: no inline style is set then, while the edge still needs a
  // number and gets PANEL_WIDTH.usual.
  const width = layout.panelWidth.value;
  const close = text("Fechar o painel lateral", "Close the side panel");
  // Only places in the agent tab are taken to have the session that the content needs. The check
  // comes after the hooks, which must run in every drawing.
  if (place.tab !== "agent") return null;
  return (
    <aside
      class="panel"
      data-region
      aria-label={open.title()}
      style={width === null ? undefined : { width: `${width}px` }}
    >
      <Edge
        label={text("Largura do painel lateral", "Width of the side panel")}
        width={width ?? PANEL_WIDTH.usual}
        least={PANEL_WIDTH.least}
        most={Math.round(window.innerWidth * PANEL_WIDTH.mostOfWindow)}
        grows="left"
        resize={(wanted) => {
          // Receives null after a double-click on the edge, which removes the inline width again.
          layout.panelWidth.value = wanted;
        }}
      />
      <div class="tabs">
        <div
          class="grow"
          role="tablist"
          aria-label={text("Painel lateral", "Side panel")}
          aria-orientation="horizontal"
          ref={tabs}
        >
          {panelsOf(workbench).map(({ id, title }) => (
            <button
              type="button"
              class="button"
              role="tab"
              key={id}
              data-stop
              tabIndex={-1}
              aria-selected={id === open.id}
              onClick={() => {
                // The tab is not marked here: aria-selected follows from open, once the new id has
                // come back through the frame.
                layout.panel.value = id;
              }}
            >
              {title()}
            </button>
          ))}
        </div>
        <IconButton
          icon="cross"
          name={close}
          press={() => {
            // With no id in the layout, the frame finds no panel and removes this whole element.
            layout.panel.value = null;
          }}
        />
      </div>
      <div role="tabpanel" aria-label={open.title()}>
        <Guarded key={open.id} place={place.session}>
          <Loaded load={open.load} props={{ session: place.session }} />
        </Guarded>
      </div>
    </aside>
  );
}
