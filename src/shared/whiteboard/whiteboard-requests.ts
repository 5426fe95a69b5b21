import type { Method } from "../protocol/method.ts";
import type { WhiteboardContent, WhiteboardDocument } from "./whiteboard-document.ts";

export interface WhiteboardMethods {
  "app/whiteboard/read": Method<{ sessionId: string }, { board: WhiteboardDocument }>;
  /** The whole board; refused when it is no longer the one that the person saw. */
  "app/whiteboard/save": Method<
    { sessionId: string; expectedRevision: number } & WhiteboardContent,
    { board: WhiteboardDocument }
  >;
  "app/whiteboard/readCode": Method<{ sessionId: string; path: string }, { path: string; text: string }>;
}
