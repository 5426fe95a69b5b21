import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { t } from "../../../shared/language/ui-language.ts";

const MAX_ROUTES = 512;
const MAX_SSE_CHILD_ROUTES = 16;

/** What one address of the proxy leads to. */
export interface McpProxyRoute {
  name: string;
  transport: "http" | "sse";
  upstreamUrl: string;
  /** Added to every request. */
  headers: Readonly<Record<string, string>>;
  /** Requests carry the person's grant. */
  oauth: boolean;
}

interface StoredRoute extends McpProxyRoute {
  /** Set for a route to the address that an event stream named: the stream's own route. */
  parent?: string;
}

/** The proxy's routes by their tokens, the least recently used first. */
export class RouteTable {
  readonly #routes = new Map<string, StoredRoute>();

  /** The route of a request. It and its parent now count as used last, so they are removed last. */
  use(token: string): McpProxyRoute | undefined {
    const route = this.#routes.get(token);
    if (!route) return undefined;
    if (route.parent !== undefined) this.use(route.parent);
    this.#routes.delete(token);
    this.#routes.set(token, route);
    return route;
  }

  /**
   * Adds a route, or answers the equal one that an earlier agent got. Only agents of an event stream don't share one,
   * since each names an address of its own below it. A full table first drops the same server's oldest route.
   */
  register(route: McpProxyRoute): string {
    const known = route.transport === "http" && this.#find((other) => isDeepStrictEqual(other, route));
    if (known) {
      this.use(known);
      return known;
    }
    while (this.#routes.size >= MAX_ROUTES) {
      const oldest = this.#find(({ name, parent }) => parent === undefined && name === route.name);
      if (oldest === undefined) {
        throw new Error(
          t("A tabela do proxy de conectores está cheia.", "The connector proxy route table is full."),
        );
      }
      this.#drop(oldest);
    }
    return this.#add(route);
  }

  /** Adds a route below another; undefined when there is no room or the parent is gone. */
  registerChild(parent: string, route: McpProxyRoute): string | undefined {
    if (!this.#routes.has(parent)) return undefined;
    const isSibling = (other: StoredRoute) => other.parent === parent;
    const siblings = [...this.#routes.values()].filter(isSibling).length;
    if (siblings >= MAX_SSE_CHILD_ROUTES || this.#routes.size >= MAX_ROUTES) {
      const oldest = this.#find(isSibling);
      if (oldest === undefined) return undefined;
      this.#drop(oldest);
    }
    return this.#add({ ...route, parent });
  }

  #add(route: StoredRoute): string {
    const token = randomBytes(24).toString("base64url");
    this.#routes.set(token, route);
    return token;
  }

  #find(fits: (route: StoredRoute) => boolean): string | undefined {
    for (const [token, route] of this.#routes) if (fits(route)) return token;
    return undefined;
  }

  #drop(token: string): void {
    this.#routes.delete(token);
    for (const [child, { parent }] of this.#routes) if (parent === token) this.#routes.delete(child);
  }
}
