import { boundedFetch } from "../http/bounded-fetch.ts";
import type { SendBatch } from "./event-delivery.ts";

export interface AnalyticsConfig {
  serverURL: string;
  /** Names the project to the gateway; it is no account's credential. */
  captureKey: string;
}

/** Sends batches to the gateway with the capture key, and without any account's credential. */
export async function gatewayCapture({ serverURL, captureKey }: AnalyticsConfig): Promise<SendBatch> {
  // Only a build with a capture key ever needs the client.
  const [{ HTTPClient }, { ClientSDK }, { analyticsCapture }, { unwrapAsync }] = await Promise.all([
    import("gateway-client/lib/http"),
    import("gateway-client/lib/client"),
    import("gateway-client/funcs/analyticsCapture"),
    import("gateway-client/lib/result"),
  ]);
  const client = new ClientSDK({
    httpClient: new HTTPClient({ fetcher: boundedFetch }),
    serverURL: serverURL.trim(),
  });
  return ({ idempotencyKey, events }, signal) =>
    unwrapAsync(
      analyticsCapture(
        client,
        { analyticsCaptureKey: captureKey },
        { analyticsCaptureRequest: { idempotencyKey, events: [...events] } },
        // The queue repeats requests itself, since it knows how much time is left.
        { retries: { strategy: "none" }, fetchOptions: { credentials: "omit", redirect: "error", signal } },
      ),
    );
}
