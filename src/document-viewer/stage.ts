import { element } from "./element.ts";
import { texts } from "./texts.ts";

/** The elements in which a document is shown: a bar with its name and tools, and the room below. */
export interface Stage {
  readonly tools: HTMLElement;
  readonly room: HTMLElement;
  /** Shows a note below the bar. */
  notice(text: string): void;
}

export function openStage(root: HTMLElement, name: string): Stage {
  const tools = element("span", { className: "tools" });
  const bar = element("header", { className: "bar" }, element("b", { title: name }, name), tools);
  const room = element("main", { className: "room", tabIndex: 0 });
  root.replaceChildren(bar, room);
  return {
    tools,
    room,
    notice: (text) => bar.after(element("p", { className: "notice", role: "status" }, text)),
  };
}

interface Pager {
  /** Called with the page to which the person has scrolled. */
  show(number: number): void;
}

/** Adds a field with the page's number, and buttons for the previous and next page. */
export function addPager(
  tools: HTMLElement,
  name: string,
  count: number,
  go: (number: number) => void,
): Pager {
  const field = element("input", { className: "number", value: "1", inputMode: "numeric", ariaLabel: name });
  let current = 1;
  const show = (number: number) => {
    current = number;
    field.value = String(number);
    previous.disabled = number <= 1;
    next.disabled = number >= count;
  };
  const to = (number: number) => {
    const wanted = Math.min(count, Math.max(1, Math.trunc(number) || current));
    show(wanted);
    go(wanted);
  };
  const step = (by: number, label: string, sign: string) =>
    element(
      "button",
      { type: "button", title: label, ariaLabel: label, onclick: () => to(current + by) },
      sign,
    );
  const previous = step(-1, texts.previous(), "‹");
  const next = step(1, texts.next(), "›");
  field.onchange = () => to(Number(field.value));
  tools.append(previous, field, element("span", {}, texts.of(count)), next);
  show(1);
  return { show };
}
