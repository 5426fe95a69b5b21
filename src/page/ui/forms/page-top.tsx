import type { ComponentChildren } from "preact";
import { useEffect, useLayoutEffect, useRef } from "preact/hooks";
import { Icon } from "../icons.tsx";
import { openOverlays } from "../surfaces/overlays.ts";
import "./settings-rows.css";

interface PageTopProps {
  title: string;
  /** Where a page inside another one leads back to. Escape goes there too. */
  up?: { title: string; go: () => void };
  /** What one does first on this page. */
  children?: ComponentChildren;
}

/** The heading of a settings page that draws its own. */
export function PageTop({ title, up, children }: PageTopProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  const goUp = useRef(up?.go);
  goUp.current = up?.go;
  useLayoutEffect(() => {
    // The button that led here is gone, and the keyboard with it.
    if (document.activeElement === document.body) heading.current?.focus({ preventScroll: true });
  }, []);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || !goUp.current || openOverlays().length > 0)
        return;
      event.preventDefault();
      goUp.current();
    };
    document.addEventListener("keydown", onKey);
    return () => document.removeEventListener("keydown", onKey);
  }, []);
  return (
    <>
      {up && (
        <div class="page-up">
          <button type="button" class="button" onClick={up.go}>
            <Icon name="left" />
            {up.title}
          </button>
        </div>
      )}
      <div class="actions page-top">
        <h1 ref={heading} tabIndex={-1} class="grow">
          {title}
        </h1>
        {children}
      </div>
    </>
  );
}
