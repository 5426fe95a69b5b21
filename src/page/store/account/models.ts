import { type ReadonlySignal, signal } from "@preact/signals";
import { isCustomModel, type PublicHarnessProvider } from "../../../shared/models/harness-provider.ts";
import { CHAT_MODEL_DISPLAY_IDS, defaultChatModelId } from "../../../shared/models/model-catalogue.ts";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import type { AnswerOf } from "../../../shared/protocol/requests.ts";
import type { Host } from "../../host/bridge.ts";
import type { Session } from "../session/session.ts";
import type { Settings } from "./settings.ts";

export interface Models {
  /** Those of the account and those of the person's own providers. */
  readonly offered: ReadonlySignal<readonly string[]>;
  /** What answers when nobody has chosen; "" when that is not known. */
  readonly usual: ReadonlySignal<string>;
  /** The person's own providers. */
  readonly providers: ReadonlySignal<readonly PublicHarnessProvider[]>;
  /** A model as one speaks of it: "atlas-1 · Atlas". */
  nameOf(model: string): string;
  /** False when the account says so; "" is the usual model. */
  takesImages(model: string): boolean;
  read(force: boolean): Promise<void>;
  takeProviders(providers: readonly PublicHarnessProvider[]): void;
}

/** With which model a new session begins; "" leaves it open. The cloud doesn't know the person's own providers. */
export const firstModel = ({ folder, model }: Session, { current }: Settings): string =>
  [model.value, current.value.model].find(
    (id) => id && !(folder.value === CLOUD_FOLDER && isCustomModel(id)),
  ) ?? "";

export function createModels(host: Host): Models {
  const offered = signal<readonly string[]>([]);
  const usual = signal("");
  /** Nothing while the account says of no model whether it takes images. */
  const seeing = signal<readonly string[] | undefined>(undefined);
  const providers = signal<readonly PublicHarnessProvider[]>([]);
  const take = ({ models, localModels, imageModels }: AnswerOf<"models/list">) => {
    offered.value = [...new Set([...models, ...localModels])];
    seeing.value = imageModels;
    usual.value = defaultChatModelId(models);
  };
  const read = async (force: boolean) => {
    // Names can be done without.
    const naming = host.request("harness/providers/list").catch(() => null);
    take(await host.request("models/list", { force }));
    providers.value = (await naming)?.providers ?? providers.peek();
  };
  /** The account's may have been out of reach when they were read. */
  const readMissing = () => {
    if (usual.peek() === "") void read(false).catch(console.error);
  };
  host.onPush((push) => {
    if (push.kind === "models-changed") take(push);
    if (push.kind === "agent-event" && push.event.type === "done") readMissing();
  });
  host.onShellEvent((event) => {
    if (event.kind === "activated") readMissing();
  });
  return {
    offered,
    usual,
    providers,
    nameOf(model) {
      if (!isCustomModel(model)) return CHAT_MODEL_DISPLAY_IDS[model] ?? model;
      const [providerId = "", ...rest] = model.split("/");
      const id = rest.join("/");
      const provider = providers.value.find((candidate) => candidate.id === providerId);
      const name = provider?.models.find((candidate) => candidate.id === id)?.name || id;
      return provider ? `${name} · ${provider.name}` : name;
    },
    takesImages: (model) => seeing.value?.includes(model || usual.value) ?? true,
    read,
    takeProviders(all) {
      providers.value = all;
    },
  };
}
