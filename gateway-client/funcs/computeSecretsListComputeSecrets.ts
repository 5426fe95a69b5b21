/*
 * Declares the paged call for secrets, in which one union describes both a page and an error.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  type InputOf,
  integer,
  object,
  optional,
  string,
  union,
  type ValueOf,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * There is no filter here, just paging: a first request can be empty and gets a limit of 50.
 */
export const ListComputeSecretsRequest = object({
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListComputeSecretsRequest extends InputOf<typeof ListComputeSecretsRequest> {}

/**
 * Must stand above the endpoint() call, which reads it while the module loads.
 */
export const ListComputeSecretsResponse = union(
  components.ComputeSecretList,
  components.ComputeErrorEnvelope,
);
export type ListComputeSecretsResponse = ValueOf<typeof ListComputeSecretsResponse>;

/** One page of the secrets. */
export const computeSecretsListComputeSecrets = endpoint({
  id: "listComputeSecrets",
  at: "GET /api/v1/compute/secrets",
  request: ListComputeSecretsRequest,
  answers: answer([200, "default"], ListComputeSecretsResponse),
});
