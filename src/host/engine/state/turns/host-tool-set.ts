import type { HarnessEventFrame } from "../../../harness/child/harness-child.ts";

/** The tools that the host itself offers the agent in one turn. */
export interface HostToolSet {
  /** True when one of the tools took the call. A cancellation reaches all of them. */
  route(frame: HarnessEventFrame): boolean;
  /** The child asks before it calls this tool, but the tool asks the person itself where that is needed. */
  approvesItself(toolName: string): boolean;
  /** Aborts what runs; nothing is answered afterwards. */
  dispose(): void;
}

export const noHostTools: HostToolSet = {
  route: () => false,
  approvesItself: () => false,
  dispose: () => {},
};
