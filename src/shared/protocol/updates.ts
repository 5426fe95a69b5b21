import type { Method } from "./method.ts";

/** The state of the application's update. The state with the higher revision is the newer one. */
export interface UpdateState {
  revision: number;
  status: "idle" | "available" | "downloading" | "installing" | "error";
  version: string | null;
  /** 0 to 100 while downloading. */
  progress: number | null;
  error: "download" | "install" | "location" | null;
}

export interface UpdateMethods {
  "app/updates/state": Method<undefined, UpdateState>;
  /** Answers the state at once, without waiting for the end. */
  "app/updates/install": Method<undefined, UpdateState>;
}
