import type { ComponentChildren } from "preact";
import { useEffect, useErrorBoundary, useRef } from "preact/hooks";
import { text } from "../ui/text.ts";

interface GuardedProps {
  /** What is shown; another thing is tried afresh. */
  place: unknown;
  children: ComponentChildren;
}

/** Keeps a fault in one place from taking the window with it: the sidebar and the other sessions stay. */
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
