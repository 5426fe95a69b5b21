/*
 * Draws what is attached to an unsent message as a toolbar of removable entries. The toolbar holds
 * the hook for moving between entries, and each entry offers its remove button as the stop.
 * Neither keeps a list: the caller owns it.
 */
import type { ComponentChildren } from "preact";
import { text } from "../../language.ts";
import { Icon } from "../icons.tsx";
import { useRoving } from "../keyboard/roving.ts";
import "../conversation/picture.css";

/** The files and references of an unsent message. */
export function Pieces({ name, children }: { name: string; children: ComponentChildren }) {
  const pieces = useRoving<HTMLDivElement>();
  return (
    <div ref={pieces} class="pieces" role="toolbar" aria-orientation="horizontal" aria-label={name}>
      {children}
    </div>
  );
}

interface PieceProps {
  name: string;
  /**
   * Has to take the piece out of the caller's list; nothing here hides it.
   */
  remove: () => void;
  /** Its picture or icon. */
  children: ComponentChildren;
}

export function Piece({ name, remove, children }: PieceProps) {
  // Includes the piece's name, since the button itself shows only a cross.
  const removal = text(`Remover ${name}`, `Remove ${name}`);
  return (
    <span class="piece">
      {children}
      <span class="cut" title={name}>
        {name}
      </span>
      <button
        type="button"
        class="button only-icon"
        data-stop
        tabIndex={-1}
        aria-label={removal}
        title={removal}
        onClick={remove}
      >
        <Icon name="cross" />
      </button>
    </span>
  );
}
