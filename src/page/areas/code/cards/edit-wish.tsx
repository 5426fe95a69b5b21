import { useMemo } from "preact/hooks";
import { toolFamily, toolPath } from "../../../../shared/activity-texts/tool-texts.ts";
import type { PermissionRequest } from "../../../../shared/interactions/interaction-requests.ts";
import type { JsonRecord } from "../../../../shared/text/json-values.ts";
import { truncate } from "../../../../shared/text/output-caps.ts";
import type { Session } from "../../../store/session/session.ts";
import { ChangeView } from "../../../text/change-view.tsx";
import { revealed } from "../../../text/revealed.ts";

/** In characters. Longer texts would block the window. */
const MOST_SHOWN = 100_000;

/**
 * The arguments of the edit on the card, or of all that wait for its file if the request doesn't say which of them it
 * means. None for other tools, and for subagents, whose calls are not in the session's turns.
 */
export function waitingEdits({ turns, shown }: Session, request: PermissionRequest) {
  const { tool, description, subagent, call } = request;
  if (subagent || !["write", "edit"].includes(toolFamily(tool))) return [];
  const asked = shown.calls.get(call?.callID ?? "");
  if (asked) return [asked.args];
  const items = turns.value.at(-1)?.items.value ?? [];
  const waiting = items.flatMap((item) =>
    item.kind === "tool" && item.name === tool && item.result.value === null ? [item.args] : [],
  );
  const ofFile = waiting.filter((args) => isNamed(toolPath(args), description));
  return ofFile.length > 0 ? ofFile : waiting;
}

/** Whether a line of the card is about this file: "src/index.ts" doesn't name "index.ts". */
const isNamed = (path: string, card: string) =>
  card.split("\n").some((line) => line === path || line === `Path: ${path}`);

/**
 * What an edit would write. Its place in the file isn't known yet, so the lines have no numbers. The file is named if it
 * isn't `above`.
 */
export function EditWish({ args, above }: { args: JsonRecord; above: string }) {
  const { detail, rest } = useMemo(() => wishOf(args, above), [args, above]);
  return (
    <>
      {detail && <ChangeView detail={detail} isAlone />}
      {rest && <pre>{rest}</pre>}
    </>
  );
}

/** The text to approve. An invisible character takes up to ten when it is revealed, so of many fewer are shown. */
function shown(text = "", most = MOST_SHOWN): string {
  const all = revealed(truncate(text, most));
  return all.length > 2 * MOST_SHOWN ? shown(text, most / 10) : all;
}

function wishOf(args: JsonRecord, above: string) {
  const path = toolPath(args);
  const texts = Object.entries(args).flatMap(([key, value]) =>
    typeof value === "string" ? [[key, value] as const] : [],
  );
  const after = texts.find(([key]) => /^(?:new|content)/i.test(key));
  // A tool that writes whole files ignores an old text, which must not hide what is the same in the new one.
  const old = texts.filter(([key]) => /^old/i.test(key));
  const before = old.length === 1 && after && /^new/i.test(after[0]) ? old[0] : undefined;
  const others = Object.entries(args).filter(
    ([key, value]) =>
      (value !== path || !isNamed(path, above)) && (!after || ![before?.[0], after[0]].includes(key)),
  );
  const words = others.map(
    ([key, value]) => `${key}: ${typeof value === "string" ? value : JSON.stringify(value, null, 2)}`,
  );
  return {
    detail: after && { path, before: shown(before?.[1]), after: shown(after[1]) },
    rest: shown(words.join("\n")),
  };
}
