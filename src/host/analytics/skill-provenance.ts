import { createHash, randomBytes } from "node:crypto";
import { unwrapAttachmentPrompt } from "../../shared/prompts/attachment-block.ts";
import {
  type SkillInvocationMetadata,
  skillInvocationMetadata,
} from "../../shared/prompts/skill-envelope.ts";

const TOKEN_PATTERN = /^[A-Za-z0-9_-]{32}$/;
const TOKEN_TTL_MS = 600_000;
const MAX_PENDING_TOKENS = 128;
const TOKEN_ATTEMPTS = 4;

interface PendingToken {
  expiresAt: number;
  promptDigest: string;
  metadata: SkillInvocationMetadata;
}

/** Proves that a prompt with a skill in it was expanded here, and not merely written to look like one. */
export class SkillAnalyticsProvenance {
  readonly #pending = new Map<string, PendingToken>();
  readonly #now: () => number;
  readonly #randomToken: () => string;

  constructor(options: { now?: () => number; randomToken?: () => string } = {}) {
    this.#now = options.now ?? Date.now;
    this.#randomToken = options.randomToken ?? (() => randomBytes(24).toString("base64url"));
  }

  /** A token that can be spent once, for exactly this prompt; attachments may still be added to it. */
  issue(prompt: string): string | null {
    const metadata = skillInvocationMetadata(prompt);
    if (!metadata) return null;
    const now = this.#now();
    for (const [token, { expiresAt }] of this.#pending) {
      if (expiresAt <= now) this.#pending.delete(token);
    }
    const token = this.#freshToken();
    if (token === null) return null;
    while (this.#pending.size >= MAX_PENDING_TOKENS) {
      const [oldest = ""] = this.#pending.keys();
      this.#pending.delete(oldest);
    }
    this.#pending.set(token, { expiresAt: now + TOKEN_TTL_MS, promptDigest: promptDigest(prompt), metadata });
    return token;
  }

  consume(token: unknown, prompt: string): SkillInvocationMetadata | null {
    if (typeof token !== "string") return null;
    const pending = this.#pending.get(token);
    if (!pending) return null;
    this.#pending.delete(token);
    if (pending.expiresAt <= this.#now()) return null;
    return pending.promptDigest === promptDigest(prompt) ? pending.metadata : null;
  }

  clear(): void {
    this.#pending.clear();
  }

  #freshToken(): string | null {
    for (let attempt = 0; attempt < TOKEN_ATTEMPTS; attempt++) {
      const token = this.#randomToken();
      if (TOKEN_PATTERN.test(token) && !this.#pending.has(token)) return token;
    }
    return null;
  }
}

function promptDigest(prompt: string): string {
  return createHash("sha256").update(unwrapAttachmentPrompt(prompt).request, "utf8").digest("hex");
}
