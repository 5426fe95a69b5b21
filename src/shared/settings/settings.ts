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

type LinkDestination = "system" | "built-in";

/** The person's settings for the desktop window. */
export interface DesktopPreferences {
  verificationUrlOverride: string;
  agentPanes: number;
  toolsExpandedByDefault: boolean;
  cloudSessionsEnabled: boolean;
  webLinkDestination: LinkDestination;
  devLinkDestination: LinkDestination;
  microphoneId: string;
  /** From the action's id to its key combination; an empty text means none. */
  shortcutOverrides: Record<string, string>;
  turnNotifications: "always" | "unfocused" | "never";
  permissionNotifications: boolean;
  questionNotifications: boolean;
  sendShortcut: "enter" | "mod-enter";
  followUpBehavior: "queue" | "interrupt";
}

/** What settings.json contains. Among it is the credential: never log it or send it to a page. */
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

/** The settings that a page may see: all except secrets. */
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

/** The settings that "settings/get" returns. */
export interface PublicHostSettings
  extends Pick<
    PublicDesktopSettings,
    "baseUrl" | "model" | "theme" | "language" | "permissionMode" | "sessionUser" | "hasSession" | "hasApiKey"
  > {
  hasLegacyCredential: boolean;
}
