import type { UiLanguage } from "../language/ui-language.ts";

export const PERMISSION_MODES = ["always-ask", "auto", "accept-files", "bypass"] as const;
export type PermissionMode = (typeof PERMISSION_MODES)[number];

export const THEMES = ["system", "light", "dark"] as const;
export type Theme = (typeof THEMES)[number];

export interface SessionScope {
  id: string;
  name: string;
}

/** The signed-in account. */
export interface SessionUser {
  id?: string;
  email: string;
  name: string;
  organization?: SessionScope;
  team?: SessionScope;
}

/** The host's view of settings.json. Holds the credential: never log it, never send it to a page. */
export interface HostSettings {
  apiKey: string;
  baseUrl: string;
  model: string;
  theme: Theme;
  language: UiLanguage;
  permissionMode: PermissionMode;
  sessionCookieHeader?: string;
  sessionOrigin?: string;
  sessionUser?: SessionUser;
}

export interface PublicHostSettings {
  baseUrl: string;
  model: string;
  theme: Theme;
  language?: UiLanguage;
  permissionMode: PermissionMode;
  sessionUser: SessionUser | null;
  hasSession: boolean;
  hasApiKey: boolean;
  hasLegacyCredential: boolean;
}

type LinkDestination = "system" | "built-in";

/** What the user chose for the desktop window, beside the host's own settings. */
export interface DesktopPreferences {
  verificationUrlOverride: string;
  agentPanes: number;
  toolsExpandedByDefault: boolean;
  cloudSessionsEnabled: boolean;
  webLinkDestination: LinkDestination;
  devLinkDestination: LinkDestination;
  microphoneId: string;
  /** Binding id to chord text; the empty text switches the binding off. */
  shortcutOverrides: Record<string, string>;
  turnNotifications: "always" | "unfocused" | "never";
  permissionNotifications: boolean;
  questionNotifications: boolean;
  sendShortcut: "enter" | "mod-enter";
  followUpBehavior: "queue" | "interrupt";
}

/** The desktop's view of settings.json. Holds the credential: never log it, never send it to a page. */
export interface DesktopSettings extends DesktopPreferences {
  apiKey: string;
  baseUrl: string;
  model: string;
  theme: Theme;
  language: UiLanguage;
  permissionMode: PermissionMode;
  sessionCookieHeader: string;
  sessionOrigin?: string;
  sessionUser: SessionUser | null;
}

/** What the page may see of the desktop settings: everything but the secrets. */
export interface PublicDesktopSettings extends DesktopPreferences {
  baseUrl: string;
  model: string;
  theme: Theme;
  language: UiLanguage;
  permissionMode: PermissionMode;
  defaultVerificationUrl: string;
  sessionUser: SessionUser | null;
  hasSession: boolean;
  hasApiKey: boolean;
}
