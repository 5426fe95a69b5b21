/*
 * Draws a flow diagram from a whiteboard block and, below it, the file of the selected box. The
 * layout turns the block into boxes and links with coordinates, Drawing supplies the frame and the
 * arrowhead, and BoxShape draws each box. The open file is kept in FlowDiagram and the boxes only
 * report clicks, so one file at most is open.
 */
import { useId, useMemo, useState } from "preact/hooks";
import type { FlowDiagramBlock } from "../../../../shared/whiteboard/whiteboard-document.ts";
import type { Session } from "../../../store/session/session.ts";
import { textMeasure } from "../../../ui/measure-text.ts";
import { CodeExcerpt } from "../code-excerpt.tsx";
import { texts } from "../texts.ts";
import { Drawing } from "./drawing.tsx";
import { type Box, LINE_HEIGHT, layFlowOut } from "./flow-layout.ts";

/** Boxes and links between them. Selecting a box with a file shows its content. */
export function FlowDiagram({ block, session }: { block: FlowDiagramBlock; session: Session }) {
  // An SVG marker is found by an id that counts for the whole document, so each diagram needs its
  // own.
  const tip = useId();
  // Holds a path and not a box, so boxes that name the same file are marked as open together.
  const [file, showFile] = useState<string>();
  // Laying out again depends on the identity of the block. The board view keeps unchanged blocks
  // as the same objects, so a change elsewhere on the board doesn't repeat this work.
  const { width, height, boxes, links } = useMemo(() => layFlowOut(block, textMeasure()), [block]);
  return (
    <>
      <Drawing
        width={width}
        height={height}
        tip={tip}
        label={texts.flow(block.title, boxes.length, links.length)}
        arrows={block.edges}
        ends={Object.fromEntries(block.nodes.map(({ key, label }) => [key, label]))}
        isActive={boxes.some(({ node }) => node.path !== undefined)}
      >
        {links.map(({ path }, index) => (
          <path key={index} class="edge" marker-end={`url(#${tip})`} d={path} />
        ))}
        {links.map(
          ({ edge, label, middle }, index) =>
            label !== "" && (
              <text key={index} class="label" x={middle.x} y={middle.y + 4}>
                {label}
                {label !== edge.label && <title>{edge.label}</title>}
              </text>
            ),
        )}
        {boxes.map((box) => (
          <BoxShape key={box.node.key} box={box} isOpen={box.node.path === file} open={showFile} />
        ))}
      </Drawing>
      {file !== undefined && (
        <>
          <code class="file-name">{file}</code>
          <CodeExcerpt path={file} session={session} />
        </>
      )}
    </>
  );
}

interface BoxProps {
  box: Box;
  isOpen: boolean;
  /**
   * Takes the path to show, or undefined to close the file.
   */
  open: (path: string | undefined) => void;
}

/**
 * Draws a plain box, or one that works as a button if its node names a file. In the latter the
 * text moves left by half a line height, as the file sign takes up the top right corner.
 */
function BoxShape({ box, isOpen, open }: BoxProps) {
  const { node, lines, x, y, width, height } = box;
  const { path, label } = node;
  // The layout gives the centre of a box, a rect needs its corner: x 100 with width 80 starts at
  // 60.
  const [left, top] = [x - width / 2, y - height / 2];
  const shape = (
    <>
      <rect x={left} y={top} width={width} height={height} rx="5" />
      {lines.map((line, index) => (
        <text
          key={index}
          x={path === undefined ? x : x - LINE_HEIGHT / 2}
          y={top + (height - lines.length * LINE_HEIGHT) / 2 + index * LINE_HEIGHT + 12}
        >
          {line}
        </text>
      ))}
    </>
  );
  // The full label is added as a tooltip only if the drawn lines, joined by spaces, don't already
  // give it.
  if (path === undefined) {
    return (
      <g>
        {lines.join(" ") !== label && <title>{label}</title>}
        {shape}
      </g>
    );
  }
  // Selecting the open box again closes its file.
  const toggle = () => open(isOpen ? undefined : path);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a drawing holds no buttons.
    <g
      class="of-file"
      role="button"
      tabIndex={0}
      aria-expanded={isOpen}
      aria-label={`${label}: ${texts.openFile(path)}`}
      onClick={toggle}
      onKeyDown={(event) => {
        // A group in an SVG gets no click from the keyboard as a real button does, so Enter and
        // the space bar are handled here; other keys, such as Tab, keep their effect.
        if (event.key !== "Enter" && event.key !== " ") return;
        // Without this the space bar would also scroll the page.
        event.preventDefault();
        toggle();
      }}
    >
      <title>{path}</title>
      {shape}
      <path class="file-sign" d={`M${left + width - 13} ${top + 5}h5l2 2v7h-7z`} />
    </g>
  );
}
