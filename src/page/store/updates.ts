/*
 * Holds a host's update state in one signal, filled by a single request for the present state and
 * by the host's events, in whichever order they arrive.
 */
import { type ReadonlySignal, signal } from "@preact/signals";
import type { UpdateState } from "../../shared/protocol/updates.ts";
import type { Host } from "../host/bridge.ts";
import { onePer } from "./one-per.ts";

/** The state of the application's own update. */
export const updatesOf = onePer((host: Host): ReadonlySignal<UpdateState> => {
  const state = signal<UpdateState>({
    ...{ revision: -1, status: "idle", version: null, progress: null, error: null },
  });
  const take = (next: UpdateState) => {
    // An answer that arrives after a newer event is dropped here; the initial -1 lets revision 0
    // in.
    if (next.revision > state.peek().revision) state.value = next;
  };
  host.onShellEvent((event) => {
    if (event.kind === "update") take(event.state);
  });
  // Later changes are sent as events.
  void host.request("app/updates/state").then(take, () => undefined);
  return state;
});
