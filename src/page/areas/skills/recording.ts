/*
 * Builds scripted host answers for the skills page, with skills from a project, a plugin, the app
 * itself and the account. The catalogue answer is a function over the mutable `own` list, so
 * enabling or disabling changes what the next catalogue request returns. The answer to
 * "skills/list" is a fixed value and stays the same whatever is switched. A later intent opens the
 * settings tab at the skills page.
 */
import type { SkillCatalogItem, SkillListing } from "../../../shared/skills/skill-requests.ts";
import { record, shellAfter } from "../../host/recording.ts";

const skill = (
  id: string,
  name: string,
  description: string,
  more: Pick<SkillListing, "provider" | "scope" | "source" | "locationLabel">,
): SkillListing => ({ id, name, displayName: name, description, ...more });

/**
 * Has no `locationLabel`, so the project skill adds its own: "root:.agents/skills", which the page
 * shows as ".agents/skills".
 */
const project = { provider: "agents", scope: "project", source: "project" } as const;
const plugin = {
  provider: "plugin",
  scope: "global",
  source: "user",
  locationLabel: "plugin:relatorios",
} as const;
const builtin = {
  provider: "builtin",
  scope: "builtin",
  source: "builtin",
  locationLabel: "builtin",
} as const;

/**
 * State shared by the catalogue, enable and disable answers. The handlers change these items in
 * place, so the array must hold the same objects for as long as the recording runs.
 */
const own: SkillCatalogItem[] = [
  { name: "pdf", description: "Ler, juntar, dividir e preencher arquivos PDF", enabled: true },
  { name: "docx", description: "Criar e revisar documentos de texto", enabled: false },
  { name: "xlsx", description: "Criar planilhas com fórmulas e gráficos", enabled: false },
].map((item) => ({ ...item, source: "preconfigured", installable: true }));

/** Skills from all places. */
export const everywhere = record({
  answers: {
    "workspace/recents": { dirs: ["/home/ana/bancada", "/home/ana/loja-web"] },
    "app/git/worktrees": { worktrees: [] },
    "git/info": {},
    "app/skills/catalog": () => ({
      skills: [
        ...own,
        {
          ...{ name: "inventario", description: "Conferir a contagem do estoque com a planilha do mês" },
          ...{ source: "local", enabled: true, installable: false },
        },
      ],
    }),
    "app/skills/enable": ({ name }) => {
      // A name that isn't in `own` changes nothing and still gets the empty answer.
      for (const item of own) if (item.name === name) item.enabled = true;
      return {};
    },
    "app/skills/disable": ({ name }) => {
      for (const item of own) if (item.name === name) item.enabled = false;
      return {};
    },
    "skills/list": {
      skills: [
        skill("project/agents/root/publicar", "publicar", "Preparar uma versão: notas, número e pacote", {
          ...{ ...project, locationLabel: "root:.agents/skills" },
        }),
        skill(
          "plugin/r%40o/skills/mensal",
          "relatorios:mensal",
          "Relatório de vendas do mês, loja por loja",
          plugin,
        ),
        skill("plugin/r%40o/alias/mensal", "mensal", "Relatório de vendas do mês, loja por loja", plugin),
        skill(
          "builtin/plan",
          "plan",
          "Planejar antes de codar: explorar o código e esclarecer o pedido.",
          builtin,
        ),
      ],
    },
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "skills" } })],
});
