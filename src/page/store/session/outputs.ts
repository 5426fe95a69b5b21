/*
 * Fetches tool outputs that a history came without and writes them into the items' `result`
 * signals. A call collects its left-out items in the session's plan in `due`; the plan's read
 * starts one microtask later, so calls from the same moment share one request. `reading` keeps the
 * promise of an item until its read ends, and a later call for that item waits for it instead of
 * asking the host again.
 */
import { batch } from "@preact/signals";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import { takeUnsent } from "./history.ts";
import type { Session } from "./session.ts";
import type { Item, ToolItem } from "./turn.ts";

/** Reads the outputs that are missing among these items; settles when they are there, and never fails. */
export type OutputReader = (session: Session, items: readonly Item[]) => Promise<void>;

export const isLeftOut = (item: Item): item is ToolItem =>
  item.kind === "tool" && item.result.peek()?.isLeftOut === true;

/** A long history comes without the outputs of older steps. Those asked for at the same moment are read together. */
export function createOutputReader(host: Host): OutputReader {
  const due = new Map<Session, { items: ToolItem[]; done: Promise<void> }>();
  const reading = new Map<ToolItem, Promise<void>>();

  const read = async (session: Session, items: readonly ToolItem[]) => {
    const outputs = new Map<string, string>();
    let problem = "";
    try {
      const sessionId = session.id.peek() ?? "";
      const part = items.map(({ callId }) => callId);
      const timeline = await host.request("sessions/timeline", { sessionId, part });
      takeUnsent(session, timeline);
      problem = timeline.historyProblem ?? "";
      for (const entry of timeline.entries) {
        if (entry.kind === "tool") outputs.set(entry.tool.callId, entry.tool.output ?? "");
      }
    } catch (error) {
      problem = errorMessage(error);
    }
    batch(() => {
      for (const item of items) {
        // Dropped after a failure too, or the next call would wait for this settled promise and
        // never retry.
        reading.delete(item);
        const { isLeftOut, ...result } = item.result.peek() ?? {};
        if (!isLeftOut || !("isError" in result)) continue;
        const output = outputs.get(item.callId);
        // An item without an output keeps `isLeftOut` and shows the problem as its text, so a
        // later call asks for it again.
        item.result.value =
          output === undefined ? { ...result, isLeftOut, output: problem } : { ...result, output };
      }
    });
  };

  const plan = (session: Session) => {
    const items: ToolItem[] = [];
    // Taking the plan out of `due` before reading keeps later items from joining a list whose
    // request has already gone out.
    const done = Promise.resolve().then(() => {
      due.delete(session);
      return read(session, items);
    });
    const planned = { items, done };
    due.set(session, planned);
    return planned;
  };

  return async (session, items) => {
    const missing = items.filter(isLeftOut);
    for (const item of missing) {
      if (reading.has(item)) continue;
      const planned = due.get(session) ?? plan(session);
      planned.items.push(item);
      reading.set(item, planned.done);
    }
    await Promise.all(new Set(missing.map((item) => reading.get(item))));
  };
}
