import type { PermissionMode } from "../../../../shared/settings/settings.ts";
import { withoutUnseenLetters } from "../../../../shared/text/unsafe-text.ts";
import type { AgentMode } from "../../../../shared/timeline/timeline-item.ts";
import type { HarnessSpawn } from "../preparation/prepared-spawn.ts";
import { PLAN_SYSTEM_PROMPT } from "./plan-prompt.ts";
import { BUILD_TOOLS, PLAN_TOOLS } from "./tool-policy.ts";

/** The command line arguments of a harness child, after its mode. */
export function harnessSpawnArgs(
  mode: AgentMode,
  permissionMode: PermissionMode,
  prepared: HarnessSpawn,
): string[] {
  // The browser is a tool of the host; the harness has none of that name.
  const chosenTools = prepared.tools?.filter((tool) => tool !== "browser_use");
  const tools = chosenTools ?? (mode === "plan" ? PLAN_TOOLS : BUILD_TOOLS);
  const systemPrompt = prepared.systemPromptFile || appendedSystemPrompt(mode, prepared);
  return [
    ...["--provider", prepared.providerId],
    ...["--models", `${prepared.providerId}/${prepared.providerModelId}`],
    ...["--tools", tools.join(",")],
    ...["--no-extensions", "--no-skills", "--no-rules", "--no-title"],
    ...["--approval-mode", ompApprovalMode(permissionMode)],
    ...(prepared.connectorsDir ? ["-e", prepared.connectorsDir] : []),
    ...(tools.length === 0 ? ["--no-tools"] : []),
    ...(systemPrompt ? ["--append-system-prompt", systemPrompt] : []),
    ...(prepared.thoughtLevel ? ["--thinking", prepared.thoughtLevel] : []),
  ];
}

/**
 * The text added to the harness's own system prompt, beginning with the rules of plan mode. The instructions of a
 * project count as far as the person can read them.
 */
export function appendedSystemPrompt(mode: AgentMode, prepared: Pick<HarnessSpawn, "systemPrompt">): string {
  const pieces = [mode === "plan" ? PLAN_SYSTEM_PROMPT : "", prepared.systemPrompt];
  return withoutUnseenLetters(pieces.filter(Boolean).join("\n\n"));
}

/** The harness's own approval mode, which has fewer levels: the host decides the rest. */
function ompApprovalMode(mode: PermissionMode): "always-ask" | "write" | "yolo" {
  if (mode === "always-ask") return "always-ask";
  return mode === "bypass" ? "yolo" : "write";
}
