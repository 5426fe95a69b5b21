import type { MenuBar, Point } from "../contract.ts";
import type { FrameCalls } from "./frame-page.ts";
import type { PageDocument, PageElement, PageEvent, PageWindow } from "./surrounding.ts";

declare const window: PageWindow;
declare const document: PageDocument;
declare const frame: Pick<FrameCalls, "zoom">;

/** A menu entry for drawing. An item is identified by its position in the list. */
export type DrawnItem =
  | { kind: "separator" }
  | { kind: "submenu"; label: string; items: DrawnItem[] }
  | { kind: "item"; place: number; label: string; enabled: boolean; icon?: string; keys?: string };

export interface Question {
  title: string;
  text: string;
  /** Shows a text field with this initial text. */
  field?: string;
  /** Shows two fields with these labels. The answer has one line for each. */
  login?: { name: string; password: string };
  accept: string;
  cancel?: string;
  /** Label of a button that refuses all further questions. */
  silence?: string;
}

/** The functions that the host calls to draw above the views. */
export interface OverlayCalls {
  /** Returns the position of the picked item, or the name in the menu bar that the user moved on to. */
  menu(
    items: DrawnItem[],
    at: Point,
    dark: boolean,
    bar?: Pick<MenuBar, "names" | "current">,
  ): Promise<number | { name: number } | null>;
  /**
   * Returns the field's text, or "" without a field; null when the user cancels, false when they want no more
   * questions.
   */
  ask(question: Question, dark: boolean): Promise<string | null | false>;
}

/**
 * Menus and message boxes. They are in a closed shadow tree, so that their styles and the page's don't affect each
 * other.
 */
export function overlays(style: string): void {
  let dismissMenu: (() => void) | undefined;
  /** The tree of the topmost layer. */
  let tree: { readonly activeElement?: PageElement | null } = {};

  /**
   * Adds a layer above everything; returns it with a function that removes it. An open menu is closed first, while an
   * open question stays below.
   */
  const open = (dark: boolean, dismiss?: () => void) => {
    dismissMenu?.();
    const below = tree;
    const before = below.activeElement ?? document.activeElement;
    const host = document.createElement("div");
    host.style.cssText = "position: fixed; inset: 0; z-index: 2147483647;";
    const root = host.attachShadow({ mode: "closed" });
    tree = root;
    const sheet = document.createElement("style");
    sheet.textContent = style;
    const layer = document.createElement("div");
    layer.className = dark ? "layer dark" : "layer";
    root.append(sheet, layer);
    document.body.append(host);
    dismissMenu = dismiss;
    if (dismiss) window.addEventListener("blur", dismiss);
    const close = () => {
      tree = below;
      dismissMenu = undefined;
      if (dismiss) window.removeEventListener("blur", dismiss);
      host.remove();
      before?.focus({ preventScroll: true });
    };
    return { layer, close };
  };

  const element = (name: string, className: string, text?: string) => {
    const made = document.createElement(name);
    made.className = className;
    if (text !== undefined) made.textContent = text;
    return made;
  };

  const calls: OverlayCalls = {
    async menu(items, at, dark, bar) {
      const zoom = await frame.zoom();
      return new Promise((resolve) => {
        const finish = (place: number | { name: number } | null) => {
          close();
          resolve(place);
        };
        const { layer, close } = open(dark, () => finish(null));
        // Positions are in the page's CSS pixels, so the menu is scaled by the page's zoom.
        layer.style.cssText =
          `inset: 0 auto auto 0; width: ${100 / zoom}%; height: ${100 / zoom}%;` +
          `transform: scale(${zoom}); transform-origin: 0 0;`;
        const rectOf = (drawn: PageElement) => {
          const { left, right, top, width, height } = drawn.getBoundingClientRect();
          return {
            left: left / zoom,
            right: right / zoom,
            top: top / zoom,
            width: width / zoom,
            height: height / zoom,
          };
        };
        const names = bar?.names ?? [];
        const since = Date.now();
        const goOn = ({ clientX, clientY, type }: PageEvent) => {
          const x = clientX / zoom;
          const isAbove = clientY / zoom <= at.y;
          const name = isAbove ? names.findIndex(({ left, right }) => x >= left && x < right) : -1;
          if (name >= 0 && name !== bar?.current) finish({ name });
          // Moving the pointer to a name has just opened its menu, so the click that follows must not close it.
          else if (type === "pointerdown" && !(name >= 0 && Date.now() - since < 400)) finish(null);
        };
        for (const name of ["pointerdown", "pointermove"]) {
          layer.addEventListener(name, (event) => event.target === layer && goOn(event));
        }
        /** Opens the next or previous menu of the bar. */
        const turn = (by: 1 | -1) => {
          if (bar) finish({ name: (bar.current + by + names.length) % names.length });
        };
        // Keeps the focus in the menu.
        layer.addEventListener("mousedown", (event) => event.preventDefault());
        layer.addEventListener("contextmenu", (event) => event.preventDefault());
        drawMenu(items, { left: at.x, right: at.x, top: at.y }, undefined);

        function drawMenu(
          entries: DrawnItem[],
          from: { left: number; right: number; top: number },
          parent: { row: PageElement; closeChild: () => void } | undefined,
        ): PageElement {
          const menu = element("div", "menu");
          menu.setAttribute("role", "menu");
          const rows: { row: PageElement; entry: DrawnItem }[] = [];
          let child: { menu: PageElement; row: PageElement } | undefined;
          let waiting: unknown;
          const closeChild = () => {
            child?.row.setAttribute("aria-expanded", "false");
            child?.menu.remove();
            child = undefined;
          };
          const openChild = (row: PageElement, entry: DrawnItem, withKeys: boolean) => {
            if (entry.kind !== "submenu") return;
            if (child?.row !== row) {
              closeChild();
              const { left, right, top } = rectOf(row);
              child = {
                row,
                menu: drawMenu(
                  entry.items,
                  { left: right - 4, right: left + 4, top: top - 5 },
                  { row, closeChild },
                ),
              };
            }
            row.setAttribute("aria-expanded", "true");
            if (withKeys) step(child.menu, 1);
          };
          const pick = (row: PageElement, entry: DrawnItem, withKeys: boolean) => {
            if (entry.kind === "submenu") openChild(row, entry, withKeys);
            else if (entry.kind === "item" && entry.enabled) finish(entry.place);
          };
          for (const entry of entries) {
            if (entry.kind === "separator") {
              const line = element("div", "line");
              line.setAttribute("role", "separator");
              menu.append(line);
              continue;
            }
            const row = element("div", "row");
            row.setAttribute("role", "menuitem");
            row.tabIndex = -1;
            const enabled = entry.kind === "submenu" || entry.enabled;
            if (!enabled) row.setAttribute("aria-disabled", "true");
            if (entry.kind === "item" && entry.icon) {
              const icon = element("img", "icon");
              icon.setAttribute("alt", "");
              icon.src = entry.icon;
              row.append(icon);
            }
            row.append(element("span", "label", entry.label));
            if (entry.kind === "submenu") {
              row.setAttribute("aria-haspopup", "menu");
              row.append(element("span", "arrow"));
            } else if (entry.keys) row.append(element("span", "keys", entry.keys));
            const reach = () => {
              row.focus({ preventScroll: true, focusVisible: false });
              clearTimeout(waiting as number);
              // Long enough to cross another row on the way into a submenu.
              waiting = setTimeout(() => {
                if (child?.row !== row) closeChild();
                openChild(row, entry, false);
              }, 150);
            };
            // The browser also reports a pointer as entering that rests, or that has long been elsewhere.
            row.addEventListener("pointerenter", () => {
              row.addEventListener("pointermove", reach, { once: true });
            });
            row.addEventListener("pointerup", () => pick(row, entry, false));
            rows.push({ row, entry });
            menu.append(row);
          }
          menu.addEventListener("keydown", (event) => {
            event.preventDefault();
            event.stopPropagation();
            // Where the pointer has just been no longer counts.
            clearTimeout(waiting as number);
            const current = rows.find(({ row }) => row === event.target);
            if (event.key === "ArrowDown" || event.key === "ArrowUp")
              step(menu, event.key === "ArrowDown" ? 1 : -1);
            else if (event.key === "Home" || event.key === "End")
              step(menu, event.key === "Home" ? 1 : -1, true);
            else if (event.key === "Escape" && !parent) finish(null);
            else if (parent && (event.key === "Escape" || event.key === "ArrowLeft")) {
              parent.row.focus();
              parent.closeChild();
            } else if (event.key === "Tab") finish(null);
            else if (event.key === "ArrowLeft") turn(-1);
            else if (event.key === "ArrowRight" && current?.entry.kind === "submenu")
              openChild(current.row, current.entry, true);
            else if (event.key === "ArrowRight") turn(1);
            else if (event.key === "Enter" || event.key === " ")
              current && pick(current.row, current.entry, true);
            else jump(event);
          });
          const jump = ({ key }: PageEvent) => {
            const place = rows.findIndex(({ row }) => row === tree.activeElement);
            const after = [...rows.slice(place + 1), ...rows.slice(0, place + 1)];
            after
              .find(
                ({ entry }) => "label" in entry && entry.label.toLowerCase().startsWith(key.toLowerCase()),
              )
              ?.row.focus();
          };
          layer.append(menu);
          // Keeps the menu inside the window: on the other side of its anchor, or moved up as far as needed.
          const { width, height } = rectOf(menu);
          const fits = from.left + width + 4 <= window.innerWidth / zoom;
          const left = Math.max(4, fits ? from.left : from.right - width);
          const top = Math.max(4, Math.min(from.top, window.innerHeight / zoom - height - 4));
          menu.style.cssText = `left: ${Math.round(left)}px; top: ${Math.round(top)}px;`;
          if (!parent) {
            menu.tabIndex = -1;
            menu.focus();
          }
          return menu;
        }
      });
    },

    ask: ({ title, text, field, login, accept, cancel, silence }, dark) =>
      new Promise((resolve) => {
        const finish = (answer: string | null | false) => {
          document.removeEventListener("focusin", keep);
          close();
          resolve(answer);
        };
        const { layer, close } = open(dark);
        const own = tree;
        /** Takes the focus back when a page that has just loaded takes it, even if that page asks the question. */
        const keep = () => {
          const hold = () => tree === own && !own.activeElement && (input ?? yes).focus();
          hold();
          // The second press of a double click moves the keyboard into the page only after this event.
          setTimeout(hold, 100);
        };
        layer.className += " dim";
        layer.addEventListener("mousedown", (event) => event.target === layer && event.preventDefault());
        const box = element("form", "box");
        // Lets the box take the focus, so that the keys still work after a click on its text.
        box.tabIndex = -1;
        box.setAttribute("role", "alertdialog");
        box.setAttribute("aria-modal", "true");
        box.setAttribute("aria-label", title);
        box.append(element("h1", "", title));
        if (text) {
          const message = element("p", "", text);
          message.id = "message";
          box.append(message);
          box.setAttribute("aria-describedby", "message");
        }
        const names = login ? [login.name, login.password] : field === undefined ? [] : [text || title];
        const inputs = names.map((name) => {
          const one = element("input", "");
          one.setAttribute("aria-label", name);
          if (login) one.setAttribute("placeholder", name);
          if (name === login?.password) one.setAttribute("type", "password");
          one.value = field ?? "";
          box.append(one);
          return one;
        });
        const [input] = inputs;
        const buttons = element("div", "buttons");
        const stops = [...inputs];
        for (const [label, answer] of [[silence, false] as const, [cancel, null] as const]) {
          if (!label) continue;
          const no = element("button", "", label);
          no.setAttribute("type", "button");
          no.addEventListener("click", () => finish(answer));
          buttons.append(no);
          stops.push(no);
        }
        const yes = element("button", "main", accept);
        buttons.append(yes);
        stops.push(yes);
        box.append(buttons);
        box.addEventListener("submit", (event) => {
          event.preventDefault();
          finish(inputs.map(({ value }) => value).join("\n"));
        });
        box.addEventListener("keydown", (event) => {
          event.stopPropagation();
          if (event.key === "Escape") finish(null);
          if (event.key !== "Tab") return;
          // Keep the focus out of the page below, which waits for the answer.
          event.preventDefault();
          const next = stops.indexOf(tree.activeElement as PageElement) + (event.shiftKey ? -1 : 1);
          stops.at(next % stops.length)?.focus();
        });
        layer.append(box);
        (input ?? yes).focus();
        input?.select();
        document.addEventListener("focusin", keep);
      }),
  };
  Object.assign(globalThis, { overlays: calls });

  /** Focuses the next or previous row of a menu, or the first or last one. */
  function step(menu: PageElement, by: 1 | -1, fromEnd = false): void {
    const rows = Array.from(menu.children).filter((row) => row.tabIndex === -1 && row.className === "row");
    const now = fromEnd ? -1 : rows.indexOf(tree.activeElement as PageElement);
    const next = now < 0 ? (by > 0 ? 0 : rows.length - 1) : (now + by + rows.length) % rows.length;
    rows[next]?.focus();
  }
}

export const OVERLAY_STYLE = `
  .layer {
    --back: #fff; --text: #17191b; --quiet: #616b72; --line: #e0e4e7; --edge: #8a949b; --chosen: rgb(42 107 144 / 13%);
    --main: #2a6b90; --on-main: #fff; --shadow: 0 1px 2px rgb(15 15 16 / 6%), 0 8px 28px rgb(15 15 16 / 18%);
    position: absolute; inset: 0; color: var(--text); user-select: none; color-scheme: light;
    font: 13px/20px system-ui, "Segoe UI", "Noto Sans", sans-serif;
  }
  .dark {
    --back: #1f2224; --text: #e7eaec; --quiet: #8f989f; --line: #2a2e31; --edge: #6b757c; --chosen: rgb(72 183 246 / 16%);
    --main: #48b7f6; --on-main: #0f0f10; --shadow: 0 0 0 1px rgb(255 255 255 / 6%), 0 12px 32px rgb(0 0 0 / 50%);
    color-scheme: dark;
  }
  .menu {
    position: absolute; box-sizing: border-box; min-width: 180px; max-width: 420px; max-height: calc(100% - 8px);
    overflow: auto; padding: 4px; border-radius: 8px; background: var(--back); box-shadow: var(--shadow);
  }
  .row {
    display: flex; align-items: center; gap: 8px; height: 28px; padding: 0 10px; border-radius: 5px;
    cursor: default; white-space: pre; outline: 0 solid transparent; outline-offset: -2px;
  }
  /* What is transparent here shows where the person's own colours replace all others. */
  :is(.menu, .box) { outline: 1px solid transparent; }
  .row:focus { outline-width: 2px; }
  .row:focus-visible { outline-color: var(--main); }
  .row:is(:focus, [aria-expanded="true"]) { background: var(--chosen); }
  .row[aria-disabled] { color: var(--quiet); opacity: 0.6; background: none; }
  .icon { width: 16px; height: 16px; flex: none; }
  .label { flex: 1; overflow: hidden; text-overflow: ellipsis; }
  .keys { padding-left: 24px; color: var(--quiet); font-size: 12px; }
  .arrow { width: 5px; height: 5px; border: solid var(--quiet); border-width: 1.5px 1.5px 0 0; rotate: 45deg; }
  .line { margin: 4px 10px; border-top: 1px solid var(--line); }
  .dim { display: grid; place-items: center; background: rgb(15 15 16 / 32%); }
  .box {
    box-sizing: border-box; width: min(460px, calc(100vw - 32px)); max-height: calc(100vh - 32px); overflow: auto;
    padding: 20px; border-radius: 12px; background: var(--back); box-shadow: var(--shadow);
  }
  /* Who asks stays in sight, however long the text is. */
  .box h1 {
    position: sticky; top: -20px; margin: -20px 0 0; padding: 20px 0 12px; background: var(--back);
    font: 650 17px/24px system-ui, "Segoe UI", "Noto Sans", sans-serif; overflow-wrap: anywhere;
  }
  .box p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
  .box input {
    box-sizing: border-box; width: 100%; height: 32px; margin-top: 12px; padding: 0 10px; border: 1px solid var(--edge);
    border-radius: 5px; background: transparent; color: inherit; font: inherit;
  }
  .buttons { display: flex; justify-content: flex-end; gap: 8px; margin-top: 16px; }
  button {
    height: 28px; padding: 0 9px; border: 1px solid var(--edge); border-radius: 5px;
    background: transparent; color: inherit; font: inherit;
  }
  button.main { border-color: transparent; background: var(--main); color: var(--on-main); font-weight: 550; }
  :is(button, input):focus { outline: 2px solid var(--main); outline-offset: 1px; }
`;
