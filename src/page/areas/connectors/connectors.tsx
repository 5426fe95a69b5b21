/*
 * Shows the connectors and moves between list, catalogue, pasting and form by one piece of local
 * state. The settings come from the signal that connectorList holds for the host, so a save made
 * on one of these pages reaches the list without another read. The list leads to the catalogue or
 * to the form of an existing server, and the catalogue leads on to an empty form or to pasting.
 * Finishing any of them returns to the list.
 */
import { useEffect, useState } from "preact/hooks";
import type { McpServerInfo } from "../../../shared/connectors/connector-records.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Catalogue } from "./catalogue.tsx";
import { ConnectorForm } from "./connector-form.tsx";
import { ConnectorRow } from "./connector-row.tsx";
import { PasteDefinition } from "./paste-definition.tsx";
import { connectorList } from "./state.ts";
import { texts } from "./texts.ts";
import "./connectors.css";

/**
 * A form without a server is for a new connector.
 */
type Page = { kind: "list" | "catalogue" | "paste" } | { kind: "form"; server?: McpServerInfo };

/** The person's connectors, those that can be added, and what is still missing. */
export default function Connectors() {
  const { host } = useWorkbench();
  const list = connectorList(host);
  const { run, problem } = useAction();
  const [page, setPage] = useState<Page>({ kind: "list" });
  const toList = () => setPage({ kind: "list" });
  const toCatalogue = () => setPage({ kind: "catalogue" });
  const read = () => run(list.read);
  // Reads once when the page appears. The void keeps the promise from being returned to useEffect,
  // which expects a cleanup function or nothing.
  useEffect(() => void read(), []);

  // Null until the first answer arrives: the page then stays empty, or offers another try if the
  // request itself failed.
  const settings = list.settings.value;
  if (!settings) return problem ? <Unreadable message={problem} retry={read} /> : null;
  switch (page.kind) {
    case "catalogue":
      return (
        <Catalogue
          settings={settings}
          done={toList}
          byHand={() => setPage({ kind: "form" })}
          paste={() => setPage({ kind: "paste" })}
        />
      );
    case "paste":
      return <PasteDefinition settings={settings} back={toCatalogue} done={toList} />;
    case "form":
      // Going back leads to where the form was opened: the list for an existing server, the
      // catalogue for a new one.
      return <ConnectorForm server={page.server} back={page.server ? toList : toCatalogue} done={toList} />;
    case "list":
      // Here the request succeeded, but the host reports an error along with the settings. Only
      // the list gives way to it.
      if (settings.error) return <Unreadable message={settings.error} retry={read} />;
      return (
        <List
          servers={settings.servers}
          add={toCatalogue}
          configure={(server) => setPage({ kind: "form", server })}
        />
      );
  }
}

function Unreadable({ message, retry }: { message: string; retry: () => void }) {
  return (
    <>
      <PageTop title={texts.title()} />
      <Failure message={message} />
      <div class="actions retry">
        <button type="button" class="button quiet" onClick={retry}>
          {texts.tryAgain()}
        </button>
      </div>
    </>
  );
}

interface ListProps {
  servers: readonly McpServerInfo[];
  add: () => void;
  configure: (server: McpServerInfo) => void;
}

function List({ servers, add, configure }: ListProps) {
  const isFromPlugin = ({ origin }: McpServerInfo) => origin.kind === "plugin";
  const row = (server: McpServerInfo) => (
    <ConnectorRow key={server.name} server={server} configure={() => configure(server)} />
  );
  const own = servers.filter((server) => !isFromPlugin(server));
  const plugins = servers.filter(isFromPlugin);
  return (
    <>
      <PageTop title={texts.title()}>
        <button type="button" class="button main" onClick={add}>
          <Icon name="plus" />
          {texts.add()}
        </button>
      </PageTop>
      <p class="dim lead">{texts.lead()}</p>
      {own.length > 0 ? <ul>{own.map(row)}</ul> : <p class="dim">{texts.none()}</p>}
      {plugins.length > 0 && (
        <>
          <h2>{texts.fromPlugins()}</h2>
          <ul>{plugins.map(row)}</ul>
        </>
      )}
    </>
  );
}
