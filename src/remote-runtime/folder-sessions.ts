import { isAbsolute } from "node:path";
import { isInsideProject } from "../host/files/path-containment.ts";
import type { RemoteSessionSummary } from "../host/remote/protocol/frames.ts";
import { formerIdsOf, type SessionRegistry } from "../host/sessions/registry-entry.ts";
import { readRegistry, storedSessions } from "../host/sessions/registry-store.ts";
import type { JsonRecord } from "../shared/text/json-values.ts";
import { MAX_IDENTITY, requiredText } from "./requests/params.ts";
import type { StartReceipt } from "./turns/start-receipts.ts";

/** The sessions of the attached folder. The list may contain others, which desktops can't see here. */
export class FolderSessions {
  readonly #root: string;
  readonly #registry: () => SessionRegistry;

  constructor(root: string, registry: () => SessionRegistry = readRegistry) {
    this.#root = root;
    this.#registry = registry;
  }

  all(): SessionRegistry {
    return this.#registry();
  }

  /** The session id in a request; throws when the session does not belong to the attached folder. */
  own(params: JsonRecord): string {
    const sessionId = requiredText(params.sessionId, "session identity", MAX_IDENTITY);
    const entry = this.all().get(sessionId);
    const isOwn =
      entry &&
      !entry.subagent &&
      !entry.harness &&
      isAbsolute(entry.cwd) &&
      isInsideProject(entry.cwd, this.#root);
    if (isOwn) return sessionId;
    throw new Error("The session does not belong to this remote workspace.");
  }

  isAbsent(sessionId: string): boolean {
    if (this.all().has(sessionId)) return false;
    if (this.#registry !== readRegistry) return true;
    // Read from the file itself, since the registry leaves out entries that it can't understand.
    const stored = storedSessions();
    if (stored && !Object.hasOwn(stored, sessionId)) return true;
    throw new Error("Could not verify that the remote session is absent.");
  }

  /** All sessions, each with the outcome of its last turn. */
  summaries(active: ReadonlySet<string>, receipts: Iterable<StartReceipt>): RemoteSessionSummary[] {
    const latest = new Map<string, StartReceipt>();
    for (const receipt of receipts) {
      if (receipt.sessionId !== undefined) latest.set(receipt.sessionId, receipt);
    }
    return [...this.all()].flatMap(([sessionId, entry]) => {
      const { title, cwd, model, subagent } = entry;
      if (subagent) return [];
      const formerIds = formerIdsOf(entry);
      return {
        ...latest.get(sessionId),
        ...{ sessionId, title, cwd, running: active.has(sessionId) },
        ...(model !== undefined && { model }),
        ...(formerIds.length > 0 && { formerIds }),
      };
    });
  }
}
