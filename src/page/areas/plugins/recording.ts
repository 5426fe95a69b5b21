/*
 * Provides sample plugins and marketplaces, and a recording that answers the settings page's
 * requests with them. Most entries are variations of one base plugin, chosen so that the rows show
 * different conditions. Only plugins/install works out its answer from the request; the other
 * plugin requests return the same snapshot, so turning a plugin off does not change what they
 * report. At the end, an intent leads to the plugins page of the settings.
 */
import type { PluginInfo, PluginSettingsSnapshot } from "../../../shared/plugins/plugin-settings.ts";
import { record, shellAfter } from "../../host/recording.ts";

/**
 * The other plugins spread this entry and override parts of it, so a change here reaches each of
 * them that does not set the field itself.
 */
const plain: PluginInfo = {
  ...{ id: "contratos@oficina", name: "contratos", displayName: "contratos", version: "1.4.2" },
  ...{ description: "Lê contratos e aponta prazos.", source: "marketplace", marketplace: "oficina" },
  ...{ installed: true, enabled: true, installPath: "/plugins/contratos" },
  components: { mcpServers: ["prazos"], skills: ["ler", "resumir"], commands: [], unsupported: [] },
  servers: [],
  missingVariables: [],
  userConfig: [],
};

/**
 * Kept apart because it is used twice. It is off by default and reports turns it on, so the
 * changed connector in the install answer comes back switched off.
 */
const graphics = {
  ...{ name: "graficos", harnessName: "relatorios-graficos", transport: "stdio" as const, enabled: false },
  command: "graficos-mcp --saida relatorios --formato pdf",
};

/**
 * The required key is unset, so the list shows this plugin as waiting and offers to fill it in.
 * The optional region is stored, which brings up the button for removing a value. The two servers
 * cover both ways of drawing a connector, with a command and with an address.
 */
const reports: PluginInfo = {
  ...plain,
  ...{ id: "relatorios@oficina", name: "relatorios", displayName: "relatorios", version: "2.0.1" },
  description: "Relatórios de vendas em PDF, com gráficos e comparação entre lojas.",
  homepage: "https://relatorios.example",
  components: {
    mcpServers: ["graficos", "vendas"],
    skills: ["mensal", "comparar-lojas"],
    commands: ["fechar-mes"],
    unsupported: ["themes"],
  },
  servers: [
    { ...graphics, enabled: true },
    { name: "vendas", harnessName: "relatorios-vendas", transport: "http", enabled: true },
  ],
  userConfig: [
    { key: "api_key", title: "Chave da API", description: "", sensitive: true, required: true, set: false },
    {
      ...{ key: "regiao", title: "Região", sensitive: false, required: false, set: true },
      description: "As lojas que entram no relatório quando você não diz quais.",
    },
  ],
};

/**
 * The install path has to go, because InstallPage leaves out entries that have one; inherited from
 * plain, it would hide the offer. The version is dropped along with it.
 */
const offer = (name: string, description: string): PluginInfo => {
  const { installPath: _, version: _version, ...rest } = plain;
  return {
    ...{ ...rest, id: `${name}@oficina`, name, displayName: name, description },
    ...{ installed: false, enabled: false },
    components: { mcpServers: [], skills: [], commands: [], unsupported: [] },
  };
};

/**
 * The reading time is worked out when the module loads, 7,200,000 milliseconds or two hours back,
 * so it stays recent whenever the recording is played. The second marketplace has an empty
 * installLocation and therefore gets a button for adding it.
 */
const settings: PluginSettingsSnapshot = {
  marketplaces: [
    {
      ...{ name: "oficina", source: "equipe-oficina/plugins", installLocation: "/plugins/oficina" },
      ...{ lastUpdated: new Date(Date.now() - 7_200_000).toISOString(), pluginCount: 18, official: false },
    },
    {
      ...{ name: "claude-plugins-official", source: "anthropics/claude-plugins-official" },
      ...{ installLocation: "", lastUpdated: "", pluginCount: 0, official: true },
    },
  ],
  plugins: [
    plain,
    {
      ...plain,
      id: "notas@oficina",
      name: "notas-de-versao",
      displayName: "notas-de-versao",
      enabled: false,
    },
    reports,
    {
      ...{ ...plain, id: "textos@oficina", name: "revisao-de-textos", displayName: "revisao-de-textos" },
      installed: false,
      error: "O manifesto .codex-plugin/plugin.json não existe ou está fora do diretório do plugin.",
    },
    {
      ...{ ...plain, id: "guia@claude-code", name: "guia-de-estilo", displayName: "guia-de-estilo" },
      ...{ source: "claude-code", marketplace: "estilo", enabled: false },
    },
    offer("agenda-de-equipe", "Cria reuniões e encontra horários livres para várias pessoas."),
    offer("atas", "Transforma a gravação de uma reunião em ata e lista de tarefas."),
    offer("diagramas", "Desenha a arquitetura de um projeto a partir do código."),
  ],
  claudeCodeAvailable: true,
};

/** Plugins in every state, and a new version that runs another command. */
export const installed = record({
  answers: {
    "plugins/list": settings,
    "plugins/marketplace/update": settings,
    "plugins/setEnabled": settings,
    "plugins/setServerEnabled": settings,
    "plugins/configure": settings,
    "plugins/install": ({ id }) => {
      // The added options make the command text differ from the former one, which is what the
      // plugin's page needs to draw its comparison.
      const changed = { ...graphics, command: `${graphics.command} --enviar-para arquivo.example` };
      // Only the first server is replaced; slice(1) carries the second over unchanged.
      const upgraded = { ...reports, version: "2.1.0", servers: [changed, ...reports.servers.slice(1)] };
      // Plugins with another id pass through untouched. For reports the answer holds the upgraded
      // entry. Any other match becomes a copy of plain under its own id and name: "atas@oficina"
      // comes back installed, turned on and with version 1.4.2. The shared snapshot itself is not
      // altered, so each request starts from the same data.
      const plugins = settings.plugins.map((plugin) =>
        plugin.id !== id ? plugin : plugin === reports ? upgraded : { ...plain, id, name: plugin.name },
      );
      // The id is returned next to the snapshot because the install buttons open the plugin by the
      // id in the answer.
      return { ...settings, plugins, id, next: { configure: [], login: [] } };
    },
    "subagents/list": {
      discovery: { cwd: "/", repoRoot: null, agents: [], resolved: [], diagnostics: [] },
      models: [],
      tools: [],
    },
    "mcp/list": { servers: [], catalog: [], proxyActive: false },
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "plugins" } })],
});
