/*
 * Answers a page's requests to read a document and to open or close a frame for it. File bytes
 * travel through the page's own channel, and the answer carries their id in place of the bytes.
 * Frames are registered under the page's id and also remembered in a set for that page, which ties
 * them to its present document.
 */
import { join } from "node:path";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { getEntry } from "../../host/sessions/registry-store.ts";
import { str } from "../../shared/text/json-values.ts";
import type { Page } from "../../shell/contract.ts";
import type { Desktop } from "../desktop.ts";
import { PreviewOrigin } from "./preview-origin.ts";
import { PreviewReader } from "./preview-reader.ts";

/** Shows documents of a session's folder, in isolated frames. */
export function documents({ shell }: Pick<Desktop, "shell">): Subsystem {
  const origin = new PreviewOrigin(join(shell.folders.resources, "document-viewer"));
  const reader = new PreviewReader(getEntry);
  /** The frames for documents in each page's present document. */
  let frames = new WeakMap<object, Set<string>>();
  const framesOf = (page: object) => {
    const known = frames.get(page) ?? new Set();
    frames.set(page, known);
    return known;
  };
  return {
    requests: {
      "app/documents/read": async (_, page, raw) => {
        const read = await reader.read(raw);
        if (read.status !== "ready") return read;
        const { bytes, ...document } = read;
        return { ...document, bytesId: await (page as Page).sendBytes(bytes) };
      },
      "app/documents/sandbox": async (_, page) => {
        // Leaving deletes the page's set, so this one is kept to compare after the wait. If the
        // page reloaded meanwhile, its set is gone or another one, and the new frame must be
        // released.
        const own = framesOf(page);
        const frame = await origin.register(ownerOf(page));
        if (frames.get(page) !== own) {
          origin.release(frame.id);
          throw new Error("The document preview owner was closed.");
        }
        own.add(frame.id);
        return frame;
      },
      "app/documents/release": ({ id }, page) => {
        // A page can release just the ids in its own set; others are ignored.
        if (framesOf(page).delete(str(id))) origin.release(str(id));
        return {};
      },
    },
    servesFrame: (address) => origin.isUrl(address),
    leave(page) {
      frames.delete(page);
      origin.releaseOwner(ownerOf(page));
    },
    dispose() {
      frames = new WeakMap();
      return origin.stop();
    },
  };
}

const ownerOf = (page: object) => String((page as Page).id);
