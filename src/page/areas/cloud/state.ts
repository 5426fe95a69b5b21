/*
 * Holds two kinds of shared state as signals: what the account has in the cloud, per host, and
 * what was chosen for a new session, per session. Reads go to the host, pass through `granted`,
 * which turns refusals into errors, and then set the signals that components render from.
 * Connecting GitHub is a loop of such reads that ends when the connection's sync time changes or
 * someone clears `isConnecting`. A session's choice is restored when it is created and written
 * back by an effect on every change.
 */
import { batch, effect, type Signal, signal } from "@preact/signals";
import {
  CLOUD_ENVIRONMENT_REPOSITORY_LIMIT,
  type CloudEnvironment,
  type CloudEnvironmentList,
  type CloudEnvironmentRepository,
} from "../../../shared/cloud/cloud-environments.ts";
import type {
  SandboxGitHubConnection,
  SandboxGitHubRepository,
} from "../../../shared/cloud/cloud-repositories.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import type { Host } from "../../host/bridge.ts";
import { onePer } from "../../store/one-per.ts";
import { keepChoice, type Session } from "../../store/session/session.ts";
import { texts } from "./texts.ts";

/**
 * The pause comes before each read in `connect`, so the first check also happens this long after
 * the page was requested.
 */
const CONNECTION_POLL_MS = 3000;

/** The account's environments and repositories in the cloud, shared by all places that show them. */
interface CloudAccount {
  readonly environments: Signal<CloudEnvironmentList>;
  /** Null when no GitHub account is connected, undefined until that is known. */
  readonly connection: Signal<SandboxGitHubConnection | null | undefined>;
  /** The person is connecting the account in the browser. */
  readonly isConnecting: Signal<boolean>;
  read(): Promise<void>;
  /** Makes the service ask GitHub again. */
  refresh(): Promise<void>;
  /** Opens GitHub's page and waits until the account is connected or `isConnecting` is set to false. */
  connect(): Promise<void>;
  /**
   * Gives undefined for a repository that is not granted, and for every id while no connection is
   * known.
   */
  find(repositoryId: number): SandboxGitHubRepository | undefined;
  nameOf(repositoryId: number): string;
}

/**
 * Callers ask for the account on each render and rely on getting the same object for the same
 * host. Effects depend on it, and `isConnecting` has to be the same signal for the button and the
 * loop.
 */
export const cloudAccount = onePer(createAccount);

/** The service's answer; throws when it was a refusal. */
export function granted<Answer extends { ok: boolean }>(answer: Answer): Extract<Answer, { ok: true }> {
  // The cast is needed because the check of `ok` does not narrow the generic type.
  if (answer.ok) return answer as Extract<Answer, { ok: true }>;
  throw new Error((answer as { error?: string }).error ?? texts.connectionFailed());
}

function createAccount(host: Host): CloudAccount {
  const environments = signal<CloudEnvironmentList>({
    maxRepositories: CLOUD_ENVIRONMENT_REPOSITORY_LIMIT,
    environments: [],
  });
  const connection = signal<SandboxGitHubConnection | null | undefined>(undefined);
  const isConnecting = signal(false);

  // The signal is set only after the answer was accepted, so a refused or failed read keeps the
  // last known connection. An answer without a connection is stored as null, which tells "none"
  // from "not read yet".
  const readConnection = async (how: { refresh?: boolean; verify?: boolean } = {}) => {
    const answer = granted(await host.request("app/sandbox/github", how));
    connection.value = answer.connection ?? null;
    return answer;
  };

  const readEnvironments = async () => {
    environments.value = granted(await host.request("app/environments/list"));
  };

  // Reads the signal with `value`, so a component that calls `find` or `nameOf` while rendering is
  // rendered again when the connection arrives, and "Repository 7" gives way to the real name.
  const find = (id: number) => connection.value?.repositories.find(({ repositoryId }) => repositoryId === id);

  return {
    environments,
    connection,
    isConnecting,
    find,
    async read() {
      // One is of use without the other.
      const read = await Promise.allSettled([readEnvironments(), readConnection()]);
      // Both reads have ended by now, and the one that worked has set its signal. If both failed,
      // the error of the environments is thrown, being first in the list.
      const refused = read.find((result) => result.status === "rejected");
      if (refused) throw refused.reason;
    },
    async refresh() {
      // The connection is stored before `refreshError` is looked at, so the page shows what the
      // service has even when asking GitHub failed.
      const { refreshError } = await readConnection({ refresh: true, verify: true });
      if (refreshError) throw new Error(refreshError);
    },
    async connect() {
      // The sync time serves as the mark of completion, so the loop also works for an account that
      // is already connected. Without a connection it is undefined, and any sync time differs from
      // that.
      const before = connection.peek()?.syncedAt;
      // Comes before the flag is set: a refusal throws here and leaves no one waiting.
      granted(await host.request("app/sandbox/github/connect"));
      isConnecting.value = true;
      // Setting the flag to false does not cut the pause short; one more read follows before the
      // loop ends.
      while (isConnecting.peek()) {
        await new Promise((resolve) => setTimeout(resolve, CONNECTION_POLL_MS));
        // Errors are ignored while the person is in the browser, since the next try follows soon.
        await readConnection().catch(() => undefined);
        const now = connection.peek();
        if (now && now.syncedAt !== before) isConnecting.value = false;
      }
    },
    nameOf(repositoryId) {
      const found = find(repositoryId);
      return found ? `${found.owner}/${found.repository}` : texts.unknownRepository(repositoryId);
    },
  };
}

/** The choices for a new session in the cloud. */
interface CloudChoice {
  readonly environment: Signal<Pick<CloudEnvironment, "environmentId" | "name"> | null>;
  readonly repositories: Signal<readonly CloudEnvironmentRepository[]>;
  /** The environment's script has not run yet. */
  readonly needsSetup: Signal<boolean>;
  /**
   * Choosing null clears the environment and the need for setup but leaves the repositories as
   * they are.
   */
  choose(environment: CloudEnvironment | null): void;
}

export const cloudChoice = onePer(createChoice);

function createChoice(session: Session): CloudChoice {
  // `peek` takes the stored choice once; from here on the signals are the source and the session
  // receives the copy.
  const kept = readKept(session.choices.peek().cloud);
  const environment = signal(kept.environment);
  const repositories = signal<readonly CloudEnvironmentRepository[]>(kept.repositories);
  const needsSetup = signal(kept.needsSetup);
  // Runs once right away, which writes the restored choice back in its checked form, and then
  // after each change of the three signals.
  effect(() => {
    // Without an environment or a repository, undefined is kept, so `needsSetup` is not stored by
    // itself.
    const isChosen = environment.value !== null || repositories.value.length > 0;
    // `choose` puts the whole environment into the signal; picking these two fields keeps its
    // script and the rest out of the stored choice.
    const { environmentId, name } = environment.value ?? {};
    const chosen = {
      environment: environment.value && { environmentId, name },
      repositories: repositories.value,
      needsSetup: needsSetup.value,
    };
    keepChoice(session, "cloud", isChosen ? chosen : undefined);
  });
  return {
    environment,
    repositories,
    needsSetup,
    // Batched so that the effect runs once with all the new values, and no state is stored that
    // pairs the new environment with the previous repositories.
    choose: (chosen) =>
      batch(() => {
        environment.value = chosen;
        needsSetup.value = chosen?.setupScript != null;
        if (chosen) repositories.value = chosen.repositories;
      }),
  };
}

/**
 * The stored value is of unknown shape, so each field is checked. An environment without a usable
 * id becomes null, a repository without one is dropped, and the others stay: an entry with id 5
 * and ref "dev" survives next to one that has only a ref. `needsSetup` counts only if it is
 * exactly true.
 */
function readKept(value: unknown) {
  const kept = asRecord(value);
  const known = asRecord(kept?.environment);
  const environmentId = asNumber(known?.environmentId);
  return {
    environment: environmentId === null ? null : { environmentId, name: str(known?.name) },
    repositories: (asArray(kept?.repositories) ?? []).flatMap((entry): CloudEnvironmentRepository[] => {
      const repository = asRecord(entry);
      const repositoryId = asNumber(repository?.repositoryId);
      return repositoryId === null ? [] : [{ repositoryId, ref: asString(repository?.ref) }];
    }),
    needsSetup: kept?.needsSetup === true,
  };
}
