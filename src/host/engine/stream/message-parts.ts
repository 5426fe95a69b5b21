/*
 * Turns the child's text and thinking events into deltas and whole messages for the session. Each
 * stream, text or reasoning, has at most one open part in `session.parts`, and each event reaches
 * it through `openPart`, which publishes a part of another block before it starts a new one.
 * Publishing takes the part out of the map, notes the text in the run and then emits it. So the
 * order of the events decides when a message is complete, even if its end event never comes.
 */
import { asNumber, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import type { Emit } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { type Stream, StreamPart } from "../state/turns/streamed-parts.ts";
import { noteOutput, type TurnRun } from "../state/turns/turn-run.ts";

/** What the child streams inside an assistant message: deltas as they come, then the whole text of each block. */
export function streamUpdate(emit: Emit, session: LiveSession, run: TurnRun, event: JsonRecord): void {
  const type = str(event.type);
  const stream = type.startsWith("text_") ? "text" : type.startsWith("thinking_") ? "reasoning" : null;
  if (!stream) return;
  const index = asNumber(event.contentIndex) ?? 0;
  if (type.endsWith("_delta")) {
    const delta = str(event.delta);
    // Opened even for an empty delta, so that a part left from another block is published now.
    const part = openPart(emit, session, run, stream, index);
    if (delta === "") return;
    part.append(delta);
    noteOutput(run, stream);
    emit(
      session.id,
      stream === "text"
        ? { type: "assistant-delta", text: delta, partId: part.id }
        : { type: "reasoning-delta", text: delta, partId: part.id },
      run.turnId,
    );
  } else if (type.endsWith("_start")) {
    openPart(emit, session, run, stream, index);
  } else if (type.endsWith("_end")) {
    const part = openPart(emit, session, run, stream, index);
    const content = str(event.content);
    // The whole text takes the place of the collected deltas; an end event without content keeps
    // what they brought.
    if (content !== "") part.replace(content);
    publishPart(emit, session, run, stream);
  }
}

/** Publishes the texts that are still streaming, the reasoning before the answer. */
export function publishOpenParts(emit: Emit, session: LiveSession, run: TurnRun): void {
  if (session.parts.size === 0) return;
  publishPart(emit, session, run, "reasoning");
  publishPart(emit, session, run, "text");
}

function openPart(emit: Emit, session: LiveSession, run: TurnRun, stream: Stream, index: number): StreamPart {
  const { generation, assistantSeq } = session;
  const open = session.parts.get(stream);
  // All three must match: while block 0 is open, an event for block 1 publishes block 0 and starts
  // a new part.
  if (open?.is(generation, assistantSeq, index)) return open;
  publishPart(emit, session, run, stream);
  const part = new StreamPart({ generation, assistantSeq, index });
  session.parts.set(stream, part);
  return part;
}

function publishPart(emit: Emit, session: LiveSession, run: TurnRun, stream: Stream): void {
  const part = session.parts.get(stream);
  if (!part) return;
  // Removed before the check for blank text, so a blank part is dropped silently and a second call
  // finds nothing to publish.
  session.parts.delete(stream);
  const text = part.text();
  if (text.trim() === "") return;
  noteOutput(run, stream);
  run.trace.partPublished(stream, text);
  // A pair of the length in characters and the milliseconds since the part was opened.
  if (stream === "reasoning") run.thoughts.push([text.length, Date.now() - part.startedAt]);
  run.said.push(stream === "text" ? { type: "text", text } : { type: "thinking", thinking: text });
  const type = stream === "text" ? "assistant-message" : "reasoning-message";
  emit(session.id, { type, text, partId: part.id }, run.turnId);
}
