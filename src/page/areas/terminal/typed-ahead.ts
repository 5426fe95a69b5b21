import { texts } from "./texts.ts";

const HOLDER = "typed-ahead";

/** Collects what the person types between asking for a terminal and its appearance. */
export function holdKeyboard(): void {
  const holder = document.createElement("textarea");
  holder.className = `hidden-text ${HOLDER}`;
  holder.ariaLabel = texts.input();
  holder.addEventListener("blur", () => holder.remove());
  document.body.append(holder);
  holder.focus();
}

/** What was typed meanwhile, with the line ends of a terminal; undefined when no terminal is expected any more. */
export const typedAhead = () =>
  document.querySelector<HTMLTextAreaElement>(`.${HOLDER}`)?.value.replaceAll("\n", "\r");
