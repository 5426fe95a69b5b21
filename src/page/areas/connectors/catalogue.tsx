/*
 * Draws the catalogue of services by category and adds one as a connector when its button is
 * pressed. `Catalogue` works out from the stored servers which entries are added already and which
 * name each new connector can take, and hands both to an `Offer`. An offer saves at once, or first
 * opens `Values` when the service has variables to fill in. Both ways end in the same `add`, which
 * saves, leaves the page with `done` and then starts the sign-in if the service needs one.
 */
import { useEffect, useId, useRef, useState } from "preact/hooks";
import type { McpCatalogEntry } from "../../../shared/connectors/catalogue.ts";
import type { McpSettingsSnapshot } from "../../../shared/connectors/connector-records.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { ValueInput } from "../../ui/forms/field.tsx";
import { Linked } from "../../ui/forms/linked.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { connectorList } from "./state.ts";
import { texts } from "./texts.ts";

interface CatalogueProps {
  settings: McpSettingsSnapshot;
  done: () => void;
  byHand: () => void;
  paste: () => void;
}

/** The services that can be added with a click, and the two other ways to add a connector. */
export function Catalogue({ settings: { catalog, servers }, done, byHand, paste }: CatalogueProps) {
  // A set keeps the order of insertion, so the categories appear in the order in which the
  // catalogue first mentions them.
  const categories = [...new Set(catalog.map(({ category }) => category))];
  // Compared by the catalogue's id and not by name, so an entry counts as added even when its
  // connector got another name. Connectors of another origin give an empty list, which `flatMap`
  // drops.
  const added = new Set(servers.flatMap(({ origin }) => (origin.kind === "catalog" ? origin.catalogId : [])));
  const taken = new Set(servers.map(({ name }) => name));
  return (
    <>
      <PageTop title={texts.add()} up={{ title: texts.title(), go: done }}>
        <button type="button" class="button quiet" onClick={byHand}>
          {texts.byHand()}
        </button>
        <button type="button" class="button quiet" onClick={paste}>
          {texts.paste()}
        </button>
      </PageTop>
      <dl class="catalogue">
        {categories.map((category) => (
          <div key={category}>
            <dt>{category}</dt>
            <dd>
              <ul>
                {catalog
                  .filter((entry) => entry.category === category)
                  .map((entry) => (
                    <Offer
                      key={entry.id}
                      entry={entry}
                      name={freeName(entry.id, taken)}
                      isAdded={added.has(entry.id)}
                      done={done}
                    />
                  ))}
              </ul>
            </dd>
          </div>
        ))}
      </dl>
    </>
  );
}

/**
 * A free name for the connector, since the person may have used the service's name for another one. Only a letter can
 * distinguish them: names of tools lose their digits.
 */
function freeName(wanted: string, taken: ReadonlySet<string>): string {
  // Starts at "b", since the plain name stands for the first one. If "notes" is taken the result
  // is "notes-b", and if that is taken too, "notes-c".
  const others = [..."bcdefghijklmnopqrstuvwxyz"].map((letter) => `${wanted}-${letter}`);
  return [wanted, ...others].find((name) => !taken.has(name)) ?? wanted;
}

interface OfferProps {
  entry: McpCatalogEntry;
  /**
   * The name to save under, already made free by `freeName`; it can differ from the entry's id.
   * The service's own name is what the person sees.
   */
  name: string;
  isAdded: boolean;
  done: () => void;
}

/**
 * Shows one service with its button and, while `isAsking`, the form for its values. A failed save
 * leaves the offer in place with the message below it.
 */
function Offer({ entry, name, isAdded, done }: OfferProps) {
  const { host } = useWorkbench();
  const list = connectorList(host);
  const { run, problem, isBusy } = useAction();
  const [isAsking, setAsking] = useState(false);
  const { id: catalogId, transport, auth, variables = [] } = entry;
  const add = async (values: Record<string, string>) => {
    // One filled field is enough to count as a token. For a service that takes either, this
    // decides between the two: with a value there is no sign-in, with all fields empty there is
    // one.
    const hasToken = Object.values(values).some((value) => value !== "");
    const isSaved = await run(() => list.save({ name, transport, catalogId, variables: values }));
    if (!isSaved) return;
    // Comes before the sign-in, so the person is back out of the catalogue without waiting for it
    // to end. The sign-in uses `name`, which the save above must have stored first.
    done();
    if (auth === "oauth" || (auth === "oauth-or-headers" && !hasToken)) {
      await list.signIn(name);
    }
  };
  // The order of the cases matters: an entry that was added shows that, even if its form was still
  // open.
  const button = () => {
    if (isAdded) return <span class="button">{texts.added()}</span>;
    if (isAsking) {
      return (
        <button type="button" class="button" onClick={() => setAsking(false)}>
          {texts.cancel()}
        </button>
      );
    }
    // Without variables a click saves right away with no values; otherwise it only opens the form,
    // whose submit calls `add`.
    return (
      <button
        type="button"
        class="button quiet"
        aria-label={`${texts.addNow()} ${entry.name}`}
        disabled={isBusy}
        onClick={() => (variables.length > 0 ? setAsking(true) : void add({}))}
      >
        {texts.addNow()}
      </button>
    );
  };
  return (
    <li>
      <div class="catalogue-entry">
        <b>{entry.name}</b>
        {button()}
        <small>{entry.description}</small>
      </div>
      {isAsking && <Values variables={variables} isBusy={isBusy} add={add} />}
      <Failure message={problem} />
    </li>
  );
}

interface ValuesProps {
  variables: NonNullable<McpCatalogEntry["variables"]>;
  isBusy: boolean;
  add: (values: Record<string, string>) => void;
}

/** The values that a service asks for; all may stay empty. */
function Values({ variables, isBusy, add }: ValuesProps) {
  // Several offers can be open at once and ask for variables of the same name. The prefix keeps
  // their ids apart, so that each label leads to its own field.
  const id = useId();
  // Holds only the fields that were typed in. An untouched one is absent, which is why the input
  // falls back to an empty text.
  const [values, setValues] = useState<Record<string, string>>({});
  const form = useRef<HTMLFormElement>(null);
  // Runs once, when the form appears, so the person can type at once after the click that opened
  // it.
  useEffect(() => form.current?.querySelector("input")?.focus(), []);
  return (
    <form ref={form} class="offer-values" {...savedWith(() => add(values), isBusy)}>
      {variables.map(({ name, title, sensitive, hint }) => (
        <div key={name}>
          <label for={`${id}-${name}`}>{title}</label>
          <ValueInput
            id={`${id}-${name}`}
            isSecret={sensitive}
            value={values[name] ?? ""}
            change={(value) => setValues((known) => ({ ...known, [name]: value }))}
          />
          <small>
            <Linked text={hint} />
          </small>
        </div>
      ))}
      <button type="submit" class="button main" disabled={isBusy}>
        {texts.addNow()}
      </button>
    </form>
  );
}
