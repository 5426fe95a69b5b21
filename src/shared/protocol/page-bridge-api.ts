import type {
  BrowserAutomationState,
  BrowserControlRequest,
  BrowserHistoryEntry,
  BrowserState,
  CookieImportResult,
  DefaultBrowser,
  ForeignProfiles,
  ForwardedShortcut,
  PanelBounds,
} from "../browser/browser-state.ts";
import type { BridgePush } from "./bridge-push.ts";
import type { DesktopBootstrap } from "./ipc-protocol.ts";
import type { ShellEvent } from "./shell-protocol.ts";

export type Unsubscribe = () => void;

/** Terminals that one page may have at a time. */
export const TERMINAL_LIMIT = 12;

export interface TerminalSpawned {
  id: string;
  pid: number;
  shell: string;
  cwd: string;
  remote?: { workspaceId: string; label: string; root: string };
}

export interface TerminalApi {
  spawn(request: { cols: number; rows: number; cwd: string }): Promise<TerminalSpawned | null>;
  write(id: string, data: string): void;
  resize(id: string, cols: number, rows: number): void;
  kill(id: string): void;
  /** Reports how much output, in bytes, the page has drawn. */
  ack(id: string, length: number): void;
  /** `data` has one letter for each byte of the output. */
  onData(listener: (message: { id: string; data: string }) => void): Unsubscribe;
  onExit(listener: (message: { id: string; exitCode: number; signal?: number }) => void): Unsubscribe;
}

export interface BrowserApi {
  getState(): Promise<BrowserState>;
  setContext(sessionId: string | null): void;
  automationState(): Promise<BrowserAutomationState>;
  automationControl(request: BrowserControlRequest): Promise<BrowserAutomationState>;
  onAutomationState(listener: (state: BrowserAutomationState) => void): Unsubscribe;
  setBounds(bounds: PanelBounds): void;
  setVisible(visible: boolean): void;
  navigate(url: string): Promise<void>;
  back(): void;
  forward(): void;
  reload(): void;
  stop(): void;
  /** Gives the focus to the page in the tab. */
  focus(): void;
  openExternal(): Promise<void>;
  openSystem(url: string): Promise<void>;
  importProfiles(): Promise<ForeignProfiles>;
  importCookies(profileId: string): Promise<CookieImportResult>;
  clearData(): Promise<void>;
  history(): Promise<BrowserHistoryEntry[]>;
  removeHistory(id: string): Promise<boolean>;
  defaultBrowser(): Promise<DefaultBrowser>;
  onState(listener: (state: BrowserState) => void): Unsubscribe;
  onShortcut(listener: (press: ForwardedShortcut) => void): Unsubscribe;
}

/** `window.vorq`: the page's only connection to the host. */
export interface PageBridgeApi {
  request(method: string, params?: unknown): Promise<unknown>;
  app(method: string, params?: unknown): Promise<unknown>;
  onPush(listener: (push: BridgePush) => void): Unsubscribe;
  readonly bootstrap: DesktopBootstrap;
  onShellEvent(listener: (event: ShellEvent) => void): Unsubscribe;
  /** The path of a chosen or dropped file; "" when it is not on the disk. */
  filePath(file: unknown): Promise<string>;
  /** The bytes that an answer refers to by this number; they can be taken once. */
  takeBytes(id: number): ArrayBuffer | undefined;
  readonly terminal: TerminalApi;
  readonly browser: BrowserApi;
}
