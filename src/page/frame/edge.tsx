import { useRef } from "preact/hooks";

interface EdgeProps {
  label: string;
  width: number;
  least: number;
  most: number;
  /** The direction in which the edge moves when its element gets wider. */
  grows: "right" | "left";
  /** Called with the new width, or null for the usual one. */
  resize: (width: number | null) => void;
}

const KEY_STEP = 16;

/** A movable edge, for the mouse and the arrow keys; a double-click restores the usual width. */
export function Edge({ label, width, least, most, grows, resize }: EdgeProps) {
  const grip = useRef({ x: 0, width });
  const sign = grows === "right" ? 1 : -1;
  const to = (wanted: number) => resize(Math.round(Math.min(most, Math.max(least, wanted))));
  /** In a small window the element is narrower than it may be. */
  const drawn = (edge: HTMLElement) => edge.parentElement?.offsetWidth ?? width;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line between two paragraphs cannot be moved.
    <div
      class="edge"
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={least}
      aria-valuemax={most}
      aria-valuenow={width}
      // Keeps the focus, for instance in the terminal.
      onMouseDown={(event) => event.preventDefault()}
      onPointerDown={(event) => {
        grip.current = { x: event.clientX, width: drawn(event.currentTarget) };
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={(event) => {
        if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
        to(grip.current.width + sign * (event.clientX - grip.current.x));
      }}
      onDblClick={() => resize(null)}
      onKeyDown={(event) => {
        if (event.key === "ArrowLeft") to(drawn(event.currentTarget) - sign * KEY_STEP);
        if (event.key === "ArrowRight") to(drawn(event.currentTarget) + sign * KEY_STEP);
      }}
    />
  );
}
