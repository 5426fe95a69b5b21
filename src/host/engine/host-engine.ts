import { hostEnvironment } from "../environment/environment.ts";
import type { AgentSink } from "../harness/agent-harness.ts";
import type { ProjectMemoryAccount } from "../memory/memory-scope.ts";
import { createPermissionGovernor } from "../permissions/governor.ts";
import { claimAttachments, removeAttachments } from "../sessions/attachments/attachment-owners.ts";
import { createOmpHarness, type OmpHarness } from "./engine.ts";
import { hostServices } from "./engine-options.ts";

/** The engine with all that this program offers. What the environment brings is read here, once. */
export function createHostEngine(
  sink: AgentSink,
  projectMemoryAccount: () => ProjectMemoryAccount | undefined,
): OmpHarness {
  const { mcpApps, browserTools, scheduleTools, whiteboardTools } = hostEnvironment();
  return createOmpHarness(sink, hostServices(), {
    projectMemoryAccount,
    governor: createPermissionGovernor(),
    mcpApps: mcpApps === true,
    attachments: { claim: claimAttachments, remove: removeAttachments },
    ...(browserTools && { browser: browserTools }),
    ...(scheduleTools && { schedules: scheduleTools }),
    ...(whiteboardTools && { whiteboard: whiteboardTools }),
  });
}
