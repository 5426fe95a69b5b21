/*
 * Plays the host for the subagents page, with personal, project, preset and plugin subagents and
 * one invalid file. The answers share the variable `agents`: switching, saving and deleting
 * replace the array, and the list answer is a function so that it reads the current one on each
 * request. A save with an identity goes through `change`, while one without an identity appends a
 * new subagent.
 */
import type { SubagentDefinition, SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import { record, shellAfter } from "../../host/recording.ts";

/**
 * Completes a subagent from a few arguments. `more` is spread last, so it wins over the defaults
 * and even over the name and description. The id joins scope and path: the preset "design" gets
 * "preset:bundled:design".
 */
function agent(
  source: SubagentInfo["source"],
  name: string,
  description: string,
  more: Partial<SubagentInfo> = {},
): SubagentInfo {
  return {
    ...{ schemaVersion: 1, name, description, enabled: true, color: "accent", model: "inherit" },
    ...{ thoughtLevel: "inherit", tools: ["read", "grep"], maxTurns: 20, timeoutSeconds: 600 },
    ...{ systemPrompt: "Leia o diff inteiro.", id: `${source.scope}:${source.path}`, source },
    ...{ revision: "1", effective: true, ...more },
  };
}

const own = (name: string) => ({ scope: "personal", path: `/home/ana/.vorq/agents/${name}.md` }) as const;
/**
 * Used twice, as the source of the project's "design" and in the `shadowedBy` of the preset with
 * the same name, so both point to one file.
 */
const project = { scope: "project", path: "/home/ana/bancada/.agents/agents/design.md" } as const;
const preset = (name: string) => ({ scope: "preset", path: `bundled:${name}` }) as const;

/**
 * Two entries are named "design". The project's is effective and the preset's isn't, so the list
 * answer keeps both in `agents` but only the project's in `resolved`.
 */
let agents: SubagentInfo[] = [
  agent(own("revisor"), "revisor", "Confere casos de borda, textos e testes de uma mudança", {
    color: "purple",
  }),
  agent(own("arquivista"), "arquivista", "Acha decisões antigas nas notas", {
    color: "amber",
    enabled: false,
  }),
  agent(project, "design", "Desenha telas com as peças da bancada", { color: "pink" }),
  agent(preset("pr-review"), "pr-review", "Review a supplied diff and surrounding code.", { color: "blue" }),
  agent(preset("design"), "design", "Design and implement polished interfaces.", {
    ...{ color: "pink", effective: false, shadowedBy: { id: "", name: "design", source: project } },
  }),
  agent(
    { scope: "plugin", path: "/p/analista.md", pluginId: "relatorios@oficina" },
    "relatorios@oficina:analista",
    "Compara números entre lojas",
    { color: "teal" },
  ),
];

/**
 * Expects an id that is in the list; the cast relies on it. The id stays the same when a saved
 * definition brings a new name, since it was made from the path only once.
 */
const change = (id: string, changed: Partial<SubagentInfo>) => {
  // Makes a new array and a new object instead of changing the old ones, so answers that were
  // given earlier keep their values.
  agents = agents.map((known) => (known.id === id ? { ...known, ...changed, revision: "2" } : known));
  return { agent: agents.find((known) => known.id === id) as SubagentInfo };
};

/** Subagents from all sources, and an invalid file. */
export const everywhere = record({
  answers: {
    "workspace/recents": { dirs: ["/home/ana/bancada", "/home/ana/loja-web"] },
    "app/git/worktrees": { worktrees: [] },
    "git/info": {},
    "subagents/list": () => ({
      discovery: {
        ...{ cwd: "/home/ana/bancada", repoRoot: "/home/ana/bancada", agents },
        resolved: agents.filter(({ effective }) => effective),
        diagnostics: [
          {
            path: "/home/ana/bancada/.agents/agents/tradutor.md",
            code: "invalid-definition",
            message: "Cabeçalho YAML inválido na linha 4.",
          },
        ],
      },
      models: [{ id: "sonda-3-grande", thoughtLevels: ["low", "high"] }],
      tools: ["read", "bash", "edit", "grep", "glob", "mcp_estoque__saldo_por_loja"].map((id) => ({ id })),
    }),
    "subagents/setEnabled": ({ identity, enabled }) => change(identity.id, { enabled }),
    "subagents/save": ({ identity, definition }) => {
      if (identity) return change(identity.id, definition);
      // The empty description gives way to the one in `definition`, which `agent` spreads last.
      // The same spread replaces the default model, tools and limits.
      const made = agent(
        own(definition.name),
        definition.name,
        "",
        definition as Partial<SubagentDefinition>,
      );
      agents = [...agents, made];
      return { agent: made };
    },
    "subagents/delete": ({ identity }) => {
      agents = agents.filter(({ id }) => id !== identity.id);
      return {};
    },
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "subagents" } })],
});
