import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { squarePng } from "../png.ts";
import type { Site } from "./file-server.ts";

/**
 * Host names that lead to the layer's own server. They don't change with its port, so the pages keep their storage.
 */
export const FRAME_HOST = "shell.localhost";
export const PAGE_HOST = "workbench.localhost";

// Any 32 bytes would do, but they must never change: the browser stores all partitions under this id.
const KEY = Array.from({ length: 32 }, (_, place) => (place * 37 + 11) % 256);
// The last bytes mark an application installed for development, without a signed bundle.
const FRAME_ID = base32([...KEY, 0, 0, 2]);

export const FRAME_ORIGIN = `isolated-app://${FRAME_ID}`;
export const FRAME_MANIFEST_ID = `${FRAME_ORIGIN}/`;
/** Address of the workbench's document. */
export const HOME = `http://${PAGE_HOST}/index.html`;
export const BLANK_PATH = "/blank.html";
export const FRAME_INSTALL_ADDRESS = `http://${FRAME_HOST}/`;

/** The workbench's files, and the empty page that every window begins with. */
export function workbenchSite(folder: string, dark?: boolean): Site {
  return {
    files: { [BLANK_PATH]: { type: "text/html; charset=utf-8", body: `<!doctype html>${frameHead(dark)}` } },
    folder,
  };
}

/**
 * The frame page is the only kind of page that can contain views of other sites with separate partitions. It has no
 * script of its own: the host injects one once the page exists. The view of the window's page is already in the HTML,
 * since starting its process takes a while.
 */
export function frameApp(name: string, iconFile: string, dark?: boolean): Site {
  const icon = readIcon(iconFile);
  const own = ["self"];
  const manifest = {
    name,
    short_name: name,
    version: "1.0.0",
    id: "/",
    scope: "/",
    start_url: "/",
    display: "standalone",
    display_override: ["unframed"],
    icons: [{ src: "/icon.png", sizes: `${icon.side}x${icon.side}`, type: "image/png", purpose: "any" }],
    permissions_policy: {
      "controlled-frame": own,
      "cross-origin-isolated": own,
      "window-management": own,
      "clipboard-read": own,
      "clipboard-write": own,
      // A view can only get permissions that its frame page has and that name its origin here.
      microphone: [...own, `http://${PAGE_HOST}`],
    },
  };
  const title = name.replace(/[&<]/g, (sign) => (sign === "&" ? "&amp;" : "&lt;"));
  return {
    files: {
      "/index.html": {
        type: "text/html; charset=utf-8",
        body() {
          // A random id, so that no site can make the host take one of its pages for this view.
          const id = randomUUID();
          return `<!doctype html><meta charset="utf-8"><title>${title}</title>${frameHead(dark)}<body>
  <controlledframe id="${id}" partition="persist:workbench" style="opacity: 0"
    src="http://${PAGE_HOST}${BLANK_PATH}#${id}"></controlledframe>`;
        },
      },
      "/.well-known/manifest.webmanifest": {
        type: "application/manifest+json",
        body: JSON.stringify(manifest),
      },
      "/icon.png": { type: "image/png", body: icon.png },
    },
  };
}

/** The head of a page that is briefly visible before the first page is drawn, with the same background. */
function frameHead(dark?: boolean): string {
  const [light, black] =
    dark === undefined ? ["#f2f4f6", "#0f0f10"] : Array(2).fill(dark ? "#0f0f10" : "#f2f4f6");
  return `
  <meta name="theme-color" media="(prefers-color-scheme: light)" content="${light}">
  <meta name="theme-color" media="(prefers-color-scheme: dark)" content="${black}">
  <style>
    :root { color-scheme: light dark; background: light-dark(${light}, ${black}); }
    html, body { height: 100%; margin: 0; overflow: hidden; }
  </style>
`;
}

function base32(bytes: number[]): string {
  const bits = bytes.map((byte) => byte.toString(2).padStart(8, "0")).join("");
  return (bits.match(/.{5}/g) ?? [])
    .map((five) => "abcdefghijklmnopqrstuvwxyz234567"[Number.parseInt(five, 2)])
    .join("");
}

/** The installation fails without an icon, so a missing file is replaced by a plain square. */
function readIcon(file: string): { png: Uint8Array; side: number } {
  try {
    const png = readFileSync(file);
    const side = png.readUInt32BE(16);
    if (png.toString("latin1", 1, 4) === "PNG" && side === png.readUInt32BE(20)) return { png, side };
  } catch {
    // Use the plain square below.
  }
  const side = 192;
  return { png: squarePng(side, Buffer.alloc(side * side * 4, Buffer.of(96, 96, 96, 255))), side };
}
