import type { ToolItem } from "../../store/session/turn.ts";
import { texts } from "./texts.ts";

/** The output of a plugin's command. The result on the first line is shown in the step itself. */
export default function HookStep({ item }: { item: ToolItem }) {
  const [, ...printed] = (item.result.value?.output ?? "").split("\n");
  return <pre class="output">{printed.join("\n").trimEnd() || texts.noOutput()}</pre>;
}
