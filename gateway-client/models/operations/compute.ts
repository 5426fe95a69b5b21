/*
 * Builds the response types for compute calls by joining each success shape from the components
 * module with one shared error envelope in a union. A failure is thus a possible value of the same
 * type, and a caller has to narrow the result before reading success fields. The pricing union is
 * wrapped once more so that response headers travel with it. Aliases give the same union to each
 * operation that answers with that resource.
 */
import { headers } from "../../lib/answers.ts";
import { object, union, type ValueOf } from "../../lib/schema.ts";
import * as components from "../../models/components/index.ts";

/**
 * Terminating shares this union with creating and reading, so its success value is a service
 * record and not an empty reply.
 */
export const ServiceAnswer = union(components.ComputeService, components.ComputeErrorEnvelope);
export type ServiceAnswer = ValueOf<typeof ServiceAnswer>;
export {
  ServiceAnswer as CreateServiceResponse,
  ServiceAnswer as GetServiceResponse,
  ServiceAnswer as TerminateServiceResponse,
  ServiceAnswer as UpdateServiceScalingResponseResult,
};

export const JobAnswer = union(components.ComputeJob, components.ComputeErrorEnvelope);
export type JobAnswer = ValueOf<typeof JobAnswer>;
export { JobAnswer as CreateJobResponse, JobAnswer as GetJobResponse, JobAnswer as TerminateJobResponse };

/**
 * Deletion likewise yields a volume record or the error envelope.
 */
export const VolumeAnswer = union(components.ComputeStandaloneVolume, components.ComputeErrorEnvelope);
export type VolumeAnswer = ValueOf<typeof VolumeAnswer>;
export {
  VolumeAnswer as CreateStandaloneVolumeResponse,
  VolumeAnswer as DeleteStandaloneVolumeResponse,
  VolumeAnswer as GetStandaloneVolumeResponse,
};

export const SecretAnswer = union(components.ComputeSecret, components.ComputeErrorEnvelope);
export type SecretAnswer = ValueOf<typeof SecretAnswer>;
export { SecretAnswer as CreateComputeSecretResponse, SecretAnswer as GetComputeSecretResponse };

export const TenantAnswer = union(components.ComputeTenant, components.ComputeErrorEnvelope);
export type TenantAnswer = ValueOf<typeof TenantAnswer>;
export { TenantAnswer as GetComputeTenantResponse, TenantAnswer as PutComputeTenantResponse };

export const PricingAnswer = union(components.ComputePricing, components.ComputeErrorEnvelope);
export type PricingAnswer = ValueOf<typeof PricingAnswer>;
export { PricingAnswer as GetPricingResponseResult, PricingAnswer as PutPricingResponseResult };

/**
 * The pricing or error value sits one level down, in Result. This wrapper takes the plain Response
 * names, so the bare union is exported with the suffix ResponseResult; mixing up the two skips or
 * repeats a level.
 */
export const PricingWithHeaders = object({
  Headers: headers,
  Result: PricingAnswer,
});
export interface PricingWithHeaders extends ValueOf<typeof PricingWithHeaders> {}
export { PricingWithHeaders as GetPricingResponse, PricingWithHeaders as PutPricingResponse };

/**
 * Jobs and services share this union, so the type alone does not say which of them a list belongs
 * to.
 */
export const EventListAnswer = union(components.ComputeEventList, components.ComputeErrorEnvelope);
export type EventListAnswer = ValueOf<typeof EventListAnswer>;
export { EventListAnswer as ListJobEventsResponse, EventListAnswer as ListServiceEventsResponse };

export const InstanceListAnswer = union(components.ComputeInstanceList, components.ComputeErrorEnvelope);
export type InstanceListAnswer = ValueOf<typeof InstanceListAnswer>;
export { InstanceListAnswer as ListJobInstancesResponse, InstanceListAnswer as ListServiceInstancesResponse };

export const LogListAnswer = union(components.ComputeLogList, components.ComputeErrorEnvelope);
export type LogListAnswer = ValueOf<typeof LogListAnswer>;
export { LogListAnswer as ListJobLogsResponse, LogListAnswer as ListServiceLogsResponse };
