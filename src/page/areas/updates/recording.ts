/*
 * Builds sample recordings of the updates page on top of the running one, each with its own update
 * state, and opens the page through a late intent.
 */
import type { UpdateState } from "../../../shared/protocol/updates.ts";
import { type Recording, shellAfter } from "../../host/recording.ts";
import { running } from "../code/recording.ts";

/**
 * The given fields are spread last, so they win over the idle defaults.
 */
const page = (state: Partial<UpdateState>): Recording => ({
  ...running,
  bootstrap: { updatesItself: true },
  answers: {
    ...running.answers,
    "app/updates/state": {
      revision: 1,
      status: "idle",
      version: "0.4.0",
      progress: null,
      error: null,
      ...state,
    },
    "app/updates/install": (_, play) => {
      const state: UpdateState = {
        ...{ revision: 2, status: "downloading", version: "0.4.0", progress: 42, error: null },
      };
      // The new state is both announced and returned, with a revision above the initial 1.
      play.tell({ kind: "update", state });
      return state;
    },
  },
  later: [
    ...(running.later ?? []),
    shellAfter(100, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "updates" } }),
  ],
});

export const current = page({ version: null });
export const available = page({ status: "available" });
export const installing = page({ status: "installing", progress: 100 });
export const failed = page({ status: "error", error: "location" });
