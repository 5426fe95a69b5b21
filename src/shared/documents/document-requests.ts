import type { Method, Nothing } from "../protocol/method.ts";
import type { DocumentKind, PreviewErrorCode } from "./documents.ts";

export interface PreviewedDocument {
  status: "ready";
  /** Absolute; links on the way are not followed. */
  path: string;
  name: string;
  kind: DocumentKind;
  /** Stands for this state of the file. */
  revision: string;
}

export type DocumentPreviewResult =
  | (PreviewedDocument & {
      /** Under this number the page takes the document's bytes, which travel beside the answer. */
      bytesId: number;
    })
  | { status: "unchanged"; revision: string }
  | { status: "error"; code: PreviewErrorCode };

export interface DocumentMethods {
  /** `path`: absolute, or from the session's folder on. `revision`: the state that the page already has. */
  "app/documents/read": Method<{ sessionId: string; path: string; revision?: string }, DocumentPreviewResult>;
  /** An address of its own for one frame that shows documents. */
  "app/documents/sandbox": Method<undefined, { id: string; url: string }>;
  "app/documents/release": Method<{ id: string }, Nothing>;
}
