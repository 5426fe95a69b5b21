import {
  enumeration,
  integer,
  list,
  literal,
  object,
  optional,
  string,
  tagged,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** What the shell may do with a mounted memory store. */
export const Access = enumeration({ ReadOnly: "read_only", ReadWrite: "read_write" });
export type Access = ValueOf<typeof Access>;

/** A memory store that the shell finds in its container. */
export const MemoryStoreMount = object({
  store_id: string,
  label: string,
  access: withDefault(Access, "read_only"),
  description: optional(string),
  instructions: optional(string),
});
export interface MemoryStoreMount extends ValueOf<typeof MemoryStoreMount> {}

/** A secret that the container may use with one domain. */
export const ShellNetworkPolicyDomainSecret = object({
  domain: string,
  name: string,
  value: string,
});
export interface ShellNetworkPolicyDomainSecret extends ValueOf<typeof ShellNetworkPolicyDomainSecret> {}

/** The domains that the container may reach. */
export const ShellNetworkPolicy = object({
  type: literal("allowlist"),
  allowed_domains: optional(list(string)),
  domain_secrets: optional(list(ShellNetworkPolicyDomainSecret)),
});
export interface ShellNetworkPolicy extends ValueOf<typeof ShellNetworkPolicy> {}

/** A skill that the gateway offers ready-made, by its name. */
export const PreconfiguredSkillReference = object({
  type: literal("preconfigured"),
  name: string,
});
export interface PreconfiguredSkillReference extends ValueOf<typeof PreconfiguredSkillReference> {}

/** A skill's version, by name or by number. */
export const SkillReferenceVersion = union(string, integer);
export type SkillReferenceVersion = ValueOf<typeof SkillReferenceVersion>;

/** An uploaded skill, by its id; without a version, the default one. */
export const SkillReference = object({
  type: literal("skill_reference"),
  skill_id: string,
  version: optional(SkillReferenceVersion),
});
export interface SkillReference extends ValueOf<typeof SkillReference> {}

/** A skill that the shell can use; one of another kind arrives as unknown. */
export const SkillEntry = tagged("type", SkillReference, PreconfiguredSkillReference);
export type SkillEntry = ValueOf<typeof SkillEntry>;

/** A container that the gateway provides for the shell. */
export const ShellEnvironmentContainerAuto = object({
  type: literal("container_auto"),
  network_policy: optional(ShellNetworkPolicy),
  skills: optional(list(SkillEntry)),
  memory_stores: optional(list(MemoryStoreMount)),
});
export interface ShellEnvironmentContainerAuto extends ValueOf<typeof ShellEnvironmentContainerAuto> {}

/** An existing container, named by its id. */
export const ShellEnvironmentContainerReference = object({
  type: literal("container_reference"),
  container_id: string,
  network_policy: optional(ShellNetworkPolicy),
  skills: optional(list(SkillEntry)),
  memory_stores: optional(list(MemoryStoreMount)),
});
export interface ShellEnvironmentContainerReference
  extends ValueOf<typeof ShellEnvironmentContainerReference> {}

/** Where the shell runs; another place arrives as unknown. */
export const ShellEnvironment = tagged(
  "type",
  ShellEnvironmentContainerAuto,
  ShellEnvironmentContainerReference,
);
export type ShellEnvironment = ValueOf<typeof ShellEnvironment>;

/** A shell that the model can use. */
export const ShellToolDefinition = object({
  type: literal("shell"),
  environment: optional(ShellEnvironment),
});
export interface ShellToolDefinition extends ValueOf<typeof ShellToolDefinition> {}

/** Further names of the forms above, one for each model that uses them. */
export { Access as MemoryMountAccess };
