import type { ComponentChildren } from "preact";
import { Mark, type MarkState } from "../mark.tsx";
import "./settings-rows.css";

interface TaskRowProps {
  name: string;
  /** Of the name, for what is labelled by it. */
  id?: string;
  /** Stands small beside the name. */
  version?: string | undefined;
  mark?: MarkState;
  /** How it is going, in words. */
  state: ComponentChildren;
  isOff?: boolean;
  /** The one thing that the state asks for, then what is always there. */
  children?: ComponentChildren;
}

/** Something that is set up: its name, below it how it is going, at the right what one can do. */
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
