import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { Icon } from "../icons.tsx";
import { useEscape } from "../keyboard/escape.ts";
import "./settings-rows.css";

interface PageTopProps {
  title: string;
  /** The page above this one, to which a button and Escape lead. */
  up?: { title: string; go: () => void };
  /** The page's most important buttons. */
  children?: ComponentChildren;
}

/** For each part of the window, the name of the button by which the person left the page for one inside it. */
const waysIn = new WeakMap<Element, string>();

const nameOf = (button: HTMLElement) => button.ariaLabel ?? button.textContent;

/** The heading of a settings page that renders its own. */
export function PageTop({ title, up, children }: PageTopProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  const isInside = up !== undefined;
  useLayoutEffect(() => {
    const region = heading.current?.closest("[data-region]");
    if (!region) return undefined;
    // The focused element is gone after the change of pages. On the way back, the button that led away gets the focus
    // again.
    if (document.activeElement === document.body) {
      const wayIn = isInside ? undefined : waysIn.get(region);
      const button = [...region.querySelectorAll("button")].find((one) => nameOf(one) === wayIn);
      if (button) button.focus();
      else heading.current?.focus({ preventScroll: true });
    }
    return () => {
      if (isInside) return;
      const button = region.querySelector<HTMLElement>("button:focus");
      if (button) waysIn.set(region, nameOf(button));
      else waysIn.delete(region);
    };
  }, []);
  useEscape(up?.go);
  return (
    <>
      {up && (
        <div class="page-up">
          <button type="button" class="button" onClick={up.go}>
            <Icon name="left" />
            {up.title}
          </button>
        </div>
      )}
      <div class="actions page-top">
        <h1 ref={heading} tabIndex={-1} class="grow">
          {title}
        </h1>
        {children}
      </div>
    </>
  );
}
