import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { DesktopBootstrap } from "../../shared/protocol/ipc-protocol.ts";
import type { BrowserApi, TerminalApi } from "../../shared/protocol/page-bridge-api.ts";
import type { AnswerOf, HostMethod, ParamsOf } from "../../shared/protocol/requests.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import type { PublicDesktopSettings } from "../../shared/settings/settings.ts";

/** What a recorded answer can do besides answering. */
export interface Play {
  push(push: BridgePush): void;
  tell(event: ShellEvent): void;
  /** Changes the host's settings; the page has to read them. */
  change(settings: Partial<PublicDesktopSettings>): void;
  wait(ms: number): Promise<void>;
}

type Answer<M extends HostMethod> =
  AnswerOf<M> | ((params: ParamsOf<M>, play: Play) => AnswerOf<M> | Promise<AnswerOf<M>>);

interface Later {
  ms: number;
  push?: BridgePush;
  event?: ShellEvent;
}

/**
 * The recorded behaviour of a host, with which the page runs without one. The types keep it in step with the code.
 */
export interface Recording {
  bootstrap?: Partial<Omit<DesktopBootstrap, "settings">>;
  settings?: Partial<PublicDesktopSettings>;
  answers: { [M in HostMethod]?: Answer<M> };
  browser?: Partial<BrowserApi>;
  terminal?: Partial<TerminalApi>;
  /** Data stored by the page itself, by name. */
  kept?: Record<string, object>;
  /** Events sent without a request, each at a time after the page began to listen. */
  later?: readonly Later[];
}

export const record = (recording: Recording): Recording => recording;

export const after = (ms: number, push: BridgePush): Later => ({ ms, push });
export const shellAfter = (ms: number, event: ShellEvent): Later => ({ ms, event });

export const agentEvent = (key: string, event: AgentEvent): BridgePush => ({
  kind: "agent-event",
  key,
  event,
});
