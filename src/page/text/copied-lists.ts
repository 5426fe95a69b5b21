/** Adds bullets and numbers to copied text, since list markers are not part of the text. */
export function keepListMarks(event: ClipboardEvent): void {
  const selection = document.getSelection();
  if (event.defaultPrevented || !event.clipboardData || !selection || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  const items = [...document.querySelectorAll<HTMLLIElement>(".prose li")].filter((item) =>
    range.intersectsNode(item),
  );
  const copy = document.createElement("div");
  copy.append(range.cloneContents());
  const copies = [...copy.querySelectorAll("li")];
  // Within a single item no marker is needed.
  if (copies.length === 0 || copies.length !== items.length) return;
  const html = copy.innerHTML;
  copies.forEach((item, index) => {
    item.prepend(markOf(items[index]));
  });
  // Must be in the document, since only rendered text has line breaks.
  copy.className = "prose hidden-text";
  copy.style.whiteSpace = "pre-wrap";
  document.body.append(copy);
  // biome-ignore lint/performance/useDomNodeTextContent: the lines are what matters here.
  event.clipboardData.setData("text/plain", copy.innerText);
  event.clipboardData.setData("text/html", html);
  copy.remove();
  event.preventDefault();
}

/** The browser copies colours too, and those of the dark theme can't be read on paper. */
export function copyInLight(): void {
  // Of a field it copies only the words.
  if (document.getSelection()?.isCollapsed) return;
  const { dataset } = document.body;
  dataset.theme = "light";
  // Before the window is drawn again.
  requestAnimationFrame(() => delete dataset.theme);
}

function markOf(item: HTMLLIElement | undefined): string {
  const list = item?.parentElement;
  if (!item || !(list instanceof HTMLOListElement)) return "- ";
  return `${list.start + [...list.children].indexOf(item)}. `;
}
