import {
  enumeration,
  type InputOf,
  integer,
  list,
  map,
  number,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** Whether work goes where there is most room or where it is cheapest. */
export const ComputePlacementStrategy = enumeration({
  CapacityOptimized: "capacity_optimized",
  LowestCost: "lowest_cost",
});
export type ComputePlacementStrategy = InputOf<typeof ComputePlacementStrategy>;

/** What a port of a container speaks. */
export const Protocol = enumeration({ Http: "http", Tcp: "tcp" });
export type Protocol = InputOf<typeof Protocol>;

/** The machines that some work needs. */
export const ComputeRequest = object({
  accelerator: string,
  ephemeral_disk_gb: integer,
  gpu_count: integer,
  instance_count: optional(integer),
  interconnect: optional(string),
  vcpu_count: optional(integer),
});
export interface ComputeRequest extends ValueOf<typeof ComputeRequest> {}

/** The providers that may run the work, and how one is chosen. */
export const ComputePlacement = object({
  providers: optional(list(string)),
  strategy: optional(ComputePlacementStrategy),
});
export interface ComputePlacement extends InputOf<typeof ComputePlacement> {}

/** Who may log in to the running container. */
export const ComputeAccessCreate = object({
  ssh_public_key: optional(string),
});
export interface ComputeAccessCreate extends InputOf<typeof ComputeAccessCreate> {}

/** What work may cost and how long it may run before it is ended. */
export const ComputeLimits = object({
  max_cost_usd: optional(number),
  max_runtime_hours: optional(number),
});
export interface ComputeLimits extends ValueOf<typeof ComputeLimits> {}

/** Shows the container a volume under a path. */
export const ComputeStandaloneVolumeMount = object({
  mount_path: string,
  volume_id: string,
});
export interface ComputeStandaloneVolumeMount extends ValueOf<typeof ComputeStandaloneVolumeMount> {}

/** A port that the container opens to the outside. */
export const ComputePort = object({
  container_port: integer,
  name: string,
  protocol: Protocol,
});
export interface ComputePort extends InputOf<typeof ComputePort> {}

/** The login for a private image. */
export const ComputeRegistryCredential = object({
  password: string,
  username: string,
});
export interface ComputeRegistryCredential extends InputOf<typeof ComputeRegistryCredential> {}

/** One value of a stored secret, for an environment variable. */
export const ComputeSecretReference = object({
  key: string,
  secret_id: string,
});
export interface ComputeSecretReference extends InputOf<typeof ComputeSecretReference> {}

/** A container that runs a command. One that has a script besides is read as this too. */
export const ComputeContainerCreate1 = object({
  command: list(string),
  env: optional(map(string)),
  image: string,
  image_pull_secret: optional(string),
  ports: optional(list(ComputePort)),
  registry_credential: optional(ComputeRegistryCredential),
  script_b64: optional(string),
  secret_env: optional(map(ComputeSecretReference)),
});
export interface ComputeContainerCreate1 extends InputOf<typeof ComputeContainerCreate1> {}

/** A container that runs a script, given in base64. */
export const ComputeContainerCreate2 = object({
  command: optional(list(string)),
  env: optional(map(string)),
  image: string,
  image_pull_secret: optional(string),
  ports: optional(list(ComputePort)),
  registry_credential: optional(ComputeRegistryCredential),
  script_b64: string,
  secret_env: optional(map(ComputeSecretReference)),
});
export interface ComputeContainerCreate2 extends InputOf<typeof ComputeContainerCreate2> {}

/** What to run: an image with a command or a script. */
export const ComputeContainerCreate = union(ComputeContainerCreate1, ComputeContainerCreate2);
export type ComputeContainerCreate = InputOf<typeof ComputeContainerCreate>;

/** Work that runs once and ends. */
export const ComputeJobCreate = object({
  access: optional(ComputeAccessCreate),
  compute: ComputeRequest,
  container: ComputeContainerCreate,
  limits: optional(ComputeLimits),
  name: optional(string),
  placement: optional(ComputePlacement),
  volumes: optional(list(ComputeStandaloneVolumeMount)),
});
export interface ComputeJobCreate extends InputOf<typeof ComputeJobCreate> {}
