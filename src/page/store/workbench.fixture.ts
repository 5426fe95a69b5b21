/*
 * Runs the page's state against a played recording in place of a real host. Events pushed with
 * `send` pass through the connected host into the workbench, `shown` reduces the resulting turns
 * to plain arrays, and `requests` gives what the page asked for. The other helpers build input for
 * these steps.
 */
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { TimelineItem } from "../../shared/timeline/timeline-item.ts";
import { connectHost } from "../host/bridge.ts";
import { playRecording } from "../host/play-recording.ts";
import { agentEvent, type Recording } from "../host/recording.ts";
import { createLayout } from "./kept/layout.ts";
import type { Session } from "./session/session.ts";
import { createWorkbench } from "./workbench.ts";

export const META = {
  id: "s1",
  cwd: "/work",
  title: "A session",
  status: "idle" as const,
  createdAt: 1,
  updatedAt: 1,
};

/** The page's state with a recorded host and without a document. */
export function openWorkbench(
  answers: Recording["answers"],
  settings: Recording["settings"] = {},
  afterFrame = queueMicrotask,
) {
  // The caller's answers are spread last, so their own "sessions/list" replaces this one.
  const vorq = playRecording({ answers: { "sessions/list": { sessions: [META] }, ...answers }, settings });
  const workbench = createWorkbench(connectHost(vorq, afterFrame), [], createLayout(undefined, undefined));
  const send = async (key: string, ...events: AgentEvent[]) => {
    for (const event of events) vorq.play.push(agentEvent(key, event));
    // Microtasks that are already queued, as with the default `afterFrame`, get their turn before
    // `settle`.
    await Promise.resolve();
    workbench.host.settle();
  };
  const requests = (method: string) =>
    vorq.calls.filter((call) => call.method === method).map(({ params }) => params);
  return { ...workbench, vorq, send, requests };
}

/** A short form of what the session shows. */
export const shown = (session: Session) =>
  session.turns.value.map(({ request, items }) => [
    request?.text ?? "",
    ...items.value.map((item) => {
      if (item.kind === "answer" || item.kind === "thought") return `${item.kind}: ${item.text.value}`;
      // A tool without a result gives its name and "…".
      if (item.kind === "tool") return `${item.name}: ${item.result.value?.output ?? "…"}`;
      return item.kind === "note" ? item.note.type : item.kind;
    }),
  ]);

export const write = (session: Session, text: string) => {
  session.writing.value = { text, references: [], attachments: [] };
};

/**
 * Turn 2 gives the id "u2", so two user items of one turn would share it.
 */
export const user = (turnIndex: number, text: string): TimelineItem => ({
  kind: "user",
  text,
  partId: `u${turnIndex}`,
  turnIndex,
});
/**
 * Equal texts give equal part ids.
 */
export const answer = (text: string): TimelineItem => ({ kind: "assistant", text, partId: text });
export const running: AgentEvent = { type: "status", status: "running" };
/**
 * A list, so it is spread into the call: `send(key, ...done)`.
 */
export const done: AgentEvent[] = [{ type: "status", status: "done" }, { type: "done" }];
