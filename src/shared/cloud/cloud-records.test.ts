/*
 * Checks how strictly the cloud readers treat wire data: manifests and environments become null as
 * a whole when a part is invalid, while sessions, setup results and lists of granted repositories
 * keep what can be read. Each case changes a small valid record, so one deviation decides the
 * outcome.
 */
import { expect, test } from "vitest";
import { readCloudEnvironmentList, readCloudSetupRunResult } from "./cloud-environments.ts";
import { readCloudRepositoryManifest, readRepositories } from "./cloud-repositories.ts";
import { readSession } from "./cloud-session.ts";

const repository = {
  ...{ repository_id: 1, owner: "o", repository: "r", ref: "main", base_sha: "a", checkout_alias: "r" },
  ...{ checkout_path: "/workspace/r", status: "ready", created_at: "some day", updated_at: "some day" },
};
/**
 * Ids count up from 1, so entries are distinct. `changed` is spread last and can override them:
 * with `repository_id: 7`, two entries share an id and the manifest is refused.
 */
const manifest = (count: number, changed: object = {}, most: unknown = 5) => ({
  max_repositories: most,
  repositories: Array.from({ length: count }, (_, index) => ({
    ...repository,
    repository_id: index + 1,
    ...changed,
  })),
});

// The limit is the smaller of the service's number and 5. So 5 entries pass with a stated 8 and 6
// don't, and 4 fail with a stated 3.
test.each([
  [manifest(5, {}, 8), 5],
  [manifest(1, { requested_ref: null, pull_request: null }), 1],
  [manifest(6, {}, 8), null],
  [manifest(4, {}, 3), null],
  [manifest(2, { repository_id: 7 }), null],
  [manifest(0, {}, 2.5), null],
  [manifest(1, { requested_ref: 7 }), null],
  [manifest(1, { pull_request: { number: 1, draft: "yes" } }), null],
  [manifest(1, { pull_request: { number: 1, url: "" } }), null],
  [manifest(1, { status: "lost" }), null],
])("a manifest is whole or nothing: %#", (wire, count) => {
  // An unreadable manifest gives undefined here, which `toBe(null)` would not accept.
  expect(readCloudRepositoryManifest(wire)?.repositories.length ?? null).toBe(count);
});

const environment = {
  ...{ environment_id: 1, name: "e", repositories: [], created_by_user_id: "u" },
  ...{ created_at: "some day", updated_at: "some day" },
};
test.each([
  [
    { environment_variables: { A: "" } },
    { environmentVariables: { A: "" }, networkAccess: "package_managers" },
  ],
  [{ environment_variables: { A: 1 } }, undefined],
  [{ network_access: "lan" }, undefined],
  [{ repositories: [{ repository_id: 1 }, { repository_id: 1, ref: "x" }] }, undefined],
])("an environment with %o", (changed, read) => {
  const list = readCloudEnvironmentList({
    max_repositories: 9,
    environments: [{ ...environment, ...changed }],
  });
  // When the list is null both sides are undefined; otherwise only the named fields are compared.
  expect(list?.environments[0]).toEqual(read && expect.objectContaining(read));
});

test("a session with what its services say, and clocks only where there is a time", () => {
  const session = readSession({
    session_id: "s",
    assignment_generation: 2,
    managed_services: [
      { name: "coding_harness", status: "ready", assignment_generation: 3 },
      { name: "other", status: "failed", assignment_generation: 9 },
    ],
    github_repository_manifest_version: "1",
    environment_id: 0,
    stop_reason: "paused",
    idle_expires_at: "2026-01-01T00:00:00Z",
    absolute_expires_at: "some day",
  });
  // The generation is the larger of the session's 2 and the harness's 3; the 9 belongs to another
  // service and is ignored.
  expect(session).toMatchObject({
    ...{ assignmentGeneration: 3, serviceReady: true, repositoryManifestVersion: 0, environmentId: null },
    lifecycle: { stopReason: null, idleExpiresAt: "2026-01-01T00:00:00Z", absoluteExpiresAt: null },
  });
});

test("what is only informative never spoils the rest", () => {
  expect(readCloudSetupRunResult({ status: "failed", exit_code: 1.5 })).toMatchObject({ exitCode: null });
  const wire = { repository_id: 1, owner: "o", repository: "r" };
  // The id "12" is a text, so that entry is dropped and the other one stays.
  expect(readRepositories([{ ...wire, repository_id: "12" }, wire])).toHaveLength(1);
});
