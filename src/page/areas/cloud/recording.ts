/*
 * Provides invented cloud data and answers with which the page can be played without a service.
 * `usual` holds the answers that the recordings share; each recording spreads them and adds or
 * replaces those it needs. Some answers are fixed, others are functions that wait first, so that
 * the states in between can be seen. The ids tie the data together: environments and clones refer
 * to the repositories of `connection`, and events to the session "c1".
 */
import type { CloudEnvironment } from "../../../shared/cloud/cloud-environments.ts";
import type {
  CloudRepositoryManifest,
  CloudSessionRepository,
} from "../../../shared/cloud/cloud-repositories.ts";
import type { CloudSessionLifecycle } from "../../../shared/cloud/cloud-session.ts";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { agentEvent, type Recording, record, shellAfter } from "../../host/recording.ts";

/**
 * Taken once, so that all times fit together, and from the real clock, so that what is "soon"
 * stays soon whenever the recording is played.
 */
const now = Date.now();
/**
 * A time relative to `now`, in the past if negative: `hours(0.4)` is 1,440,000 ms, or 24 minutes,
 * ahead.
 */
const hours = (number: number) => new Date(now + number * 3_600_000).toISOString();
const times = { createdAt: hours(-1), updatedAt: hours(-1) };

/**
 * The ids are the positions plus one, from 1 for "loja-web" to 4 for "entregas". `clone` counts on
 * this order, so a new repository belongs at the end.
 */
const connection = {
  githubLogin: "ana-praca",
  syncedAt: hours(-2),
  tokenInvalidAt: null,
  repositories: ["loja-web", "relatorios", "catalogo", "entregas"].map((repository, index) => ({
    repositoryId: index + 1,
    owner: "praca",
    repository,
    private: false,
    defaultBranch: "main",
  })),
};

/**
 * The fuller of the two environments: a script of two lines, and one repository on its default
 * branch beside one with a chosen branch.
 */
const environment: CloudEnvironment = {
  environmentId: 1,
  name: "Loja completa",
  environmentVariables: { BANCO_URL: "postgres://localhost/loja", LOJA_TOKEN: "segredo" },
  setupScript: "cd loja-web && npm ci\nnpm run banco:criar",
  repositories: [
    { repositoryId: 1, ref: null },
    { repositoryId: 2, ref: "vendas-2026" },
  ],
  networkAccess: "package_managers",
  createdByUserId: "ana",
  ...times,
};
/**
 * The sparse counterpart, without a script or network. The variables are not named here, so they
 * are those of `environment`.
 */
const reports: CloudEnvironment = {
  ...environment,
  environmentId: 2,
  name: "Relatórios",
  setupScript: null,
  repositories: [{ repositoryId: 2, ref: null }],
  networkAccess: "none",
};

/**
 * Describes a finished clone; `changed` comes last and wins. `clone(2, { ref: "vendas-2026" })` is
 * "relatorios" at "/workspace/relatorios", ready, on that branch, with "main" still as its
 * default.
 */
const clone = (repositoryId: number, changed: Partial<CloudSessionRepository>): CloudSessionRepository => {
  // An id outside the connection gives an empty name instead of an error.
  const repository = connection.repositories[repositoryId - 1]?.repository ?? "";
  return {
    ...{ repositoryId, owner: "praca", repository, requestedRef: null, ref: "main", defaultBranch: "main" },
    ...{ baseSha: "a1", checkoutAlias: repository, checkoutPath: `/workspace/${repository}` },
    ...{ status: "ready", failure: null, lastPush: null, pullRequest: null },
    ...times,
    ...changed,
  };
};

/**
 * Ends in 24 minutes, before the idle time of an hour runs out. `first` replaces this with 20
 * hours.
 */
const lifecycle: CloudSessionLifecycle = {
  status: "running",
  lastUserActivityAt: hours(0),
  idleExpiresAt: hours(1),
  absoluteExpiresAt: hours(0.4),
  workspaceExpiresAt: hours(200),
  stopReason: null,
  lastCheckpointAt: null,
};

/**
 * Saving answers with what was sent, but under id 3 and with a fixed network level, since the
 * request may lack one. The list is fixed as well, so a new environment doesn't appear in it after
 * saving.
 */
const usual: Recording["answers"] = {
  "workspace/recents": { dirs: ["/home/ana/bancada"] },
  "app/git/worktrees": { worktrees: [] },
  "app/sandbox/check": { ok: true, kind: "session", sessions: 1 },
  "app/sandbox/github": { ok: true, connection },
  "app/environments/list": { ok: true, maxRepositories: 5, environments: [environment, reports] },
  "app/environments/save": ({ save }) => ({
    ok: true,
    environment: { ...environment, ...save, environmentId: 3, networkAccess: "package_managers" },
  }),
};

/** From the choice of the place to the agent's first answer. */
export const first = record({
  settings: { cloudSessionsEnabled: true, model: "sonda-3-grande" },
  answers: {
    ...usual,
    "app/sandbox/lifecycle": { ok: true, lifecycle: { ...lifecycle, absoluteExpiresAt: hours(20) } },
    "app/sandbox/create": async (_, { wait }) => {
      // Long enough to see the step running before it is done.
      await wait(300);
      // The same id as in the events below, which would otherwise belong to another session.
      return { ok: true, sessionId: "c1", repositoryManifestVersion: 1 };
    },
    "app/sandbox/clone": async ({ clone: wish }, { wait }) => {
      await wait(300);
      // The wished branch is not looked at: the answer is on "main".
      return { ok: true, repository: clone(wish.repositoryId, {}) };
    },
    "app/sandbox/setup": async (_, { wait }) => {
      // The longest step. `prepareCloud` waits for each step before the next, so with two
      // repositories the preparation takes at least 300 + 2 × 300 + 2500 = 3400 ms.
      await wait(2500);
      return { ok: true, status: "succeeded", exitCode: 0, detail: null };
    },
    "agent/start": (_, { push }) => {
      // Pushed before the request is answered; the page already knows "c1" from the creation.
      push(agentEvent("c1", { type: "assistant-message", text: "Os dois totais batem.", partId: "p" }));
      push(agentEvent("c1", { type: "status", status: "done" }));
      push(agentEvent("c1", { type: "done" }));
      return { sessionId: "c1" };
    },
  },
});

/**
 * One repository with an open pull request, one on another branch and one whose cloning failed but
 * can be tried again. The fourth of the connection is absent and so can still be added.
 */
const manifest: CloudRepositoryManifest = {
  maxRepositories: 5,
  repositories: [
    clone(1, {
      pullRequest: {
        ...{ number: 118, url: "https://github.test/praca/loja-web/pull/118", state: "open", draft: false },
        ...{ headBranch: "feat/session", baseBranch: "main", updatedAt: hours(0) },
      },
    }),
    clone(2, { ref: "vendas-2026" }),
    clone(3, {
      status: "failed",
      failure: { code: "clone_failed", message: "O GitHub não respondeu.", retryable: true },
    }),
  ],
};

/** The computer of a session that has worked. */
export const repositories = record({
  kept: { workbench: { panel: "repositories" } },
  settings: { cloudSessionsEnabled: true },
  answers: {
    ...usual,
    "sessions/list": {
      sessions: [
        {
          ...{ id: "c1", cwd: CLOUD_FOLDER, title: "Total de março na loja", status: "idle" },
          ...{ createdAt: now, updatedAt: now },
        },
      ],
    },
    "sessions/timeline": {
      entries: [
        {
          kind: "user",
          text: "Descubra por que o total de março não bate.",
          partId: "1",
          turnIndex: 0,
          at: now,
        },
        { kind: "assistant", text: "Os dois totais agora usam a data do pagamento.", partId: "2", at: now },
      ],
    },
    "app/sandbox/lifecycle": { ok: true, lifecycle },
    "app/sandbox/suspend": {
      ok: true,
      lifecycle: { ...lifecycle, status: "stopped", stopReason: "user_suspend", idleExpiresAt: null },
    },
    "app/sandbox/repositories": { ok: true, repositoryManifestVersion: 1, manifest },
    "app/sandbox/clone": async ({ clone: wish }, { wait }) => {
      // Keeps the repository among those being cloned for two seconds.
      await wait(2000);
      const repository = clone(wish.repositoryId, {});
      // Drops the earlier entry, so that a second attempt at repository 3 replaces the failed one
      // instead of listing it twice. `manifest` itself stays as it was: reading the repositories
      // again brings back the old list.
      const others = manifest.repositories.filter(({ repositoryId }) => repositoryId !== wish.repositoryId);
      return { ok: true, repository, manifest: { ...manifest, repositories: [...others, repository] } };
    },
  },
  later: [shellAfter(100, { kind: "intent", intent: { kind: "openSession", sessionId: "c1" } })],
});

export const settings = record({
  settings: { cloudSessionsEnabled: true },
  answers: usual,
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "cloud" } })],
});

/** The cloud takes its time to save an environment: until `save()` is called. */
export const saving = record({
  ...settings,
  answers: {
    ...settings.answers,
    "app/environments/save": async () => {
      // Puts the promise's resolver on `globalThis` as `save`, so the request stays open until
      // that is called. A second request replaces the resolver of the first.
      await new Promise((save) => Object.assign(globalThis, { save }));
      // The fixed environment, whatever the form has sent.
      return { ok: true, environment };
    },
  },
});
