import type { JsonRecord } from "../../../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../../../shared/text/utf8-size.ts";
import { OMP_RETENTION_LIMITS } from "../../limits.ts";

/** A tool call in flight. */
export interface ActiveTool {
  readonly callId: string;
  readonly name: string;
  readonly args: JsonRecord;
  /** The output is searched for the address of a local server. */
  readonly previewEligible: boolean;
  /** The address that was last announced for this call. */
  previewUrl?: string;
}

/** The tool calls in flight on one child, in order of their start, limited in number and size. */
export class ActiveTools {
  readonly #calls = new Map<string, ActiveTool & { bytes: number }>();
  #bytes = 0;

  /** False when the call can't be added: its id is already there, or the limits are reached. */
  start(tool: ActiveTool): boolean {
    const room = OMP_RETENTION_LIMITS.activeToolBytes - this.#bytes;
    const bytes = activeToolSize(tool, room);
    if (bytes === null || this.#calls.has(tool.callId)) return false;
    if (this.#calls.size >= OMP_RETENTION_LIMITS.activeToolCount) return false;
    this.#calls.set(tool.callId, { ...tool, bytes });
    this.#bytes += bytes;
    return true;
  }

  get(callId: string): ActiveTool | undefined {
    return this.#calls.get(callId);
  }

  end(callId: string): void {
    this.#bytes -= this.#calls.get(callId)?.bytes ?? 0;
    this.#calls.delete(callId);
  }

  all(): ActiveTool[] {
    return [...this.#calls.values()];
  }

  clear(): void {
    this.#calls.clear();
    this.#bytes = 0;
  }
}

function activeToolSize({ callId, name, args }: ActiveTool, maximum: number): number | null {
  let total = 0;
  for (const text of [callId, name, jsonText(args)]) {
    const size = text === undefined ? null : boundedUtf8Size(text, maximum - total);
    if (size === null) return null;
    total += size;
  }
  return total;
}

function jsonText(value: JsonRecord): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
