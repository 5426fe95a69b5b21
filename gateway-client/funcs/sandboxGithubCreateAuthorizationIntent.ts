/*
 * Describes the POST call that creates an authorization intent and answers 201 with an
 * AuthorizeIntent, the step before sandboxGithubConnect.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Nothing is required here, so an empty object will do even though the call is a POST.
 */
export const CreateGitHubAuthorizationIntentRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface CreateGitHubAuthorizationIntentRequest
  extends InputOf<typeof CreateGitHubAuthorizationIntentRequest> {}

/** Begins the connection of the caller's GitHub account. */
export const sandboxGithubCreateAuthorizationIntent = endpoint({
  id: "createGitHubAuthorizationIntent",
  at: "POST /api/v1/sandbox/github/oauth/intents",
  request: CreateGitHubAuthorizationIntentRequest,
  answers: answer(201, components.AuthorizeIntent),
});
