import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";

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
   * since each names an address of its own below it.
   */
  register(route: McpProxyRoute): string {
    const known = route.transport === "http" && this.#find((other) => isDeepStrictEqual(other, route));
    if (known) {
      this.use(known);
      return known;
    }
    return this.#add(route);
  }

  /** Adds a route below another, in place of that one's oldest if it has many; undefined when the parent is gone. */
  registerChild(parent: string, route: McpProxyRoute): string | undefined {
    if (!this.#routes.has(parent)) return undefined;
    const isSibling = (other: StoredRoute) => other.parent === parent;
    const siblings = [...this.#routes.values()].filter(isSibling).length;
    const oldest = siblings >= MAX_SSE_CHILD_ROUTES ? this.#find(isSibling) : undefined;
    if (oldest !== undefined) this.#drop(oldest);
    return this.#add({ ...route, parent });
  }

  /** A full table first drops the route that was used least recently: agents that have ended leave theirs. */
  #add(route: StoredRoute): string {
    const [oldest] = this.#routes.keys();
    if (oldest !== undefined && this.#routes.size >= MAX_ROUTES) this.#drop(oldest);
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
