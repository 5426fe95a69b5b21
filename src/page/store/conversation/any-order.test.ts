/*
 * Plays random runs of a person and an agent and checks at the end that no text was lost, doubled
 * or run in the wrong mode. The workbench's requests go to the engine of a `TestEngine`, whose
 * events are pushed back to the page. Each step lets the person act, the agent go on, a process
 * die or a waiting call continue. After the last step everything is released until it is quiet,
 * and only then are the texts in the consoles, follow-ups, shown turns and the engine's timeline
 * compared.
 */
import { setTimeout as pause, setImmediate as tick } from "node:timers/promises";
import { afterEach, expect, test } from "vitest";
import { seeded } from "../../../host/engine/chance.fixture.ts";
import { TestEngine } from "../../../host/engine/test-engine.fixture.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { agentEvent } from "../../host/recording.ts";
import { nextMode } from "../session/session.ts";
import { openWorkbench } from "../workbench.fixture.ts";
import { NOTHING_WRITTEN } from "../writing/writing.ts";

let host: TestEngine;
afterEach(() => host.close());

/** The person writes "t1", "t2" and so on. The page joins texts that come back. */
const textsIn = (written: unknown): string[] => String(written).match(/\bt\d+\b/g) ?? [];

// The page's state and the host's engine are the real ones. Chance decides what the person and the agent do, and how
// long each step between them takes.
test.each(Array.from({ length: 30 }, (_, index) => index + 1))(
  "in any order of events each text stays in one place, and what is to be planned changes no files (%i)",
  async (seed) => {
    // Of seeds close to each other, the first numbers are alike.
    const random = seeded(seed * 7919);
    // Goes into the messages of the expectations, so a failed seed tells which steps led there.
    const log: string[] = [];
    host = new TestEngine();
    const { engine, harness } = host;
    // Holds the `goOn` functions of calls that were made to wait. The loop below releases them one
    // at a time from a random place, so a later call can overtake an earlier one.
    const underWay: (() => void)[] = [];
    let isOver = false;
    const takesTime = async () => {
      // Once the run is over nothing may wait anew, or the closing rounds might not come to rest.
      if (!isOver && random(2) === 0) await new Promise<void>((goOn) => void underWay.push(goOn));
    };
    harness.onStart = async () => {
      await takesTime();
      if (!isOver && random(6) === 0) throw new Error("No agent.");
    };

    // Texts last sent while the next mode was "plan". One that reaches the host in another mode
    // ends up in `changing`, which has to stay empty.
    const planned = new Set<string>();
    const changing: string[] = [];
    let turns = 0;
    const admit = async (prompt: string, mode?: AgentMode) => {
      // Looked up before the wait, so the text is judged by what was planned when the request
      // arrived.
      if (mode !== "plan") changing.push(...textsIn(prompt).filter((text) => planned.has(text)));
      await takesTime();
    };
    const { conversation, sessions, vorq, ...page } = openWorkbench(
      {
        "agent/start": async ({ draftId, sessionId, prompt, turnIndex = 0, mode = "build" }) => {
          await admit(prompt, mode);
          const turn = { turnId: `turn-${++turns}`, cwd: host.cwd, draftId, prompt, turnIndex, mode };
          return engine.start(sessionId === undefined ? turn : { ...turn, sessionId });
        },
        "agent/steer": async ({ sessionId, prompt, mode, turnIndex }) => {
          await admit(prompt, mode);
          await engine.steer(sessionId, prompt, { mode, turnIndex });
          return { accepted: true };
        },
        "agent/cancel": async ({ sessionId }) => {
          await engine.cancel(sessionId);
          return {};
        },
        "agent/rewind": ({ sessionId, turnIndex }) => engine.rewindTurn(sessionId, turnIndex, false),
        "sessions/timeline": ({ sessionId, part }) => engine.timeline(sessionId, part),
        "sessions/setModes": async ({ sessionId, ...modes }) => {
          await engine.setModes?.(sessionId, modes);
          return {};
        },
      },
      { followUpBehavior: seed % 2 === 0 ? "queue" : "interrupt" },
    );
    host.adopted = (draftId, sessionId) =>
      vorq.play.push({ kind: "session-adopted", draftId, sessionId, turnId: `turn-${turns}` });
    host.receive = (event, key) => void vorq.play.push(agentEvent(key, event));

    let session = sessions.draft();
    let texts = 0;
    const replaced = new Set<string>();
    const requests = () => session.turns.value.flatMap(({ request }) => request ?? []);
    const add = (to = session) => {
      const { text } = to.writing.value;
      to.writing.value = { ...to.writing.value, text: `${text}\n\nt${++texts}` };
    };
    const sends = (written: string) => {
      // A text that was taken back can be sent again in another mode, so the latest sending
      // decides and an earlier mark is removed.
      for (const text of textsIn(written))
        if (nextMode(session) === "plan") planned.add(text);
        else planned.delete(text);
    };
    const send = () => {
      add();
      // Noted before `conversation.send`, which empties the console.
      sends(session.writing.value.text);
      void conversation.send(session);
    };
    const stop = () => conversation.stop(session);
    const person = [
      ...[send, send, send, stop, stop],
      function plan() {
        void conversation.setModes(session, { mode: "plan" });
      },
      function build() {
        void conversation.setModes(session, { mode: "build" });
      },
      function takeBack() {
        const [first] = session.followUps.value;
        if (first) conversation.takeBack(session, first);
      },
      function sendNow() {
        // The text keeps its mark from when it was first sent: `sends` is not called again here.
        const last = session.followUps.value.at(-1);
        if (last) void conversation.sendNow(session, last);
      },
      function writeForNext() {
        if (session !== sessions.draft()) add(sessions.draft());
      },
      function edit() {
        const place = random(requests().length);
        const [request, ...later] = requests().slice(place);
        if (!request || session.id.value === null || session.status.value === "running") return;
        // With t1, t2 and t3 shown, an edit at place 1 marks t2 and t3 as replaced and sends t4.
        // Replaced texts are left out of the count at the end, on both sides.
        for (const { text } of [request, ...later]) for (const one of textsIn(text)) replaced.add(one);
        const text = `t${++texts}`;
        sends(text);
        void conversation.edit(session, request.turnIndex, { ...NOTHING_WRITTEN, text });
      },
    ];
    const taken = new Set<unknown>();
    /** Takes up a message, or ends the turn. False without an agent at work. */
    const agent = () => {
      // A child that was told to abort takes up nothing more.
      const child = harness.alive.find((one) => one.streaming && one.sent("abort").length === 0);
      if (!child) return false;
      // Steers are taken up in the order sent, each once; the turn ends only when none is left.
      const next = child.sent("steer").find((steer) => !taken.has(steer));
      if (next) {
        taken.add(next);
        const message = { role: "user", content: next.message };
        child.conversation.messages.push(message);
        child.write({ type: "message_start", message: { ...message, steering: true } });
      } else child.say("done");
      return true;
    };
    const look = () => {
      page.host.settle();
      // In place of a session that couldn't begin, the next one is shown.
      if (session.id.value === null && !sessions.starting.value.includes(session)) session = sessions.draft();
    };

    for (let step = 0; step < 30; step++) {
      // Of ten chances, six go to the person, two to the agent and two to the rest, where one in
      // eight kills the newest living process and the others release a waiting call.
      const chance = random(10);
      const act = person[random(person.length)];
      if (chance < 6) {
        log.push(act?.name ?? "");
        void act?.();
      } else if (chance < 8) log.push(agent() ? "agent goes on" : "-");
      else if (random(8) === 0) harness.alive.at(-1)?.kill();
      else for (const goOn of underWay.splice(random(underWay.length), 1)) goOn();
      // Half of the steps wait a single tick, as the product is 0 and the loop still runs once;
      // the others wait up to 12.
      for (let ticks = random(2) * random(12); ticks >= 0; ticks--) await tick();
      look();
    }
    isOver = true;
    // Ends after six quiet rounds in a row from the start. Activity sets `calm` to 0, which the
    // loop raises to 1, so five more quiet rounds are then needed. The cap of 1000 rounds keeps a
    // run that never settles from hanging.
    for (let [calm, rounds] = [0, 0]; calm < 6 && rounds < 1000; calm++, rounds++) {
      for (const goOn of underWay.splice(0)) goOn();
      await pause(5);
      look();
      if (agent() || session.isRewinding || session.status.value === "running") calm = 0;
    }

    // The shown session may be the draft itself; the set keeps its console from being counted
    // twice.
    const consoles = [...new Set([session, sessions.draft()])].map(({ writing }) => writing.value);
    const shown = requests().flatMap(({ text }) => textsIn(text));
    const unsent = [...consoles, ...session.followUps.value].flatMap(({ text }) => textsIn(text));
    const told = `${log.join(", ")}; shown: ${shown}; unsent: ${unsent}`;
    const left = Array.from({ length: texts }, (_, index) => `t${index + 1}`);
    const isLeft = (text: string) => !replaced.has(text);
    // Sorted, because only the count matters here: a lost text is missing on the left, a doubled
    // one stands there twice.
    expect([...shown, ...unsent].filter(isLeft).toSorted(), told).toEqual(left.filter(isLeft).toSorted());
    const { entries } = session.id.value ? await engine.timeline(session.id.value) : { entries: [] };
    const had = entries.flatMap((item) => (item.kind === "user" ? textsIn(item.text) : []));
    // Here the order counts too, and replaced texts are included: one that the agent still has but
    // the page no longer shows fails.
    expect(had, `the agent has what is shown after ${told}`).toEqual(shown);
    expect(changing, `to be planned in ${told}`).toEqual([]);
    expect(host.registry.readRegistry().size, told).toBeLessThan(2);
  },
);
