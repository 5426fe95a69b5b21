import { useId, useState } from "preact/hooks";
import type { PermissionRequest } from "../../../../shared/interactions/interaction-requests.ts";
import type { RuleScope } from "../../../../shared/permissions/rule-offer.ts";
import type { RuleAnswer } from "../../../../shared/protocol/agent-events.ts";
import { isProjectless } from "../../../../shared/sessions/projectless-folder.ts";
import { toolFamily, toolName } from "../../../../shared/shell-texts/tool-texts.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { asRecord, parseJson, str } from "../../../../shared/text/json-values.ts";
import type { Card, Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { revealed } from "../../../text/revealed.ts";
import { Icon } from "../../../ui/icons.tsx";
import { stepAlong } from "../../../ui/keyboard/button-row.ts";
import { Mark } from "../../../ui/mark.tsx";
import { MenuItem, Popup } from "../../../ui/surfaces/popup.tsx";
import { folderName } from "../../../ui/words/folders.ts";
import { OWN_TOOLS } from "../timeline/steps/own-tools.ts";
import { VERBS } from "../timeline/steps/verbs.ts";
import { useDeafStart } from "./deaf-start.ts";
import { texts, wishText } from "./texts.ts";

interface PermissionProps {
  session: Session;
  card: Extract<Card, { kind: "permission" }>;
  others: number;
}

type Answer = "once" | "session" | "reject";

/** What the host itself asks for, and not the agent. */
const TITLED_BY_HOST = ["plugin_hook", "workflow_resume", "browser_use"];

/** The agent may ask for leave to use the same tools. */
const isAskedByHost = ({ tool, grantKey }: PermissionRequest) =>
  TITLED_BY_HOST.includes(tool) && !grantKey.startsWith("provider:");

export function PermissionCard({ session, card: { request, offer }, others }: PermissionProps) {
  const { host, notice, settings } = useWorkbench();
  const id = useId();
  const heard = useDeafStart();
  const [isAnswered, setAnswered] = useState(false);
  const [problem, setProblem] = useState("");
  const family = toolFamily(request.tool);
  const folder = session.folder.value;
  // In this mode the host keeps no answer for the session.
  const mode =
    session.runsWith?.permissionMode ?? session.permissionMode.value ?? settings.current.value.permissionMode;

  const answer = async (reply: Answer, scope?: RuleScope) => {
    setAnswered(true);
    setProblem("");
    const place = { sessionId: request.sessionID, requestID: request.id };
    const promote = scope ? { promote: { scope } } : {};
    try {
      const { rule } =
        reply === "reject"
          ? await host.request("permission/reject", { ...place, ...promote })
          : await host.request("permission/reply", { ...place, reply, ...promote });
      notice.value = ruleNotice(rule);
    } catch (error) {
      setProblem(errorMessage(error));
      setAnswered(false);
    }
  };
  const wished = revealed(wishedFor(request));
  // A tool that is given nothing: the agent then only repeats its name.
  const saysNothing = wished === "{}" || wished === `Allow tool ${request.tool}?`;
  const pattern = revealed(offer?.pattern.replace(/^cmd /, "") ?? "");
  const offerMenu = offer && (
    <Popup
      role="menu"
      class="offer"
      disabled={isAnswered}
      label={
        <>
          {offer.decision === "allow" ? texts.always() : texts.never()} <code class="cut">{pattern}</code>
          <Icon name="down" />
        </>
      }
    >
      {(close) => (
        <>
          <p>{texts.offerReason(offer.count, offer.decision)}</p>
          {/* The button cuts a long one. */}
          <p>
            <code>{pattern}</code>
          </p>
          {offer.scopes.map((scope) => (
            <MenuItem
              key={scope}
              act={heard(() => {
                close();
                void answer(offer.decision === "allow" ? "once" : "reject", scope);
              })}
            >
              {texts.scopes[offer.decision][scope]()}
            </MenuItem>
          ))}
        </>
      )}
    </Popup>
  );
  return (
    <fieldset class="card" data-region aria-labelledby={id} onKeyDown={stepAlong}>
      <h2 id={id}>
        <Mark state="waits" />
        <span class="grow">
          {request.lifetime === "view" || isAskedByHost(request)
            ? revealed(request.title)
            : wishText(family, {
                who: revealed(request.subagent?.name ?? ""),
                folder: folder === "" || isProjectless(folder) ? "" : folderName(folder),
                files: wished.split("\n").length,
                tool: revealed(toolName(request.tool)),
                does: revealed(ownWish(request)),
              })}
        </span>
        {others > 0 && <span class="faint">{texts.more(others)}</span>}
      </h2>
      {request.element && (
        <p>
          {texts.calledInPage()} <q>{revealed(request.element)}</q>
        </p>
      )}
      {!saysNothing && (
        <pre class={wished.length > 240 || wished.split("\n").length > 3 ? "long" : undefined}>{wished}</pre>
      )}
      {problem && (
        <p class="problem" role="alert">
          {problem}
        </p>
      )}
      <div class="actions">
        <button type="button" class="button main" disabled={isAnswered} onClick={heard(() => answer("once"))}>
          {texts.allowOnce()}
        </button>
        {mode !== "always-ask" && request.grantKey !== request.id && (
          <button
            type="button"
            class="button quiet"
            disabled={isAnswered}
            onClick={heard(() => answer("session"))}
          >
            {texts.allowInSession()}
          </button>
        )}
        <button
          type="button"
          class="button quiet"
          disabled={isAnswered}
          onClick={heard(() => answer("reject"))}
        >
          {texts.deny()}
        </button>
        {offer?.decision === "deny" && offerMenu}
        <span class="grow" />
        {offer?.decision === "allow" && offerMenu}
      </div>
    </fieldset>
  );
}

/** The whole of it, never cut: the command, the changed files, or what the host says. */
function wishedFor({ title, description, resources }: PermissionProps["card"]["request"]): string {
  const words = description.split(/[\s,;"'`]+/);
  const isNamed = (resource: string) =>
    resource === description || words.some((word) => word.endsWith(resource));
  return [description || title, ...resources.filter((resource) => !isNamed(resource))].join("\n");
}

/** What a tool would do whose name says little: "consultar a agenda", "delegar a revisor". */
function ownWish({ tool, description }: PermissionRequest): string {
  const verbs = toolFamily(tool) === "todo" ? VERBS.todo : OWN_TOOLS.get(tool);
  const does = verbs?.to() ?? "";
  return tool === "subagent_run" ? `${does} ${str(asRecord(parseJson(description))?.agent) || "…"}` : does;
}

function ruleNotice(rule: RuleAnswer["rule"] | undefined): string | null {
  if (!rule) return null;
  if (!rule.written) return rule.reason === "exists" ? null : texts.ruleNotWritten();
  return rule.blessRequired ? texts.ruleNeedsApproval() : texts.ruleSaved();
}
