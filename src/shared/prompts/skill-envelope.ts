import { asRecord, asString, type JsonRecord, parseJson } from "../text/json-values.ts";
import { UNSAFE_TEXT } from "../text/unsafe-text.ts";
import { isQualifiedSkillId, SKILL_PROVIDERS, type SkillProvider } from "./skill-id.ts";

const SKILL_PROMPT_PREFIX = "VORQ_SKILL_ENVELOPE_V1\n";
const MAX_ENVELOPE_CHARACTERS = 512 * 1024;
const SKILL_SCOPES = ["project", "global", "admin", "builtin"] as const;
const SKILL_SOURCES = ["user", "project", "preconfigured", "builtin"] as const;
export type SkillScope = (typeof SKILL_SCOPES)[number];
export type SkillSource = (typeof SKILL_SOURCES)[number];

export interface SkillEnvelopeMetadata {
  id: string;
  /** "@" followed by the id. */
  invocation: string;
  name: string;
  displayName: string;
  provider: SkillProvider;
  scope: SkillScope;
  source: SkillSource;
  locationLabel: string;
  directory?: string;
}

/** A prompt that invokes a skill, with the text for the agent and the one shown to the person. */
export interface SkillPromptEnvelope {
  instructions: [string, string];
  metadata: SkillEnvelopeMetadata;
  manifest: string;
  request: string;
  display: string;
}

export interface SkillInvocationMetadata {
  id: string;
  provider: SkillProvider;
  scope: SkillScope;
  source: SkillSource;
  /** The form in which the person invoked the skill. */
  invocationForm: "slash" | "dollar" | "qualified" | "expanded";
}

/** The only text form of an envelope; the order of the keys matters. */
export function encodeSkillPromptEnvelope(envelope: SkillPromptEnvelope): string {
  const { instructions, metadata, manifest, request, display } = envelope;
  const { id, invocation, name, displayName, provider, scope, source, locationLabel, directory } = metadata;
  const head = { id, invocation, name, displayName, provider, scope, source, locationLabel };
  const body = {
    version: 1,
    instructions,
    metadata: directory ? { ...head, directory } : head,
    manifest,
    request,
    display,
  };
  return SKILL_PROMPT_PREFIX + JSON.stringify(body, null, 2);
}

/** Reads an envelope exactly as the encoder writes it; null for anything that only looks like one. */
export function parseCanonicalEnvelope(text: string): SkillPromptEnvelope | null {
  if (text.length > MAX_ENVELOPE_CHARACTERS || !text.startsWith(SKILL_PROMPT_PREFIX)) return null;
  const envelope = readEnvelope(asRecord(parseJson(text.slice(SKILL_PROMPT_PREFIX.length))));
  return envelope && encodeSkillPromptEnvelope(envelope) === text ? envelope : null;
}

/** The text shown to the person: that of an envelope, or the prompt itself. */
export function unwrapSkillPrompt(text: string): string {
  return parseCanonicalEnvelope(text)?.display ?? text;
}

export function skillInvocationMetadata(text: string): SkillInvocationMetadata | null {
  const envelope = parseCanonicalEnvelope(text);
  if (!envelope) return null;
  const { id, provider, scope, source, invocation } = envelope.metadata;
  return { id, provider, scope, source, invocationForm: invocationForm(envelope.display, invocation) };
}

/**
 * Whether the value is a text that is not blank and contains no control characters or marks that change its
 * direction.
 */
export function isSafeSkillDisplay(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "" && !UNSAFE_TEXT.test(value);
}

// Unknown keys are found by comparing the texts, since the encoder leaves them out.
function readEnvelope(record: JsonRecord | null): SkillPromptEnvelope | null {
  if (record?.version !== 1) return null;
  const { instructions, manifest, request, display } = record;
  const metadata = readMetadata(asRecord(record.metadata));
  if (!Array.isArray(instructions) || instructions.length !== 2 || !metadata) return null;
  const [first, second] = instructions.map(asString);
  if (!first || !second || typeof manifest !== "string" || typeof request !== "string") return null;
  if (!isSafeSkillDisplay(display)) return null;
  return { instructions: [first, second], metadata, manifest, request, display };
}

function readMetadata(record: JsonRecord | null): SkillEnvelopeMetadata | null {
  if (!record) return null;
  const { id, invocation, directory } = record;
  const name = asString(record.name);
  const displayName = asString(record.displayName);
  const locationLabel = asString(record.locationLabel);
  const provider = SKILL_PROVIDERS.find((known) => known === record.provider);
  const scope = SKILL_SCOPES.find((known) => known === record.scope);
  const source = SKILL_SOURCES.find((known) => known === record.source);
  if (!isQualifiedSkillId(id) || invocation !== `@${id}`) return null;
  if (!name || !displayName || !locationLabel || !provider || !scope || !source) return null;
  const metadata = { id, invocation, name, displayName, provider, scope, source, locationLabel };
  if (directory === undefined) return metadata;
  return typeof directory === "string" ? { ...metadata, directory } : null;
}

function invocationForm(display: string, invocation: string): SkillInvocationMetadata["invocationForm"] {
  if (/(?:^|\s)\/\S/.test(display)) return "slash";
  if (/(?:^|\s)\$\S/.test(display)) return "dollar";
  return display.includes(invocation) ? "qualified" : "expanded";
}
