import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { asArray, asRecord, asString } from "../../../shared/text/json-values.ts";
import { fileText } from "../../files/file-text.ts";
import { runGit } from "../../git/command/run-git.ts";
import { editedTexts } from "../../harness/history/tool-result.ts";
import type { FileEdit, WorkStep } from "../state/turns/turn-work.ts";

// The agent may edit a file that the person has just changed. Its time then only tells of the agent, but the edit
// tells what it found.

/** What a finished edit says it found in each file and left there. */
export function editsOf(result: unknown): FileEdit[] {
  const details = asRecord(asRecord(result)?.details);
  const files = asArray(details?.perFileResults) ?? [];
  return (files.length > 0 ? files : [details]).map(asRecord).flatMap((file) => {
    const path = [file?.resolvedPath, file?.path, details?.resolvedPath, details?.path].find(asString);
    if (typeof path !== "string" || file?.isError === true) return [];
    // With a first line, the texts are only a part of the file.
    const texts = file?.firstLine === undefined ? editedTexts(file) : null;
    return [{ path, ...(texts && { found: digestOf(texts.before), left: digestOf(texts.after) }) }];
  });
}

type Edit = Pick<WorkStep, "startedAt" | "endedAt"> & Pick<FileEdit, "found" | "left">;

/** The digests of these files' texts in a snapshot, as far as git knows them without reading the files. */
export async function digestsIn(
  root: string,
  commit: string,
  paths: readonly string[],
): Promise<Map<string, string>> {
  const asked = paths.filter((path) => !path.includes("\n"));
  if (asked.length === 0) return new Map();
  const input = asked.map((path) => `${commit}:${path}\n`).join("");
  const { stdout } = await runGit(["cat-file", "--batch-check=%(objectname)"], root, { input });
  const answers = stdout.split("\n");
  return new Map(
    asked.map((path, index) => {
      const answer = answers[index] ?? "";
      return [path, answer.endsWith(" missing") ? digestOf("") : answer];
    }),
  );
}

/**
 * The times in which somebody changed the file before an edit: it found a text that no other edit had left and that
 * was not there when the turn began. Empty where an edit does not tell its texts.
 */
export async function changedBeforeEdits(
  edits: readonly Edit[],
  since: number,
  atStart: string | undefined,
  readAtStart: () => Promise<string | null>,
): Promise<{ from: number; to: number }[]> {
  const known = new Set(edits.map(({ left }) => left));
  const isKnown = ({ found }: Edit) => known.has(found);
  if (known.has(undefined)) return [];
  known.add(atStart);
  // Git may have stored the same text in other bytes.
  if (!edits.every(isKnown)) known.add(digestOf((await readAtStart()) ?? ""));
  return edits.flatMap((edit, index) =>
    isKnown(edit) ? [] : [{ from: edits[index - 1]?.startedAt ?? since, to: edit.endedAt ?? edit.startedAt }],
  );
}

/** Whether the file has the text that the last edit left there; also true where that edit does not tell its texts. */
export async function isAsLeft(file: string, edits: readonly Edit[]): Promise<boolean> {
  const left = edits.at(-1)?.left;
  return left === undefined || left === digestOf(await readFile(file).then(fileText, () => ""));
}

/** Git's id for the text as it is mostly stored: without a mark at the beginning, and with plain ends of lines. */
function digestOf(text: string): string {
  const plain = Buffer.from(text.replace(/^\uFEFF/, "").replaceAll("\r\n", "\n"));
  return createHash("sha1").update(`blob ${plain.length}\0`).update(plain).digest("hex");
}
