import type { UiLanguage } from "../language/ui-language.ts";
import type { DocumentKind } from "./documents.ts";

/** What the viewer takes over from the page around it. */
export interface ViewerLook {
  language: UiLanguage;
  dark: boolean;
  accent: string;
  font: string;
}

export type ToViewer =
  | { type: "look"; look: ViewerLook }
  /** The document is on its way: what draws it can be loaded meanwhile. */
  | { type: "prepare"; kind: DocumentKind; look: ViewerLook }
  | { type: "show"; name: string; kind: DocumentKind; bytes: ArrayBuffer; look: ViewerLook };

export type FromViewer =
  /** It listens. */
  | { type: "ready" }
  /** The first page, sheet or slide can be seen. */
  | { type: "shown" }
  | { type: "failed"; reason: "damaged" | "password" }
  /** Pressed here, meant for the workbench. */
  | { type: "key"; press: ForwardedPress };

interface ForwardedPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
}
