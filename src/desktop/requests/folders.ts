import { createLinkedWorktrees } from "../../host/git/linked-worktrees.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { asArray, asString, type JsonRecord } from "../../shared/text/json-values.ts";

export function folderRequests() {
  const linkedWorktrees = createLinkedWorktrees();
  return {
    "app/git/worktrees": async ({ dirs }: JsonRecord) => ({
      worktrees: await linkedWorktrees((asArray(dirs) ?? []).flatMap((folder) => asString(folder) ?? [])),
    }),
  } satisfies Requests;
}
