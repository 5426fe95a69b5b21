import { once } from "node:events";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, normalize, sep } from "node:path";
import { pipeline } from "node:stream/promises";

/** A set of fixed files by path, and a folder with the other files. */
export interface Site {
  files: Record<string, { type: string; body: string | Uint8Array | (() => string) }>;
  folder?: string;
}

interface FileServer {
  port: number;
  close(): void;
}

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
};

/** Serves each site under its own host name on a loopback port. Pages of other sites get no access. */
export async function serveFiles(sites: Record<string, Site>): Promise<FileServer> {
  const server = createServer(async (request, reply) => {
    const answer = (code: number) => reply.writeHead(code).end();
    const name = (request.headers.host ?? "").replace(/:\d+$/, "");
    const site = Object.hasOwn(sites, name) ? sites[name] : undefined;
    // Refuse requests from pages of other sites, which tabs may show.
    if (!site || /^(?:cross|same)-site$/.test(String(request.headers["sec-fetch-site"]))) return answer(403);
    if (request.method !== "GET" && request.method !== "HEAD") return answer(405);
    try {
      const address = new URL(request.url ?? "/", `http://${name}`);
      const path = address.pathname === "/" ? "/index.html" : decodeURIComponent(address.pathname);
      const headers = { "cache-control": "no-cache", "x-content-type-options": "nosniff" };
      const fixed = Object.hasOwn(site.files, path) ? site.files[path] : undefined;
      if (fixed) {
        const body = typeof fixed.body === "function" ? fixed.body() : fixed.body;
        return reply.writeHead(200, { ...headers, "content-type": fixed.type }).end(body);
      }
      const file = join(site.folder ?? "", normalize(path));
      const inside = site.folder && file.startsWith(site.folder + sep);
      const status = inside ? await stat(file).catch(() => undefined) : undefined;
      if (!status?.isFile()) return answer(404);
      // Lets the browser reuse its copy of an unchanged script, together with the compiled code.
      const etag = `"${status.size}-${status.mtimeMs}"`;
      if (request.headers["if-none-match"] === etag) return answer(304);
      reply.writeHead(200, {
        ...headers,
        etag,
        "content-type": TYPES[extname(file)] ?? "application/octet-stream",
        "content-length": status.size,
      });
      return await pipeline(createReadStream(file), reply);
    } catch {
      // The address was invalid, or the browser stopped reading.
      return reply.headersSent ? reply.destroy() : answer(400);
    }
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
