import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";

const AHEAD = "500px";

interface NearProps {
  /** About how high it will be. */
  height: number;
  children: () => ComponentChildren;
}

/** Draws what takes time as soon as it comes near what is in sight, and not before. */
export function Near({ height, children }: NearProps) {
  const place = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  useLayoutEffect(() => {
    const element = place.current;
    if (!element || isNear) return;
    // What is in sight at once must not wait for the observer.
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
