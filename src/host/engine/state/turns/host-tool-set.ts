import type { HarnessEventFrame } from "../../../harness/child/harness-child.ts";

/** The tools that the host itself offers the agent in one turn. */
export interface HostToolSet {
  /** Passes a frame to the tools; true when one of them took the call. A cancellation goes to all. */
  route(frame: HarnessEventFrame): boolean;
  /**
   * Whether the child's own request for permission is answered at once, since the tool asks the person itself where
   * needed.
   */
  approvesItself(toolName: string): boolean;
  /** Whether it is one of these tools and changes no files. What a subagent does meanwhile is recorded separately. */
  writesNothing(toolName: string): boolean;
  /** Aborts running calls; they are not answered. */
  dispose(): void;
}

export const noHostTools: HostToolSet = {
  route: () => false,
  approvesItself: () => false,
  writesNothing: () => false,
  dispose: () => {},
};
