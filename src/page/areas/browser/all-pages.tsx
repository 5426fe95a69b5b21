import type { BrowserControlRequest, BrowserTabSummary } from "../../../shared/browser/browser-state.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { shownAddress } from "./addresses.ts";
import { texts } from "./texts.ts";

interface AllPagesProps {
  tabs: readonly BrowserTabSummary[];
  control: (request: BrowserControlRequest) => void;
}

/** The pages of all sessions, shown when no more can be opened, so that the person can close one. */
export function AllPages({ tabs, control }: AllPagesProps) {
  const { go, sessions } = useWorkbench();
  return (
    <div class="visits">
      <h2>{texts.tabs()}</h2>
      <p class="dim">{texts.full()}</p>
      <ul>
        {tabs.map(({ id, sessionId, title, url }) => {
          const name = title || shownAddress(url) || texts.untitled();
          const owner = sessions.list.value.find((session) => session.id === sessionId);
          return (
            <li key={id}>
              <button
                type="button"
                class="visit"
                title={url}
                onClick={() =>
                  owner ? go.toSession(owner.id) : control({ command: "select_tab", tabId: id })
                }
              >
                <span class="cut">
                  {name} {owner && <span class="faint">{owner.title}</span>}
                </span>
              </button>
              <IconButton
                icon="cross"
                name={texts.close(name)}
                press={() => control({ command: "close_tab", tabId: id })}
              />
            </li>
          );
        })}
      </ul>
    </div>
  );
}
