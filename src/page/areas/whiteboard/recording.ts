/*
 * Provides recorded whiteboard sessions with canned answers and timed events, so that the page can
 * run through a growing board, an editing conflict, an empty board and a very large one. Each
 * recording is a list of board states: events only announce a change, and the page's reads then
 * fetch the states one after the other. Saving is refused in all of them.
 */
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import {
  emptyWhiteboard,
  type FlowDiagramBlock,
  type WhiteboardBlock,
  type WhiteboardDocument,
  WhiteboardError,
} from "../../../shared/whiteboard/whiteboard-document.ts";
import { after, agentEvent, type Recording, record, shellAfter } from "../../host/recording.ts";

/**
 * The id must stay the same as in the boards, the change events and the intent that opens the
 * session.
 */
const session: SessionMeta = {
  ...{ id: "frete", title: "Redesenhar a tela do carrinho", cwd: "/home/ana/loja-web", status: "idle" },
  ...{ createdAt: 1, updatedAt: 2 },
};

const code = `export function total(itens, cupom) {
  const frete = calcularFrete(itens);
  return somar(itens) + frete;
}
`;

/**
 * An absent path is left out altogether, since the layout reserves room for a file's symbol
 * wherever path is not undefined.
 */
const node = (key: string, label: string, path?: string) => ({ key, label, ...(path && { path }) });

/**
 * The note must stay first: the conflict recording replaces it by position, under the same id.
 */
const explained: WhiteboardBlock[] = [
  {
    ...{ id: "note", type: "markdown" },
    text: "O frete é calculado **duas vezes**: na tela e no pedido. A conta da tela ignora o cupom.",
  },
  {
    ...{ id: "flow", type: "flow_diagram", title: "Caminho do valor" },
    nodes: [
      node("cart", "Carrinho"),
      node("freight", "Calcular frete", "src/carrinho/frete.ts"),
      node("coupon", "Aplicar cupom", "src/carrinho/cupom.ts"),
      node("total", "Total a pagar"),
    ],
    edges: [
      { from: "cart", to: "freight", label: "itens" },
      { from: "cart", to: "coupon", label: "código" },
      { from: "freight", to: "total" },
      { from: "coupon", to: "total" },
    ],
  },
  { id: "code", type: "code", path: "src/carrinho/total.tsx", label: "Onde o total é somado" },
];
const sequence: WhiteboardBlock = {
  ...{ id: "sequence", type: "sequence", title: "Quem pergunta a quem" },
  actors: { page: "Tela", shop: "Loja", carrier: "Transportadora" },
  steps: [
    { from: "page", to: "shop", label: "CEP e itens" },
    { from: "shop", to: "carrier", label: "peso e volume" },
    { from: "carrier", to: "shop", label: "preço e prazo" },
    { from: "shop", to: "page", label: "total" },
  ],
};

/**
 * Carries only the revision's number; the blocks come from the read answer.
 */
const changed = (revision: number) => ({ kind: "whiteboard-changed", sessionId: "frete", revision }) as const;

/** A board that others change step by step; its panel opens because the agent draws. */
function board(title: string, states: WhiteboardBlock[][], later: Recording["later"] = []): Recording {
  // Counts reads, not events: with two states, the first read gives revision 1, and the second and
  // all later ones give revision 2.
  let revision = 0;
  const next = (): WhiteboardDocument => {
    revision = Math.min(revision + 1, states.length);
    return { ...emptyWhiteboard("frete"), revision, title, blocks: states[revision - 1] ?? [] };
  };
  return record({
    answers: {
      "workspace/recents": { dirs: [] },
      "app/git/worktrees": { worktrees: [] },
      "sessions/list": { sessions: [session] },
      "sessions/timeline": { entries: [] },
      "app/sessions/chapters": { chapters: [] },
      "app/whiteboard/read": () => {
        performance.mark("board-answer");
        return { board: next() };
      },
      "app/whiteboard/readCode": ({ path }) => ({ path, text: code }),
      "app/whiteboard/save": () => {
        // Refuses whatever is saved, so a person's edits never enter the states.
        throw new WhiteboardError("conflict");
      },
    },
    later: [
      shellAfter(0, { kind: "intent", intent: { kind: "openSession", sessionId: "frete" } }),
      after(50, agentEvent("frete", { type: "status", status: "running" })),
      after(50, agentEvent("frete", { type: "tool-start", callId: "1", name: "whiteboard_apply", args: {} })),
      // Sent again, in case the page is slow to notice that the run has begun.
      shellAfter(100, changed(1)),
      shellAfter(1500, changed(1)),
      ...later,
    ],
  });
}

/** Notes, diagrams and code, with additions by the agent. */
export const drawn = board(
  "Frete, do carrinho ao total",
  [explained, [...explained, sequence]],
  [shellAfter(2000, changed(2))],
);

/** The agent changes the note that the person is editing. */
export const conflict = board("Frete, do carrinho ao total", [
  explained,
  [{ id: "note", type: "markdown", text: "O frete é calculado uma vez, no pedido." }, ...explained.slice(1)],
]);

/**
 * One state without blocks, which still has revision 1; with no state at all the revision would
 * stay 0.
 */
export const empty = board("", [[]]);

/** A board at its limits. */
export const full = board("Tudo", [fullBlocks()]);

/**
 * Runs while the module loads, so the node helper must be defined above the recording that calls
 * this.
 */
function fullBlocks(): WhiteboardBlock[] {
  const diagram = (id: string): FlowDiagramBlock => ({
    ...{ id, type: "flow_diagram", title: `Módulos ${id}` },
    nodes: Array.from({ length: 100 }, (_, index) => node(`n${index}`, `Módulo ${index}`)),
    // Links of different lengths, as between the modules of a real program.
    edges: Array.from({ length: 200 }, (_, index) => {
      // Starts range from 0 to 98 and each link leads to a higher number, so there are no loops or
      // circles. Index 8 starts at 296 % 99 = 98 and would end at 98 + 1 + 8 = 107, which is
      // capped at 99.
      const from = (index * 37) % 99;
      return {
        from: `n${from}`,
        to: `n${Math.min(99, from + 1 + ((index * 7) % 12))}`,
        label: `uso ${index}`,
      };
    }),
  });
  // Node keys repeat from diagram to diagram, but the block ids d0 to d16 differ.
  return Array.from({ length: 17 }, (_, index) => diagram(`d${index}`));
}
