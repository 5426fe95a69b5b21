import type { ComponentChildren } from "preact";
import { Mark, type MarkState } from "../mark.tsx";
import "./settings-rows.css";

interface TaskRowProps {
  name: string;
  /** An id for the name, for elements labelled by it. */
  id?: string;
  /** Shown in small type beside the name. */
  version?: string | undefined;
  mark?: MarkState;
  /** The state in words. */
  state: ComponentChildren;
  isOff?: boolean;
  /** The button for the present state, followed by the permanent ones. */
  children?: ComponentChildren;
}

/** A row for something configured: its name, its state below, and buttons at the right. */
export function TaskRow({ name, id, version, mark, state, isOff, children }: TaskRowProps) {
  return (
    <li class={isOff ? "field task off" : "field task"}>
      <span>
        <b id={id}>{name}</b> {version && <span class="faint">{version}</span>}
      </span>
      <span class="actions">{children}</span>
      <small>
        {mark && <Mark state={mark} />}
        <span>{state}</span>
      </small>
    </li>
  );
}
