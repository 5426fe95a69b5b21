/** Where a session runs: on this machine, in a cloud sandbox, on a remote host. */
const HARNESS_IDS = ["omp", "vorq-cloud", "vorq-remote"] as const;
export type HarnessId = (typeof HARNESS_IDS)[number];

/** The harness of records that name none. */
export const LEGACY_SESSION_HARNESS: HarnessId = "omp";

export const asHarnessId = (value: unknown): HarnessId | null =>
  HARNESS_IDS.find((id) => id === value) ?? null;
