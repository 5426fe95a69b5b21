import type { AgentEvent, TurnStatus } from "../../../shared/protocol/agent-events.ts";
import { asRecord, asString } from "../../../shared/text/json-values.ts";
import { isRegistryId } from "../../sessions/registry-entry.ts";

// The messages between the desktop and a remote host: one JSON record a line.

export interface RemoteRequestFrame {
  id: string;
  method: string;
  params?: unknown;
}

/** The method that cancels another request. It is never answered. */
export const CANCEL_METHOD = "$/cancel";

/**
 * The capability of a host that carries out requests with the same `requestName` only once. A desktop that lost an
 * answer with the connection can then ask again.
 */
export const KNOWS_REQUESTS = "known-requests";

/** The capability of a host that stores the modes chosen for a session. */
export const KEEPS_MODES = "session-modes";

/** The refusal of a daemon from another build to end while it has work. Later builds recognise it by this text. */
export const STILL_WORKING =
  "An earlier remote runtime is still working. Let its turn finish or cancel it before updating this connection.";

/** `isAtWork`: the host itself has a turn in the session, and tells when that ends. */
export type RemoteResponseFrame =
  { id: string; ok: true; result: unknown } | { id: string; ok: false; error: string; isAtWork?: true };

/** What a remote host tells every desktop that is connected to it. */
export type RemoteRuntimeEvent =
  | { type: "agent"; key: string; event: AgentEvent; turnId: string }
  | { type: "session"; key: string; event: AgentEvent }
  | { type: "adopted"; draftId: string; sessionId: string; turnId: string }
  | { type: "sessions" };

/** The answer to "remote/hello". */
export interface RemoteIdentity {
  protocolVersion: number;
  runtimeVersion: string;
  /** The attached folder, links resolved. */
  root: string;
  serverId: string;
  workspaceId: string;
  /** SHA-256 of the program that answers. */
  runtimeBuild: string;
  capabilities: string[];
}

/** A session on a remote host, with the outcome of the last turn that this desktop started. */
export interface RemoteSessionSummary {
  sessionId: string;
  title: string;
  cwd: string;
  model?: string;
  running: boolean;
  /** The ids that it had before earlier requests in it were written anew. */
  formerIds?: readonly string[];
  /** How its last turn ended; absent when it was cut off or not started by this desktop. */
  ended?: TurnStatus;
  draftId?: string;
  turnId?: string;
  accepted?: true;
  failed?: true;
}

export function readRuntimeEvent(value: unknown): RemoteRuntimeEvent | undefined {
  const event = asRecord(value);
  const has = (...names: string[]) => names.every((name) => isRegistryId(event?.[name]));
  const isSound = () => {
    switch (event?.type) {
      case "sessions":
        return true;
      case "adopted":
        return has("draftId", "sessionId", "turnId");
      case "agent":
        return has("key", "turnId") && asString(asRecord(event.event)?.type);
      case "session":
        return has("key") && asString(asRecord(event.event)?.type);
      default:
        return false;
    }
  };
  return isSound() ? (value as RemoteRuntimeEvent) : undefined;
}
