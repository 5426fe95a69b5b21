import type { UiLanguage } from "../language/ui-language.ts";
import type { DocumentKind } from "./documents.ts";

/** Settings that the viewer takes from the page. */
export interface ViewerLook {
  language: UiLanguage;
  dark: boolean;
  accent: string;
  font: string;
}

export type ToViewer =
  | { type: "look"; look: ViewerLook }
  /** A document will follow: load the code for its kind already. */
  | { type: "prepare"; kind: DocumentKind; look: ViewerLook }
  | { type: "show"; name: string; kind: DocumentKind; bytes: ArrayBuffer; look: ViewerLook };

export type FromViewer =
  /** The viewer listens. */
  | { type: "ready" }
  /** The first page, sheet or slide is visible. */
  | { type: "shown" }
  | { type: "failed"; reason: "damaged" | "password" }
  /** The person comes back to the viewer, maybe from a program that has changed the document. */
  | { type: "focus" }
  /** A key press in the viewer that has a meaning for the workbench. */
  | { type: "key"; press: ForwardedPress };

interface ForwardedPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
}
