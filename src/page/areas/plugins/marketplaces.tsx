/*
 * Shows the plugin marketplaces, with buttons to add, remove and update them. The section itself
 * handles the update of all and the opening of the add form; the form and each row have their own
 * action state, so their errors and busy marks stay separate. Answers from the host are not stored
 * here: the rows change when new marketplaces arrive as a prop. An empty installLocation means
 * that a marketplace is listed but not yet added.
 */
import { useId, useLayoutEffect, useRef, useState } from "preact/hooks";
import type { MarketplaceInfo } from "../../../shared/plugins/plugin-settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { dayTimeText } from "../../words/times.ts";
import { texts } from "./texts.ts";

export function Marketplaces({ marketplaces }: { marketplaces: readonly MarketplaceInfo[] }) {
  const { host } = useWorkbench();
  // This busy state covers only the update of all marketplaces; rows and the add form stay usable
  // meanwhile.
  const { run, problem, isBusy } = useAction();
  const [isAdding, setAdding] = useState(false);
  const adding = useRef<HTMLButtonElement>(null);
  // As long as no marketplace has been added there is nothing to update, so the update button is
  // left out.
  const hasAny = marketplaces.some(({ installLocation }) => installLocation !== "");
  return (
    <>
      <h2 class="heading-actions">
        {texts.marketplaces()}
        <span class="grow" />
        {hasAny && (
          <button
            type="button"
            class="button"
            disabled={isBusy}
            onClick={() => run(() => host.request("plugins/marketplace/update", {}))}
          >
            {isBusy && <Mark state="runs" />}
            {texts.updateAll()}
          </button>
        )}
        <button
          type="button"
          ref={adding}
          class="button"
          aria-expanded={isAdding}
          onClick={() => setAdding(!isAdding)}
        >
          <Icon name="plus" />
          {texts.add()}
        </button>
      </h2>
      <Failure message={problem} />
      {isAdding && (
        <AddForm
          close={() => {
            // Otherwise the focus would move to the next button, which removes something.
            adding.current?.focus();
            setAdding(false);
          }}
        />
      )}
      <ul>
        {marketplaces.map((marketplace) => (
          <MarketplaceRow key={marketplace.name} marketplace={marketplace} />
        ))}
      </ul>
    </>
  );
}

/**
 * The address goes to the host as typed, and the host decides whether it is valid. The form closes
 * only when run reports success, so a refused address stays in the input to be corrected.
 * Cancelling and succeeding use the same close, so both hand the focus back to the button that
 * opened the form.
 */
function AddForm({ close }: { close: () => void }) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const [source, setSource] = useState("");
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  // The form is mounted anew on each opening, so the input gets the focus each time and not just
  // once per page.
  useLayoutEffect(() => field.current?.focus(), []);
  const add = async () => {
    if (await run(() => host.request("plugins/marketplace/add", { source }))) close();
  };
  return (
    <form {...savedWith(add, isBusy)}>
      <div class="field">
        <span id={id}>{texts.address()}</span>
        <input
          class="text-field"
          aria-labelledby={id}
          autocomplete="off"
          spellcheck={false}
          ref={field}
          value={source}
          onInput={(event) => setSource(event.currentTarget.value)}
        />
        <small>{texts.addressHelp()}</small>
      </div>
      <Failure message={problem} />
      <div class="actions">
        <button type="button" class="button quiet" onClick={close}>
          {texts.cancel()}
        </button>
        <button type="submit" class="button main" disabled={isBusy}>
          {isBusy && <Mark state="runs" />}
          {texts.add()}
        </button>
      </div>
    </form>
  );
}

/**
 * A marketplace that has been added offers removal, and one that has not offers to be added from
 * its own source. Removal is requested only from the question's act, so the button in the row
 * merely opens the question.
 */
function MarketplaceRow({ marketplace }: { marketplace: MarketplaceInfo }) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const [isAsking, setAsking] = useState(false);
  const { name, source, installLocation, lastUpdated, pluginCount, error } = marketplace;
  const isRegistered = installLocation !== "";
  // An empty lastUpdated stops the expression before Date.parse, which would give NaN. The empty
  // result is then dropped when the state text is joined.
  const read = lastUpdated && texts.readAt(dayTimeText(Date.parse(lastUpdated), Date.now()));
  // An error takes the place of the whole summary, and only null or undefined lets the summary
  // through. With 18 plugins, a source and no reading time, the text has two parts with one dot
  // between them. A marketplace that has not been added shows the official text instead.
  const state = isRegistered
    ? (error ?? [texts.plugins(pluginCount), source, read].filter(Boolean).join(" · "))
    : texts.official();
  return (
    <>
      <TaskRow name={name} state={state} {...(error && { mark: "failed" as const })}>
        {isRegistered ? (
          <button type="button" class="button" disabled={isBusy} onClick={() => setAsking(true)}>
            {texts.remove()}
          </button>
        ) : (
          <button
            type="button"
            class="button quiet"
            disabled={isBusy}
            onClick={() => run(() => host.request("plugins/marketplace/add", { source }))}
          >
            {isBusy && <Mark state="runs" />}
            {texts.add()}
          </button>
        )}
      </TaskRow>
      <Failure message={problem} />
      {isAsking && (
        <Question
          title={texts.removeTitle(name)}
          yes={texts.removeNow()}
          act={() => run(() => host.request("plugins/marketplace/remove", { name }))}
          close={() => setAsking(false)}
        >
          <p>{texts.removeDetail()}</p>
        </Question>
      )}
    </>
  );
}
