/*
 * Checks that the work for one more message does not grow with the messages before it. A listener
 * is a function of a running number, which it turns into events or calls for the object it keeps.
 * The same table of events feeds the window's session, the activity center and the remote
 * progress. The main test times a first round and an equally long one after thousands of messages.
 * The last test compares the cost for each text when a short and a long history are joined.
 */
import { expect, test } from "vitest";
import { AgentActivityCenter } from "../desktop/activity/activity-center.ts";
import { SessionProgress } from "../desktop/remote/sessions/session-progress.ts";
import { workedMs } from "../desktop/testing/worked-time.ts";
import { ResponsesStream } from "../host/harness/gateway-shim/responses-stream.ts";
import { ChildAnswer } from "../host/subagents/runs/life/child-answer.ts";
import type { AgentEvent } from "../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../shared/subagents/subagent-run.ts";
import type { TimelineItem } from "../shared/timeline/timeline-item.ts";
import { applyAgentEvent } from "./store/session/agent-events.ts";
import { joinHistory } from "./store/session/join-history.ts";
import { newSession } from "./store/session/session.ts";
import { turnsOf } from "./store/session/turn.ts";

/**
 * `MANY` is the load that comes before the second measurement; `FEW` is the length of each
 * measured round. Both rounds must be equally long, or their times could not be compared.
 */
const MANY = 20_000;
const FEW = 300;

/** The events of an agent of which there may be any number: a cloud agent or a remote host decides how many. */
const EVENTS: Record<string, (nth: number) => readonly AgentEvent[]> = {
  texts: (nth) => [
    { type: "assistant-delta", partId: `${nth}`, text: `Text ${nth}` },
    { type: "assistant-message", partId: `${nth}`, text: `Text ${nth}` },
  ],
  "thoughts that turn out to be texts": (nth) => [
    { type: "reasoning-delta", partId: `${nth}`, text: `Text ${nth}` },
    { type: "assistant-message", partId: `${nth}`, text: `Text ${nth}` },
  ],
  // In the second kind below, a step ends 300 steps after it began: number 300 ends call "0". So
  // about 300 calls stay open at a time, and the first 300 ends name calls that never began, such
  // as "-300".
  steps: (nth) => [
    { type: "tool-start", callId: `${nth}`, name: "read", args: {} },
    { type: "tool-end", callId: `${nth}`, name: "read", output: "", isError: false },
  ],
  "steps that end later": (nth) => [
    { type: "tool-start", callId: `${nth}`, name: "read", args: {} },
    { type: "tool-end", callId: `${nth - FEW}`, name: "read", output: "", isError: false },
  ],
  // One call gets all the addresses. It starts only with number 0, so a listener has to be fed
  // from 0.
  addresses: (nth) => [
    ...(nth === 0 ? [{ type: "tool-start", callId: "server", name: "bash", args: {} } as const] : []),
    { type: "preview-url", callId: "server", url: `http://localhost/${nth}` },
  ],
  "subagents' runs": (nth) => [{ type: "subagent-run", run: runOf(nth) }],
  questions: (nth) => [{ type: "question-asked", request: { ...cardOf(nth), questions: [] } }],
  permissions: (nth) => [
    {
      type: "permission-asked",
      request: { ...cardOf(nth), tool: "bash", title: "", description: "", resources: [], grantKey: "" },
    },
  ],
  notes: (nth) => [{ type: "error", message: `Note ${nth}` }],
  "used tokens": (nth) => [
    { type: "usage", usage: { inputTokens: nth, outputTokens: 1, contextLimit: 0 } as const },
  ],
};

const runOf = (nth: number) =>
  ({ id: `${nth}`, assignment: `Task ${nth}`, definition: { name: "reader" } }) as SubagentRun;

const cardOf = (nth: number) => ({ id: `${nth}`, sessionID: "session" });

type Listener = (nth: number) => void;

/** Everything that hears of what others say, each as it begins. */
const LISTENERS: Record<string, () => Listener> = {
  ...Object.fromEntries(
    Object.entries(EVENTS).flatMap(([what, eventsOf]) => [
      [`the window: ${what}`, () => listening(eventsOf, window())],
      [`menus and notices: ${what}`, () => listening(eventsOf, menus())],
      [`a remote host's sessions: ${what}`, () => listening(eventsOf, remoteSessions())],
    ]),
  ),
  "a subagent's answer": () => {
    const answer = new ChildAnswer();
    return (nth) => answer.grow(`${nth}`, "a");
  },
  "the gateway's calls": () => {
    const stream = new ResponsesStream();
    return (nth) =>
      stream.handle({ type: "response.function_call_arguments.delta", output_index: nth, delta: "" });
  },
};

function listening(
  eventsOf: (nth: number) => readonly AgentEvent[],
  hear: (event: AgentEvent) => void,
): Listener {
  // Sent while the listener is made, so it precedes the numbered events and stays out of the
  // measured time.
  hear({ type: "status", status: "running" });
  return (nth) => eventsOf(nth).forEach(hear);
}

function window() {
  const session = newSession("draft", "session", "/folder");
  return (event: AgentEvent) => applyAgentEvent(session, event, 0);
}

function menus() {
  // The callbacks do no work of their own, so the time measured is that of the center.
  const center = new AgentActivityCenter({
    notifier: { prepare() {}, post() {} },
    isAppActive: () => true,
    visibleSessions: () => new Set(),
    onUnseenChanged() {},
  });
  return (event: AgentEvent) => center.ingest({ kind: "agent-event", key: "session", event, turnId: "turn" });
}

function remoteSessions() {
  const progress = new SessionProgress({ working: () => [], noteWork() {} });
  return (event: AgentEvent) => progress.note("session", event);
}

/**
 * Counts synchronous work only, since the clock is read again as soon as `work` returns.
 */
function costOf(work: () => void): number {
  const before = workedMs();
  work();
  return workedMs() - before;
}

/** Twenty times as much is far more than the noise of a busy machine, and far less than what grows with all before. */
const isMore = (later: number, first: number) => later > 20 * Math.max(first, 5);

test.each(Object.keys(LISTENERS))("a message costs the same however many came before it: %s", (name) => {
  const begin = LISTENERS[name] as () => Listener;
  const say = (listener: Listener, from: number, to: number) =>
    costOf(() => {
      for (let nth = from; nth < to; nth++) listener(nth);
    });
  // A trial round with a listener that is then dropped. Without it, the engine's warming up would
  // make `first` too long and could hide real growth.
  say(begin(), 0, FEW);
  const listener = begin();
  const first = say(listener, 0, FEW);
  // Not measured: it only brings the listener to number 19,999. The next round takes 20,000 to
  // 20,299, as many as the first, with no number used twice.
  say(listener, FEW, MANY);
  const later = say(listener, MANY, MANY + FEW);
  // A first round of 2 ms counts as 5, so the later one may take up to 100 ms; after 8 ms it may
  // take 160.
  expect(isMore(later, first), `${later} ms after ${first} ms`).toBe(false);
});

test("a conversation of many texts that comes back in other words costs no more for each", () => {
  const read = (words: string, length: number) =>
    turnsOf(
      Array.from(
        { length },
        (_, nth): TimelineItem => ({ kind: "assistant", text: `${words} ${nth}`, partId: "" }),
      ),
    );
  const cost = (length: number) => {
    // Both lists are built outside of the measured work. Their words differ, "One 0" against
    // "Other 0", so no text of one equals a text of the other.
    const [shown, next] = [read("One", length), read("Other", length)];
    return costOf(() => joinHistory(shown, next, []));
  };
  cost(FEW);
  const few = cost(FEW);
  const many = cost(MANY);
  // Scales the long run down to 300 texts: 2,000 ms for 20,000 become 30 ms. Quadratic work would
  // still come out about 67 times as high as `few`, well over the factor of 20.
  expect(isMore((many * FEW) / MANY, few), `${many} ms after ${few} ms`).toBe(false);
});
