import { useState } from "preact/hooks";
import { text } from "../language.ts";
import { announce } from "./announce.tsx";

const SAID_FOR_MS = 1500;

/** Copies a text, and tells for a moment that it was copied. */
export function useCopy(): [isCopied: boolean, copy: (text: string) => Promise<void>] {
  const [isCopied, setCopied] = useState(false);
  const copy = async (wanted: string) => {
    await copyText(wanted);
    setCopied(true);
    announce(text("Copiado", "Copied"));
    setTimeout(() => setCopied(false), SAID_FOR_MS);
  };
  return [isCopied, copy];
}

/** The name of the button that copies an address to be opened elsewhere. */
export const copyAddressName = (isCopied: boolean) =>
  isCopied ? text("Endereço copiado", "Address copied") : text("Copiar endereço", "Copy the address");

/** Copies a text to the clipboard, also where the page has no permission for the browser's newer interface. */
export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    const field = document.createElement("textarea");
    field.value = text;
    const focused = document.activeElement;
    document.body.append(field);
    field.select();
    document.execCommand("copy");
    field.remove();
    if (focused instanceof HTMLElement) focused.focus();
  }
}
