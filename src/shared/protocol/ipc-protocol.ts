import type { DesktopAuthState } from "../account/auth-state.ts";
import type { PublicDesktopSettings } from "../settings/settings.ts";
import type { BridgePush } from "./bridge-push.ts";
import type { SessionListChange } from "./session-list.ts";

export const REQUEST_CHANNEL = "vorq:request";
export const APP_CHANNEL = "vorq:app";
export const BOOTSTRAP_CHANNEL = "vorq:bootstrap";
export const SHELL_CHANNEL = "vorq:shell";
export const PUSH_CHANNEL = "vorq:push";
export const PUSH_ACK_CHANNEL = "vorq:push:ack";
export const PUSH_READY_CHANNEL = "vorq:push:ready";

export interface IpcRequest {
  id: number;
  method: string;
  params?: unknown;
}

export type IpcReply = { id: number; ok: true; result: unknown } | { id: number; ok: false; error: string };

/** A push with the id that the page acknowledges. */
export interface PushEnvelope {
  deliveryId: number;
  push: BridgePush;
  /** Only with `sessions-changed`: the changes since the list that the page got last. */
  change?: SessionListChange;
}

/** The beginning of the names under which a second workbench's texts are stored. */
export const LEFT_BY_ANOTHER = "left ";

/** Stored beside the page's texts while the page hangs, or after it has crashed again and again. */
export const STUCK = "stuck";

/** The data that a page has before its first request. */
export interface DesktopBootstrap {
  settings: PublicDesktopSettings;
  auth: DesktopAuthState;
  platform: "darwin" | "win32" | "linux";
  systemDark: boolean;
  /** macOS: the page leaves room for the window buttons. */
  insetTitleBar: boolean;
  /** Linux: the page draws the title bar. */
  customTitleBar: boolean;
  /** The system draws the window's buttons over the left end of that title bar. */
  leftButtons?: boolean;
  /** The label of the key left of "1", if it is not "`". */
  keyBesideOne?: string;
  version: string;
  /** The application updates itself. */
  updatesItself?: boolean;
  /** Texts stored by the page, by name. */
  kept?: Record<string, string>;
  /** The answers are only for practice: from a practice gateway, or from the practice agent alone. */
  practice?: "gateway" | "harness";
}
