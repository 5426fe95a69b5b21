import { type Signal, signal } from "@preact/signals";
import type { CloudRepositoryManifest } from "../../../shared/cloud/cloud-repositories.ts";
import type { CloudLifecycleAnswer, CloudManifestAnswer } from "../../../shared/cloud/cloud-requests.ts";
import {
  ABSOLUTE_EXPIRY_WARNING_MS,
  type CloudSessionLifecycle,
} from "../../../shared/cloud/cloud-session.ts";
import type { Host } from "../../host/bridge.ts";
import { onePer } from "../../store/one-per.ts";
import type { Session } from "../../store/session/session.ts";
import { granted } from "./state.ts";

/** The computer of one session, as the service told it last. */
export interface Computer {
  readonly lifecycle: Signal<CloudSessionLifecycle | null>;
  readonly manifest: Signal<CloudRepositoryManifest | null>;
  /** "pending", "running", "failed" or another word of the service. */
  readonly setup: Signal<string>;
  /** Repositories that are being cloned, and those that are being pushed. */
  readonly cloning: Signal<readonly number[]>;
  readonly pushing: Signal<readonly number[]>;
  /** The addresses of the pull requests created here, by repository: the service may list them only later. */
  readonly created: Signal<ReadonlyMap<number, string>>;
  read(): Promise<void>;
  /** Reads only until when the computer stays. */
  readClocks(): Promise<void>;
  suspend(): Promise<void>;
  resume(): Promise<void>;
  clone(repositoryId: number, ref: string | null): Promise<void>;
  dismiss(repositoryId: number): Promise<void>;
  createPullRequest(repositoryId: number): Promise<void>;
}

/** The minutes until the computer ends, if that is soon. */
export function minutesLeft(
  { status, absoluteExpiresAt }: CloudSessionLifecycle,
  now: number,
): number | null {
  const left = absoluteExpiresAt ? Date.parse(absoluteExpiresAt) - now : Number.POSITIVE_INFINITY;
  const isOn = status === "running" || status === "idle";
  return isOn && left < ABSOLUTE_EXPIRY_WARNING_MS ? Math.max(1, Math.round(left / 60_000)) : null;
}

export const computerOf = onePer(createComputer, (_host, session) => session);

function createComputer(host: Host, session: Session): Computer {
  const lifecycle = signal<CloudSessionLifecycle | null>(null);
  const manifest = signal<CloudRepositoryManifest | null>(null);
  const setup = signal("");
  const cloning = signal<readonly number[]>([]);
  const pushing = signal<readonly number[]>([]);
  const created = signal<ReadonlyMap<number, string>>(new Map());
  const place = () => ({ sessionId: session.id.peek() ?? "" });

  const takeLifecycle = (answer: CloudLifecycleAnswer) => {
    lifecycle.value = granted(answer).lifecycle;
  };
  const takeManifest = (answer: CloudManifestAnswer) => {
    setup.value = answer.environmentSetupStatus ?? "";
    manifest.value = granted(answer).manifest;
  };
  /** The service also answers the present repositories when it refuses a change. */
  const changed = <Answer extends { ok: boolean; manifest?: CloudRepositoryManifest }>(answer: Answer) => {
    if (answer.manifest) manifest.value = answer.manifest;
    granted(answer);
  };
  const during = async (busy: Signal<readonly number[]>, id: number, act: () => Promise<unknown>) => {
    busy.value = [...busy.peek(), id];
    try {
      await act();
    } finally {
      busy.value = busy.peek().filter((other) => other !== id);
    }
  };
  const readClocks = async () => takeLifecycle(await host.request("app/sandbox/lifecycle", place()));
  const readManifest = async () => takeManifest(await host.request("app/sandbox/repositories", place()));

  return {
    lifecycle,
    manifest,
    setup,
    cloning,
    pushing,
    created,
    async read() {
      await readClocks();
      await readManifest();
    },
    readClocks,
    suspend: async () => takeLifecycle(await host.request("app/sandbox/suspend", place())),
    resume: async () => takeLifecycle(await host.request("app/sandbox/resume", place())),
    clone: (repositoryId, ref) =>
      during(cloning, repositoryId, async () => {
        const clone = { repositoryId, ...(ref && { ref }) };
        changed(await host.request("app/sandbox/clone", { ...place(), clone }));
      }),
    dismiss: async (repositoryId) =>
      changed(await host.request("app/sandbox/repository/dismiss", { ...place(), repositoryId })),
    createPullRequest: (repositoryId) =>
      during(pushing, repositoryId, async () => {
        const asked = { ...place(), repositoryId };
        const { url } = granted(await host.request("app/sandbox/createPullRequest", asked));
        created.value = new Map([...created.peek(), [repositoryId, url]]);
        // It is there, even if the list can't be read now: a failure would make the person create it again.
        await readManifest().catch(() => undefined);
      }),
  };
}
