import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";

/** "pass" leaves the event as it is. A list replaces it; an empty one removes it. */
type StreamDecision = "pass" | JsonRecord[];

/** How much of one answer is kept at most. Arguments that are longer come once more when they are complete. */
const MOST_KEPT_CHARACTERS = 16_777_216;

/**
 * Repairs one answer of the gateway for the harness, which reads the event stream strictly: events sent twice, calls
 * whose arguments come before their announcement, calls never announced or never closed, and items without an id or a
 * status. An answer without such faults passes unchanged, with its numbers.
 */
export class ResponsesStream {
  #sawCreated = false;
  #sawInProgress = false;
  /** Output indexes whose announcement, end, or complete arguments the harness has got. */
  readonly #announced = new Set<number>();
  readonly #closed = new Set<number>();
  readonly #settled = new Set<number>();
  /** Argument events held back until their call is announced. */
  readonly #held = new Map<number, { itemId: string | null; events: JsonRecord[] }>();
  /** Reasoning items with a summary: their raw text is dropped, since it would repeat the summary. */
  readonly #mirrored = new Set<string>();
  #room = MOST_KEPT_CHARACTERS;
  /** The last number sent to the harness. */
  #sequence = 0;
  /** Set once an event was held back, dropped or added: from then on all events are numbered anew. */
  #drifted = false;

  get drifted(): boolean {
    return this.#drifted;
  }

  handle(event: JsonRecord): StreamDecision {
    switch (event.type) {
      case "response.created":
        if (this.#sawCreated) return this.#drop();
        this.#sawCreated = true;
        return this.#forward(event);
      case "response.in_progress":
        if (this.#sawInProgress) return this.#drop();
        this.#sawInProgress = true;
        return this.#forward(event);
      case "response.output_item.added":
        return this.#itemAdded(event);
      case "response.function_call_arguments.delta":
        return this.#argumentsDelta(event);
      case "response.function_call_arguments.done":
        return this.#argumentsDone(event);
      case "response.output_item.done":
        return this.#itemDone(event);
      case "response.reasoning_summary_part.added":
      case "response.reasoning_summary_text.delta": {
        const key = reasoningKey(event);
        if (key !== null && !this.#mirrored.has(key) && this.#hasRoomFor(key)) this.#mirrored.add(key);
        return this.#forward(event);
      }
      case "response.reasoning_text.delta":
      case "response.reasoning_text.done":
        return this.#mirrored.has(reasoningKey(event) ?? "") ? this.#drop() : this.#forward(event);
      case "response.completed":
        return this.#completed(event);
      case "response.incomplete":
      case "response.failed":
        // The calls of a stopped answer may be incomplete, so their held events are dropped.
        this.#held.clear();
        return this.#forward(event);
      default:
        return this.#forward(event);
    }
  }

  /** All events that are still held back, at the end of an answer. */
  drain(): JsonRecord[] {
    return [...this.#held.keys()].flatMap((index) => this.#release(index));
  }

  #itemAdded(event: JsonRecord): StreamDecision {
    const index = asNumber(event.output_index);
    if (index === null) return this.#forward(event);
    if (this.#announced.has(index)) return this.#drop();
    this.#announced.add(index);
    const forwarded = this.#forward(event);
    return forwarded === "pass" ? forwarded : [...forwarded, ...this.#release(index)];
  }

  #argumentsDelta(event: JsonRecord): StreamDecision {
    const index = asNumber(event.output_index);
    if (index === null) return this.#forward(event);
    if (!this.#announced.has(index)) return this.#hold(index, event);
    return this.#settled.has(index) ? this.#drop() : this.#forward(event);
  }

  #argumentsDone(event: JsonRecord): StreamDecision {
    const index = asNumber(event.output_index);
    if (index === null) return this.#forward(event);
    if (this.#announced.has(index)) {
      if (this.#settled.has(index)) return this.#drop();
      this.#settled.add(index);
      return this.#forward(event);
    }
    const name = asString(event.name);
    const itemId = asString(event.item_id) ?? this.#held.get(index)?.itemId;
    if (!name || !itemId) return this.#hold(index, event);
    this.#settled.add(index);
    return [this.#announce(index, itemId, itemId, name), ...this.#release(index), this.#renumber(event)];
  }

  #itemDone(event: JsonRecord): StreamDecision {
    const index = asNumber(event.output_index);
    const item = asRecord(event.item);
    if (index !== null) this.#closed.add(index);
    if (index === null || item?.type !== "function_call") return this.#forward(event);

    const callId = asString(item.call_id) ?? asString(item.id) ?? this.#held.get(index)?.itemId ?? null;
    const added = this.#announceCall(index, item, callId);
    this.#settled.add(index);
    const repaired = repairFunctionCall(item, callId);
    if (added.length === 0 && !repaired) return this.#forward(event);
    return [...added, this.#renumber(repaired ? { ...event, item: repaired } : event)];
  }

  /** The final list of items shows which calls the harness has not been sent. */
  #completed(event: JsonRecord): StreamDecision {
    const added: JsonRecord[] = [];
    const output = asArray(asRecord(event.response)?.output) ?? [];
    for (const [index, entry] of output.entries()) {
      const item = asRecord(entry);
      if (item?.type !== "function_call" || (this.#announced.has(index) && this.#closed.has(index))) continue;
      const callId = asString(item.call_id) ?? asString(item.id);
      if (!callId || !asString(item.name)) continue;
      added.push(...this.#announceCall(index, item, callId));
      if (this.#closed.has(index)) continue;
      this.#closed.add(index);
      added.push(this.#close(index, repairFunctionCall(item, callId) ?? item));
    }
    added.push(...this.drain());
    return added.length === 0 ? this.#forward(event) : [...added, this.#renumber(event)];
  }

  /** Announces a call unless that has been done, and releases its held events. */
  #announceCall(index: number, item: JsonRecord, callId: string | null): JsonRecord[] {
    const name = asString(item.name);
    if (this.#announced.has(index) || !callId || !name) return [];
    return [this.#announce(index, asString(item.id) ?? callId, callId, name), ...this.#release(index)];
  }

  #announce(index: number, id: string, callId: string, name: string): JsonRecord {
    this.#announced.add(index);
    this.#drifted = true;
    const item = { id, type: "function_call", status: "in_progress", arguments: "", call_id: callId, name };
    return this.#renumber({ type: "response.output_item.added", output_index: index, item });
  }

  #close(index: number, item: JsonRecord): JsonRecord {
    this.#drifted = true;
    return this.#renumber({ type: "response.output_item.done", output_index: index, item });
  }

  #hold(index: number, event: JsonRecord): StreamDecision {
    if (this.#hasRoomFor(event)) {
      const held = this.#held.get(index) ?? { itemId: null, events: [] };
      held.itemId ??= asString(event.item_id);
      held.events.push(event);
      this.#held.set(index, held);
    }
    return this.#drop();
  }

  /** Once something has found no room, nothing else is kept either: the rest of it would make no sense. */
  #hasRoomFor(kept: JsonRecord | string): boolean {
    if (this.#room > 0) this.#room -= JSON.stringify(kept).length;
    return this.#room > 0;
  }

  #release(index: number): JsonRecord[] {
    const events = this.#held.get(index)?.events ?? [];
    this.#held.delete(index);
    return events.map((event) => this.#renumber(event));
  }

  #drop(): StreamDecision {
    this.#drifted = true;
    return [];
  }

  #forward(event: JsonRecord): StreamDecision {
    if (this.#drifted) return [this.#renumber(event)];
    this.#sequence = asNumber(event.sequence_number) ?? this.#sequence;
    return "pass";
  }

  #renumber(event: JsonRecord): JsonRecord {
    const number = asNumber(event.sequence_number);
    if (!this.#drifted && number !== null) {
      this.#sequence = number;
      return event;
    }
    this.#drifted = true;
    this.#sequence += 1;
    return { ...event, sequence_number: this.#sequence };
  }
}

function reasoningKey(event: JsonRecord): string | null {
  const index = asNumber(event.output_index);
  return asString(event.item_id) ?? (index === null ? null : `#${index}`);
}

/** The call with a missing id or status filled in, or undefined when it has both. A given status is never changed. */
function repairFunctionCall(item: JsonRecord, callId: string | null): JsonRecord | undefined {
  const needsId = !asString(item.id) && callId !== null;
  const needsStatus = !("status" in item);
  if (!needsId && !needsStatus) return undefined;
  return { ...item, ...(needsId && { id: callId }), ...(needsStatus && { status: "completed" }) };
}
