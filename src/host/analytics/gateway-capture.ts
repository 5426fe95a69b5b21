import { exchange } from "../http/http-exchange.ts";
import type { AnalyticsConfig } from "./capture-client.ts";
import type { CaptureRequest, SendBatch } from "./event-delivery.ts";

const CAPTURE_PATH = "/api/v1/analytics/capture";

/** Sends batches to the gateway. The capture key goes along, and no credential of anybody. */
export async function gatewayCapture({ serverURL, captureKey }: AnalyticsConfig): Promise<SendBatch> {
  const url = serverURL.trim().replace(/\/+$/, "") + CAPTURE_PATH;
  return async (request, signal) => {
    const { status, body } = await exchange(url, {
      method: "POST",
      headers: {
        "content-type": "application/json",
        accept: "application/json",
        "x-analytics-key": captureKey,
      },
      body: wireText(request),
      signal,
    });
    // Only the status counts.
    body.destroy();
    if (status < 200 || status > 299) {
      throw Object.assign(new Error(`The gateway answered ${status}.`), { statusCode: status });
    }
  };
}

function wireText({ idempotencyKey, events }: CaptureRequest): string {
  return JSON.stringify({
    idempotency_key: idempotencyKey,
    events: events.map(({ eventId, eventName, timestamp, distinctId, properties }) => ({
      event_id: eventId,
      event_name: eventName,
      timestamp: timestamp.toISOString(),
      distinct_id: distinctId,
      properties,
    })),
  });
}
