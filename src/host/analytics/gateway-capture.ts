import type { SendBatch } from "./event-delivery.ts";

export interface AnalyticsConfig {
  serverURL: string;
  /** Names the project to the gateway; it is no account's credential. */
  captureKey: string;
}

/** Sends batches to the gateway. The capture key goes along, and no credential of anybody. */
export async function gatewayCapture({ serverURL, captureKey }: AnalyticsConfig): Promise<SendBatch> {
  // Only a build with a capture key ever needs the client.
  const [{ ClientSDK }, { analyticsCapture }, { unwrapAsync }] = await Promise.all([
    import("gateway-client/lib/client"),
    import("gateway-client/funcs/analyticsCapture"),
    import("gateway-client/lib/result"),
  ]);
  const client = new ClientSDK({ serverURL: serverURL.trim() });
  return ({ idempotencyKey, events }, signal) =>
    unwrapAsync(
      analyticsCapture(
        client,
        { analyticsCaptureKey: captureKey },
        { analyticsCaptureRequest: { idempotencyKey, events: [...events] } },
        // Repeating is the queue's business: it knows how long it may take.
        { retries: { strategy: "none" }, fetchOptions: { credentials: "omit", redirect: "error", signal } },
      ),
    );
}
