/*
 * Lists the marketplace plugins that can still be installed and installs the chosen one. The
 * search text narrows the list on each render, without asking the host. Each offer runs its own
 * plugins/install request with its own busy and error state, so a failure shows below the offer it
 * belongs to. After a success, the id from the answer goes to the installed callback.
 */
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import type { PluginInfo } from "../../../shared/plugins/plugin-settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { plain, searchFor } from "../../text/plain.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { texts } from "./texts.ts";

interface InstallProps {
  /**
   * May hold plugins of every kind; InstallPage picks out the ones that can be installed.
   */
  offers: readonly PluginInfo[];
  /** Called with the new plugin's id. */
  installed: (id: string) => void;
  close: () => void;
}

export function InstallPage({ offers, installed, close }: InstallProps) {
  const [search, setSearch] = useState("");
  // The install path decides here, not the installed flag: an entry that has a path is left out
  // even if it counts as not installed.
  const all = offers.filter(({ source, installPath }) => source === "marketplace" && !installPath);
  const fits = searchFor(search);
  // The empty defaults matter because the template would otherwise put the word "undefined" into
  // the searched text.
  const found = all.filter(({ name, description, category = "", marketplace = "" }) =>
    fits(plain(`${name} ${description} ${category} ${marketplace}`)),
  );
  const field = useRef<HTMLInputElement>(null);
  // Runs once, after the first render. Without offers there is no input, so the ref is null and
  // the call is skipped.
  useLayoutEffect(() => field.current?.focus(), []);
  return (
    <>
      <PageTop title={texts.install()} up={{ title: texts.title(), go: close }} />
      <p class="dim lead">{texts.installIntro()}</p>
      {all.length === 0 ? (
        <p class="faint">{texts.nothingOffered()}</p>
      ) : (
        <label class="find-plugin">
          <Icon name="search" />
          <input
            type="search"
            ref={field}
            aria-label={texts.searchName()}
            placeholder={texts.search(all.length)}
            value={search}
            onInput={(event) => setSearch(event.currentTarget.value)}
          />
        </label>
      )}
      {all.length > 0 && found.length === 0 && <p class="faint">{texts.nothingFound()}</p>}
      <ul class="offers">
        {found.map((plugin) => (
          <Offer key={plugin.id} plugin={plugin} installed={installed} />
        ))}
      </ul>
    </>
  );
}

function Offer({ plugin, installed }: { plugin: PluginInfo; installed: (id: string) => void }) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const { id, name, description, marketplace } = plugin;
  // The callback sits inside run and after the await, so it is reached only when the host has
  // answered. It gets the answer's id, which need not be the offered one.
  const install = () => run(async () => installed((await host.request("plugins/install", { id })).id));
  return (
    <>
      <li>
        <span>
          <b>{name}</b>
          <small>{description}</small>
        </span>
        <span class="faint">{marketplace}</span>
        <button type="button" class={isBusy ? "button" : "button quiet"} disabled={isBusy} onClick={install}>
          {isBusy && <Mark state="runs" />}
          {isBusy ? texts.installing() : texts.installNow()}
        </button>
      </li>
      <Failure message={problem} />
    </>
  );
}
