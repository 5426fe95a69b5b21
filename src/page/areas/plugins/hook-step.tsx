import type { ToolItem } from "../../store/session/turn.ts";
import { texts } from "./texts.ts";

/** What a plugin's command printed. Its verdict, on the first line, stands in the step itself. */
export default function HookStep({ item }: { item: ToolItem }) {
  const [, ...printed] = (item.result.value?.output ?? "").split("\n");
  return <pre class="output">{printed.join("\n").trimEnd() || texts.noOutput()}</pre>;
}
