export type { RequestOptions } from "./lib/client.ts";
export { SDK_METADATA, type SDKOptions, ServerList, serverURLFromOptions } from "./lib/config.ts";
export * as files from "./lib/files.ts";
export { HTTPClient } from "./lib/http.ts";
export { SDK } from "./sdk/sdk.ts";
