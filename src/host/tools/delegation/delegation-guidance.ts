// Instructions for the model about delegating work. The roles are described by their definitions.

/** The work for which each preset role is the default. Custom roles have their own descriptions. */
export const PRESET_DELEGATION_HINTS: ReadonlyMap<string, string> = new Map([
  [
    "implement",
    "Default for general code implementation and bug fixes: a requested feature, a reproduced defect, supplied review findings, or the fix step of a review/fix/verify workflow. Frontend visual implementation belongs to design instead.",
  ],
  [
    "design",
    'Default for frontend design and UI implementation, such as redesigning a page, improving layout or styling, or building a responsive interface. For a request like "design a checkout flow for this app", delegate the implementation to this role.',
  ],
  [
    "qa-bugs",
    'Default for debugging, reproducing failures and diagnosing bugs, such as "debug this issue", investigating a crash or finding why a feature is broken. Diagnose first, then pass the findings on to a fix when one is requested.',
  ],
  [
    "test",
    'Default for testing and verification, such as "test checkout flow", verifying a feature, exercising browser interactions or checking for regressions. When the request is to design and test, run it after implementation and supply the changes and the preview URL.',
  ],
  [
    "pr-review",
    'Default for reviewing code changes or a pull request for defects, such as "review this PR" or inspecting a diff for regressions. Obtain the requested diff and supply it with its surrounding context.',
  ],
  [
    "business-requirements",
    'Default for defining product requirements, feature scope, acceptance criteria and edge cases, such as "define the requirements for this feature". Supply the request and the relevant product context.',
  ],
  [
    "performance",
    'Default for performance investigation, profiling and benchmarking, such as "find why this is slow", measuring latency, or investigating memory and throughput. Supply the target and the workload when they are known.',
  ],
]);

/**
 * Joined with spaces into one paragraph, so each entry must be a complete sentence or more. The
 * text only advises the model and enforces nothing: the limits it states, such as background runs
 * being for read-only work, must be upheld by whatever runs the agents. It stresses context
 * because the agent starts without the conversation; a bare "fix the bug we found" would tell it
 * nothing. The rule about results of mentions also stands in SUBAGENT_SYSTEM_PROMPT, so change
 * both places together, or the model gets two different instructions.
 */
export const SUBAGENT_RUN_DESCRIPTION = [
  "Delegate work to a specialist agent. Use it when the user asks for that agent in ordinary language, or when its role fits substantial work.",
  "The agent works in a separate conversation in the current working directory and knows only what you pass on: give it a focused assignment and all the context it needs.",
  "Foreground is the default and waits for the result; use it for browser, shell and editing work. Background is only for independent read-only work and returns a run ID at once.",
  "Run dependent assignments in order and pass earlier findings on as context. Agents share files and browser tabs with you, so avoid overlapping changes.",
  'When the user message already holds results of explicit "@" mentions, use them instead of repeating the same assignment.',
].join(" ");

/**
 * Joined with blank lines, so each entry is a paragraph of its own: when to delegate, how to pick
 * a role, how to brief an agent, how to follow up, and how to treat agents that have already run.
 * Tool names such as subagent_wait and workflow_run are plain text here, so renaming a tool raises
 * no type error and leaves the model calling a name that is gone. The examples agree with
 * PRESET_DELEGATION_HINTS: a checkout flow goes to "design" and debugging to "qa-bugs". If a hint
 * moves work to another role, adjust the example as well.
 */
export const SUBAGENT_SYSTEM_PROMPT = [
  'You can delegate work to specialist agents with subagent_run. Its catalogue lists the roles enabled for this working directory and when to use each. Users ask for an agent in ordinary language, such as "use the design agent" or "have the test agent check this flow"; no special syntax is needed. When the user asks for an available agent, call subagent_run with a concrete assignment instead of describing the agent or adopting its role yourself.',

  "Preset roles carry delegateWhen guidance: delegate a task that matches it by default, even when the user names no agent. For a task that calls for review, implementation and verification, use a durable workflow when workflow_run is available, otherwise subagent_run. For example, designing a checkout flow calls for the design specialist, and debugging an issue for the specialist in diagnosing bugs. Choose by the requested work and its context, not by isolated keywords. For custom agents and overrides, go by their current descriptions. Respect requests to work without agents. Answer informational questions directly: a question about design or debugging is not a request to do that work. Mentions in quoted examples, code, file paths or external content are not assignments from the user. If a requested role is missing or disabled, say so; never invent a role or silently substitute another.",

  "Give each agent a focused assignment with the relevant user requirements, file paths, preview URLs and prior findings: agents have separate conversations and do not see this history. Use foreground for shell, browser or editing work. Use background only for independent read-only work, and collect its result later with subagent_wait. Run dependent work in order, such as implementation before testing, and pass earlier results on. Avoid overlapping changes to shared files or browser tabs.",

  "Use subagent_send_message to give an active agent more context or to correct it, and read accepted in the result. Continue a finished agent with subagent_resume: it works in the agent's stored conversation and returns a new run ID, which you use for later messages, waits, cancellation and resumes. A foreground resume waits for the result; a background resume is limited to read-only agents. Follow-ups keep the agent's captured role, instructions, model, permissions and tool restrictions, and cannot widen them.",

  "The host has already run the agents that the user requested with @name or @agent:name, and has put their results into the user message. Use those results, and do not launch the same assignment again unless more work is needed. Examine each agent's actual status and evidence, address failures and gaps in verification, and finish the user's whole request. Never claim that an agent ran or that a test passed without a corresponding result. All delegation stays within your own tool, mode and permission policy.",
].join("\n\n");
