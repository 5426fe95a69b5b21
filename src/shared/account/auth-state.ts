import type { SessionUser } from "../settings/settings.ts";

/** The sign-in as the window sees it; the account itself is in the public settings. */
export interface DesktopAuthState {
  signingIn: boolean;
  userCode: string;
  verificationUrl: string;
  error: string | null;
  errorKind: "generic" | "expired-code" | "denied" | "expired-session" | null;
  /** Increases with each change of the account. */
  revision: number;
}

/** The answer to "auth/status", with the signed-in account. */
export interface HostAuthState extends DesktopAuthState {
  user: SessionUser | null;
}

export const IDLE_AUTH_STATE: DesktopAuthState = {
  signingIn: false,
  userCode: "",
  verificationUrl: "",
  error: null,
  errorKind: null,
  revision: 0,
};
