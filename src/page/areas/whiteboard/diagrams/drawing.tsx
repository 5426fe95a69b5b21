import type { ComponentChildren } from "preact";

/** A drawing is never scaled down further, since it could not be read; it is scrolled instead. */
const LEAST_SCALE = 0.7;

interface DrawingProps {
  width: number;
  height: number;
  label: string;
  /** Told to a screen reader, which can't follow lines. */
  arrows: readonly { from: string; to: string; label?: string }[];
  /** Labels of what the arrows connect, by key. */
  ends: Readonly<Record<string, string>>;
  /** The id of the arrowhead. */
  tip: string;
  /** The drawing contains buttons. */
  isActive?: boolean;
  children: ComponentChildren;
}

/** A diagram in its natural size, or slightly smaller if it fits then. */
export function Drawing(props: DrawingProps) {
  const { width, height, label, arrows, ends, tip, isActive = false, children } = props;
  const told = arrows.map(({ from, to, label }) => `${ends[from]} → ${ends[to]}${label ? `: ${label}` : ""}`);
  return (
    <div class="drawing">
      <svg
        viewBox={`0 0 ${width} ${height}`}
        style={{ width: `clamp(${width * LEAST_SCALE}px, 100%, ${width}px)` }}
        role={isActive ? "group" : "img"}
        aria-label={label}
        aria-description={told.join("; ")}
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
