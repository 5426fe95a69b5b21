import { useState } from "preact/hooks";
import { announce } from "./announce.tsx";
import { text } from "./text.ts";

const SAID_FOR_MS = 1500;

/** Copies at a button, which says so for a moment. */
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

/** What the button for an address is called that the person opens elsewhere. */
export const copyAddressName = (isCopied: boolean) =>
  isCopied ? text("Endereço copiado", "Address copied") : text("Copiar endereço", "Copy the address");

/** Puts a text on the clipboard, also where the page is not allowed to ask for it. */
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
