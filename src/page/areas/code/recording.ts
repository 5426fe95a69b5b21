/*
 * Builds recordings that play the host for the coding area: each joins answers to named requests
 * with events that are pushed later or from within an answer. One list of sample sessions feeds
 * the menu bar snapshot and the shared answers, and the recordings start from those answers and
 * add the requests their scene needs. Ids tie the parts together, so a session, tool call or
 * permission must keep the same id wherever it is named. Times in the samples count back from one
 * moment taken at load.
 */
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { MenuBarRow, MenuBarSnapshot } from "../../../shared/protocol/shell-protocol.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { after, agentEvent, type Recording, record, shellAfter } from "../../host/recording.ts";

/**
 * Milliseconds, the unit of Date.now, so that the spans can be subtracted from it directly. DAY +
 * HOUR, for example, puts s6 25 hours back.
 */
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * Read once when the module loads, so the distances between samples stay fixed: the two requests
 * of the person in the entries below, at 4 minutes and 1 minute ago, are 3 minutes apart however
 * late a recording is played.
 */
const now = Date.now();
/**
 * The folder of a session that names no other. The answer to "git/info" compares against it too,
 * so both must use this constant.
 */
const folder = "/home/ana/projetos/bancada";
/**
 * A second project: s8 and s9 override their folder with it, which gives the session list more
 * than one group.
 */
const shop = "/home/ana/projetos/loja-web";

/**
 * The age is given in milliseconds before now. Whatever is in the last argument wins over the
 * defaults, because it is spread last; that is how a sample becomes running, pinned or part of the
 * other project.
 */
function session(id: string, title: string, ago: number, more: Partial<SessionMeta> = {}): SessionMeta {
  // Also used as the creation time, so a sample never looks changed after it was created unless
  // the overrides say so.
  const updatedAt = now - ago;
  return { id, title, cwd: folder, status: "idle", createdAt: updatedAt, updatedAt, ...more };
}

/**
 * The order matters: row() picks from this list by position, so a session inserted near the top
 * would shift the menu bar rows to other titles while their labels stayed. New samples belong at
 * the end, and the total in the snapshot, 9, is the length of this list written by hand.
 */
const sessions: SessionMeta[] = [
  session("s1", "Atalhos com modificador desconhecido", 0, { status: "running", model: "sonda-3-grande" }),
  session("s2", "Migrar o armazenamento para JSON", 1000, { status: "running" }),
  session("s3", "Reduzir o tempo de abertura", 6 * MINUTE),
  session("s4", "Revisar textos em português", 2 * HOUR, { pinned: true }),
  session("s5", "Testes da fila de entrega", DAY),
  session("s6", "Atualizar dependências", DAY + HOUR),
  session("s7", "Painel estreito na barra de menus", 3 * DAY),
  session("s8", "Carrinho perde itens ao voltar", 4 * DAY, { cwd: shop }),
  session("s9", "Relatório de vendas em CSV", 20 * DAY, { cwd: shop }),
];

/**
 * Makes a menu bar row from the session at the given position, so that id, title and folder agree
 * with the list. The overrides come last and win; a row without a state counts as running, which
 * the second row of the snapshot relies on.
 */
function row(index: number, more: Partial<MenuBarRow>): MenuBarRow {
  // A position past the end of the list gives empty strings instead of throwing, so a wrong index
  // shows up only as a row without id and title.
  const { id = "", title = "", cwd = "" } = sessions[index] ?? {};
  return {
    id,
    title,
    cwd,
    state: "running",
    icon: null,
    label: "",
    startedAt: null,
    receipt: "",
    unseen: false,
    ...more,
  };
}

/**
 * The counts are written by hand and have to follow the rows. One row waits (s1), one is unseen
 * (s3), and the failed row (s6) was already seen, so unseenFailed is 0. By the rule of isNow, a
 * failed row that was seen does not belong to "Now", while the other three do. The start times lie
 * 42 and 250 seconds back, which gives the running clocks something to count from.
 */
const snapshot: MenuBarSnapshot = {
  sessions: [
    row(0, { state: "waiting", label: "Aguardando sua aprovação", startedAt: now - 42_000 }),
    row(1, { label: "Editando json-file.ts…", startedAt: now - 250_000 }),
    row(2, { state: "finished", label: "Concluída", receipt: "5 arquivos alterados · 3 min", unseen: true }),
    row(5, { state: "failed", label: "A execução falhou" }),
  ],
  total: 9,
  running: 2,
  unseen: 1,
  waiting: 1,
  unseenFailed: 0,
};

/**
 * The file as it was before the edit in the entries below. That edit gets its new text by
 * replacing the line with MODIFIERS[p], searched as a plain string with its two leading spaces. If
 * the line changes here and not there, replace finds nothing and the edit shows no difference.
 */
const before = `export function parseChord(chord: string) {
  const rest = chord.trim();
  const parts = rest.split('+').filter(Boolean);
  if (parts.some(p => !MODIFIERS[p])) return null;
  return { mod, shift, alt, key };
}
`;

/**
 * Two turns of one conversation. Positions 0 to 12 are the first: the request, nine reads, two
 * searches and the answer, 1 + 9 + 2 + 1 = 13 entries. The recording with the questions cuts the
 * list at 13, so an entry added to the first turn has to move that cut. The reads return 30 to 38
 * lines, one more for each. The last entry, call "t", has no output, since its command still
 * waits; the permission in the first recording points to it by that id.
 */
const entries: TimelineItem[] = [
  {
    kind: "user",
    text: "O atalho “Hyper+K” trava a janela de ajustes. Descubra o motivo e corrija.",
    partId: "omp:0",
    turnIndex: 0,
    at: now - 4 * MINUTE,
  },
  ...Array.from(
    { length: 9 },
    (_, index): TimelineItem => ({
      kind: "tool",
      partId: `omp:1:${index}`,
      tool: {
        callId: `read${index}`,
        name: "read",
        args: { path: `${folder}/src/shared/file-${index}.ts` },
        output: "x\n".repeat(30 + index),
      },
    }),
  ),
  ...["parseChord", "MODIFIERS"].map(
    (pattern, index): TimelineItem => ({
      kind: "tool",
      partId: `omp:2:${index}`,
      tool: {
        callId: `grep${index}`,
        name: "grep",
        args: { pattern },
        output: "src/a.ts:4: parseChord(x)\nsrc/b.ts:9: parseChord(y)",
      },
    }),
  ),
  {
    kind: "assistant",
    partId: "omp:3:0",
    at: now - 4 * MINUTE + 72_000,
    text: "O nome do modificador é procurado em um objeto comum, então um nome herdado passa no teste e a leitura seguinte falha. O erro está em `parseChord`, usado pelos ajustes e pelo menu.",
  },
  {
    kind: "user",
    text: "Corrija e cubra com um teste. Não mude o formato guardado.",
    partId: "omp:4",
    turnIndex: 1,
    at: now - MINUTE,
  },
  {
    kind: "reasoning",
    partId: "omp:5:0",
    text: "Um `Set` resolve, e os testes existentes continuam valendo.",
  },
  {
    kind: "tool",
    partId: "omp:5:1",
    tool: {
      callId: "r",
      name: "read",
      args: { path: `${folder}/src/shared/shell-bindings.ts` },
      output: "x\n".repeat(214),
    },
  },
  {
    kind: "tool",
    partId: "omp:5:2",
    tool: {
      callId: "e2",
      name: "edit",
      args: { path: `${folder}/test/shell-bindings.test.ts` },
      output: "ok",
      detail: {
        path: `${folder}/test/shell-bindings.test.ts`,
        before: "",
        after: Array.from({ length: 14 }, (_, line) => `test line ${line}`).join("\n"),
      },
    },
  },
  {
    kind: "tool",
    partId: "omp:5:3",
    tool: {
      callId: "e1",
      name: "edit",
      args: { path: `${folder}/src/shared/shell-bindings.ts` },
      output: "ok",
      detail: {
        path: `${folder}/src/shared/shell-bindings.ts`,
        before,
        after: before.replace(
          "  if (parts.some(p => !MODIFIERS[p])) return null;",
          '  // nomes herdados, como "constructor", não são modificadores\n  if (parts.some(p => !MODIFIERS.has(p))) return null;',
        ),
      },
    },
  },
  {
    kind: "assistant",
    partId: "omp:5:4",
    text: "A tabela de modificadores agora é um `Set`, e três casos novos cobrem nomes herdados, maiúsculas e texto vazio. Falta rodar os testes.",
  },
  {
    kind: "tool",
    partId: "omp:5:5",
    tool: { callId: "t", name: "bash", args: { command: "npm test -- shell-bindings" } },
  },
];

/**
 * Shared by the recordings, which spread it first and put their own requests after it, so a key
 * repeated there replaces the one here. An answer is either a fixed value or a function of the
 * request's parameters: "git/info" reports the branch "vorq/atalhos" with changes for the main
 * sample folder, and a clean "main" for another. The activities are keyed by session id and repeat
 * the states and labels of the snapshot's rows, so s1, s2, s3 and s6 have to be changed in both
 * places.
 */
const answers: Recording["answers"] = {
  "sessions/list": { sessions },
  "app/shell/sessions": { snapshot },
  "app/shell/activity": {
    activities: {
      s1: { state: "waiting", unseen: false, label: "Aguardando sua aprovação", icon: null, summary: "" },
      s2: { state: "running", unseen: false, label: "Editando json-file.ts…", icon: "pencil", summary: "" },
      s3: { state: "finished", unseen: true, label: "Concluída", icon: null, summary: "3 min · 5 arquivos" },
      s6: { state: "failed", unseen: false, label: "A execução falhou", icon: null, summary: "" },
    },
  },
  "sessions/search": { results: [] },
  "workspace/recents": { dirs: [folder, shop, "/home/ana/projetos/site"] },
  "git/info": ({ cwd }) => ({
    repo: {
      repoRoot: cwd,
      currentBranch: cwd === folder ? "vorq/atalhos" : "main",
      isDetached: false,
      isDirty: cwd === folder,
      isWorktree: false,
    },
  }),
  "git/branches": { branches: ["main", "vorq/atalhos"] },
  "git/suggest": { branch: "vorq/rio-claro" },
  "git/validateBranch": { ok: true },
  "checkpoint/preview": { available: false, reason: "no-repo", restored: [], deleted: [] },
};

/** A session that waits for a permission, among sessions of two projects. */
export const running = record({
  answers: {
    ...answers,
    "permission/reply": ({ requestID, reply }, play) => {
      // The reply itself is empty, so this event is what carries the outcome. It goes to s1, the
      // session that owns the permission, and hands back the request's own id and reply.
      play.push(agentEvent("s1", { type: "permission-resolved", requestID, reply }));
      return {};
    },
    "sessions/timeline": {
      entries,
      mode: "build",
      usage: { inputTokens: 76_120, outputTokens: 900, contextLimit: 200_000, totalTokens: 412_870 },
      permissions: [
        {
          id: "p1",
          sessionID: "s1",
          tool: "bash",
          title: "Allow tool bash?",
          description: "npm test -- shell-bindings",
          resources: [],
          grantKey: "k",
          call: { callID: "t" },
        },
      ],
    },
  },
  later: [
    shellAfter(0, { kind: "intent", intent: { kind: "openSession", sessionId: "s1" } }),
    after(
      10,
      agentEvent("s1", {
        type: "plan",
        steps: [
          { text: "Encontrar a causa", status: "done" },
          { text: "Trocar a tabela de modificadores", status: "done" },
          { text: "Cobrir com testes", status: "done" },
          { text: "Rodar a suíte", status: "active" },
          { text: "Revisar os textos", status: "pending" },
        ],
      }),
    ),
  ],
});

/** The start of a new session. */
export const start = record({ answers });

/**
 * Ends in a comma and a space so that its repetitions run on as one text. The busy recording sends
 * it three times over in a single delta, then a second delta with the same partId that starts a
 * new paragraph.
 */
const thoughts =
  "O teste falha só no Linux. A ordem dos eventos muda quando a janela perde o foco antes de fechar, ";

/** A running turn with much output, after a failed and a stopped one. */
export const busy = record({
  answers: {
    ...answers,
    "sessions/timeline": {
      entries: [
        { kind: "user", text: "Rode a suíte inteira.", partId: "omp:0", turnIndex: 0, at: now - HOUR },
        {
          kind: "tool",
          partId: "omp:1:0",
          tool: {
            callId: "a",
            name: "bash",
            args: { command: "npm test" },
            output: "✖ nomes herdados não são modificadores\n  esperado: null\nCommand exited with code 1",
            isError: true,
          },
        },
        ...["src/a.ts", "src/b.ts"].map(
          (path, index): TimelineItem => ({
            kind: "tool",
            partId: `omp:1:${index + 1}`,
            tool: { callId: path, name: "read", args: { path }, output: "x\ny" },
          }),
        ),
        {
          kind: "assistant",
          partId: "omp:2:0",
          at: now - HOUR + 95_000,
          text: "Um teste falha:\n\n| teste | resultado |\n|---|---|\n| nomes herdados | **falha** |\n| maiúsculas<br>e minúsculas | passa |\n\n```ts\nconst MODIFIERS = new Set(['Ctrl', 'Shift']);\n// agora sem herança\n```\n\n1. Troque o objeto por um `Set`.\n2. Veja [a documentação](https://example.com).\n\n- [x] causa encontrada\n- [ ] corrigida",
        },
        {
          kind: "user",
          text: "Planeje a correção.",
          partId: "omp:3",
          turnIndex: 1,
          mode: "plan",
          at: now - MINUTE,
        },
      ],
      runs: [
        {
          id: "run1",
          parentSessionId: "s2",
          parentTurnId: "t",
          ownerPid: 1,
          ownerId: "o",
          definition: { name: "revisor", color: "blue" } as never,
          assignment: "Confira os casos de borda",
          mode: "foreground",
          policy: { cwd: folder, model: "", mode: "build", permissionMode: "auto", tools: [] },
          status: "completed",
          createdAt: now - MINUTE + 10,
          updatedAt: now,
          startedAt: now - 68_000,
          finishedAt: now,
          delivery: { id: "d", state: "delivered" },
          turnCount: 1,
          usage: { inputTokens: 1, outputTokens: 1, contextLimit: 10, totalTokens: 12_000 },
        },
      ],
    },
    "subagents/details": ({ runId }) => ({
      run: { id: runId } as never,
      entries: [
        { kind: "user", text: "Confira os casos de borda", partId: "c:0", turnIndex: 0 },
        { kind: "assistant", text: "Nenhum caso de borda quebra.", partId: "c:1:0" },
      ],
    }),
  },
  later: [
    shellAfter(0, { kind: "intent", intent: { kind: "openSession", sessionId: "s2" } }),
    after(60, agentEvent("s2", { type: "error", message: "O servidor recusou a credencial." })),
    after(
      60,
      agentEvent("s2", {
        type: "compaction",
        phase: "completed",
        trigger: "auto",
        tokensBefore: 182_000,
        tokensAfter: 24_000,
      }),
    ),
    after(
      70,
      agentEvent("s2", { type: "tool-start", callId: "x", name: "bash", args: { command: "npm run build" } }),
    ),
    after(80, agentEvent("s2", { type: "reasoning-delta", partId: "p", text: thoughts.repeat(3) })),
    after(
      80,
      agentEvent("s2", { type: "reasoning-delta", partId: "p", text: "\n\nNão foi possível medir." }),
    ),
  ],
});

/** Two questions at once, and a permission for which a rule is offered. */
export const question = record({
  answers: {
    ...answers,
    "sessions/timeline": { entries: entries.slice(0, 13) },
    "question/reply": {},
    "question/reject": {},
    "permission/reply": {
      rule: { written: true, scope: "repo", decision: "allow", pattern: "cmd npm test", blessRequired: true },
    },
  },
  later: [
    shellAfter(0, { kind: "intent", intent: { kind: "openSession", sessionId: "s2" } }),
    after(
      50,
      agentEvent("s2", {
        type: "question-asked",
        request: {
          id: "q1",
          sessionID: "s2",
          questions: [
            {
              header: "Formato das datas",
              question: "Como as datas devem aparecer no relatório?",
              options: [
                { label: "Dia e mês por extenso", description: "3 de março de 2026" },
                { label: "Só números", description: "03/03/2026" },
              ],
              custom: true,
            },
            {
              header: "Colunas",
              question: "Que colunas entram?",
              multiple: true,
              options: [
                { label: "Total", description: "" },
                { label: "Imposto", description: "" },
              ],
            },
          ],
        },
      }),
    ),
    after(
      60,
      agentEvent("s2", {
        type: "permission-asked",
        request: {
          id: "p2",
          sessionID: "s2",
          tool: "bash",
          title: "Allow tool bash?",
          description: "npm test",
          resources: [],
          grantKey: "k",
          subagent: { runId: "run1", name: "revisor" },
        },
        offer: { decision: "allow", pattern: "cmd npm test", scopes: ["repo", "user"], count: 3 },
      }),
    ),
  ],
});

/** A whole turn of a new session, from the first word to the answer. */
export const firstTurn = record({
  answers: {
    ...answers,
    "agent/start": async ({ draftId }, play) => {
      // The session has no id of its own yet, so its first event is addressed to the draft.
      play.push(agentEvent(draftId, { type: "status", status: "running" }));
      // Leaves a gap in which the turn runs under its draft id alone, before the session is
      // adopted.
      await play.wait(30);
      // Ties the draft to the id "new". It has to come before the events below, which are
      // addressed to that id and no longer to the draft.
      play.push({ kind: "session-adopted", draftId, sessionId: "new", turnId: "t" });
      // Age 0 gives it the load time as its last change, and the status replaces the default
      // "idle".
      const created = session("new", "Corrigir o atalho", 0, { status: "running" });
      // Sends the whole list with the new session in front. A new array is built, so the samples
      // that the other recordings share stay as they are.
      play.push({ kind: "sessions-changed", sessions: [created, ...sessions] });
      // The callId "c" joins this start to the end that follows without a wait, so the read passes
      // through both states at once.
      play.push(
        agentEvent("new", {
          type: "tool-start",
          callId: "c",
          name: "read",
          args: { path: `${folder}/a.ts` },
        }),
      );
      play.push(
        agentEvent("new", { type: "tool-end", callId: "c", name: "read", output: "1\n2\n3", isError: false }),
      );
      // The pieces carry the same partId and add up to one answer, "O atalho está **corrigido**."
      // The bold word comes whole within one piece, with both of its markers.
      for (const text of ["O atalho ", "está **corrigido**", "."]) {
        // Waiting before each piece makes the text arrive in steps. With the gap before the
        // adoption, the waits of a turn add up to 30 + 3 × 20 = 90.
        await play.wait(20);
        play.push(agentEvent("new", { type: "assistant-delta", partId: "p", text }));
      }
      // Sent after the last piece of text, so the answer is complete when the status leaves
      // "running".
      play.push(agentEvent("new", { type: "status", status: "done" }));
      play.push(agentEvent("new", { type: "done" }));
      // Reached only after the whole turn was played, so the request to start stays open while its
      // events arrive. The id has to be the one announced at the adoption.
      return { sessionId: "new" };
    },
    "workspace/searchFiles": ({ query }) => ({
      files: ["src/atalhos.ts", "src/menu.ts"]
        .filter((file) => file.includes(query))
        .map((relative) => ({ path: `/projetos/${relative}`, relative })),
    }),
    "subagents/list": {
      discovery: {
        resolved: [{ name: "revisor", description: "Revisa", enabled: true, source: { scope: "personal" } }],
      },
    } as never,
    "sessions/contextCandidates": {
      sessions: [{ id: "s1", title: "Atalhos 1", cwd: folder, updatedAt: 1 }],
    },
    "app/menu/show": { id: "archive" },
    "app/sessions/rename": {},
    "sessions/setArchived": {},
    "sessions/timeline": { entries: [] },
  },
});

/** The same on a Mac, whose window buttons lie over the page. */
export const mac = record({
  ...running,
  bootstrap: { platform: "darwin", insetTitleBar: true, customTitleBar: false },
});
