import { asArray, asRecord } from "../../../shared/text/json-values.ts";

/** The texts of all blocks of this type. */
export function textsOf(blocks: unknown, type: string): string[] {
  return (asArray(blocks) ?? []).flatMap((block) => {
    const record = asRecord(block);
    return record?.type === type && typeof record.text === "string" ? [record.text] : [];
  });
}
