import { isDeepStrictEqual } from "node:util";
import type { RemoteSessionSummary } from "../../../host/remote/protocol/frames.ts";
import type { AgentStartOptions } from "../../../host/runners/session-runner.ts";
import {
  type SessionRegistry,
  type SessionRegistryEntry,
  withFormerIds,
} from "../../../host/sessions/registry-entry.ts";
import type { moveRegistryEntries, saveRegistry } from "../../../host/sessions/registry-store.ts";
import { NAMED_KEY } from "../../../host/sessions/transcripts/transcript-file.ts";
import { writeFailure } from "../../../host/state/state-directory.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../shared/prompts/prompt-text.ts";
import { isUnbegun } from "../../../shared/sessions/draft-id.ts";
import type { RemoteSessionLink } from "../../../shared/sessions/remote-target.ts";
import { asArray } from "../../../shared/text/json-values.ts";
import type { RemoteWorkspaces } from "../workspaces/workspaces.ts";
import { isInnerId, remoteSessionId } from "./session-ids.ts";

type RemoteEntry = SessionRegistryEntry & { remote: RemoteSessionLink };

export interface RegistryAccess {
  readRegistry(): SessionRegistry;
  saveRegistry: typeof saveRegistry;
  moveRegistryEntries: typeof moveRegistryEntries;
}

/** How many sessions of one host are listed: the list also holds those of this machine. */
export const MOST_LISTED = 2000;
/** For the same reason, what a host tells of a session is only written down if it takes no more characters. */
const LONGEST_ENTRY = 2000;
const LONGEST_MODEL = 256;

/** What this desktop has written down of sessions on other hosts, in its own list of sessions. */
export class RemoteSessionRecords {
  readonly #registry: RegistryAccess;
  readonly #workspaces: Pick<RemoteWorkspaces, "get">;
  readonly #now: () => number;
  /** What worked on its host or was on its way there when this program last ended. */
  readonly #leftOnTheirWay: ReadonlySet<string>;

  constructor(
    registry: RegistryAccess,
    workspaces: Pick<RemoteWorkspaces, "get" | "working">,
    now: () => number,
  ) {
    this.#registry = registry;
    this.#workspaces = workspaces;
    this.#leftOnTheirWay = new Set(workspaces.working());
    this.#now = now;
  }

  all(): SessionRegistry {
    return this.#registry.readRegistry();
  }

  get(sessionId: string): RemoteEntry {
    const entry = this.all().get(sessionId);
    if (entry?.harness === "vorq-remote" && entry.remote) return entry as RemoteEntry;
    throw new Error(t("Sessão remota não encontrada.", "Remote session not found."));
  }

  /** Writes down what is known of a remote session, and answers what it is called here. */
  write(workspaceId: string, innerId: string, options: AgentStartOptions | undefined): string {
    const id = remoteSessionId(workspaceId, innerId);
    this.#save([[id, this.#entryOf(workspaceId, innerId, { options })]]);
    return id;
  }

  /**
   * Writes down what a host tells of its sessions, all in one: there may be thousands, the newest at the end. Answers
   * those that are listed; nothing is made of the others.
   */
  writeAll(workspaceId: string, summaries: readonly RemoteSessionSummary[]): RemoteSessionSummary[] {
    const ids = this.#idsIn(workspaceId);
    const isListed = ({ sessionId }: RemoteSessionSummary) => ids.has(sessionId);
    const others = summaries.filter((summary) => !isListed(summary));
    const room = Math.max(0, MOST_LISTED - ids.size);
    const listed = [...summaries.filter(isListed), ...others.slice(Math.max(0, others.length - room))]
      .map((summary) => ({
        summary,
        id: remoteSessionId(workspaceId, summary.sessionId),
        entry: this.#entryOf(workspaceId, summary.sessionId, { summary }),
      }))
      .filter(({ summary, entry }) => isListed(summary) || JSON.stringify(entry).length <= LONGEST_ENTRY);
    this.#save(listed.map(({ id, entry }) => [id, entry]));
    return listed.map(({ summary }) => summary);
  }

  /** What the workspace's sessions are called here, by what their host calls them. */
  #idsIn(workspaceId: string): Map<unknown, string> {
    const ids = new Map<unknown, string>();
    for (const [id, { remote }] of this.all()) {
      if (remote?.workspaceId === workspaceId) ids.set(remote.sessionId, id);
    }
    return ids;
  }

  #entryOf(
    workspaceId: string,
    innerId: string,
    { options, summary }: { options?: AgentStartOptions | undefined; summary?: RemoteSessionSummary },
  ): SessionRegistryEntry {
    const workspace = this.#workspaces.get(workspaceId);
    if (!workspace) throw unknownWorkspace();
    const { target, root, serverId, cwd } = workspace;
    const known = this.all().get(remoteSessionId(workspaceId, innerId));
    const link = known?.remote;
    if (link && (link.root !== root || (link.serverId !== undefined && link.serverId !== serverId))) {
      throw otherServer();
    }
    // Whoever edits the first request may ask for something else: the name of the old one no longer fits.
    const isAnew = known !== undefined && options?.turnIndex === 0;
    // Of a session that begins while this program starts anew, the host first tells no title.
    const hasTitle = known && known.title !== sessionTitle("") && !isAnew;
    const model = options?.model ?? summary?.model?.slice(0, LONGEST_MODEL) ?? known?.model;
    const entry: SessionRegistryEntry = {
      ...known,
      cwd,
      // The host's title may be of any length.
      title: hasTitle ? known.title : sessionTitle(summary?.title ?? options?.prompt ?? ""),
      createdAt: known?.createdAt ?? this.#now(),
      updatedAt: options ? this.#now() : (known?.updatedAt ?? this.#now()),
      harness: "vorq-remote",
      remote: { workspaceId, sessionId: innerId, target, root, ...(serverId !== undefined && { serverId }) },
      ...(model !== undefined && { model }),
      ...(isAnew && { raw: { ...known.raw, [NAMED_KEY]: false } }),
      ...(!known && options?.goal && { goal: options.goal }),
    };
    if (known) return entry;
    return withFormerIds(
      entry,
      options ? [options.draftId].filter(isUnbegun) : this.#draftsOf(workspaceId, summary),
    );
  }

  /**
   * The draft of which this session began, if the page ended before it learnt of that. The session gets what was written
   * for the draft, so the host can't name one that it has refused: the person goes on with that elsewhere.
   */
  #draftsOf(workspaceId: string, summary: RemoteSessionSummary | undefined): string[] {
    return (asArray(summary?.formerIds) ?? [])
      .filter(isInnerId)
      .filter(isUnbegun)
      .filter((draftId) => this.#leftOnTheirWay.has(remoteSessionId(workspaceId, draftId)));
  }

  #save(entries: readonly (readonly [id: string, entry: SessionRegistryEntry])[]): void {
    const known = this.all();
    // After each reconnection the host lists all its sessions, most of them unchanged.
    const changed = entries.filter(([id, entry]) => !isDeepStrictEqual(entry, known.get(id)));
    if (changed.length === 0 || this.#registry.saveRegistry(Object.fromEntries(changed))) return;
    throw notSaved();
  }

  /**
   * Records the session that begins when a conversation is taken back to an earlier turn, beside the old session or
   * in its place.
   */
  writeFork(sessionId: string, innerId: string, keepSource: boolean): string {
    const entry = this.get(sessionId);
    const id = remoteSessionId(entry.remote.workspaceId, innerId);
    const fork = { ...entry, remote: { ...entry.remote, sessionId: innerId }, updatedAt: this.#now() };
    const isSaved = keepSource
      ? this.#registry.saveRegistry({ [id]: { ...fork, archived: false, pinned: false } })
      : // The host may have listed the session under its new id already.
        this.#registry.moveRegistryEntries([{ sourceId: sessionId, targetId: id, entry: fork }]).length > 0;
    if (!isSaved) throw notSaved();
    return id;
  }

  /**
   * Takes sessions along to the ids under which they go on at their host, and answers both: an earlier request may have
   * been written anew right before this program ended.
   */
  followIds(workspaceId: string, summaries: readonly RemoteSessionSummary[]): [from: string, to: string][] {
    const all = this.all();
    const ids = this.#idsIn(workspaceId);
    const moves = summaries.flatMap(({ sessionId, formerIds }) =>
      (asArray(formerIds) ?? []).flatMap((former) => {
        const sourceId = ids.get(former) ?? "";
        const entry = all.get(sourceId);
        if (!entry?.remote || former === sessionId) return [];
        // It goes on in one other, however many name it.
        ids.delete(former);
        const targetId = remoteSessionId(workspaceId, sessionId);
        // The person has put it away, since it could not be opened, and goes on in the other one.
        if (entry.archived && all.has(targetId)) return [];
        return { sourceId, targetId, entry: { ...entry, remote: { ...entry.remote, sessionId } } };
      }),
    );
    if (moves.length === 0) return [];
    return this.#registry.moveRegistryEntries(moves).map(({ sourceId, targetId }) => [sourceId, targetId]);
  }

  setModel(sessionId: string, model: string): void {
    this.#registry.saveRegistry({ [sessionId]: { ...this.get(sessionId), model } });
  }

  remove(sessionId: string): void {
    if (!this.#registry.saveRegistry({}, [sessionId])) {
      throw new Error("Could not remove the remote session.");
    }
  }
}

const notSaved = () =>
  writeFailure(t("Não foi possível salvar a sessão remota.", "Could not save the remote session."));

export const unknownWorkspace = () =>
  new Error(t("Conexão remota não encontrada.", "Remote connection not found."));

export const otherServer = () =>
  new Error(
    t(
      "A identidade da sessão remota não corresponde ao servidor.",
      "The remote session identity does not match the server.",
    ),
  );
