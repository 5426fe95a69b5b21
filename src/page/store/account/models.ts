import { type ReadonlySignal, signal } from "@preact/signals";
import { isCustomModel, type PublicHarnessProvider } from "../../../shared/models/harness-provider.ts";
import { CHAT_MODEL_DISPLAY_IDS, defaultChatModelId } from "../../../shared/models/model-catalogue.ts";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import type { AnswerOf } from "../../../shared/protocol/requests.ts";
import type { Host } from "../../host/bridge.ts";
import type { Session } from "../session/session.ts";
import type { Settings } from "./settings.ts";

export interface Models {
  /** The models of the account and of the person's own providers. */
  readonly offered: ReadonlySignal<readonly string[]>;
  /** The default model; "" when it is unknown. */
  readonly usual: ReadonlySignal<string>;
  /** The person's own providers. */
  readonly providers: ReadonlySignal<readonly PublicHarnessProvider[]>;
  /** A model's readable name: "atlas-1 · Atlas". */
  nameOf(model: string): string;
  /** Whether a model that was chosen once is certainly not offered any more. */
  isGone(model: string): boolean;
  /** False when the account says so; "" means the default model. */
  takesImages(model: string): boolean;
  read(force: boolean): Promise<void>;
  takeProviders(providers: readonly PublicHarnessProvider[]): void;
}

/** The model for a new session; "" leaves the choice to the host. The cloud can't use the person's own providers. */
export const firstModel = ({ folder, model }: Session, { current }: Settings): string =>
  [model.value, current.value.model].find(
    (id) => id && !(folder.value === CLOUD_FOLDER && isCustomModel(id)),
  ) ?? "";

export function createModels(host: Host): Models {
  const offered = signal<readonly string[]>([]);
  const usual = signal("");
  const isRead = signal(false);
  /** Undefined while the account does not say which models take images. */
  const seeing = signal<readonly string[] | undefined>(undefined);
  const providers = signal<readonly PublicHarnessProvider[]>([]);
  const take = ({ models, localModels, imageModels }: AnswerOf<"models/list">) => {
    offered.value = [...new Set([...models, ...localModels])];
    seeing.value = imageModels;
    usual.value = defaultChatModelId(models);
    isRead.value = true;
  };
  const read = async (force: boolean) => {
    // If the names can't be read, the models are still shown.
    const naming = host.request("harness/providers/list").catch(() => null);
    take(await host.request("models/list", { force }));
    providers.value = (await naming)?.providers ?? providers.peek();
  };
  /** The account's models may have been unavailable at the last read. */
  const readMissing = () => {
    if (usual.peek() === "") void read(false).catch(console.error);
  };
  host.onPush((push) => {
    if (push.kind === "models-changed") take(push);
    if (push.kind === "agent-event" && push.event.type === "done") readMissing();
  });
  host.onShellEvent((event) => {
    // Another workbench may have changed the person's own providers.
    if (event.kind === "activated") void read(false).catch(console.error);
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
    // The account's list is empty while the account can't be reached.
    isGone: (model) =>
      isRead.value &&
      model !== "" &&
      !offered.value.includes(model) &&
      (isCustomModel(model) || usual.value !== ""),
    takesImages: (model) => seeing.value?.includes(model || usual.value) ?? true,
    read,
    takeProviders(all) {
      providers.value = all;
    },
  };
}
