import type { Method } from "./method.ts";

/** Where a self-update stands. Of two states the one with the higher revision holds. */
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
  /** Answers how far it is at once. */
  "app/updates/install": Method<undefined, UpdateState>;
}
