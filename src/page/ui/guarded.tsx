import type { ComponentChildren } from "preact";
import { useEffect, useErrorBoundary, useRef } from "preact/hooks";
import { text } from "../language.ts";

interface GuardedProps {
  /** Identifies the content; with another one, rendering is tried again. */
  place: unknown;
  children: ComponentChildren;
}

/** Limits an error to one part of the window, so that the sidebar and the other sessions keep working. */
export function Guarded({ place, children }: GuardedProps) {
  const [fault, begin] = useErrorBoundary((error) => console.error(error));
  const shown = useRef(place);
  useEffect(() => {
    if (shown.current === place) return;
    shown.current = place;
    begin();
  });
  if (!fault) return <>{children}</>;
  return (
    <div class="problem fault" role="alert">
      <p>{text("Não foi possível mostrar isto.", "This could not be shown.")}</p>
      <button type="button" class="button" onClick={begin}>
        {text("Tentar novamente", "Try again")}
      </button>
    </div>
  );
}
