import type { Method } from "../protocol/method.ts";
import type { WhiteboardContent, WhiteboardDocument } from "./whiteboard-document.ts";

export interface WhiteboardMethods {
  "app/whiteboard/read": Method<{ sessionId: string }, { board: WhiteboardDocument }>;
  /** Saves the whole board; refused when it has changed since the person saw it. */
  "app/whiteboard/save": Method<
    { sessionId: string; expectedRevision: number } & WhiteboardContent,
    { board: WhiteboardDocument }
  >;
  "app/whiteboard/readCode": Method<{ sessionId: string; path: string }, { path: string; text: string }>;
}
