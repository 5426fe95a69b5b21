import { text } from "../../language.ts";

/** Fails when a row would be lost in a list of names and values: without a name, or with that of another row. */
export function expectOwnNames(rows: readonly { name: string; value: string }[]): void {
  const names = rows.map(({ name }) => name.trim());
  const nameless = rows.findIndex(({ value }, index) => names[index] === "" && value !== "");
  if (nameless !== -1) {
    const row = nameless + 1;
    throw new Error(text(`Dê um nome ao valor da linha ${row}.`, `Give a name to the value in row ${row}.`));
  }
  const twice = names.find((name, index) => name !== "" && names.indexOf(name) !== index);
  if (twice !== undefined) {
    throw new Error(text(`${twice} está na lista duas vezes.`, `${twice} is in the list twice.`));
  }
}
