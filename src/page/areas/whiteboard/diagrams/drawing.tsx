import type { ComponentChildren } from "preact";

/** Below this part of its size nobody can read a drawing: it is scrolled instead. */
const LEAST_SCALE = 0.7;

interface DrawingProps {
  width: number;
  height: number;
  label: string;
  /** The id of the arrows' tip. */
  tip: string;
  /** It holds something to press. */
  isActive?: boolean;
  children: ComponentChildren;
}

/** A diagram as large as it is drawn, or a little smaller where that makes it fit. */
export function Drawing({ width, height, label, tip, isActive = false, children }: DrawingProps) {
  return (
    <div class="drawing">
      <svg
        viewBox={`0 0 ${width} ${height}`}
        style={{ width: `clamp(${width * LEAST_SCALE}px, 100%, ${width}px)` }}
        role={isActive ? "group" : "img"}
        aria-label={label}
      >
        <defs>
          <marker id={tip} viewBox="0 0 8 8" refX="7" refY="4" markerWidth="7" markerHeight="7" orient="auto">
            <path d="M1 1l6 3-6 3" />
          </marker>
        </defs>
        {children}
      </svg>
    </div>
  );
}
