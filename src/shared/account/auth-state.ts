import type { SessionUser } from "../settings/settings.ts";

interface SignInProgress {
  signingIn: boolean;
  userCode: string;
  verificationUrl: string;
  error: string | null;
  revision: number;
}

/** The sign-in as the window sees it; the account itself is in the public settings. */
export interface DesktopAuthState extends SignInProgress {
  errorKind: "generic" | "expired-code" | "denied" | "expired-session" | null;
}

/** The sign-in of the host's own session, which also names the account. */
export interface HostAuthState extends SignInProgress {
  user: SessionUser | null;
  errorKind: DesktopAuthState["errorKind"] | "network";
}

export const IDLE_AUTH_STATE: DesktopAuthState = {
  signingIn: false,
  userCode: "",
  verificationUrl: "",
  error: null,
  errorKind: null,
  revision: 0,
};
