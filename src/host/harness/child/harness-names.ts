import { productName } from "../../../shared/brand/brand-record.ts";

/** Puts the product's name into a message of the harness, in place of the harness's own. */
export function productHarnessError(message: string): string {
  const product = productName();
  // "omp" alone comes last, or "omp agent" would end in "agent agent". Files and folders keep their names.
  return message
    .replace(/\bOh My Pi\b/gi, () => product)
    .replace(/\boh-my-pi\b/gi, () => product)
    .replace(/\bomp agent\b/gi, () => `${product} agent`)
    .replace(/\bagente omp\b/gi, () => `agente do ${product}`)
    .replace(/(?<![\w./\\-])omp(?![\w/\\-]|\.\w)/gi, () => `${product} agent`);
}
