import { type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { UpdateState } from "../../shared/protocol/updates.ts";
import type { Host } from "../host/bridge.ts";

const states = new WeakMap<Host, Signal<UpdateState>>();

/** The state of the application's own update. */
export function updatesOf(host: Host): ReadonlySignal<UpdateState> {
  const known = states.get(host);
  if (known) return known;
  const state = signal<UpdateState>({
    ...{ revision: -1, status: "idle", version: null, progress: null, error: null },
  });
  states.set(host, state);
  const take = (next: UpdateState) => {
    if (next.revision > state.peek().revision) state.value = next;
  };
  host.onShellEvent((event) => {
    if (event.kind === "update") take(event.state);
  });
  // Later changes are sent as events.
  void host.request("app/updates/state").then(take, () => undefined);
  return state;
}
