/*
 * Keeps the models on offer in a signal, which answers to a read and pushes from the host both
 * replace as a whole.
 */
import { type ReadonlySignal, signal } from "@preact/signals";
import type { Host } from "../host/bridge.ts";

export interface Models {
  /** Those of the account and those of the person's own providers. */
  readonly offered: ReadonlySignal<readonly string[]>;
  read(force: boolean): Promise<void>;
}

export function createModels(host: Host): Models {
  const offered = signal<readonly string[]>([]);
  const take = ({ models, localModels }: { models: string[]; localModels: string[] }) => {
    // The Set keeps first positions: a, b and b, c become a, b, c.
    offered.value = [...new Set([...models, ...localModels])];
  };
  host.onPush((push) => {
    if (push.kind === "models-changed") take(push);
  });
  return { offered, read: async (force) => take(await host.request("models/list", { force })) };
}
