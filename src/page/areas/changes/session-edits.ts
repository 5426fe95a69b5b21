import type { ReviewStep } from "../../../shared/review/review-step.ts";
import type { Session } from "../../store/session.ts";

/** What the agent's tools did to each file in this conversation, by its path below `root`, oldest edit first. */
export function editedFiles(session: Session, root: string): ReadonlyMap<string, readonly ReviewStep[]> {
  const files = new Map<string, ReviewStep[]>();
  const top = `${root.replaceAll("\\", "/")}/`;
  for (const turn of session.turns.value) {
    if (turn.isUndone.value) continue;
    for (const item of turn.items.value) {
      const detail = item.kind === "tool" ? item.result.value?.detail : undefined;
      if (!detail?.path) continue;
      const path = detail.path.replaceAll("\\", "/");
      const below = path.startsWith(top) ? path.slice(top.length) : path.replace(/^\.\//, "");
      const { before, after } = detail;
      files.set(below, [...(files.get(below) ?? []), { kind: "fragment", before, after }]);
    }
  }
  return files;
}
