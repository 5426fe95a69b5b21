import type { DesktopAuthState } from "../account/auth-state.ts";
import type { PublicDesktopSettings } from "../settings/settings.ts";
import type { BridgePush } from "./bridge-push.ts";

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
}

/** What a page knows before its first request. */
export interface DesktopBootstrap {
  settings: PublicDesktopSettings;
  auth: DesktopAuthState;
  platform: "darwin" | "win32" | "linux";
  systemDark: boolean;
  /** macOS: the page leaves room for the window buttons. */
  insetTitleBar: boolean;
  /** Linux: the page draws the title bar. */
  customTitleBar: boolean;
  /** The desktop lays the window's buttons over the left end of that title bar. */
  leftButtons?: boolean;
  version: string;
  /** It looks for newer versions, and can replace itself. */
  updatesItself?: boolean;
  /** Answers are not real: the whole gateway is the practice one, or the agent alone. */
  practice?: "gateway" | "harness";
}
