import { productName } from "../../../shared/brand/brand-record.ts";
import { cutText } from "../../../shared/text/cut-text.ts";

/** The page shows an error as a whole, and a model's server can say anything in one. */
const LONGEST = 5000;

/** What the person reads of an error of the harness: with the product's name in place of the harness's own. */
export function productHarnessError(error: string): string {
  const message = error.length > LONGEST ? `${cutText(error, LONGEST)}…` : error;
  const product = productName();
  // "omp" alone comes last, or "omp agent" would end in "agent agent". Files and folders keep their names.
  return message
    .replace(/\bOh My Pi\b/gi, () => product)
    .replace(/\boh-my-pi\b/gi, () => product)
    .replace(/\bomp agent\b/gi, () => `${product} agent`)
    .replace(/\bagente omp\b/gi, () => `agente do ${product}`)
    .replace(/(?<![\w./\\-])omp(?![\w/\\-]|\.\w)/gi, () => `${product} agent`);
}
