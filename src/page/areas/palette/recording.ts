/*
 * Provides fixed host answers for showing the palette with three sessions. The ids tie the answers
 * together: the palette matches the snapshot's rows to the listed sessions by id, and the hit
 * belongs to "s2". The search answers any beginning of "eventos", such as "eve", with that hit and
 * everything else with nothing.
 */
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { SessionSearchResult } from "../../../shared/sessions/session-search.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { record, shellAfter } from "../../host/recording.ts";

const DAY = 86_400_000;
/**
 * Taken once, so all times here are relative to the same moment and the ages stay as intended.
 */
const now = Date.now();
const shop = "/home/ana/projetos/loja-web";
const noProject = `/home/ana/.estado/projectless-sessions/${"0a".repeat(32)}`;

/**
 * `days` may be a fraction: 0.1 is 8,640,000 ms, so that session was updated 2 hours and 24
 * minutes ago.
 */
const session = (id: string, title: string, days: number, cwd = shop): SessionMeta => {
  const updatedAt = now - days * DAY;
  return { id, title, cwd, status: "idle", createdAt: updatedAt, updatedAt };
};
const sessions = [
  session("s1", "Carrinho perde itens ao voltar", 0.1),
  session("s2", "Relatório de vendas em CSV", 6),
  session("s3", "Quantos dias tem fevereiro de 2028?", 9, noProject),
];

const said = "A ordem dos eventos mudava quando a janela perdia o foco.";
/**
 * Three turns give six items. Only the answer in turn 1 contains the sentence that the hit quotes.
 */
const entries: TimelineItem[] = [0, 1, 2].flatMap((turnIndex): TimelineItem[] => [
  { kind: "user", text: `Pedido ${turnIndex}`, partId: `u${turnIndex}`, turnIndex },
  {
    kind: "assistant",
    text: turnIndex === 1 ? `Achei o motivo. ${said}` : "Pronto. Os eventos estão em ordem.",
    partId: `a${turnIndex}`,
  },
]);

/**
 * The snippet begins with "…", which takes position 0, so "eventos" starts at 13 and is 7 long.
 * Both numbers must follow if the sentence changes.
 */
const hit: SessionSearchResult = {
  sessionId: "s2",
  messageId: "m",
  title: "Relatório de vendas em CSV",
  cwd: shop,
  role: "assistant",
  at: now - 6 * DAY,
  // Includes turns that are not shown.
  turnIndex: 2,
  snippet: `…${said}`,
  offset: 13,
  length: 7,
  matches: 2,
  more: false,
  named: false,
};

/** Sessions of two weeks, one of which contains the searched word. */
export const palette = record({
  answers: {
    "sessions/list": { sessions },
    "sessions/timeline": { entries },
    "sessions/search": ({ query }) => ({ results: "eventos".startsWith(query) ? [hit] : [] }),
    "app/shell/sessions": {
      snapshot: {
        sessions: sessions.map(({ id, title, cwd }) => ({
          id,
          title,
          cwd,
          state: "idle",
          icon: null,
          label: "Pronta",
          startedAt: null,
          receipt: "",
          unseen: false,
        })),
        total: 3,
        running: 0,
        unseen: 0,
        waiting: 0,
        unseenFailed: 0,
      },
    },
  },
  later: [shellAfter(100, { kind: "intent", intent: { kind: "palette" } })],
});
