/*
 * Lets tests run the remote code against a practice host without the application's window. A world
 * places the host and bundles the server program, then hands out desktops that connect through the
 * real `connectRemote` and record what their runner reports. Desktops live in the test's own
 * process and share its environment variables, so worlds should not overlap, and each must be
 * closed to take its changes back.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { build } from "esbuild";
import { vi } from "vitest";
import { buildConstants } from "../../../scripts/brand.mjs";
import { PracticeHost } from "../../../stand-ins/remote-host/remote-host.ts";
import type { AgentSink } from "../../host/runners/session-runner.ts";
import { createRegistryStore, type SessionRegistryStore } from "../../host/sessions/registry-store.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { RemoteTarget } from "../../shared/sessions/remote-target.ts";
import { connectRemote } from "./connection/connect.ts";
import { RemoteRunner } from "./sessions/remote-runner.ts";
import { RemoteWorkspaces } from "./workspaces/workspaces.ts";

export const ESTUFA: RemoteTarget = { kind: "ssh", host: "estufa", user: "ana" };

/** A host with a folder, and desktops that reach it as the application does. */
export class RemoteWorld {
  readonly host: PracticeHost;
  readonly #runtime: string;
  /**
   * Holds one closer for each desktop handed out, until `closeDesktops` takes them out.
   */
  readonly #ends: (() => void)[] = [];

  static async make(): Promise<RemoteWorld> {
    const folder = mkdtempSync(join(tmpdir(), "host-"));
    const runtime = join(folder, "server.cjs");
    const [host] = await Promise.all([PracticeHost.place(folder), buildRuntime(runtime)]);
    return new RemoteWorld(host, runtime);
  }

  private constructor(host: PracticeHost, runtime: string) {
    this.host = host;
    this.#runtime = runtime;
    // Connections start from this process, so the host's PATH has to be in place before a desktop
    // connects.
    vi.stubEnv("PATH", host.environment.PATH);
  }

  /** A folder of the host. */
  path(name: string): string {
    return join(this.host.home, name);
  }

  /** A desktop of its own, or `earlier` started once more. */
  desktop(runtime = this.#runtime, earlier?: RemoteDesktop): RemoteDesktop {
    // The earlier desktop is closed before its store is used again, so two never write to the same
    // files. Its closer stays in `#ends`, which means `close` runs on it a second time and must
    // bear that.
    earlier?.close();
    const store = earlier?.store ?? mkdtempSync(join(this.host.folder, "desktop-"));
    const desktop = new RemoteDesktop(store, { runtime, pins: this.host.environment.VORQ_REMOTE_PINS });
    this.#ends.push(() => desktop.close());
    return desktop;
  }

  /** Another build of the program, as after an update. */
  async otherBuild(): Promise<string> {
    // A file name of its own leaves the first bundle intact, so both builds can be used in one
    // test.
    const runtime = join(this.host.folder, "server-next.cjs");
    await buildRuntime(runtime, "0.2.0");
    return runtime;
  }

  /** Whenever the host's connections break, all open desktops come back to it, and each has it start programs. */
  closeDesktops(): void {
    // `splice` empties the list while handing it over, so a later `close` does not end the same
    // desktops again.
    for (const end of this.#ends.splice(0)) end();
  }

  async close(): Promise<void> {
    this.closeDesktops();
    await this.host.close();
    vi.unstubAllEnvs();
  }
}

/** One desktop's end of it, with all that its pages would hear. */
export class RemoteDesktop {
  readonly store: string;
  readonly workspaces: RemoteWorkspaces;
  readonly harness: RemoteRunner;
  readonly registry: SessionRegistryStore;
  readonly heard: { key: string; event: AgentEvent }[] = [];
  readonly adopted: { draftId: string; sessionId: string }[] = [];
  readonly moved: { from: string; to: string }[] = [];

  constructor(store: string, source: { runtime: string; pins: string }) {
    this.store = store;
    // Set before the parts below are made. The variable belongs to the whole process, so the
    // desktop made last decides its value.
    vi.stubEnv("VORQ_STORE_ROOT", store);
    this.workspaces = new RemoteWorkspaces({
      connect: (workspace, options) => connectRemote(workspace, { ...options, source }),
      file: join(store, "remote-workspaces.json"),
      reconnectDelays: [100, 200],
    });
    // Both kinds of event go into one list, which keeps the order in which they arrived.
    const hear = (key: string, event: AgentEvent) => void this.heard.push({ key, event });
    const sink: AgentSink = {
      event: (key, event) => hear(key, event) as undefined,
      sessionEvent: (key, event) => hear(key, event) as undefined,
      adopted: (draftId, sessionId) => void this.adopted.push({ draftId, sessionId }),
      moved: (from, to) => void this.moved.push({ from, to }),
      sessionsChanged: () => {},
    };
    this.registry = createRegistryStore({ file: join(store, "sessions.json") });
    this.harness = new RemoteRunner(sink, {
      ...{ workspaces: this.workspaces, registry: this.registry, lookEveryMs: 500 },
    });
  }

  /** Waits for an event of this kind that comes after the first `from`. */
  async hears<Type extends AgentEvent["type"]>(type: Type, from = 0) {
    // Resolves with the first match, at once if it was already heard, and rejects after 15
    // seconds. To wait for something new, pass the length of `heard` from before the action: with
    // `from` 3, entries 0 to 2 are ignored.
    return vi.waitUntil(
      () =>
        this.heard.slice(from).find(({ event }) => event.type === type)?.event as Extract<
          AgentEvent,
          { type: Type }
        >,
      { timeout: 15_000, interval: 20 },
    );
  }

  close(): void {
    // The runner works over the workspaces, so it goes first.
    this.harness.dispose();
    this.workspaces.dispose();
  }
}

async function buildRuntime(outfile: string, version?: string): Promise<void> {
  // The entry point is resolved against the working directory, so tests must run from the
  // project's root. A given version is spread last and replaces the one from `buildConstants`. It
  // is passed through `JSON.stringify` because esbuild inserts `define` values as code: 0.2.0 has
  // to arrive with its quotes.
  await build({
    entryPoints: [resolve("src/remote-runtime/main.ts")],
    outfile,
    bundle: true,
    minify: true,
    platform: "node",
    format: "cjs",
    define: { ...buildConstants(), ...(version && { __VERSION__: JSON.stringify(version) }) },
    logLevel: "warning",
  });
}
