/*
 * Follows the events of one streamed answer and throws a `ModelFailure` at the first one out of
 * order. Every event but a reported failure has its number checked, then its type decides what is
 * compared with the items announced so far, which are kept by their `output_index`. An item has to
 * be announced before its pieces, and no piece may follow its completion. This state belongs to a
 * single stream, so each answer needs a new instance.
 */
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  str,
} from "../../../src/shared/text/json-values.ts";
import { ModelFailure } from "./event-stream.ts";

/**
 * `type` is the one given at the announcement, against which later pieces are measured. `closed`
 * never goes back to false.
 */
interface Item {
  type: string;
  closed: boolean;
}

/** Checks the order of the gateway's events strictly, so that its faults show; an error ends the request with the reason. */
export class ResponsesOrder {
  #sequence: number | undefined;
  #once = new Set<string>();
  #items = new Map<number, Item>();

  check(event: JsonRecord): void {
    const type = str(event.type);
    // Comes before the count, so that a failure without a fitting number is not hidden behind a
    // complaint about the order.
    if (type === "response.failed" || type === "error") return;
    this.#count(event);
    // Types that aren't listed pass once their number is checked.
    switch (type) {
      case "response.created":
      case "response.in_progress":
        if (this.#once.has(type)) throw invalid(`${type} came twice`);
        this.#once.add(type);
        break;
      case "response.output_item.added":
        this.#announce(event);
        break;
      case "response.output_text.delta":
      case "response.refusal.delta":
      case "response.output_text.done":
        this.#expect(event, "message");
        break;
      case "response.reasoning_summary_text.delta":
      case "response.reasoning_text.delta":
      case "response.reasoning_summary_text.done":
        this.#expect(event, "reasoning");
        break;
      case "response.function_call_arguments.delta":
        this.#expect(event, "function_call");
        break;
      case "response.output_item.done":
        this.#finish(event);
        break;
      case "response.completed":
        this.#complete(event);
    }
  }

  /** If a server numbers its events, there must be no gap. Some servers don't number them. */
  #count(event: JsonRecord): void {
    // The first number may be any. After 4 only 5 is accepted: 4 again, 6 or no number throws.
    // Events without numbers are fine until the first one has a number.
    const number = asNumber(event.sequence_number);
    if (number === null) {
      if (this.#sequence !== undefined) throw invalid(`${event.type} has no sequence_number`);
      return;
    }
    if (this.#sequence !== undefined && number !== this.#sequence + 1) {
      throw invalid(`sequence_number ${number} follows ${this.#sequence}`);
    }
    this.#sequence = number;
  }

  #announce(event: JsonRecord): void {
    const index = indexOf(event);
    const item = asRecord(event.item);
    if (!item) throw invalid("an announced item is missing");
    if (this.#items.has(index)) throw invalid(`item ${index} was announced twice`);
    this.#items.set(index, { type: str(item.type), closed: false });
    // An empty `call_id` or name is refused like a missing one.
    if (item.type === "function_call" && !(asString(item.call_id) && asString(item.name)))
      throw invalid(`call ${index} was announced without call_id or name`);
  }

  #expect(event: JsonRecord, type: string): void {
    const index = indexOf(event);
    const item = this.#items.get(index);
    // An item that was never announced has no type, so it fails here too.
    if (item?.type !== type) throw invalid(`${event.type} for item ${index}, which is no announced ${type}`);
    if (item.closed) throw invalid(`${event.type} for item ${index}, which is complete`);
  }

  #finish(event: JsonRecord): void {
    const index = indexOf(event);
    const announced = this.#items.get(index);
    const item = asRecord(event.item);
    if (!announced || !item) throw invalid(`item ${index} was completed without being announced`);
    announced.closed = true;
    if (item.type === "function_call" && !(asString(item.id) && asString(item.status)))
      throw invalid(`call ${index} has no id or no status`);
  }

  #complete(event: JsonRecord): void {
    // Only calls have to be closed by now; a message or a thought may still be open.
    for (const [index, item] of this.#items) {
      if (item.type === "function_call" && !item.closed) throw invalid(`call ${index} was never closed`);
    }
    // The place in the finished list is compared with the announced `output_index`. An answer
    // without such a list passes.
    asArray(asRecord(event.response)?.output)?.forEach((item, index) => {
      if (asRecord(item)?.type !== "function_call" || this.#items.has(index)) return;
      throw invalid(`the finished answer lists call ${index}, which was never announced`);
    });
  }
}

function indexOf(event: JsonRecord): number {
  const index = asNumber(event.output_index);
  // Compared with null because 0 is a valid index.
  if (index === null) throw invalid(`${event.type} has no output_index`);
  return index;
}

/**
 * Returns the failure instead of throwing it, so that the `throw` at each caller shows TypeScript
 * that the code ends there.
 */
function invalid(reason: string): ModelFailure {
  return new ModelFailure(`The model's event stream is not valid: ${reason}.`);
}
