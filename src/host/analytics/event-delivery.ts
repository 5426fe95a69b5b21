import { asRecord } from "../../shared/text/json-values.ts";
import { unlessAborted } from "../waiting/unless-aborted.ts";
import { analyticsUuidV7 } from "./analytics-session.ts";
import type { SafeProperties } from "./property-rules.ts";

interface AnalyticsEvent {
  eventId: string;
  eventName: string;
  timestamp: Date;
  distinctId: string;
  properties: SafeProperties;
}

export interface CaptureRequest {
  /** The same for each attempt, so that the gateway counts a batch once. */
  idempotencyKey: string;
  events: readonly AnalyticsEvent[];
}

/** Hands one batch over. A refusal carries its HTTP status in `statusCode`. */
export type SendBatch = (request: CaptureRequest, signal: AbortSignal) => Promise<unknown>;

const ANALYTICS_LIMITS = {
  flushAt: 20,
  flushIntervalMs: 10_000,
  queueEvents: 200,
  queueBytes: 512 * 1024,
  eventBytes: 16 * 1024,
  batchBytes: 128 * 1024,
  requestTimeoutMs: 1000,
  /** For one batch: connecting, attempts and pauses together. */
  batchTimeoutMs: 4000,
  attempts: 3,
  retryDelayMs: 250,
} as const;

const ENVELOPE_BYTES = 128;

interface Queued {
  event: AnalyticsEvent;
  bytes: number;
}

interface Batch {
  events: AnalyticsEvent[];
  bytes: number;
  life: AbortController;
}

/**
 * Holds events in memory and delivers them in small batches, one at a time. It gives up quietly: events that don't
 * fit or can't be delivered are lost, and without a connection no more are kept.
 */
export class EventDelivery {
  readonly #connect: () => Promise<SendBatch>;
  #connection: Promise<SendBatch> | undefined;
  #connectionFailed = false;
  /** A request that was given up may still be under way: the next one waits for its end. */
  #lastRequest: Promise<unknown> = Promise.resolve();
  #queue: Queued[] = [];
  #queueBytes = 0;
  #batch: Batch | undefined;
  #timer: NodeJS.Timeout | undefined;
  #flushing: Promise<void> | undefined;
  #closing: Promise<void> | undefined;

  constructor(connect: () => Promise<SendBatch>) {
    this.#connect = connect;
  }

  add(event: AnalyticsEvent): void {
    const inFlight = this.#batch?.events.length ?? 0;
    const isFull = this.#queue.length + inFlight >= ANALYTICS_LIMITS.queueEvents;
    if (this.#closing || this.#connectionFailed || isFull) return;
    const bytes = Buffer.byteLength(JSON.stringify(event)) + 4;
    const held = this.#queueBytes + (this.#batch?.bytes ?? ENVELOPE_BYTES);
    if (bytes > ANALYTICS_LIMITS.eventBytes || held + bytes > ANALYTICS_LIMITS.queueBytes) return;
    this.#queue.push({ event, bytes });
    this.#queueBytes += bytes;
    this.#schedule();
  }

  /** Forgets everything that is not delivered yet. */
  discard(): void {
    this.#clearQueue();
    this.#batch?.life.abort();
  }

  /** Takes no more events, and delivers what it can within the time. */
  close(limitMs: number): Promise<void> {
    this.#closing ??= new Promise((done) => {
      const finish = () => {
        clearTimeout(limit);
        this.discard();
        done();
      };
      const limit = setTimeout(finish, limitMs);
      if (limitMs === 0) finish();
      else void this.#flush().then(finish);
    });
    return this.#closing;
  }

  #schedule(): void {
    if (this.#closing || this.#queue.length === 0) return;
    if (this.#queue.length >= ANALYTICS_LIMITS.flushAt) void this.#flush();
    else this.#timer ??= setTimeout(() => this.#flushLater(), ANALYTICS_LIMITS.flushIntervalMs).unref();
  }

  #flushLater(): void {
    this.#timer = undefined;
    void this.#flush();
  }

  #flush(): Promise<void> {
    this.#flushing ??= this.#deliver().finally(() => {
      this.#flushing = undefined;
      this.#schedule();
    });
    return this.#flushing;
  }

  async #deliver(): Promise<void> {
    this.#stopTimer();
    let worthSending = 1;
    while (this.#queue.length >= worthSending) {
      this.#batch = this.#takeBatch();
      await this.#send(this.#batch).catch(() => {});
      this.#batch = undefined;
      worthSending = this.#closing ? 1 : ANALYTICS_LIMITS.flushAt;
    }
  }

  #takeBatch(): Batch {
    let bytes = ENVELOPE_BYTES;
    let count = 0;
    for (const queued of this.#queue.slice(0, ANALYTICS_LIMITS.flushAt)) {
      if (bytes + queued.bytes > ANALYTICS_LIMITS.batchBytes) break;
      bytes += queued.bytes;
      count++;
    }
    this.#queueBytes -= bytes - ENVELOPE_BYTES;
    const events = this.#queue.splice(0, count).map(({ event }) => event);
    return { events, bytes, life: new AbortController() };
  }

  /** Fails when the batch is given up. */
  async #send({ events, life }: Batch): Promise<void> {
    const { attempts, batchTimeoutMs, retryDelayMs } = ANALYTICS_LIMITS;
    const request = { idempotencyKey: analyticsUuidV7(), events };
    let send: SendBatch | undefined;
    const limit = setTimeout(() => {
      if (!send) this.#giveUp();
      life.abort();
    }, batchTimeoutMs).unref();
    try {
      send = await unlessAborted(this.#connected(), life.signal);
      for (let attempt = 1; ; attempt++) {
        await unlessAborted(this.#lastRequest, life.signal);
        try {
          return await this.#attempt(send, request, life.signal);
        } catch (error) {
          if (attempt === attempts || !isWorthRepeating(error)) return;
        }
        await unlessAborted(pause(attempt * retryDelayMs), life.signal);
      }
    } finally {
      clearTimeout(limit);
    }
  }

  async #attempt(send: SendBatch, request: CaptureRequest, life: AbortSignal): Promise<void> {
    const late = new AbortController();
    const limit = setTimeout(() => late.abort(), ANALYTICS_LIMITS.requestTimeoutMs).unref();
    const signal = AbortSignal.any([life, late.signal]);
    const sent = send(request, signal);
    this.#lastRequest = sent.catch(() => {});
    try {
      await unlessAborted(sent, signal);
    } finally {
      clearTimeout(limit);
    }
  }

  #connected(): Promise<SendBatch> {
    this.#connection ??= this.#connect();
    this.#connection.catch(() => this.#giveUp());
    return this.#connection;
  }

  #giveUp(): void {
    this.#connectionFailed = true;
    this.#clearQueue();
  }

  #clearQueue(): void {
    this.#queue = [];
    this.#queueBytes = 0;
    this.#stopTimer();
  }

  #stopTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

/** Refusals that a repetition can't change are final; silence and a busy gateway are not. */
function isWorthRepeating(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const status = asRecord(error)?.statusCode;
  if (typeof status === "number") return status === 408 || status === 429 || status >= 500;
  return error.name !== "SDKValidationError" && error.name !== "InvalidRequestError";
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms).unref());
