import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import {
  type BrowserAutomationState,
  type BrowserControlRequest,
  type BrowserState,
  type DefaultBrowser,
  EMPTY_BROWSER_STATE,
  MAX_BROWSER_TABS,
  UNKNOWN_DEFAULT_BROWSER,
} from "../../../shared/browser/browser-state.ts";
import { isElsewhere } from "../../../shared/places/place.ts";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";
import { safeLocalPreviewUrl } from "../../../shared/terminal-output/local-preview-url.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { useAnnounced } from "../../ui/announce.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { Mark } from "../../ui/mark.tsx";
import { textMeasure } from "../../ui/measure-text.ts";
import { folderName } from "../../words/folders.ts";
import { fullAddress, shownAddress } from "./addresses.ts";
import { AllPages } from "./all-pages.tsx";
import { browsingSession } from "./browsing-session.ts";
import { Options } from "./options.tsx";
import { PagePlace } from "./page-place.tsx";
import { texts } from "./texts.ts";
import { useBrowser } from "./use-browser.ts";
import "../../ui/panel-pieces.css";
import "./browser.css";

const OPENERS = "header [aria-pressed='true'], .panel > .tabs [aria-selected='true']";

type Control = (request: BrowserControlRequest) => void;

/** Web pages beside the conversation: the person's own, and those that the agent works in. */
export default function Browser({ session }: { session: Session }) {
  const workbench = useWorkbench();
  const { browser } = workbench.host;
  const sessionId = browsingSession(workbench, session);
  const { page, automation, setAutomation } = useBrowser(browser, sessionId);
  const [hasOptions, setOptions] = useState(false);
  const { problem, run } = useAction();
  const control: Control = (request) =>
    void run(async () => setAutomation(await browser.automationControl(request)));
  const place = useRef<HTMLDivElement>(null);
  const open = (address: string) => {
    setOptions(false);
    void run(() => browser.navigate(address));
    place.current?.focus();
  };
  useLayoutEffect(() => {
    if (page.hadKeyboard) place.current?.focus();
  }, [page]);
  useEffect(() => {
    // Move the keyboard into a page that the person has just opened, as soon as it is there.
    if (page.ready && document.activeElement === place.current && document.hasFocus()) browser.focus();
  }, [browser, page]);
  const tabs = automation.tabs.filter((tab) => tab.sessionId === null || tab.sessionId === sessionId);
  return (
    <div class="browser">
      {/* A single page needs no tab, unless the active page belongs to another session. */}
      {tabs.some(({ id }) => id !== automation.activeTabId) && (
        <Tabs tabs={tabs} active={automation.activeTabId} control={control} />
      )}
      <AddressBar
        api={browser}
        page={page}
        hasOptions={hasOptions}
        toggleOptions={() => setOptions(!hasOptions)}
        open={open}
      />
      <Failure message={problem} />
      {!hasOptions && (
        <Holder automation={automation} isAtWork={session.status.value === "running"} control={control} />
      )}
      <PagePlace
        place={place}
        api={browser}
        sessionId={sessionId}
        isTaken={hasOptions}
        isAwaited={page.loading && !page.ready}
      >
        {hasOptions ? (
          <Options
            api={browser}
            mayGive={page.ready && automation.sessionId === null && sessionId !== null}
            give={() => {
              if (sessionId) control({ command: "attach", sessionId });
              setOptions(false);
            }}
            closePage={
              automation.activeTabId === null
                ? undefined
                : () => {
                    control({ command: "close_tab" });
                    setOptions(false);
                  }
            }
            close={() => setOptions(false)}
            open={open}
          />
        ) : page.error ? (
          <Problem page={page} folder={session.folder.value} retry={() => browser.reload()} />
        ) : page.loading ? (
          <p class="reading dim">{texts.opening()}</p>
        ) : !page.ready && automation.tabs.length >= MAX_BROWSER_TABS ? (
          <AllPages tabs={automation.tabs} control={control} />
        ) : (
          !page.ready && (
            <div class="empty">
              <b>{texts.empty()}</b>
              <p>{texts.emptyHint(sessionId !== null)}</p>
            </div>
          )
        )}
      </PagePlace>
    </div>
  );
}

interface TabsProps {
  tabs: BrowserAutomationState["tabs"];
  active: string | null;
  control: Control;
}

function Tabs({ tabs, active, control }: TabsProps) {
  const row = useRoving<HTMLDivElement>();
  return (
    <div class="small-tabs" role="tablist" aria-label={texts.tabs()} aria-orientation="horizontal" ref={row}>
      {tabs.map(({ id, title, url, activity }) => {
        const name = title || shownAddress(url) || texts.untitled();
        return (
          <div class="small-tab" key={id} role="presentation" data-active={id === active}>
            <button
              type="button"
              class="cut"
              role="tab"
              data-stop
              tabIndex={-1}
              aria-selected={id === active}
              onClick={() => control({ command: "select_tab", tabId: id })}
            >
              {activity && <Mark state="runs" />}
              <span class="cut">{name}</span>
            </button>
            <IconButton
              icon="cross"
              name={texts.close(name)}
              press={() => control({ command: "close_tab", tabId: id })}
            />
          </div>
        );
      })}
    </div>
  );
}

interface AddressBarProps {
  api: BrowserApi;
  page: BrowserState;
  hasOptions: boolean;
  toggleOptions: () => void;
  open: (address: string) => void;
}

function AddressBar({ api, page, hasOptions, toggleOptions, open }: AddressBarProps) {
  const [written, write] = useState<string | null>(null);
  const [outside, setOutside] = useState<DefaultBrowser>(UNKNOWN_DEFAULT_BROWSER);
  useEffect(() => {
    void api.defaultBrowser().then(setOutside);
  }, [api]);
  const field = useRef<HTMLInputElement>(null);
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!field.current) return;
    const observer = new ResizeObserver(([place]) => {
      if (place) setWidth(place.contentRect.width);
    });
    observer.observe(field.current);
    return () => observer.disconnect();
  }, []);
  const widthOf = field.current ? textMeasure(field.current) : () => width;
  const address = written ?? shownAddress(page.url, (site) => widthOf(`…${site}`) < width);
  useEffect(() => {
    // After opening an empty browser by hand, the person types an address next. The agent can open the panel too,
    // which must not move the keyboard.
    const isOpenedByHand = document.activeElement?.matches(OPENERS);
    if (page !== EMPTY_BROWSER_STATE && page.url === "" && isOpenedByHand) field.current?.focus();
  }, [page]);
  return (
    <form
      class="address-bar"
      onSubmit={(event) => {
        event.preventDefault();
        if (address.trim() === "") return;
        open(written === null ? page.url : fullAddress(written));
      }}
    >
      <IconButton icon="left" name={texts.back()} disabled={!page.canGoBack} press={() => api.back()} />
      <IconButton
        icon="right"
        name={texts.forward()}
        disabled={!page.canGoForward}
        press={() => api.forward()}
      />
      {page.loading ? (
        <IconButton icon="cross" name={texts.stop()} press={() => api.stop()} />
      ) : (
        <IconButton icon="reload" name={texts.reload()} disabled={!page.url} press={() => api.reload()} />
      )}
      <input
        class="address"
        ref={field}
        aria-label={texts.address()}
        title={page.url}
        placeholder={texts.writeAddress()}
        spellcheck={false}
        value={address}
        onInput={(event) => write(event.currentTarget.value)}
        onMouseDown={(event) => {
          // A click would remove the selection, and typing would then insert into the old address instead of
          // replacing it.
          if (document.activeElement === event.currentTarget) return;
          event.preventDefault();
          event.currentTarget.focus();
        }}
        onFocus={({ currentTarget }) => {
          write(page.url);
          currentTarget.value = page.url;
          currentTarget.select();
        }}
        onBlur={() => write(null)}
      />
      <IconButton
        icon="out"
        name={texts.openOutside(outside.name)}
        disabled={!page.url || page.error?.code === "invalid-url"}
        press={() => void api.openExternal()}
      />
      <IconButton icon="more" name={texts.more()} pressed={hasOptions} press={toggleOptions} />
    </form>
  );
}

interface HolderProps {
  automation: BrowserAutomationState;
  isAtWork: boolean;
  control: Control;
}

/**
 * Shows who controls the page, with the button that changes it. It stays while the agent may use the page, since a
 * change of the page's size would disturb the agent.
 */
function Holder({ automation, isAtWork, control }: HolderProps) {
  const { sessionId, paused, activity } = automation;
  const uses = isAtWork || activity !== null;
  const stateDuring = (action: string | null) =>
    paused ? texts.inControl() : uses ? texts.agentUses(action) : texts.agentMay();
  useAnnounced(sessionId === null ? "" : stateDuring(null));
  if (sessionId === null) return null;
  const state = stateDuring(activity);
  return (
    <div class="holder">
      <Mark state={paused ? "waits" : uses ? "runs" : "idle"} />
      <p class="cut" title={state}>
        {state}
      </p>
      <button
        type="button"
        class="button quiet"
        onClick={() => control({ command: paused ? "resume" : "take_control", sessionId })}
      >
        {paused ? texts.giveBack() : texts.takeOver()}
      </button>
    </div>
  );
}

interface ProblemProps {
  page: BrowserState;
  /** The session's folder, which may be on another machine. */
  folder: string;
  retry: () => void;
}

function Problem({ page: { error, url }, folder, retry }: ProblemProps) {
  if (!error) return null;
  const isMisled = error.code === "load-failed" && isElsewhere(folder) && safeLocalPreviewUrl(url) !== null;
  return (
    <div class="empty" role="alert">
      <b>{texts.problem(error)}</b>
      <p>{isMisled ? texts.otherMachine(folderName(folder)) : texts.problemDetail(error)}</p>
      {error.code !== "invalid-url" && (
        <button type="button" class="button quiet" onClick={retry}>
          {texts.again()}
        </button>
      )}
    </div>
  );
}
