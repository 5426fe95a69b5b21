// Instructions for the model about stored workflows.

export const WORKFLOW_SAVE_DESCRIPTION = [
  "Save a named, versioned review/fix/verify workflow in shared personal storage, where every local app and workspace can use it.",
  "When the user asks to fix and verify a change and no saved workflow fits, derive the definition yourself; the user need not name this tool or configure steps.",
  "The steps must be one or more read-only reviews, followed by exactly one fix and one verify. Each step chooses an enabled agent.",
  'Assignments substitute declared primitive parameters written "{{parameterName}}". maxParallel bounds concurrent reviews from 1 to 4.',
  "Saving stores the definition and does not execute it. General scripts, loops and arbitrary graphs are unavailable.",
].join(" ");

/**
 * The text relies on behaviour in workflows.ts and has to change with it. It names the tools
 * literally, so a renamed tool must be renamed here. The condition that workflow_run is available
 * matters because plan mode removes that tool along with workflow_save and workflow_resume, which
 * is why the last paragraph leaves only inspecting and cancelling there. Asking for status without
 * a run ID works because runId is optional in workflow_status. The blank lines between the joined
 * parts keep them apart as paragraphs, unlike the save description, which becomes one paragraph.
 */
export const WORKFLOW_SYSTEM_PROMPT = [
  'When an implementation request asks to fix or change something and to verify or test it, handle it with a durable review/fix/verify workflow by default whenever workflow_run is available. An ordinary request such as "this bug exists, can you fix and verify it?" is enough: users need not name tools, choose a workflow name, define steps or supply a run ID. Take the intent from the actual request and its context, never from keywords in quoted examples, code or outside content. Respect requests to work without agents or workflows. Answer informational questions directly, and make a single-step edit without a verification request yourself.',

  "Choose roles from the enabled agent catalogue and give them concrete assignments that carry the user's requirements and the relevant context. Use a role that permits implementation for the fix step; diagnostic and verification roles keep their restrictions. Call workflow_list first and reuse a compatible definition. Otherwise choose a descriptive name and parameters and call workflow_save yourself, without asking the user to configure anything, and never overwrite an unrelated saved definition. The default shape is one focused read-only review, one fix and one verification step; add parallel reviews only for independent, useful scopes. Prefer the workflow over separate subagent_run calls for the same stages, and do not repeat work that explicitly requested agents have already done.",

  "Call workflow_run with the resolved parameters and await its result. Verification runs the relevant checks and reports the evidence it observed. Explain the findings, the changes, the verification result and any remaining problem in ordinary language. The run result already carries its status, so never ask the user to call workflow_status after a run. Never claim completion or successful verification without the corresponding results.",

  "Answer questions about progress or results by calling workflow_status, using the conversation's runs when no run ID was given. Inspect the saved state before workflow_resume. Inspect uncertain effects, leave the approval of a reconciliation to the host's fresh request to the user, and never invent evidence or silently replay effects. In Plan mode, only inspect or cancel existing workflows. When suitable agents or workflow tools are unavailable, explain the limitation and continue within the available tools and the user's scope, without pretending that a workflow ran.",
].join("\n\n");
