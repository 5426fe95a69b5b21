/*
 * Sets up three scenes of the chat with prepared answers to the page's requests and with events
 * that arrive later. The scenes share one conversation and one table of answers, which each
 * spreads first and then extends or overrides with its own entries. Times are counted back from
 * the moment the module loads, so the ages don't grow between runs.
 */
import type { ChatConversation, ChatEvent } from "../../../shared/chat/chat.ts";
import { record, shellAfter } from "../../host/recording.ts";

const now = Date.now();
const HOUR = 3_600_000;
const message = (id: string, role: "user" | "assistant", content: string, at: number) => ({
  id,
  role,
  content,
  createdAt: at,
  attachments: [],
});

/**
 * Ends with an empty line, so that repeated copies and the deltas added to it begin a new
 * paragraph.
 */
const ANSWER = `Quando quase todas as consultas olham para a mesma fatia pequena da tabela. O índice fica menor, cabe na memória e custa menos a cada gravação:

\`\`\`sql
create index pedidos_abertos on pedidos (cliente_id)
  where entregue_em is null;
\`\`\`

`;
const indexes: ChatConversation = {
  id: "indexes",
  title: "Índices parciais no Postgres",
  createdAt: now - 600_000,
  updatedAt: now,
  model: "sonda-3-grande",
  messages: [
    message("q1", "user", "Quando vale a pena um índice parcial?", now - 60_000),
    message("a1", "assistant", ANSWER, now - 50_000),
  ],
};
/**
 * 50 hours fall into the sidebar's week and 400 hours, more than 16 days, into its earlier group.
 * Three hours are today, unless it is shortly after midnight.
 */
const others = [
  { id: "letter", title: "Carta para o condomínio", updatedAt: now - 3 * HOUR },
  { id: "rust", title: "Roteiro de estudo de Rust", updatedAt: now - 50 * HOUR },
  { id: "hosting", title: "Comparar planos de hospedagem", updatedAt: now - 400 * HOUR },
].map((meta) => ({ ...meta, createdAt: meta.updatedAt }));

/**
 * Wraps a chat event in the form that both `later` and `play.tell` take.
 */
const tell = (event: ChatEvent) => ({ kind: "chat" as const, event });
const openChat = shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "chat" } });
/**
 * Opens the conversation at 0, ahead of the deltas at 200 and 250 that extend its answer.
 */
const openIndexes = shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "chat", page: "indexes" } });
/**
 * `app/chat/load` isn't among these: the scenes that open a conversation bring their own.
 */
const answers = {
  "app/chat/list": { conversations: [indexes, ...others] },
  "app/chat/attachment": { dataUrl: null },
  "app/chat/keep": {},
  "models/list": { models: ["sonda-3-grande", "sonda-3-mini"], localModels: [] },
};

/** An answer that is being written. */
export const answering = record({
  bootstrap: { practice: "gateway" },
  answers: {
    ...answers,
    "app/chat/load": ({ id }) =>
      id === indexes.id ? { conversation: indexes, answering: "a1" } : { conversation: null },
  },
  later: [
    openIndexes,
    ...["A consulta precisa repetir a condição, ", "senão o planejador ignora"].map((delta, index) =>
      shellAfter(
        200 + index * 50,
        tell({ kind: "delta", conversationId: "indexes", messageId: "a1", delta }),
      ),
    ),
  ],
});

/** A short answer to a text that is longer than the window. */
export const pasted = record({
  answers: {
    ...answers,
    "app/chat/load": () => ({
      conversation: {
        ...indexes,
        messages: [
          message("q1", "user", "Uma linha\n".repeat(80), now),
          message("a1", "assistant", "Li as linhas.", now),
          message("q2", "user", "E agora?", now),
          message("a2", "assistant", ANSWER.repeat(6), now),
        ],
      },
    }),
  },
  later: [openIndexes],
});

/** Nothing was asked yet; the first answer fails. */
export const empty = record({
  answers: {
    ...answers,
    "app/chat/list": { conversations: [] },
    "app/chat/create": { conversation: { ...indexes, messages: [], model: "" } },
    "app/chat/send": ({ text }, play) => {
      // The error comes after a wait and names the same `a1` that the reply announces as being
      // answered, so the page has a pending answer before it fails.
      const error = "Não foi possível conectar ao gateway. Confira a URL base em Ajustes e sua conexão.";
      void play
        .wait(50)
        .then(() => play.tell(tell({ kind: "error", conversationId: "indexes", messageId: "a1", error })));
      return { message: message("q1", "user", text, now), answering: "a1" };
    },
  },
  later: [openChat],
});
