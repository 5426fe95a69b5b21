import type { RefObject } from "preact";
import { useEffect, useRef, useState } from "preact/hooks";
import { focusConsole } from "../keyboard/regions.ts";

/** The files in a pasted clipboard. Office programs add a picture of copied text: then only the text counts. */
export function pastedFiles(clipboard: DataTransfer | null): File[] {
  const isRichText = clipboard?.types.includes("text/plain") && clipboard.types.includes("text/html");
  return clipboard && !isRichText ? [...clipboard.files] : [];
}

/**
 * Takes files dropped anywhere in the part of the window around `element`; answers whether files are being dragged
 * over it.
 */
export function useFileDrop(
  element: RefObject<HTMLElement | null>,
  take: (files: readonly File[]) => void,
): boolean {
  const [isOver, setOver] = useState(false);
  const latest = useRef(take);
  latest.current = take;
  useEffect(() => {
    // Several conversations may stand side by side.
    const place = element.current?.closest<HTMLElement>("[data-pane], main");
    if (!place) return;
    const listening = new AbortController();
    const on = (type: "dragenter" | "dragover" | "dragleave" | "drop", act: (event: DragEvent) => void) =>
      place.addEventListener(
        type,
        (event) => {
          if (event.dataTransfer?.types.includes("Files")) act(event);
        },
        { signal: listening.signal },
      );
    // A file may be dropped before the pointer has moved within the element that it has just entered.
    for (const type of ["dragenter", "dragover"] as const) {
      on(type, (event) => {
        event.preventDefault();
        setOver(true);
      });
    }
    on("dragleave", (event) => {
      if (!(event.relatedTarget instanceof Node && place.contains(event.relatedTarget))) setOver(false);
    });
    on("drop", (event) => {
      event.preventDefault();
      setOver(false);
      latest.current([...(event.dataTransfer?.files ?? [])]);
      focusConsole(place);
    });
    return () => listening.abort();
  }, [element]);
  return isOver;
}
