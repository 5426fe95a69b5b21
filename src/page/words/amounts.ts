import { locale, text } from "../language.ts";

/** "31,20 USD": the currency comes last, with the gateway's name for it. */
export function moneyText(amount: number, currency?: string): string {
  const digits = { minimumFractionDigits: 2, maximumFractionDigits: 2 };
  return `${amount.toLocaleString(locale(), digits)}${currency ? ` ${currency}` : ""}`;
}

/** What is left of a list of which only the beginning is shown. */
export const moreText = (number: number) => text(`mais ${number}`, `${number} more`);

export const percentText = (percent: number) => `${Math.round(percent)}%`;
