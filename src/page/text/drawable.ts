import { options, type VNode } from "preact";
import { withoutUnseenLetters } from "../../shared/text/unsafe-text.ts";
import { insertText } from "../ui/writing/insert-text.ts";

/** Characters that join the letter before them: accents, skin tones, and invisible ones. */
const JOINING = "[\\p{M}\\p{Emoji_Modifier}\\p{Default_Ignorable_Code_Point}]";
const ENDLESS_LETTER = new RegExp(`(${JOINING}{10})${JOINING}+`, "gu");

/** Accents at the beginning of a text join the letter before it, which many links in a row would make endless. */
const JOINING_BEFORE =
  /^([\p{M}\p{Default_Ignorable_Code_Point}]{2})[\p{M}\p{Default_Ignorable_Code_Point}]+/u;

/** In characters. Shorter texts are drawn quickly, whatever they contain. */
const SHORT = 1000;

/** The text without endless letters: with thousands of accents on one, drawing it takes the browser minutes. */
export function drawable(text: string): string {
  const begun = text.replace(JOINING_BEFORE, "$1");
  return begun.length < SHORT ? begun : begun.replace(ENDLESS_LETTER, "$1");
}

/** From now on the page draws no text in another form, wherever it comes from, also not in fields. */
export function drawOnlyDrawable(): void {
  const before = options.vnode;
  options.vnode = (node: VNode) => {
    before?.(node);
    // A text is a node without a type, with the text in place of the properties.
    const drawn: { props: unknown } = node;
    if (typeof drawn.props === "string") drawn.props = drawable(drawn.props);
    else if (typeof node.type === "string") {
      const { props } = node as VNode<{ value?: unknown }>;
      if (typeof props.value === "string") props.value = drawable(props.value);
    }
  };
}

/** The same for what a person pastes or drops into a field: a web page can put any text in place of the copied one. */
export function pasteOnlyDrawable(): void {
  document.addEventListener("beforeinput", (event) => {
    const given = event.data ?? "";
    const text = drawable(withoutUnseenLetters(given));
    if (event.defaultPrevented || text === given) return;
    event.preventDefault();
    insertText(text);
  });
}
