import type { ComponentChildren } from "preact";
import { useId, useLayoutEffect, useRef, useState } from "preact/hooks";
import { moreText } from "../../words/amounts.ts";
import { Icon } from "../icons.tsx";
import { CONSOLE } from "../keyboard/regions.ts";
import { useRoving } from "../keyboard/roving.ts";

interface PopupProps {
  /** The button's content. */
  label: ComponentChildren;
  /** The button's name, if the label does not tell it. */
  name?: string;
  class?: string;
  disabled?: boolean;
  role?: "menu" | "dialog";
  children: (close: () => void) => ComponentChildren;
}

/** A button that opens a small surface above everything else; Escape and a click elsewhere close it. */
export function Popup({
  label,
  name,
  class: className = "",
  disabled,
  role = "dialog",
  children,
}: PopupProps) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  // The press that closes the surface is followed by a click on the button, which must not open it again.
  const wasOpen = useRef(false);
  const button = useRef<HTMLButtonElement>(null);
  const anchor = `--popup-${id}`;
  return (
    <>
      <button
        type="button"
        ref={button}
        id={id}
        class={`button ${className}`}
        style={{ anchorName: anchor }}
        aria-haspopup={role}
        aria-expanded={isOpen}
        aria-label={name}
        title={name}
        disabled={disabled}
        onPointerDown={() => {
          wasOpen.current = isOpen;
        }}
        onClick={(event) => setOpen(event.detail === 0 ? !isOpen : !wasOpen.current)}
      >
        {label}
      </button>
      {isOpen && (
        <Surface anchor={anchor} labelledBy={id} role={role} closed={() => setOpen(false)}>
          {children(() => {
            setOpen(false);
            // After a choice in the console the focus returns to its text field.
            const writing = button.current?.closest("[data-region]")?.querySelector<HTMLElement>(CONSOLE);
            (writing ?? button.current)?.focus();
          })}
        </Surface>
      )}
    </>
  );
}

interface SurfaceProps {
  anchor: string;
  labelledBy: string;
  role: "menu" | "dialog";
  closed: () => void;
  children: ComponentChildren;
}

function Surface({ anchor, labelledBy, role, closed, children }: SurfaceProps) {
  const surface = useRoving<HTMLDivElement>();
  useLayoutEffect(() => {
    const element = surface.current;
    element?.showPopover();
    const start = element?.querySelector<HTMLElement>("[tabindex='0']") ?? element?.querySelector("button");
    start?.focus();
  }, [surface]);
  return (
    <div
      ref={surface}
      class="popup"
      popover="auto"
      style={{ positionAnchor: anchor }}
      onToggle={(event) => {
        if (event.newState === "closed") closed();
      }}
    >
      {role === "menu" ? (
        <div
          role="menu"
          tabIndex={-1}
          aria-labelledby={labelledBy}
          onKeyDown={(event) => {
            if (event.key === "Tab") closed();
            if (event.key.length === 1 && event.key !== " ") focusNamed(event.currentTarget, event.key);
          }}
        >
          {children}
        </div>
      ) : (
        <div role="dialog" aria-labelledby={labelledBy}>
          {children}
        </div>
      )}
    </div>
  );
}

/** In a long menu, typing a letter moves to the next entry that begins with it. */
function focusNamed(menu: HTMLElement, letter: string): void {
  const items = [...menu.querySelectorAll<Element>("[data-stop]")];
  const current = document.activeElement ? items.indexOf(document.activeElement) : -1;
  const isNamed = (item: Element): item is HTMLElement =>
    item.textContent.toLowerCase().startsWith(letter.toLowerCase());
  (items.slice(current + 1).find(isNamed) ?? items.find(isNamed))?.focus();
}

interface MenuItemProps {
  act: () => void;
  children: ComponentChildren;
}

/** A menu entry. `act` has to close the menu itself. */
export function MenuItem({ act, children }: MenuItemProps) {
  return (
    <button type="button" class="menu-item" role="menuitem" data-stop tabIndex={-1} onClick={act}>
      {children}
    </button>
  );
}

interface Choice<T> {
  value: T;
  label: string;
  detail?: string;
}

/** Drawn at a time. Servers and hosts can name any number, and the window stands still until all are drawn. */
const MOST_DRAWN = 1000;

interface ChoiceMenuProps<T> {
  name: string;
  choices: readonly Choice<T>[];
  chosen: T;
  choose: (value: T) => void;
  class?: string;
  /** Shown instead of the selected option's label. */
  label?: ComponentChildren;
}

/** A choice between several options in a menu. */
export function ChoiceMenu<T>({
  name,
  choices,
  chosen,
  choose,
  class: className = "",
  label,
}: ChoiceMenuProps<T>) {
  const [drawn, setDrawn] = useState(MOST_DRAWN);
  const current = choices.find(({ value }) => value === chosen)?.label;
  // The name contains the visible text, for people who control the computer by voice.
  const shown = typeof label === "string" ? label : current;
  return (
    <Popup
      role="menu"
      class={className}
      name={shown ? `${name}: ${shown}` : name}
      label={
        <>
          <span class="cut">{label ?? current}</span>
          <Icon name="down" />
        </>
      }
    >
      {(close) => [
        ...choices.slice(0, drawn).map(({ value, label: text, detail }) => (
          <button
            type="button"
            class="menu-item"
            role="menuitemradio"
            data-stop
            tabIndex={-1}
            key={text}
            aria-checked={value === chosen}
            onClick={() => {
              choose(value);
              close();
            }}
          >
            <span>
              {text}
              {detail && <small>{detail}</small>}
            </span>
            {value === chosen && <Icon name="check" />}
          </button>
        )),
        choices.length > drawn && (
          <MenuItem key="" act={() => setDrawn(drawn + MOST_DRAWN)}>
            {moreText(choices.length - drawn)}
          </MenuItem>
        ),
      ]}
    </Popup>
  );
}
