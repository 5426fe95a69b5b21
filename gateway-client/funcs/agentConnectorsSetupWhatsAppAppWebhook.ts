/*
 * Declares the POST that prepares a WhatsApp app's webhook under an agent; unlike a plain answer,
 * its 200 result is described together with the response headers.
 */
import { answerWithHeaders, headers } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The path has one placeholder, id; "whatsapp/setup" is fixed text, so no connector id is needed
 * yet.
 */
export const SetupWhatsAppAppWebhookRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  WhatsAppWebhookSetupRequest: components.WhatsAppWebhookSetupRequest,
});
export interface SetupWhatsAppAppWebhookRequest extends InputOf<typeof SetupWhatsAppAppWebhookRequest> {}

/**
 * Wraps the payload: the setup data sits under Result, beside Headers, so callers read it one
 * level deeper than with the other connector endpoints.
 */
export const SetupWhatsAppAppWebhookResponse = object({
  Headers: headers,
  Result: components.WhatsAppWebhookSetup,
});
export interface SetupWhatsAppAppWebhookResponse extends ValueOf<typeof SetupWhatsAppAppWebhookResponse> {}

/** The callback address and verify token to enter at Meta before a WhatsApp app's first connector. */
export const agentConnectorsSetupWhatsAppAppWebhook = endpoint({
  id: "setupWhatsAppAppWebhook",
  at: "POST /api/v1/agents/{id}/connectors/whatsapp/setup",
  request: SetupWhatsAppAppWebhookRequest,
  answers: answerWithHeaders(200, SetupWhatsAppAppWebhookResponse),
  errors: typed([400, 401, 403, 404, 503], errors.ErrorEnvelope),
});
