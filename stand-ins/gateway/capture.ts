/*
 * Checks a batch of events and keeps it in the list that the caller passes in, which is the only
 * state. The whole batch is checked before the list changes, so a refused batch leaves nothing
 * behind. A repeated key is answered with the id of the first batch.
 */
import { randomUUID } from "node:crypto";
import { asArray, asRecord, asString, type JsonRecord } from "../../src/shared/text/json-values.ts";
import { badRequest } from "./refusal.ts";
import { type Exchange, jsonBody, type Routes } from "./route.ts";

const MAX_EVENTS = 20;
const EVENT_TEXTS = ["event_id", "event_name", "timestamp", "distinct_id"];

export interface CapturedBatch {
  id: string;
  key: string;
  events: JsonRecord[];
}

/** Receives batches of analytics events. A batch with a key that was already received isn't counted again. */
export function captureRoutes(batches: CapturedBatch[]): Routes {
  const answer = (exchange: Exchange) => {
    const body = jsonBody(exchange);
    const key = asString(body.idempotency_key);
    const events = (asArray(body.events) ?? []).map(asRecord);
    if (!key) throw badRequest("idempotency_key is missing");
    if (events.length < 1 || events.length > MAX_EVENTS)
      throw badRequest(`events must be 1 to ${MAX_EVENTS}`);
    for (const event of events) {
      // Gives the first field without a text. When all four are there, missing is undefined and
      // the refusal names properties instead.
      const missing = EVENT_TEXTS.find((name) => !asString(event?.[name]));
      if (missing || !asRecord(event?.properties))
        throw badRequest(`an event has no ${missing ?? "properties"}`);
    }
    const known = batches.find((batch) => batch.key === key);
    // For a known key the first batch stays as it was: the new events are checked but not stored.
    const batch = known ?? { id: randomUUID(), key, events: events as JsonRecord[] };
    if (!known) batches.push(batch);
    return {
      status: 202,
      json: { batch_id: batch.id, duplicate: known !== undefined, event_count: events.length },
    };
  };
  return { "POST /api/v1/analytics/capture": { credential: "capture", answer } };
}
