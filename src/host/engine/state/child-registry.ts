import type { JsonRecord } from "../../../shared/text/json-values.ts";
import type { McpApps } from "../../connectors/apps/app-registry.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { ProjectMemorySnapshot } from "../../memory/memory-store.ts";
import type { HostToolDefinition, HostToolResult } from "../../tools/host-tool-definition.ts";
import type { LiveSession } from "./sessions/live-session.ts";

/** A running child and what it was started with. */
export interface ChildRecord {
  readonly child: HarnessChild;
  readonly prepared: HarnessSpawn;
  readonly memory: ProjectMemorySnapshot | null;
  /** Its connectors, when it has any. */
  readonly connectors: ChildConnectors | undefined;
  /** Why its connectors are missing. */
  readonly connectorsFailure: string | undefined;
  /** Passes the frames kept so far, and all later ones, to a session. Removed once that is done. */
  link?: ((session: LiveSession) => void) | undefined;
  /** The definitions of the host's tools that the child has, as JSON. */
  hostTools: string;
  /** Set when the child gets tools before its first turn; settles when it has them, and never fails. */
  offeredAhead?: Promise<void>;
  /** Whether the models or connectors have changed since the child was started. */
  isOutdated(): boolean;
}

/** The connector tools that a child may use, and their life. */
export interface ChildConnectors {
  /** Grows when a connector that starts slowly is ready. */
  readonly tools: readonly HostToolDefinition[];
  /** The first call starts the connectors; settles when a turn need not wait for them any longer. */
  ready?(): Promise<unknown>;
  /** The connectors that are missing, and why. */
  readonly failure?: string | undefined;
  /** The connector that a tool belongs to. Several may have names that look alike in the tool's name. */
  serverOf?(toolName: string): string | undefined;
  /** Calls a tool and answers the server's result. */
  execute(toolName: string, args: JsonRecord, signal: AbortSignal): Promise<JsonRecord>;
  /** The result without the parts that are meant for an app alone. */
  forModel(result: JsonRecord): HostToolResult;
  /** Absent where connectors bring no apps. */
  readonly apps?:
    | Pick<McpApps, "createAppInstance" | "readAppResource" | "callAppTool" | "disposeAppInstance">
    | undefined;
  /** Ends its servers and app views. */
  dispose(): void;
  /** Releases the app instances of a session that takes another id. */
  releaseApps?(sessionId: string): void;
}

/**
 * Every child from the moment it starts until it has exited, so that a shutdown reaches them all: those that start
 * through their abort controllers, the others through their records.
 */
export class ChildRegistry {
  readonly #startups = new Set<AbortController>();
  readonly #records = new Map<HarnessChild, ChildRecord>();
  #configurations = 0;

  /**
   * Answers a function that tells whether the configuration has changed since this call. `read` answers the present
   * one, which another program may have changed, or undefined when it can't be read now.
   */
  noteConfiguration(read: () => string | undefined): () => boolean {
    const noted = this.#configurations;
    const before = read();
    return () => this.#configurations !== noted || (read() ?? before) !== before;
  }

  configurationChanged(): void {
    this.#configurations += 1;
  }

  starting(startup: AbortController): void {
    this.#startups.add(startup);
  }

  started(startup: AbortController): void {
    this.#startups.delete(startup);
  }

  add(record: ChildRecord): void {
    this.#records.set(record.child, record);
  }

  of(child: HarnessChild): ChildRecord | undefined {
    return this.#records.get(child);
  }

  /** Removes an exited child; undefined when that has been done before. */
  drop(child: HarnessChild): ChildRecord | undefined {
    const record = this.#records.get(child);
    this.#records.delete(child);
    return record;
  }

  abortStartups(): void {
    for (const startup of this.#startups) startup.abort();
    this.#startups.clear();
  }

  all(): HarnessChild[] {
    return [...this.#records.keys()];
  }
}
