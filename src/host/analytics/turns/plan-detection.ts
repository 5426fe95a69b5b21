import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";

const MAX_BLOCKS = 1024;
const MAX_PART_ID_BYTES = 1024;

interface Block {
  kind: "assistant" | "reasoning" | "other";
  /** The block may still grow. */
  live: boolean;
  /** A text of the agent that is not empty: a plan, if the turn ends with it. */
  eligible: boolean;
  partId?: string;
}

/**
 * Follows what the person saw last in a turn of plan mode: the turn made a plan if it ended with a text. Beyond its
 * limits it gives up for the rest of the turn rather than guess.
 */
export class PlanDetection {
  #blocks: Block[] = [];
  #saturated = false;

  get endsWithAnswer(): boolean {
    return !this.#saturated && this.#blocks.at(-1)?.eligible === true;
  }

  text(
    kind: "assistant" | "reasoning",
    text: string,
    part: { partId?: string; closed: boolean; eligible: boolean },
  ) {
    if (this.#saturated) return;
    const { partId, closed } = part;
    if (partId !== undefined && !isShortId(partId)) {
      this.saturate();
      return;
    }
    const saysSomething = kind === "assistant" && part.eligible && text.trim() !== "";
    const block = this.#blockOf(kind, partId, closed);
    if (!block) {
      this.#append({ kind, live: !closed, eligible: saysSomething, ...(partId !== undefined && { partId }) });
      return;
    }
    block.live = !closed;
    block.eligible = closed ? saysSomething : block.eligible || saysSomething;
  }

  /** Notes a tool or a card, after which an earlier text no longer counts as the end. */
  activity(): void {
    if (!this.#saturated) this.#append({ kind: "other", live: false, eligible: false });
  }

  saturate(): void {
    this.#blocks = [];
    this.#saturated = true;
  }

  #blockOf(kind: Block["kind"], partId: string | undefined, closed: boolean): Block | undefined {
    if (partId !== undefined) {
      return this.#blocks.findLast((block) => block.kind === kind && block.partId === partId);
    }
    if (closed) return this.#blocks.findLast((block) => block.kind === kind && block.live);
    const last = this.#blocks.at(-1);
    return last?.kind === kind && last.live ? last : undefined;
  }

  #append(block: Block): void {
    if (this.#blocks.length >= MAX_BLOCKS) this.saturate();
    else this.#blocks.push(block);
  }
}

export function isShortId(id: string): boolean {
  return id !== "" && boundedUtf8Size(id, MAX_PART_ID_BYTES) !== null;
}
