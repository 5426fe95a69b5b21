import type { ComponentChildren } from "preact";

/** A drawing is never scaled down further, since it could not be read; it is scrolled instead. */
const LEAST_SCALE = 0.7;

interface DrawingProps {
  width: number;
  height: number;
  label: string;
  /** The id of the arrowhead. */
  tip: string;
  /** The drawing contains buttons. */
  isActive?: boolean;
  children: ComponentChildren;
}

/** A diagram in its natural size, or slightly smaller if it fits then. */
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
