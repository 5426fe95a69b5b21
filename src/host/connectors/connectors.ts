/*
 * Joins the parts that connectors consist of and gives the rest of the host one object to hold.
 * The status is the shared centre: tokens and sign-ins report to it, and it asks the sign-ins and
 * the proxy whether they are active. The proxy gets its tokens from AccessTokens. The start of a
 * child goes through spawn, and restrict then narrows a configuration file to an allowlist.
 */
import type { McpSettingsSnapshot } from "../../shared/connectors/connector-records.ts";
import type { RestrictConnectors } from "../engine/state/engine.ts";
import type { SpawnConnectors } from "../harness/child/preparation/prepare-spawn.ts";
import { AppSandbox } from "./apps/app-sandbox.ts";
import { renderChildMcpConfig, serverNeedsProxy } from "./child-config.ts";
import { ConnectorStatus } from "./connector-status.ts";
import { LateConnectors } from "./late-connectors.ts";
import { AccessTokens } from "./oauth/access-tokens.ts";
import { SignIns } from "./oauth/sign-ins.ts";
import { restrictMcpConfiguration } from "./policy/policy-server.ts";
import { ConnectorProxy } from "./proxy/connector-proxy.ts";
import type { ListPluginServers } from "./servers/managed-servers.ts";

interface ConnectorSources {
  /** Absent where there are no plugins. */
  pluginServers?: ListPluginServers;
  /** Told after every change that the settings show. */
  changed?(settings: McpSettingsSnapshot): void;
}

/** The connectors that the person has set up: their servers, the sign-ins, and the agent's way to them. */
export class Connectors {
  readonly status: ConnectorStatus;
  readonly tokens: AccessTokens;
  readonly signIns: SignIns;
  readonly #proxy: ConnectorProxy;
  readonly #sandbox = new AppSandbox();
  /**
   * One set for the life of this object, so a connector that was late in one turn is still known
   * as late in the next.
   */
  readonly #late = new LateConnectors();

  constructor({ pluginServers = () => [], changed = () => undefined }: ConnectorSources = {}) {
    // These callbacks reach signIns and the proxy, which are assigned further down because they
    // need the status or the tokens first. They must stay functions and must not be called before
    // the constructor is through.
    this.status = new ConnectorStatus({
      pluginServers,
      isSigningIn: (name) => this.signIns.isActive(name),
      isProxyActive: () => this.#proxy.active,
      changed,
    });
    this.tokens = new AccessTokens(this.status);
    this.signIns = new SignIns(this.status);
    this.#proxy = new ConnectorProxy(this.tokens);
  }

  /** What the start of a child uses of the connectors. */
  readonly spawn: SpawnConnectors = {
    managedMcpServers: () => this.status.servers(),
    // A disabled server doesn't count: if the one server that needs the proxy is switched off, no
    // proxy is required.
    mcpProxyRequired: (_, servers) => servers.some((server) => server.enabled && serverNeedsProxy(server)),
    ensureMcpProxy: () => this.#proxy.ensure(),
    // Routes are registered with the proxy of this object, whatever the options carry, since
    // registerRoute comes after the spread.
    renderChildMcpConfig: (_, options) =>
      renderChildMcpConfig({ ...options, registerRoute: (route) => this.#proxy.register(route) }),
  };

  /**
   * The sandbox is handed over just when apps are wanted, and the reserved names are read afresh
   * at each call, so a server added since then is taken into account.
   */
  readonly restrict: RestrictConnectors = (file, allowlist, cwd, signal, { apps }) =>
    restrictMcpConfiguration(file, {
      ...{ allowlist, cwd, signal, late: this.#late },
      sandbox: apps ? this.#sandbox : undefined,
      isOthers: this.status.reservedNames(),
    });

  names(): string[] {
    return this.status.names();
  }

  toolNames(): string[] {
    return this.status.toolNames();
  }

  toolsWithViews(): ReadonlySet<string> {
    return this.status.toolsWithViews();
  }

  /** Whether a frame of the workbench may show this address. */
  servesFrame(address: string): boolean {
    return this.#sandbox.serves(address);
  }

  /**
   * The late connectors need no step here, as they write their file at each change.
   */
  dispose(): void {
    this.status.dispose();
    this.signIns.dispose();
    this.#proxy.dispose();
    this.#sandbox.dispose();
  }
}
