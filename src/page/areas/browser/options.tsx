import { useEffect, useState } from "preact/hooks";
import type { BrowserHistoryEntry } from "../../../shared/browser/browser-state.ts";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { useEscape } from "../../ui/keyboard/escape.ts";
import { Dialog } from "../../ui/surfaces/dialog.tsx";
import { momentText } from "../../words/times.ts";
import { shownAddress } from "./addresses.ts";
import { SignIns } from "./sign-ins.tsx";
import { texts } from "./texts.ts";

const SHOWN_AT_FIRST = 100;

interface OptionsProps {
  api: BrowserApi;
  /** Whether the visible page is the person's own. */
  mayGive: boolean;
  give: () => void;
  /** Absent when no page is open. */
  closePage: (() => void) | undefined;
  close: () => void;
  open: (address: string) => void;
}

/** The browser's other actions. They take the page's place, since nothing can be drawn over a page. */
export function Options({ api, mayGive, give, closePage, close, open }: OptionsProps) {
  // The other browser's cookies can only be read on macOS.
  const mayBring = useWorkbench().host.bootstrap.platform === "darwin";
  const [inner, show] = useState<"sign-ins" | "clear" | null>(null);
  useEscape(inner === "sign-ins" ? () => show(null) : close);
  if (inner === "sign-ins") return <SignIns api={api} close={() => show(null)} />;
  return (
    <>
      <div class="doings">
        {mayGive && (
          <button type="button" class="button" onClick={give}>
            <Icon name="agent" />
            {texts.giveToAgent()}
          </button>
        )}
        {closePage && (
          <button type="button" class="button" onClick={closePage}>
            <Icon name="cross" />
            {texts.closeTab()}
          </button>
        )}
        {mayBring && (
          <button type="button" class="button" onClick={() => show("sign-ins")}>
            <Icon name="lock" />
            {texts.bringSignIns()}
          </button>
        )}
        <button type="button" class="button" onClick={() => show("clear")}>
          <Icon name="cross" />
          {texts.clearData()}
        </button>
      </div>
      <History api={api} open={open} />
      {inner === "clear" && <ClearDialog api={api} cancel={() => show(null)} cleared={close} />}
    </>
  );
}

function History({ api, open }: Pick<OptionsProps, "api" | "open">) {
  const [visits, setVisits] = useState<BrowserHistoryEntry[] | null>(null);
  const [shown, show] = useState(SHOWN_AT_FIRST);
  const { problem, run } = useAction();
  useEffect(() => {
    void run(async () => setVisits(await api.history()));
  }, [api]);
  const now = minuteClock.value;
  return (
    <div class="visits">
      <h2>{texts.history()}</h2>
      <Failure message={problem} />
      {visits?.length === 0 && <p class="faint">{texts.noHistory()}</p>}
      <ul>
        {visits?.slice(0, shown).map(({ id, title, url, visitedAt }) => (
          <li key={id}>
            <button type="button" class="visit" title={url} onClick={() => open(url)}>
              <span class="cut">
                {title || shownAddress(url)} {title && <span class="faint">{shownAddress(url)}</span>}
              </span>
              <span class="number faint">{momentText(visitedAt, now)}</span>
            </button>
            <IconButton
              icon="cross"
              name={texts.removeVisit()}
              press={() =>
                run(async () => {
                  await api.removeHistory(id);
                  setVisits(visits.filter((visit) => visit.id !== id));
                })
              }
            />
          </li>
        ))}
      </ul>
      {(visits?.length ?? 0) > shown && (
        <button type="button" class="button" onClick={() => show(shown + SHOWN_AT_FIRST)}>
          {texts.older()}
        </button>
      )}
    </div>
  );
}

interface ClearDialogProps {
  api: BrowserApi;
  cancel: () => void;
  cleared: () => void;
}

function ClearDialog({ api, cancel, cleared }: ClearDialogProps) {
  const { isBusy, problem, run } = useAction();
  return (
    <Dialog title={texts.clearQuestion()} close={cancel}>
      <p>{texts.clearDetail()}</p>
      <Failure message={problem} />
      <div class="actions">
        <button type="button" class="button quiet" onClick={cancel}>
          {texts.cancel()}
        </button>
        <button
          type="button"
          class="button main"
          disabled={isBusy}
          onClick={async () => {
            if (await run(() => api.clearData())) cleared();
          }}
        >
          {texts.clear()}
        </button>
      </div>
    </Dialog>
  );
}
