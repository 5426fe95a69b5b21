import type { Session } from "../engine/connection.ts";
import { WORLD } from "./channels.ts";

/**
 * Lets a frame open the system's file dialog only while the person is in it. For some seconds after each click a page
 * can open it by itself, and what the person writes elsewhere would choose a file. `isInside` tells it for a tab, where
 * the person may have clicked in another frame; without it, the frame itself must have the keyboard.
 */
export function guardFileDialog(session: Session, isInside?: () => boolean): void {
  const hold = (enabled: boolean) => session.tell("Page.setInterceptFileChooserDialog", { enabled });
  hold(true);
  // The engine forgets it with some new documents.
  session.on("Page.frameNavigated", () => hold(true));
  const open = async (frameId: string, backendNodeId: number) => {
    const isKnown = isInside?.() ?? false;
    if (isInside && !isKnown) return;
    // The frame's own scripts can't change what is asked here.
    const { executionContextId } = await session.send("Page.createIsolatedWorld", {
      frameId,
      worldName: WORLD,
    });
    const { object } = await session.send("DOM.resolveNode", { backendNodeId, executionContextId });
    if (!object.objectId) return;
    hold(false);
    session.tell("Runtime.callFunctionOn", {
      objectId: object.objectId,
      functionDeclaration: "function (isKnown) { if (isKnown || document.hasFocus()) this.showPicker(); }",
      arguments: [{ value: isKnown }],
      userGesture: true,
    });
    hold(true);
  };
  session.on("Page.fileChooserOpened", ({ frameId, backendNodeId }) => {
    // The frame may be gone before the answer.
    if (backendNodeId !== undefined) open(frameId, backendNodeId).catch(() => {});
  });
}
