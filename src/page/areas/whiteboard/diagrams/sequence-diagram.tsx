/*
 * Draws a sequence block as SVG. The layout is computed with the browser's text measure and kept
 * until another block object arrives, so rendering merely turns its numbers into elements. Actors
 * come before steps, which puts the messages on top of the lifelines, and a title holds the full
 * label where the shown text differs from it.
 */
import { useId, useMemo } from "preact/hooks";
import type { SequenceBlock } from "../../../../shared/whiteboard/whiteboard-document.ts";
import { textMeasure } from "../../../ui/measure-text.ts";
import { texts } from "../texts.ts";
import { Drawing } from "./drawing.tsx";
import { laySequenceOut } from "./sequence-layout.ts";

/** Messages between actors, from top to bottom. */
export function SequenceDiagram({ block }: { block: SequenceBlock }) {
  // Marker ids count for the whole document, so each diagram needs its own for its arrows.
  const tip = useId();
  const { width, height, headHeight, actors, steps } = useMemo(
    () => laySequenceOut(block, textMeasure()),
    [block],
  );
  const names = actors.map(({ name }) => name);
  return (
    <Drawing
      width={width}
      height={height}
      tip={tip}
      label={texts.sequence(block.title, names)}
      arrows={block.steps}
      ends={block.actors}
    >
      {actors.map(({ key, label, name, x, width: wide }) => (
        <g key={key}>
          {name !== label && <title>{label}</title>}
          <path class="life" d={`M${x} ${headHeight}V${height}`} />
          <rect x={x - wide / 2} y="1" width={wide} height={headHeight - 2} rx="5" />
          <text x={x} y={headHeight / 2 + 4}>
            {name}
          </text>
        </g>
      ))}
      {steps.map(({ path, x, y, text, label }, index) => (
        <g key={index}>
          <path class="edge" marker-end={`url(#${tip})`} d={path} />
          <text class="label" x={x} y={y}>
            {text}
            {text !== label && <title>{label}</title>}
          </text>
        </g>
      ))}
    </Drawing>
  );
}
