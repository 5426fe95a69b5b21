import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";

const AHEAD = "500px";

interface NearProps {
  /** The expected height. */
  height: number;
  children: () => ComponentChildren;
}

/** Renders its content only when it comes near the visible area, since that takes time. */
export function Near({ height, children }: NearProps) {
  const place = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  useLayoutEffect(() => {
    const element = place.current;
    if (!element || isNear) return;
    // Content that is visible at once must not wait for the observer.
    if (element.getBoundingClientRect().top < window.innerHeight) {
      setNear(true);
      return;
    }
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some((entry) => entry.isIntersecting)) setNear(true);
      },
      { root: element.closest(".board"), rootMargin: AHEAD },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [isNear]);
  return isNear ? children() : <div ref={place} style={{ height: `${height}px` }} />;
}
