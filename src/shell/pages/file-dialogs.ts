import type { Session } from "../engine/connection.ts";
import { WORLD } from "./channels.ts";

/** Chooses one or several files. Undefined when the browser's own dialog is to be used. */
export type ChooseFiles = (several: boolean) => Promise<string[] | undefined>;

/**
 * Lets a frame open the system's file dialog only while the person is in it. For some seconds after each click a page
 * can open it by itself, and what the person writes elsewhere would choose a file. `isInside` tells it for a tab, where
 * the person may have clicked in another frame; without it, the frame itself must have the keyboard.
 */
export function guardFileDialog(session: Session, choose: ChooseFiles, isInside?: () => boolean): void {
  const hold = (enabled: boolean) => session.tell("Page.setInterceptFileChooserDialog", { enabled });
  hold(true);
  // The engine forgets it with some new documents.
  session.on("Page.frameNavigated", () => hold(true));
  const open = async (frameId: string, backendNodeId: number, several: boolean) => {
    const isKnown = isInside?.() ?? false;
    if (isInside && !isKnown) return;
    // The frame's own scripts can't change what is asked here.
    const { executionContextId } = await session.send("Page.createIsolatedWorld", {
      frameId,
      worldName: WORLD,
    });
    const { object } = await session.send("DOM.resolveNode", { backendNodeId, executionContextId });
    const { objectId } = object;
    if (!objectId) return;
    const ifInside = (step: string) =>
      session.send("Runtime.callFunctionOn", {
        objectId,
        functionDeclaration: `function (isKnown) { if (isKnown || document.hasFocus()) ${step} }`,
        arguments: [{ value: isKnown }],
        userGesture: true,
      });
    const { result } = await ifInside("return !this.webkitdirectory;");
    const files = result.value ? await choose(several) : undefined;
    if (files) {
      if (files.length > 0) await session.send("DOM.setFileInputFiles", { files, backendNodeId });
      return;
    }
    hold(false);
    const shown = ifInside("this.showPicker();");
    hold(true);
    await shown;
  };
  session.on("Page.fileChooserOpened", ({ frameId, backendNodeId, mode }) => {
    // The frame may be gone before the answer.
    if (backendNodeId !== undefined) open(frameId, backendNodeId, mode === "selectMultiple").catch(() => {});
  });
}
