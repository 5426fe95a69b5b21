/*
 * Plays a session with attachments against prepared host answers, without a real host. The entries
 * supply the timeline, the answers object maps request names to replies, and the intent under
 * later opens session "s", whose id the list and the other answers share. Attaching a file is the
 * one answer that is computed, so that success, refusal and waiting can all be seen.
 */
import type { TimelineItem } from "../../../../shared/timeline/timeline-item.ts";
import { record, shellAfter } from "../../../host/recording.ts";

const folder = "/home/ana/projetos/loja-web";
const store = "/home/ana/.estado/attachments/s";
/**
 * Three days ago in milliseconds. The entries add 0, 20, 60 and 70 seconds to it, which keeps them
 * in order.
 */
const at = Date.now() - 3 * 86_400_000;

/** A small chart. */
const IMAGE =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAKAAAABoCAIAAAD5FmyjAAAA/0lEQVR42u3dwQ2AIBBEUeqxNZqxRA8mlIE1kHBYxvfDeWL2FWCbiq45AWABFmABFmABFmDAAizAAizAAizAgAVYgAVYgAVYgAW4aFe/lx5gwAIswAIswAIMGDBgwGVVAAMGDBgwYAGmAhgwYMCAAQMGDBgwYMCAAQMGDBgwYMCAywBv/GjAgAEDBgwYMGDAgAFnnBIwFcBUAJsCbAowYMCAAZ8P7JSAnRKwKcCmAJsCbAowYKcE7JSATQE2BdgUYFOAATslYKcETAWwKcCmAJsCbAowYKcE7JSATQE2BdgUYFOAfwn8vMMLfn6MFR5gwAIswAIswAIswIAFWGf0ART4T6HUrz9WAAAAAElFTkSuQmCC";

const entries: TimelineItem[] = [
  {
    kind: "user",
    text: "O gráfico de vendas está cortado à direita. Compare com a planilha, como em [#Relatório de vendas em CSV](#session:s9).",
    partId: "omp:0",
    turnIndex: 0,
    at,
    attachments: [
      { path: `${store}/grafico.png`, width: 160, height: 104, name: "Captura de tela.png" },
      { path: `${store}/vendas.xlsx`, width: 0, height: 0, name: "vendas.xlsx" },
    ],
  },
  {
    kind: "assistant",
    text: "O eixo usa a largura da **janela**, não a do painel. A última coluna, dezembro, fica de fora.",
    partId: "omp:1:0",
    at: at + 20_000,
  },
  {
    kind: "user",
    text: "",
    partId: "omp:2",
    turnIndex: 1,
    at: at + 60_000,
    attachments: [{ path: `${store}/depois.png`, width: 160, height: 104, name: "Depois.png" }],
  },
  { kind: "assistant", text: "Agora dezembro aparece.", partId: "omp:3:0", at: at + 70_000 },
];

/** Requests with files, one of which has only a picture. */
export const files = record({
  bootstrap: { practice: "gateway" },
  answers: {
    "sessions/list": {
      sessions: [
        { id: "s", cwd: folder, title: "Gráfico de vendas", status: "idle", createdAt: at, updatedAt: at },
      ],
    },
    "sessions/timeline": { entries, mode: "build" },
    "app/agent/attachment": { dataUrl: IMAGE },
    "app/agent/attach": async ({ name }, play) => {
      // The short wait leaves time for the name to show as a file that is still coming.
      await play.wait(50);
      // A name such as "filme.mp4" gets an error in place of an attachment, which shows the
      // refusal.
      if (/\.(?:mp4|zip)$/.test(name)) return { error: "Tipo de arquivo não suportado." };
      // Names ending in ".png" get 160 by 104; others get 0 by 0, like the spreadsheet in the
      // entries.
      const isPicture = name.endsWith(".png");
      const size = isPicture ? { width: 160, height: 104 } : { width: 0, height: 0 };
      // Spaces become hyphens in the path only: "Captura de tela.png" is stored as
      // "Captura-de-tela.png" but keeps its name for display.
      return { attachment: { path: `${store}/${name.replaceAll(" ", "-")}`, name, ...size } };
    },
    "app/image/copy": { ok: true },
    "app/image/save": { ok: true, canceled: false },
    "agent/rewind": { restored: [], deleted: [], forked: true, sessionId: "s", mode: "build" } as never,
    "agent/start": { sessionId: "s" },
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "openSession", sessionId: "s" } })],
});
