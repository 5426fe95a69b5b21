/*
 * Builds two recordings of the host's answers: one with connectors in many states, one whose list
 * carries a read error. Both begin with an intent that opens the connectors page in the settings.
 * Requests such as delete or logout answer with the same unchanged snapshot. Only a save builds a
 * new list, which it both pushes and returns, and nothing is remembered between requests.
 */
import { mcpCatalog } from "../../../shared/connectors/catalogue.ts";
import type { McpServerInfo, McpSettingsSnapshot } from "../../../shared/connectors/connector-records.ts";
import { record, shellAfter } from "../../host/recording.ts";

/**
 * Fills in a custom connector that is enabled and needs no sign-in. What is passed as known is
 * spread last, so it overrides any of these defaults.
 */
const server = (name: string, known: Partial<McpServerInfo> = {}): McpServerInfo => ({
  ...{ name, displayName: name, transport: "http", target: `https://${name}.example/mcp`, enabled: true },
  ...{ origin: { kind: "custom" }, auth: "none", authState: "not-required" },
  ...{ missingVariables: [], storedVariables: [], hasLiteralSecrets: false },
  ...known,
});

const tools = [
  { name: "buscar_produto", description: "Procura produtos por nome ou código" },
  { name: "saldo_por_loja", description: "Quantidade de um produto em cada loja" },
  { name: "reservar", description: "Reserva um produto por até 48 horas" },
  { name: "historico_de_precos", description: "Preços de um produto nos últimos 12 meses" },
  { name: "transferir", description: "Leva um produto de uma loja a outra" },
];

const snapshot = (servers: McpServerInfo[]): McpSettingsSnapshot => ({
  servers,
  catalog: mcpCatalog(),
  proxyActive: false,
});

/**
 * Each entry changes just the fields that lead to its state. In needOf, for example, agenda gives
 * account, arquivo browser, medidas attention, painel values and sensores off.
 */
const everyState = snapshot([
  server("agenda", { auth: "oauth", authState: "needs-login" }),
  server("arquivo", { auth: "oauth", authState: "pending" }),
  server("documentos", { transport: "stdio", target: "documentos-mcp --pasta manuais", tools }),
  server("estoque", { auth: "oauth", authState: "connected", hasLiteralSecrets: true, tools }),
  server("medidas", {
    ...{ auth: "headers", authState: "error" },
    authError: "O token foi recusado pelo servidor; confira a credencial informada.",
  }),
  server("painel", { missingVariables: ["PAINEL_TOKEN"] }),
  server("sensores", { enabled: false }),
  server("relatorios-graficos", {
    ...{ displayName: "relatorios · graficos", transport: "stdio", tools },
    origin: { kind: "plugin", pluginId: "relatorios@loja", server: "graficos" },
  }),
]);

/**
 * Shared by both recordings, so that each opens on this page without a click.
 */
const later = [
  shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "connectors" } }),
];

/** A connector in each possible state. Another window changes their addresses once `isChanged` is set. */
export const states = record({
  answers: {
    "mcp/list": everyState,
    "mcp/get": ({ name }) => ({
      ...{ name, transport: "http", enabled: true },
      url: `https://${name}.example/${"isChanged" in globalThis ? "v2" : "mcp"}`,
      ...{ literalSecretHeaders: [], storedVariables: [] },
      headers: { Authorization: "••••••••", "X-Unidade": "sul" },
    }),
    "mcp/save": ({ server: { name, transport, catalogId } }, play) => {
      // Lets the form show a failed save: an empty name is refused.
      if (name === "") throw new Error("Parâmetro obrigatório ausente: name.");
      // The const assertions keep each kind a literal type, which the origin's union needs.
      const origin = catalogId ? ({ kind: "catalog", catalogId } as const) : ({ kind: "custom" } as const);
      const added = server(name, { transport, origin, auth: "oauth", authState: "needs-login" });
      // Starts from the fixed list each time, so a second save doesn't contain the connector added
      // by the first.
      const settings = snapshot([...everyState.servers, added]);
      // The push reaches whatever listens for changes, while the returned value answers the
      // caller; connectorList puts either into the same signal.
      play.push({ kind: "mcp-changed", settings });
      return settings;
    },
    "mcp/setEnabled": everyState,
    "mcp/test": { ok: true, tools, authState: "connected" },
    "mcp/login": { authorizationUrl: "https://contas.example/authorize?client_id=7d31", opened: false },
    "mcp/cancelLogin": everyState,
    "mcp/logout": everyState,
    "mcp/moveSecrets": everyState,
    "mcp/delete": everyState,
  },
  later,
});

/** The file with the connectors can't be read. */
export const unreadable = record({
  answers: {
    "mcp/list": {
      ...snapshot([]),
      error:
        "Não foi possível ler a configuração MCP em /home/ana/.vorq-code/mcp.json: Unexpected end of JSON input",
    },
  },
  later,
});
