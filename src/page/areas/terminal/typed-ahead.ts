import { texts } from "./texts.ts";

const HOLDER = "typed-ahead";

/** Takes the keyboard at once: who asks for a terminal begins to write before it stands. */
export function holdKeyboard(): void {
  const holder = document.createElement("textarea");
  holder.className = `hidden-text ${HOLDER}`;
  holder.ariaLabel = texts.input();
  holder.addEventListener("blur", () => holder.remove());
  document.body.append(holder);
  holder.focus();
}

/** What was written meanwhile, as a terminal takes it; nothing when nobody waits for one any more. */
export const typedAhead = () =>
  document.querySelector<HTMLTextAreaElement>(`.${HOLDER}`)?.value.replaceAll("\n", "\r");
