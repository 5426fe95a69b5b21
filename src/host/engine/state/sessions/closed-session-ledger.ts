const PROVIDER_SESSION_TOMBSTONE_LIMIT = 2048;

/**
 * Values by session id, for a limited number of ids. An id beyond the limit is not stored and marks the ledger as
 * saturated: from then on a missing value proves nothing, so its users have to refuse.
 */
export class FailClosedValueLedger<Value> {
  readonly limit: number;
  readonly exact = new Map<string, Value>();
  saturated = false;

  constructor(limit = PROVIDER_SESSION_TOMBSTONE_LIMIT) {
    this.limit = limit;
  }

  get size(): number {
    return this.exact.size;
  }

  get(sessionId: string): Value | undefined {
    return this.exact.get(sessionId);
  }

  set(sessionId: string, value: Value): this {
    if (this.exact.has(sessionId)) this.exact.set(sessionId, value);
    else if (this.exact.size >= this.limit) this.saturated = true;
    else if (!this.saturated) this.exact.set(sessionId, value);
    return this;
  }

  clear(): void {
    this.exact.clear();
    this.saturated = false;
  }
}
