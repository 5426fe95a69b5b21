/*
 * Builds a host's connectors for a test, with a temporary store root, a practice server, a log
 * kept in memory and a function that plays the browser. A test sends requests through ask, which
 * uses the same handlers as the connector subsystem, and reads the outcome from the status
 * snapshot. Language, log sink, host environment and stubbed variables belong to the whole
 * process, so close has to run before another instance opens.
 */
import { expect, vi } from "vitest";
import {
  type ConnectorServer,
  startConnectorServer,
} from "../../../stand-ins/connectors/connector-server.ts";
import type { McpServerDraft, McpServerInfo } from "../../shared/connectors/connector-records.ts";
import type { ConnectorMethods } from "../../shared/connectors/connector-requests.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { setHostEnvironment } from "../environment/environment.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { Connectors } from "./connectors.ts";
import { configurationRequests } from "./requests/configuration-requests.ts";
import { signInRequests } from "./requests/sign-in-requests.ts";
import type { PluginServer } from "./servers/managed-servers.ts";

/** The connectors of one host with a state of their own, and the practice connector beside them. */
export class TestConnectors {
  readonly root = temporaryFolder();
  readonly connectors: Connectors;
  readonly server: ConnectorServer;
  readonly logged: string[] = [];
  plugins: PluginServer[] = [];
  /** What the person does with the page that the browser shows. */
  browser: (url: string) => unknown = (url) => fetch(`${url}&decision=allow`);

  static async open(): Promise<TestConnectors> {
    return new TestConnectors(await startConnectorServer());
  }

  private constructor(server: ConnectorServer) {
    this.server = server;
    // Has to come before the connectors are built: LateConnectors reads its stored file while it
    // is being constructed.
    vi.stubEnv("VORQ_STORE_ROOT", this.root);
    setLanguage("en");
    setLogSink((_, ...parts) => void this.logged.push(parts.join(" ")));
    setHostEnvironment({
      mcpApps: true,
      openExternal: async (url) => {
        // Not awaited, because the sign-in takes the callback in the background after openExternal
        // has answered.
        void this.browser(url);
        return true;
      },
    });
    // The array is read anew at each call, so a test may replace plugins after opening.
    this.connectors = new Connectors({ pluginServers: () => this.plugins });
  }

  async ask<M extends Extract<keyof ConnectorMethods, `mcp/${string}`>>(
    method: M,
    params: Record<string, unknown> = {},
  ): Promise<ConnectorMethods[M]["answer"]> {
    const requests = { ...configurationRequests(this.connectors), ...signInRequests(this.connectors) };
    // A method without a handler answers undefined here instead of throwing.
    return (await requests[method]?.(params, this, params)) as never;
  }

  save(server: McpServerDraft) {
    return this.ask("mcp/save", { server });
  }

  info(name: string): McpServerInfo | undefined {
    return this.connectors.status.snapshot().servers.find((server) => server.name === name);
  }

  /** Waits until the settings say this of a server. */
  async until(name: string, expected: Partial<McpServerInfo>): Promise<void> {
    // The snapshot is taken again every 5 ms, and the last mismatch is thrown after 5 seconds.
    await vi.waitFor(() => expect(this.info(name)).toMatchObject(expected), { timeout: 5000, interval: 5 });
  }

  close(): void {
    this.connectors.dispose();
    this.server.close();
    setHostEnvironment({});
    setLogSink();
    setLanguage("pt-BR");
    vi.unstubAllEnvs();
  }
}
