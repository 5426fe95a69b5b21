/*
 * Describes the POST call that requests a LiveKit token, with the payload checked by a shared
 * component schema and the token response read from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The payload sits under its own key, apart from the optional field beside it.
 */
export const LivekitTokenRequest = object({
  "X-On-Behalf-Of": optional(string),
  LivekitTokenRequest: components.LivekitTokenRequest,
});
export interface LivekitTokenRequest extends InputOf<typeof LivekitTokenRequest> {}

/** A token for a spoken conversation with a model. */
export const llmSpeechLivekitToken = endpoint({
  id: "livekitToken",
  at: "POST /api/v1/llm/speech/livekit/token",
  request: LivekitTokenRequest,
  answers: answer(200, components.LivekitTokenResponse),
});
