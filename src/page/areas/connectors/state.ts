import { type Signal, signal } from "@preact/signals";
import type { McpCatalogEntry } from "../../../shared/connectors/catalogue.ts";
import type {
  McpServerDraft,
  McpServerInfo,
  McpSettingsSnapshot,
} from "../../../shared/connectors/connector-records.ts";
import type { Host } from "../../host/bridge.ts";
import { onePer } from "../../store/one-per.ts";

/** A sign-in that was started in the browser. */
export interface BrowserVisit {
  url: string;
  opened: boolean;
  since: number;
}

/** The connectors as the host last reported them, shared by all places that show them. */
interface ConnectorList {
  readonly settings: Signal<McpSettingsSnapshot | null>;
  /** Values that a service of the catalogue accepts, such as a token instead of a sign-in. */
  variablesOf(catalogId: string | undefined): NonNullable<McpCatalogEntry["variables"]>;
  /** By server name. */
  readonly visits: Signal<ReadonlyMap<string, BrowserVisit>>;
  read(): Promise<void>;
  save(server: McpServerDraft): Promise<void>;
  /**
   * Starts a sign-in; the server's state shows the result, also a failure. `reopen` shows the page of a running
   * sign-in again.
   */
  signIn(name: string, reopen?: boolean): Promise<void>;
}

export const connectorList = onePer(createList);

function createList(host: Host): ConnectorList {
  const settings = signal<McpSettingsSnapshot | null>(null);
  const visits = signal<ReadonlyMap<string, BrowserVisit>>(new Map());
  host.onPush((push) => {
    if (push.kind === "mcp-changed") settings.value = push.settings;
  });
  return {
    settings,
    visits,
    variablesOf: (catalogId) => settings.value?.catalog.find(({ id }) => id === catalogId)?.variables ?? [],
    async read() {
      settings.value = await host.request("mcp/list");
    },
    async save(server) {
      settings.value = await host.request("mcp/save", { server });
    },
    async signIn(name, reopen = false) {
      const started = await host.request("mcp/login", { name, reopen }).catch(() => undefined);
      if (!started) return;
      const { authorizationUrl: url, opened } = started;
      const since = (reopen && visits.peek().get(name)?.since) || Date.now();
      visits.value = new Map(visits.peek()).set(name, { url, opened, since });
    },
  };
}

/** The variables that the person still has to fill in. The project's folder is set by each session. */
export const missingValues = ({ missingVariables }: McpServerInfo) =>
  missingVariables.filter((name) => name !== "CLAUDE_PROJECT_DIR");

/** What the person has to do before a connector works; the page offers one action for each. */
export type Need = "off" | "browser" | "values" | "account" | "attention" | "nothing";

export function needOf(server: McpServerInfo): Need {
  const { enabled, authState, authError } = server;
  if (authState === "pending") return "browser";
  if (!enabled) return "off";
  if (missingValues(server).length > 0) return "values";
  if (authError !== undefined) return "attention";
  return authState === "needs-login" ? "account" : "nothing";
}
