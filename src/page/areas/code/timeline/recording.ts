/*
 * Provides made-up sessions, each with the answers its host gives and an intent that opens the
 * session after a short delay. They put different loads on the timeline: very many items with an
 * answer that keeps growing, requests of several lines, letters with thousands of accents, and
 * outputs that arrive late. The session list, the opening intent and the pushed deltas have to use
 * the same id, `s`, to concern the same session.
 */
import type { TimelineItem } from "../../../../shared/timeline/timeline-item.ts";
import { agentEvent, record, shellAfter } from "../../../host/recording.ts";

const TURNS = 500;
const folder = "/home/ana/bancada";

/** Ten items: a request, eight steps, an answer. */
function turn(index: number): TimelineItem[] {
  // Steps 3 and 7 run a command and the other six read a file, so both kinds of step occur in each
  // turn.
  const steps = Array.from(
    { length: 8 },
    (_, step): TimelineItem => ({
      kind: "tool",
      partId: `omp:${index}:${step}`,
      tool: {
        callId: `${index}:${step}`,
        name: step % 4 === 3 ? "bash" : "read",
        args:
          step % 4 === 3 ? { command: `npm test -- ${index}` } : { path: `${folder}/src/file-${step}.ts` },
        output: "uma linha\noutra linha\n",
      },
    }),
  );
  return [
    {
      kind: "user",
      text: `Pedido ${index}: corrija o erro e explique o motivo.`,
      partId: `u${index}`,
      turnIndex: index,
    },
    ...steps,
    {
      kind: "assistant",
      partId: `omp:${index}:a`,
      text: `O motivo era **a ordem** dos eventos no turno ${index}. Agora \`apply\` espera.\n\n- um ponto\n- outro ponto`,
    },
  ];
}

/** A typical answer with prose, lists and code, sent word by word. */
const ANSWER = `## O que mudou

A fila agora entrega **na ordem em que os eventos chegam**, e quem lê recebe tudo de um quadro de uma vez.

- \`take\` só guarda o evento
- \`settle\` aplica o que está guardado

\`\`\`ts
export function gather<T>(apply: (arrived: readonly T[]) => void) {
  let waiting: T[] = [];
  const settle = () => {
    const arrived = waiting; // nada se perde entre dois quadros
    waiting = [];
    if (arrived.length > 0) apply(arrived);
  };
  return { take: (item: T) => waiting.push(item), settle };
}
\`\`\`

`.repeat(6);

/**
 * At this rate one delta falls due every 5 ms, which is also the pause between two rounds in
 * `grow`.
 */
const DELTAS_A_SECOND = 200;

const listOf = (status: "running" | "idle") => ({
  sessions: [{ id: "s", cwd: folder, title: "Sessão longa", status, createdAt: 0, updatedAt: Date.now() }],
});

/** A session with 5,000 items whose last answer grows by 200 deltas a second without end. */
export const long = record({
  answers: {
    "sessions/list": listOf("running"),
    "sessions/timeline": (_, play) => {
      // Not awaited, because the loop has no end and the timeline would never be answered.
      void grow(play);
      // The 500 turns of ten items are joined into one flat list of 5,000 entries, with turn
      // numbers from 0 to 499.
      return { entries: Array.from({ length: TURNS }, (_, index) => turn(index)).flat() };
    },
  },
  later: [shellAfter(300, { kind: "intent", intent: { kind: "openSession", sessionId: "s" } })],
});

/** A short and a long answer to requests of several lines. In the session's menu, the person goes to the second one. */
export const wordy = record({
  answers: {
    "app/menu/show": { id: "mark 1" },
    "sessions/list": listOf("idle"),
    "sessions/timeline": () => ({
      entries: ["Li as linhas.", ANSWER].flatMap((answer, turnIndex) => [
        {
          kind: "user",
          text: Array.from({ length: 7 }, (_, line) => `Pedido ${turnIndex}, linha ${line}`).join("\n"),
          partId: `u${turnIndex}`,
          turnIndex,
        },
        { kind: "assistant", text: answer, partId: `a${turnIndex}` },
      ]),
    }),
  },
  later: [shellAfter(300, { kind: "intent", intent: { kind: "openSession", sessionId: "s" } })],
});

/**
 * The accents are combining characters, so these 2,001 characters are drawn as a single letter.
 */
const ACCENTED = `a${"\u0301".repeat(2000)}`;

/** A request, a command with its output, an edit and an answer, each with thousands of accents on one letter. */
export const accented = record({
  settings: { toolsExpandedByDefault: true },
  answers: {
    "sessions/list": listOf("idle"),
    "sessions/timeline": () => ({
      entries: [
        { kind: "user", text: ACCENTED, partId: "u", turnIndex: 0 },
        {
          kind: "tool",
          partId: "c",
          tool: { callId: "c", name: "bash", args: { command: ACCENTED }, output: ACCENTED },
        },
        {
          kind: "tool",
          partId: "e",
          tool: {
            ...{ callId: "e", name: "edit", args: { path: "a.txt" }, output: "" },
            detail: { before: "a", after: ACCENTED },
          },
        },
        { kind: "assistant", text: ACCENTED, partId: "a" },
      ],
    }),
  },
  later: [shellAfter(300, { kind: "intent", intent: { kind: "openSession", sessionId: "s" } })],
});

/** A session whose host sends the outputs of its steps once the page's `sendOutputs` is called. */
export const late = record({
  answers: {
    "sessions/list": listOf("idle"),
    "sessions/timeline": async ({ part }) => {
      // The request for the steps is answered at once with an empty output that is marked as left
      // out. A request for another part gets the real text, but has to wait for it.
      const isSteps = part === "steps";
      // The function that settles the promise becomes a global, so the page itself decides when
      // the answer goes on. A further request of this sort puts its own function in its place.
      if (!isSteps) await new Promise((sendOutputs) => Object.assign(globalThis, { sendOutputs }));
      // As a Mac writes letters with accents.
      const text = "O preço: 10".normalize("NFD");
      const output = isSteps ? { output: "", isLeftOut: true as const } : { output: text };
      // Both answers use the same `callId` and `partId`, so the late output belongs to the step
      // that is already there.
      const tool = { callId: "a", name: "read", args: { path: "loja.txt" }, isError: false, ...output };
      return {
        entries: [
          { kind: "user", text: "Qual é o preço?", partId: "u", turnIndex: 0 },
          { kind: "tool", partId: "t", tool },
        ],
      };
    },
  },
  later: [shellAfter(300, { kind: "intent", intent: { kind: "openSession", sessionId: "s" } })],
});

/**
 * Sends the words of `ANSWER` over and over. The number of deltas sent so far is its only state:
 * it tells how many are still owed, which word is next and which part the word belongs to.
 */
async function grow(play: {
  push(push: ReturnType<typeof agentEvent>): void;
  wait(ms: number): Promise<void>;
}) {
  await play.wait(200);
  // Each piece keeps the white space before its word, so the pieces put together give the text
  // again, with its line breaks, up to the last word.
  const words = ANSWER.match(/\s*\S+/g) ?? [];
  // Taken after the first pause. Otherwise those 200 ms would count as well, and 40 deltas would
  // be sent in one burst.
  const begin = performance.now();
  for (let sent = 0; ; ) {
    // Counted from the time that has passed, not from the rounds, so a late timer does not lower
    // the rate: if a pause takes 50 ms instead of 5, the next round sends ten deltas.
    const due = Math.floor(((performance.now() - begin) / 1000) * DELTAS_A_SECOND);
    for (; sent < due; sent++) {
      // After the last word the count goes on in a new part, so `live0` is followed by `live1`,
      // which starts again with the first word.
      const partId = `live${Math.floor(sent / words.length)}`;
      play.push(agentEvent("s", { type: "assistant-delta", partId, text: words[sent % words.length] ?? "" }));
    }
    await play.wait(5);
  }
}
