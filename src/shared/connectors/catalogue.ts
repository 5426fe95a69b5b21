/*
 * Holds the built-in list of MCP services that can be offered as connectors, with the texts,
 * addresses or commands and credentials each one needs. `mcpCatalog` builds the list anew on each
 * call so that `t` can choose the texts for the language in use, and `mcpCatalogEntry` searches
 * such a fresh list by id. Header values contain placeholders that name an entry's variables;
 * nothing here replaces them, so the code that uses an entry has to fill them in.
 */
import { t } from "../language/ui-language.ts";

/** A value that the person may enter for a connector. */
interface McpCatalogVariable {
  /**
   * Has to equal the name inside the `${...}` placeholder of a header, since that is what links
   * the entered value to its place.
   */
  name: string;
  title: string;
  sensitive: boolean;
  hint: string;
}

/** A service that can be added with a few clicks. */
export interface McpCatalogEntry {
  /**
   * The same in every language, unlike `description` and `category`, so it is the value to look up
   * or compare by.
   */
  id: string;
  name: string;
  description: string;
  /**
   * Already translated text. Entries of one category share the same string within a call, but it
   * can differ after a change of language.
   */
  category: string;
  /**
   * Decides which fields are filled: the "http" entries have a `url`, the "stdio" entry has
   * `command` and `args`. The type doesn't enforce this, so a new entry must keep to it.
   */
  transport: "http" | "stdio";
  url?: string;
  /** The service's address for the older protocol. */
  sseUrl?: string;
  command?: string;
  args?: string[];
  /** Their values refer to the variables. */
  headers?: Record<string, string>;
  /**
   * In the list, entries that accept "headers", alone or beside "oauth", also bring `headers` and
   * `variables`; the others have neither.
   */
  auth: "oauth" | "headers" | "oauth-or-headers" | "none";
  variables?: McpCatalogVariable[];
  homepage: string;
}

/**
 * Used for both the variable's name and the placeholder in the header, so the two can't drift
 * apart. The escaped dollar sign keeps the placeholder literal: the header's value is "Bearer
 * ${GITHUB_PERSONAL_ACCESS_TOKEN}", not a token.
 */
const GITHUB_TOKEN_VARIABLE = "GITHUB_PERSONAL_ACCESS_TOKEN";
/**
 * Serves three times: as the header's name, in the placeholder that is its value, and as the
 * variable's name. Changing it therefore also changes the header that is sent to the service.
 */
const CONTEXT7_KEY_VARIABLE = "CONTEXT7_API_KEY";

/**
 * Undefined for an id that isn't in the list. Each call returns a new object, so entries can't be
 * compared by identity, and a change to one doesn't affect later calls.
 */
export function mcpCatalogEntry(id: string): McpCatalogEntry | undefined {
  return mcpCatalog().find((entry) => entry.id === id);
}

/** The services, in the present language. */
export function mcpCatalog(): McpCatalogEntry[] {
  // Translated once per call and shared by the entries below, so that those of one category carry
  // exactly the same text and can be grouped by it.
  const development = t("Desenvolvimento", "Development");
  const projects = t("Projetos e tarefas", "Projects and tasks");
  const knowledge = t("Conhecimento e documentos", "Knowledge and documents");
  const design = t("Design", "Design");
  const operations = t("Operações", "Operations");
  // The order here is the order callers receive, and `find` takes the first match, so ids must
  // stay unique. The spread objects only put the short fields on one line; their fields end up
  // directly in the entry. That the Context7 key is optional is said only in its title, as
  // `McpCatalogVariable` has no field for it.
  return [
    {
      ...{ id: "github", name: "GitHub", category: development, transport: "http", auth: "oauth-or-headers" },
      description: t(
        "Repositórios, issues e pull requests do GitHub.",
        "GitHub repositories, issues and pull requests.",
      ),
      url: "https://api.githubcopilot.com/mcp/",
      headers: { Authorization: `Bearer \${${GITHUB_TOKEN_VARIABLE}}` },
      variables: [
        {
          name: GITHUB_TOKEN_VARIABLE,
          title: t("Token de acesso pessoal", "Personal access token"),
          sensitive: true,
          hint: t(
            "Crie um token clássico ou refinado em https://github.com/settings/tokens",
            "Create a classic or fine-grained token at https://github.com/settings/tokens",
          ),
        },
      ],
      homepage: "https://github.com/github/github-mcp-server",
    },
    {
      ...{ id: "linear", name: "Linear", category: projects, transport: "http", auth: "oauth" },
      description: t("Issues, projetos e ciclos do Linear.", "Linear issues, projects and cycles."),
      url: "https://mcp.linear.app/mcp",
      homepage: "https://linear.app/docs/mcp",
    },
    {
      ...{ id: "notion", name: "Notion", category: knowledge, transport: "http", auth: "oauth" },
      description: t("Páginas e bancos de dados do Notion.", "Notion pages and databases."),
      url: "https://mcp.notion.com/mcp",
      homepage: "https://developers.notion.com/docs/mcp",
    },
    {
      ...{ id: "asana", name: "Asana", category: projects, transport: "http", auth: "oauth" },
      description: t("Tarefas e projetos do Asana.", "Asana tasks and projects."),
      url: "https://mcp.asana.com/mcp",
      sseUrl: "https://mcp.asana.com/sse",
      homepage: "https://developers.asana.com/docs/using-asanas-mcp-server",
    },
    {
      ...{ id: "sentry", name: "Sentry", category: operations, transport: "http", auth: "oauth" },
      description: t("Erros, issues e projetos do Sentry.", "Sentry errors, issues and projects."),
      url: "https://mcp.sentry.dev/mcp",
      homepage: "https://docs.sentry.io/product/sentry-mcp/",
    },
    {
      ...{ id: "stripe", name: "Stripe", category: operations, transport: "http", auth: "oauth" },
      description: t(
        "Clientes, pagamentos e produtos do Stripe.",
        "Stripe customers, payments and products.",
      ),
      url: "https://mcp.stripe.com",
      homepage: "https://docs.stripe.com/mcp",
    },
    {
      ...{ id: "figma", name: "Figma", category: design, transport: "http", auth: "oauth" },
      description: t("Arquivos e componentes do Figma.", "Figma files and components."),
      url: "https://mcp.figma.com/mcp",
      homepage: "https://developers.figma.com/docs/figma-mcp-server/",
    },
    {
      ...{ id: "atlassian", name: "Atlassian", category: projects, transport: "http", auth: "oauth" },
      description: t("Jira e Confluence.", "Jira and Confluence."),
      url: "https://mcp.atlassian.com/v1/mcp",
      sseUrl: "https://mcp.atlassian.com/v1/sse",
      homepage:
        "https://support.atlassian.com/rovo/docs/getting-started-with-the-atlassian-remote-mcp-server/",
    },
    {
      ...{ id: "vercel", name: "Vercel", category: operations, transport: "http", auth: "oauth" },
      description: t("Projetos, deploys e logs da Vercel.", "Vercel projects, deployments and logs."),
      url: "https://mcp.vercel.com",
      homepage: "https://vercel.com/docs/mcp/vercel-mcp",
    },
    {
      ...{ id: "supabase", name: "Supabase", category: development, transport: "http", auth: "oauth" },
      description: t(
        "Projetos, bancos e funções do Supabase.",
        "Supabase projects, databases and functions.",
      ),
      url: "https://mcp.supabase.com/mcp",
      homepage: "https://supabase.com/docs/guides/getting-started/mcp",
    },
    {
      ...{ id: "context7", name: "Context7", category: knowledge, transport: "http", auth: "headers" },
      description: t(
        "Documentação atualizada de bibliotecas e frameworks.",
        "Up-to-date documentation for libraries and frameworks.",
      ),
      url: "https://mcp.context7.com/mcp",
      headers: { [CONTEXT7_KEY_VARIABLE]: `\${${CONTEXT7_KEY_VARIABLE}}` },
      variables: [
        {
          name: CONTEXT7_KEY_VARIABLE,
          title: t("Chave de API (opcional)", "API key (optional)"),
          sensitive: true,
          hint: t(
            "Sem chave o serviço aplica limites menores; crie uma em https://context7.com/dashboard",
            "Without a key the service applies lower limits; create one at https://context7.com/dashboard",
          ),
        },
      ],
      homepage: "https://github.com/upstash/context7",
    },
    {
      ...{ id: "playwright", name: "Playwright", category: development, transport: "stdio", auth: "none" },
      description: t(
        "Navegador automatizado para abrir páginas, clicar e ler conteúdo. Requer Node.js no PATH.",
        "An automated browser to open pages, click and read content. Requires Node.js on PATH.",
      ),
      command: "npx",
      args: ["-y", "@playwright/mcp@latest"],
      homepage: "https://github.com/microsoft/playwright-mcp",
    },
  ];
}
