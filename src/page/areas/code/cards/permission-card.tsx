/*
 * Shows one permission request as a card and sends the person's answer to the host. PermissionCard
 * gets its words from browserWish, wishedFor and ownWish, and passes what comes from the request
 * through revealed before it is drawn. A button or a rule in the menu leads to answer, which locks
 * the card, sends the reply and hands a resulting rule to tellOfRule. The card doesn't close
 * itself: it stays until the session's list of cards no longer puts it first.
 */
import { useId, useState } from "preact/hooks";
import { toolFamily, toolName } from "../../../../shared/activity-texts/tool-texts.ts";
import type { PermissionRequest } from "../../../../shared/interactions/interaction-requests.ts";
import { isMcpToolName } from "../../../../shared/permissions/mcp-tool-names.ts";
import type { OfferedRuleResult, RuleScope } from "../../../../shared/permissions/rule-offer.ts";
import { shownPath } from "../../../../shared/permissions/shown-path.ts";
import { isProjectless } from "../../../../shared/sessions/projectless-folder.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { asRecord, parseJson, str } from "../../../../shared/text/json-values.ts";
import { answerPlace } from "../../../store/session/cards.ts";
import type { Card, Session } from "../../../store/session/session.ts";
import { tellBriefly } from "../../../store/window/brief-notice.ts";
import { useWorkbench, type Workbench } from "../../../store/workbench.ts";
import { revealed } from "../../../text/revealed.ts";
import { Icon } from "../../../ui/icons.tsx";
import { stepAlong } from "../../../ui/keyboard/button-row.ts";
import { Mark } from "../../../ui/mark.tsx";
import { MenuItem, Popup } from "../../../ui/surfaces/popup.tsx";
import { moreText } from "../../../words/amounts.ts";
import { folderName } from "../../../words/folders.ts";
import { OWN_TOOLS } from "../timeline/steps/own-tools.ts";
import { VERBS } from "../timeline/steps/verbs.ts";
import { useAnswerProblem } from "./answer-problem.ts";
import { browserWish } from "./browser-wish.ts";
import { useDeafStart } from "./deaf-start.ts";
import { EditWish, waitingEdits } from "./edit-wish.tsx";
import { texts, wishText } from "./texts.ts";

/**
 * The count in others is of further open cards; at 0 the heading doesn't mention them.
 */
interface PermissionProps {
  session: Session;
  card: Extract<Card, { kind: "permission" }>;
  others: number;
}

/**
 * A lasting rule is no answer of its own: it travels as a scope together with "once" or "reject".
 */
type Answer = "once" | "session" | "reject";

/** Requests that come from the host itself and have a title of its own. */
const TITLED_BY_HOST = ["plugin_hook", "workflow_resume", "browser_use"];

/** True for the host's own requests: the agent may ask for permission to use the same tools. */
const isAskedByHost = ({ tool, grantKey }: PermissionRequest) =>
  TITLED_BY_HOST.includes(tool) && !grantKey.startsWith("provider:");

/**
 * The button for the whole session is left out in "always-ask" mode, and also when the grant key
 * is the request's own id, since such a key stands for this one request.
 */
export function PermissionCard({ session, card: { request, offer }, others }: PermissionProps) {
  const workbench = useWorkbench();
  const { host, settings } = workbench;
  const id = useId();
  // Wraps the three answer buttons and the items of the rule menu. The time counts from this
  // card's first render, and Cards keys by request id, so the next card starts its own count.
  const heard = useDeafStart();
  // Stays true after a successful answer, so the buttons remain locked until the card goes away.
  // Only a failure sets it back.
  const [isAnswered, setAnswered] = useState(false);
  const [problem, setProblem] = useAnswerProblem(session);
  const family = toolFamily(request.tool);
  const folder = session.folder.value;
  // In this permission mode the host does not store an answer for the session.
  const mode =
    session.runsWith?.permissionMode ?? session.permissionMode.value ?? settings.current.value.permissionMode;

  // Allowing once calls permission/reply with reply "once". Choosing a scope for a deny rule calls
  // permission/reject with promote: { scope }, which needs no reply field. Without a scope,
  // promote is left out altogether.
  const answer = async (reply: Answer, scope?: RuleScope) => {
    // Locks the buttons before the first await, or a second click could send another answer while
    // this one is on its way.
    setAnswered(true);
    setProblem("");
    const place = answerPlace(session, request);
    const promote = scope ? { promote: { scope } } : {};
    try {
      const { rule } =
        reply === "reject"
          ? await host.request("permission/reject", { ...place, ...promote })
          : await host.request("permission/reply", { ...place, reply, ...promote });
      // Plain answers may bring no rule back, and then there is nothing to tell.
      if (rule) tellOfRule(workbench, rule);
    } catch (error) {
      // The card is still open, so the person sees the reason and can try again.
      setProblem(errorMessage(error));
      setAnswered(false);
    }
  };
  // Undefined for other tools, and for page actions that browserWish leaves to their arguments;
  // the heading then falls back to the request's title.
  const inPage = isAskedByHost(request) && request.tool === "browser_use" ? browserWish(request) : undefined;
  // Empty if the request names no subagent, which also leaves asks empty, so the heading starts
  // without a name and colon.
  const who = revealed(request.subagent?.name ?? "");
  const asks = who && `${who}: `;
  const { notes, ...wishes } = wishedFor(request);
  // Revealed once here, since the same text is compared, counted by lines for the heading and
  // displayed.
  const wished = revealed(wishes.wished);
  // Without arguments the agent's text only repeats the tool's name.
  const saysNothing = wished === "{}" || wished === `Allow tool ${request.tool}?`;
  // The menu shows "cmd git push" as "git push". Only the display is shortened: the answer carries
  // the scope, not this text.
  const pattern = revealed(offer?.pattern.replace(/^cmd /, "") ?? "");
  // Built once and placed by its decision: a deny rule stands directly beside the deny button, an
  // allow rule at the far side of the spacer.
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
          {/* The button may show only part of the pattern. */}
          <p>
            <code>{pattern}</code>
          </p>
          {offer.scopes.map((scope) => (
            <MenuItem
              key={scope}
              act={heard(() => {
                close();
                // The rule also settles the waiting request: an allow rule lets this call through
                // once, a deny rule rejects it.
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
          {inPage ? (
            <>
              {asks}
              {inPage.does}
              {inPage.what && (
                <>
                  {" "}
                  <q>{revealed(inPage.what)}</q>
                </>
              )}
              {request.site && ` ${texts.onSite(request.site)}`}?
            </>
          ) : request.lifetime === "view" || isAskedByHost(request) ? (
            asks + revealed(request.title)
          ) : (
            wishText(family, {
              who,
              folder: folder === "" || isProjectless(folder) ? "" : folderName(folder),
              files: wished.split("\n").length,
              tool: revealed(toolName(request.tool)),
              does: revealed(ownWish(request)),
            })
          )}
        </span>
        {others > 0 && <span class="faint">{moreText(others)}</span>}
      </h2>
      {inPage ? (
        <>
          {inPage.given && <Wished text={revealed(inPage.given)} />}
          <details>
            <summary>{texts.details()}</summary>
            <Wished text={wished} />
          </details>
        </>
      ) : (
        !saysNothing && <Wished text={wished} />
      )}
      {waitingEdits(session, request).map((args, index) => (
        <EditWish key={index} args={args} above={request.description} />
      ))}
      {notes.map((note) => (
        <p key={note}>{revealed(texts.note(note))}</p>
      ))}
      {request.startsPrograms && <p>{texts.startsPrograms()}</p>}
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
            {/* For a connector, the answer also counts for calls with other arguments. */}
            {isMcpToolName(request.tool) ? texts.allowToolInSession() : texts.allowInSession()}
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

/**
 * Four short lines count as long, and so does a single line of 241 characters; three short lines
 * don't.
 */
const Wished = ({ text }: { text: string }) => (
  <pre class={text.length > 240 || text.split("\n").length > 3 ? "long" : undefined}>{text}</pre>
);

/**
 * The complete text of what would happen: the command, the changed files, or the host's own description. What the host
 * notes about a command comes apart.
 */
function wishedFor({ title, description, notes = 0, resources }: PermissionRequest) {
  // The host's notes are the last lines of the description, so their number is enough to cut them
  // off.
  const lines = description.split("\n");
  const words = description.split(/[\s,;"'`]+/);
  // A resource that the text already names is not listed again. Whole lines are compared too,
  // since a path with spaces would be split into several words; a word matches by its end, so
  // "/work/src/a.ts" names "src/a.ts".
  const isNamed = (resource: string) =>
    lines.includes(resource) || words.some((word) => word.endsWith(resource));
  const others = resources.map(shownPath).filter((resource) => !isNamed(resource));
  // With two lines and notes = 1, end is 1: the first line is the wish, the second a note. With
  // notes = 0, the list of notes is empty.
  const end = lines.length - notes;
  // The title steps in if no text is left before the notes. Added resources each get a line,
  // because the card passes the number of lines to wishText as the number of files.
  return {
    wished: [lines.slice(0, end).join("\n") || title, ...others].join("\n"),
    notes: lines.slice(end),
  };
}

/** Describes the work of tools whose names say little: "consultar a agenda", "delegar a revisor". */
function ownWish({ tool, description }: PermissionRequest): string {
  const verbs = toolFamily(tool) === "todo" ? VERBS.todo : OWN_TOOLS.get(tool);
  const does = verbs?.to() ?? "";
  // With the arguments {"agent":"revisor"}, the agent's name follows the verb; an empty name
  // becomes "…".
  return tool === "subagent_run" ? `${does} ${str(asRecord(parseJson(description))?.agent) || "…"}` : does;
}

/**
 * A rule in force gets a brief notice, while one that still needs approval, or wasn't written,
 * sets the workbench's notice. A rule that exists already is passed over in silence, since nothing
 * has changed.
 */
function tellOfRule(workbench: Workbench, rule: OfferedRuleResult): void {
  const { notice } = workbench;
  if (rule.written && !rule.blessRequired) tellBriefly(workbench, texts.ruleSaved());
  else if (rule.written) notice.value = texts.ruleNeedsApproval();
  else if (rule.reason !== "exists") notice.value = texts.ruleNotWritten();
}
