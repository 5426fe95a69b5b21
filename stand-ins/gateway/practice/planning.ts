/*
 * Makes either one scheduling call or a pair of whiteboard calls, where the second call depends on
 * the output of the first.
 */
import { asRecord, type JsonRecord } from "../../../src/shared/text/json-values.ts";
import type { Done, Say, Step } from "./step.ts";

/** Schedules a prompt, or draws the steps of a process: "Cart -> Freight -> Total" or "Cart, Freight, Total". */
export type Planning = { act: "schedule"; prompt: string; minutes: number } | { act: "draw"; way: string };

export function planningSteps(say: Say, wish: Planning): Step[] {
  if (wish.act === "schedule") {
    const { prompt, minutes } = wish;
    return [
      {
        tool: "schedule_create",
        args: () => ({ prompt, delayMinutes: minutes }),
        tell: () =>
          say(`Volto a isto em ${minutes} min: ${prompt}`, `Back to this in ${minutes} min: ${prompt}`),
      },
    ];
  }
  // A text without separators gives one label, so one box and no edges.
  const labels = wish.way.split(/\s*(?:->|→|,)\s*/);
  const nodes = labels.map((label, index) => ({ key: `n${index}`, label }));
  // After the slice the index lags one behind the node, so it names the predecessor: n1 at index 0
  // gets an edge from n0.
  const edges = nodes.slice(1).map(({ key }, index) => ({ from: `n${index}`, to: key }));
  return [
    {
      tool: "whiteboard_read",
      args: () => ({}),
      tell: () => say("Olhei o quadro.", "Looked at the whiteboard."),
    },
    {
      tool: "whiteboard_apply",
      // The whiteboard must be read directly before this call, since the revision comes from the
      // last finished step: {"board":{"revision":4}} gives 4, and a missing board gives 0.
      args: (done) => ({
        expectedRevision: boardIn(done.at(-1))?.revision ?? 0,
        operations: [{ type: "upsert", block: { id: "way", type: "flow_diagram", title: "", nodes, edges } }],
      }),
      tell: () =>
        say(
          labels.length === 1 ? "Desenhei uma caixa." : `Desenhei ${labels.length} caixas.`,
          labels.length === 1 ? "Drew one box." : `Drew ${labels.length} boxes.`,
        ),
    },
  ];
}

const boardIn = (done: Done | undefined): JsonRecord | null =>
  done ? asRecord(asRecord(JSON.parse(done.output))?.board) : null;
