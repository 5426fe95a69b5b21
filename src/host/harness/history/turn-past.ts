import { asNumber, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";

/** The events of a turn that pages have shown but the harness's messages don't contain. */
export interface TurnPast {
  startedAt?: number;
  /** In their original order. */
  told?: readonly Told[];
  over?: TurnEnd;
}

export interface Told {
  at: number;
  item: TimelineItem;
}

export interface TurnEnd {
  at: number;
  /** The time of the request, before the agent was ready for it. */
  since?: number;
  /** Absent when the host ended during the turn, or when the end is stored elsewhere. */
  outcome?: "done" | "error" | "cancelled";
  /** The error message. */
  message?: string;
  thoughts?: readonly ThoughtSpan[];
}

/** The duration of a thought, with its length to find it again. */
export type ThoughtSpan = readonly [characters: number, ms: number];

/** Inserts the recorded events of one turn between the items made from its messages. */
export class PastTeller {
  readonly #items: TimelineItem[];
  readonly #past: TurnPast;
  /** The position of the turn's first item. */
  readonly #begin: number;
  #next = 0;

  constructor(items: TimelineItem[], past: TurnPast = {}) {
    this.#items = items;
    this.#begin = items.length;
    this.#past = past;
  }

  tellBefore(time: number): void {
    const { told = [] } = this.#past;
    for (let next = told[this.#next]; next && next.at < time; next = told[++this.#next]) {
      this.#items.push(next.item);
    }
  }

  /** Whether a result arrived only after the turn was interrupted, so that no page has shown it. */
  isOver({ timestamp }: JsonRecord): boolean {
    const { over } = this.#past;
    return over !== undefined && over.outcome !== "done" && (asNumber(timestamp) ?? 0) >= over.at;
  }

  end(): void {
    this.tellBefore(Number.POSITIVE_INFINITY);
    this.#removeStored();
    const { startedAt, over } = this.#past;
    if (!over) return;
    // A turn without a request, such as one for a subagent's result, continues the request before it.
    const place = this.#items.findLastIndex((item) => item.kind === "user");
    const request = this.#items[place];
    if (request?.kind === "user") {
      const begin = over.since ?? startedAt;
      if (begin !== undefined && place >= this.#begin) request.startedAt ??= begin;
      if (over.outcome) request.endedAt = over.at;
    }
    const { at, outcome, message = "", thoughts = [] } = over;
    const spans = new Map(thoughts);
    for (const item of this.#items.slice(this.#begin)) {
      const ms = item.kind === "reasoning" && spans.get(item.text.length);
      if (ms) item.ms = ms;
    }
    const partId = `end:${at}`;
    if (outcome === "cancelled") this.#items.push({ kind: "note", note: { type: "cancelled" }, partId });
    if (outcome === "error") this.#items.push({ kind: "note", note: { type: "failed", message }, partId });
  }

  /** Removes the texts in which the agent was cut off that it has stored after all, perhaps with more of them. */
  #removeStored(): void {
    if (!this.#past.told?.some(({ item }) => isCutOff(item))) return;
    const items = this.#items.splice(this.#begin);
    const stored = items.flatMap((item) => (item.kind === "assistant" && !item.cutOff ? [item.text] : []));
    for (const item of items) {
      const isTwin = isCutOff(item) && stored.some((text) => text.startsWith(item.text.trimEnd()));
      if (!isTwin) this.#items.push(item);
    }
  }
}

const isCutOff = (item: TimelineItem): item is Extract<TimelineItem, { kind: "assistant" }> =>
  item.kind === "assistant" && item.cutOff === true;
