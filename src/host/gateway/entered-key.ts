import { t } from "../../shared/language/ui-language.ts";

/** Some pages and documents put such characters into what one copies. No header can carry them. */
export const withoutInvisible = (text: string) =>
  text.replace(/[\p{Cc}\p{Default_Ignorable_Code_Point}]/gu, "");

/** A message for the person when the text contains what no header, and so no key, can. */
export function keyProblem(text: string): string | undefined {
  const [sign] = /[^\x20-\xff]/u.exec(withoutInvisible(text)) ?? [];
  if (sign === undefined) return undefined;
  return t(
    `Uma chave não pode conter “${sign}”. Copie a chave inteira de novo.`,
    `A key can't contain “${sign}”. Copy the whole key again.`,
  );
}

/** A key as the person means it; throws when it contains what no key can. */
export function enteredKey(text: string): string {
  const problem = keyProblem(text);
  if (problem !== undefined) throw new Error(problem);
  return withoutInvisible(text).trim();
}
