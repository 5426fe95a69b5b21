import {
  boolean,
  date,
  dateTime,
  enumeration,
  extensible,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** The kind of API endpoint that a model serves. */
export const AutoEndpoint = enumeration({
  Responses: "responses",
  Completions: "completions",
  Embeddings: "embeddings",
  Images: "images",
  Transcriptions: "transcriptions",
  Tts: "tts",
});
export type AutoEndpoint = ValueOf<typeof AutoEndpoint>;

/** The kind of provider API through which the gateway reaches a model. */
export const ApiProviderType = enumeration({
  Groq: "groq",
  Azure: "azure",
  Quarnel: "quarnel",
  QuarnelGateway: "quarnelGateway",
  Fal: "fal",
  Openai: "openai",
});
export type ApiProviderType = InputOf<typeof ApiProviderType>;

/** A kind of content that a model takes in or gives out. */
export const Modality = enumeration({ Text: "text", Image: "image", Audio: "audio", Video: "video" });
export type Modality = InputOf<typeof Modality>;

/** What a model takes in. */
export const AddCatalogModelRequestInput = Modality;
export type AddCatalogModelRequestInput = Modality;

/** What a model gives out. */
export const AddCatalogModelRequestOutput = Modality;
export type AddCatalogModelRequestOutput = Modality;

/** Whose requests a rate limit counts together. */
export const Scope = enumeration({
  Global: "global",
  Org: "org",
  User: "user",
  ApiKey: "apiKey",
  ExternalUser: "externalUser",
});
export type Scope = InputOf<typeof Scope>;

/** The HTTP method with which a model's health is checked. */
export const HealthCheckMethod = enumeration({ Get: "GET", Head: "HEAD" });
export type HealthCheckMethod = InputOf<typeof HealthCheckMethod>;

/** The HTTP method of periodic health checks. */
export const AddCatalogModelRequestHealthCheckMethod = HealthCheckMethod;
export type AddCatalogModelRequestHealthCheckMethod = HealthCheckMethod;

/** How far a catalogue model is activated. The gateway alone knows the states: any text passes. */
export const CatalogActivationState = string;
export type CatalogActivationState = ValueOf<typeof CatalogActivationState>;

/** Which catalogue a definition stems from. The gateway alone knows the sources: any text passes. */
export const RegistrySource = string;
export type RegistrySource = ValueOf<typeof RegistrySource>;

/** One organization's access to one catalogue model, and whether the model is active there. */
export const AccessEntry = object({
  org_id: string,
  model_id: string,
  granted_by: string,
  granted_at: dateTime,
  activation_state: CatalogActivationState,
  blocker_source: nullable(RegistrySource),
  activated_by: nullable(string),
  activated_at: nullable(dateTime),
});
export interface AccessEntry extends ValueOf<typeof AccessEntry> {}

/** The catalogue models granted to one organization, with whatever else the gateway says about the list. */
export const AccessListResponse = extensible({
  data: list(AccessEntry),
});
export interface AccessListResponse extends ValueOf<typeof AccessListResponse> {}

/** All the catalogue models that an organization may use from now on. */
export const AccessMutationRequest = object({
  model_ids: list(string),
});
export interface AccessMutationRequest extends InputOf<typeof AccessMutationRequest> {}

/** Catalogue models that an organization may use besides those it has. */
export const AddAccessMutationRequest = object({
  model_ids: list(string),
  activate: optional(boolean),
});
export interface AddAccessMutationRequest extends InputOf<typeof AddAccessMutationRequest> {}

/** An organization's catalogue models after a change. */
export const AccessMutationResponse = object({
  org_id: string,
  model_ids: list(string),
});
export interface AccessMutationResponse extends ValueOf<typeof AccessMutationResponse> {}

/** Makes a model name active, with the definition of one source. */
export const ActivateRegistryEntryRequest = object({
  source: RegistrySource,
  model_id: string,
});
export interface ActivateRegistryEntryRequest extends InputOf<typeof ActivateRegistryEntryRequest> {}

/** The gateway shows the provider an API key, given here or in an environment variable. */
export const Auth1 = object({
  type: literal("api-key"),
  value: optional(string),
  envVar: optional(string),
  headerName: optional(string),
});
export interface Auth1 extends InputOf<typeof Auth1> {}

/** The gateway sends headers of its own to the provider. */
export const Auth2 = object({
  type: literal("custom-headers"),
  headers: map(string),
  envVars: optional(map(string)),
});
export interface Auth2 extends InputOf<typeof Auth2> {}

/** The provider asks for no credential. */
export const Auth3 = object({
  type: literal("none"),
});
export interface Auth3 extends InputOf<typeof Auth3> {}

/** An API key as a part of a composite. */
export const Strategies1 = Auth1;
export type Strategies1 = Auth1;

/** Headers as a part of a composite. */
export const Strategies2 = Auth2;
export type Strategies2 = Auth2;

/** No credential as a part of a composite. */
export const Strategies3 = Auth3;
export type Strategies3 = Auth3;

/** An API key, two composites deep. */
export const AddCatalogModelRequestStrategies1 = Auth1;
export type AddCatalogModelRequestStrategies1 = Auth1;

/** Headers, two composites deep. */
export const AddCatalogModelRequestStrategies2 = Auth2;
export type AddCatalogModelRequestStrategies2 = Auth2;

/** No credential, two composites deep. */
export const AddCatalogModelRequestStrategies3 = Auth3;
export type AddCatalogModelRequestStrategies3 = Auth3;

/** The innermost composite: what it holds is not looked at. */
export const AddCatalogModelRequestStrategies4 = object({
  type: literal("composite"),
  strategies: optional(json),
});
export interface AddCatalogModelRequestStrategies4
  extends InputOf<typeof AddCatalogModelRequestStrategies4> {}

/** One way to authenticate, two composites deep. */
export const StrategiesStrategies = union(Auth1, Auth2, Auth3, AddCatalogModelRequestStrategies4);
export type StrategiesStrategies = InputOf<typeof StrategiesStrategies>;

/** A composite inside a composite. */
export const Strategies4 = object({
  type: literal("composite"),
  strategies: list(StrategiesStrategies),
});
export interface Strategies4 extends InputOf<typeof Strategies4> {}

/** One way to authenticate, as a part of a composite. */
export const Strategies = union(Auth1, Auth2, Auth3, Strategies4);
export type Strategies = InputOf<typeof Strategies>;

/** Several ways to authenticate, used together. */
export const Auth4 = object({
  type: literal("composite"),
  strategies: list(Strategies),
});
export interface Auth4 extends InputOf<typeof Auth4> {}

/** How the gateway authenticates to a model's provider. */
export const Auth = union(Auth1, Auth2, Auth3, Auth4);
export type Auth = InputOf<typeof Auth>;

/** What a model takes in and gives out. */
export const AddCatalogModelRequestModalities = object({
  input: list(AddCatalogModelRequestInput),
  output: list(AddCatalogModelRequestOutput),
});
export interface AddCatalogModelRequestModalities extends InputOf<typeof AddCatalogModelRequestModalities> {}

/** The largest image that a model takes. */
export const MaxImageResolution = object({
  maxWidth: integer,
  maxHeight: integer,
});
export interface MaxImageResolution extends InputOf<typeof MaxImageResolution> {}

/** The smallest image that a model takes; its keys too are named after a maximum. */
export const MinImageResolution = MaxImageResolution;
export type MinImageResolution = MaxImageResolution;

/** What a model can do and which parameters it understands. */
export const Capabilities = object({
  modalities: AddCatalogModelRequestModalities,
  reasoning: boolean,
  supportedBase64Formats: optional(list(string)),
  supportsCompletionVideoUrlMessage: optional(boolean),
  supportsStructuredOutputs: optional(boolean),
  supportsTemperature: optional(boolean),
  supportsTopP: optional(boolean),
  supportsImageDetailOriginal: optional(boolean),
  maxImageResolution: optional(MaxImageResolution),
  minImageResolution: optional(MinImageResolution),
});
export interface Capabilities extends InputOf<typeof Capabilities> {}

/** How many requests over a rate limit wait, and how long. */
export const Queue = object({
  maxDepth: integer,
  maxWaitMs: integer,
});
export interface Queue extends InputOf<typeof Queue> {}

/** One rate limit of a model. */
export const RateLimits = object({
  scope: Scope,
  rpm: integer,
  duration: optional(integer),
  queue: optional(Queue),
});
export interface RateLimits extends InputOf<typeof RateLimits> {}

/** How many requests a model serves at a time. */
export const Concurrency = object({
  max: integer,
  maxWaitMs: optional(integer),
});
export interface Concurrency extends InputOf<typeof Concurrency> {}

/** Sampling parameters for requests that bring none. */
export const DefaultParams = object({
  temperature: optional(number),
  topP: optional(number),
  presencePenalty: optional(number),
  frequencyPenalty: optional(number),
});
export interface DefaultParams extends InputOf<typeof DefaultParams> {}

/** Reroutes requests that carry this kind of content. */
export const Trigger1 = object({
  type: literal("input-modality"),
  modality: Modality,
});
export interface Trigger1 extends InputOf<typeof Trigger1> {}

/** Reroutes requests with content encoded in base64. */
export const Trigger2 = object({
  type: literal("base64-input"),
});
export interface Trigger2 extends InputOf<typeof Trigger2> {}

/** Reroutes requests that exceed the context window. */
export const Trigger3 = object({
  type: literal("context-exceeded"),
});
export interface Trigger3 extends InputOf<typeof Trigger3> {}

/** Reroutes requests that failed. */
export const Trigger4 = object({
  type: literal("error-fallback"),
});
export interface Trigger4 extends InputOf<typeof Trigger4> {}

/** When a request goes to another model. */
export const Trigger = union(Trigger1, Trigger2, Trigger3, Trigger4);
export type Trigger = InputOf<typeof Trigger>;

/** Sends some of a model's requests to another one. */
export const RerouteRules = object({
  trigger: Trigger,
  targetModelId: string,
  preserveParams: optional(boolean),
  log: optional(boolean),
});
export interface RerouteRules extends InputOf<typeof RerouteRules> {}

/** The output dimensions among which a request may choose. */
export const Dimensions2 = object({
  min: integer,
  max: integer,
  default: integer,
});
export interface Dimensions2 extends InputOf<typeof Dimensions2> {}

/** The output dimensions of an embedding model: a range or one fixed number. */
export const Dimensions = union(Dimensions2, integer);
export type Dimensions = InputOf<typeof Dimensions>;

/** What an embedding model takes and gives at a time. */
export const EmbeddingLimits = object({
  maxBatchSize: optional(integer),
  dimensions: optional(Dimensions),
});
export interface EmbeddingLimits extends InputOf<typeof EmbeddingLimits> {}

/** No health checks. */
export const HealthCheck1 = object({
  mode: literal("off"),
});
export interface HealthCheck1 extends InputOf<typeof HealthCheck1> {}

/** A check before a model is used. */
export const HealthCheck2 = object({
  mode: literal("preflight"),
  path: string,
  method: optional(HealthCheckMethod),
  timeoutMs: optional(integer),
  cacheTtlSeconds: optional(integer),
});
export interface HealthCheck2 extends InputOf<typeof HealthCheck2> {}

/** A check at regular intervals. */
export const HealthCheck3 = object({
  mode: literal("periodic"),
  intervalSeconds: integer,
  path: string,
  method: optional(AddCatalogModelRequestHealthCheckMethod),
  timeoutMs: optional(integer),
  cacheTtlSeconds: optional(integer),
});
export interface HealthCheck3 extends InputOf<typeof HealthCheck3> {}

/** How the gateway finds out whether a model is available. */
export const HealthCheck = union(HealthCheck1, HealthCheck2, HealthCheck3);
export type HealthCheck = InputOf<typeof HealthCheck>;

/** Facts about a model for people who choose one. */
export const ModelCard = object({
  parameterCount: optional(integer),
  activeParameterCount: optional(integer),
  releaseDate: optional(date),
});
export interface ModelCard extends InputOf<typeof ModelCard> {}

/** The complete definition of a model that an organization adds to its catalogue. */
export const AddCatalogModelRequest = object({
  id: string,
  provider: string,
  modelId: string,
  displayName: optional(string),
  baseUrl: optional(string),
  apiFormat: AutoEndpoint,
  apiProviderType: ApiProviderType,
  created: integer,
  auth: Auth,
  capabilities: Capabilities,
  contextWindow: optional(integer),
  rpm: optional(integer),
  rateLimits: optional(list(RateLimits)),
  concurrency: optional(Concurrency),
  requestTimeoutMs: optional(integer),
  maxRetries: optional(integer),
  defaultParams: optional(DefaultParams),
  rerouteRules: optional(list(RerouteRules)),
  hidden: optional(boolean),
  embeddingLimits: optional(EmbeddingLimits),
  healthCheck: optional(HealthCheck),
  modelCard: optional(ModelCard),
});
export interface AddCatalogModelRequest extends InputOf<typeof AddCatalogModelRequest> {}
