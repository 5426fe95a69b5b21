import type { Method, Nothing } from "../protocol/method.ts";
import type { DocumentKind, PreviewErrorCode } from "./documents.ts";

export interface PreviewedDocument {
  status: "ready";
  /** An absolute path, in which links are not resolved. */
  path: string;
  name: string;
  kind: DocumentKind;
  /** Identifies this state of the file. */
  revision: string;
}

export type DocumentPreviewResult =
  | (PreviewedDocument & {
      /** The number under which the page takes the document's bytes, which are sent beside the answer. */
      bytesId: number;
    })
  | { status: "unchanged"; revision: string }
  | { status: "error"; code: PreviewErrorCode };

export interface DocumentMethods {
  /** `path`: absolute, or relative to the session's folder. `revision`: the state that the page already has. */
  "app/documents/read": Method<{ sessionId: string; path: string; revision?: string }, DocumentPreviewResult>;
  /** Creates an address for a frame that shows documents. */
  "app/documents/sandbox": Method<undefined, { id: string; url: string }>;
  "app/documents/release": Method<{ id: string }, Nothing>;
}
