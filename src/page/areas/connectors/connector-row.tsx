/*
 * Shows one connector as a row with its state, the action that helps in that state, and details
 * that can be opened. `needOf` reduces the server's record to a single `Need`, from which the
 * mark, the text of `stateText` and the button of `remedy` all follow, so the three agree. Actions
 * go to the host or the list through `run`, which supplies the busy state and the message of a
 * failure. The row doesn't change the record itself; it draws what it is given in `server`.
 */
import { useId, useState } from "preact/hooks";
import type { McpServerInfo, McpToolInfo } from "../../../shared/connectors/connector-records.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { secondClock } from "../../ui/clock.ts";
import { copyAddressName, useCopy } from "../../ui/copy.ts";
import { Toggle } from "../../ui/forms/field.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { Icon } from "../../ui/icons.tsx";
import type { MarkState } from "../../ui/mark.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { elapsedText } from "../../words/times.ts";
import { type BrowserVisit, connectorList, missingValues, type Need, needOf } from "./state.ts";
import { texts } from "./texts.ts";

const FIRST_TOOLS = 4;

/**
 * Typed by `Need`, so a new need without a mark doesn't compile. "off" and "nothing" share a mark
 * and are told apart by the row's `isOff`.
 */
const MARKS: Record<Need, MarkState> = {
  off: "idle",
  browser: "runs",
  values: "waits",
  account: "waits",
  attention: "failed",
  nothing: "idle",
};

interface RowProps {
  server: McpServerInfo;
  configure: () => void;
}

export function ConnectorRow({ server, configure }: RowProps) {
  const { host, go } = useWorkbench();
  const list = connectorList(host);
  const { run, problem, isBusy } = useAction();
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const { name, displayName, enabled, origin } = server;
  const need = needOf(server);
  const [isCopied, copy] = useCopy();
  // Looked up only during a sign-in in the browser. It may still be missing, so the code below
  // treats an unknown visit like one whose page did open.
  const visit = need === "browser" ? list.visits.value.get(name) : undefined;
  // Buttons made here are disabled together while one of the row's actions runs, and show their
  // failure under the row.
  const action = (label: string, act: () => Promise<unknown>) => (
    <button type="button" class="button quiet" disabled={isBusy} onClick={() => run(act)}>
      {label}
    </button>
  );
  const open = (label: string) => (
    <button type="button" class="button quiet" onClick={configure}>
      {label}
    </button>
  );

  /** The action that helps in the connector's present state. */
  const remedy = () => {
    switch (need) {
      // "Cancel" is not disabled while the row is busy, unlike the button beside it, since the
      // sign-in to be ended may be what the row is busy with. If the browser could not be opened,
      // the second button copies the address instead of opening it again.
      case "browser":
        // The buttons are in this order so that a second click on "Connect" does not cancel.
        return (
          <>
            <button
              type="button"
              class="button"
              onClick={() => run(() => host.request("mcp/cancelLogin", { name }))}
            >
              {texts.cancel()}
            </button>
            {visit?.opened === false
              ? action(copyAddressName(isCopied), () => copy(visit.url))
              : action(texts.reopen(), () => list.signIn(name, true))}
          </>
        );
      case "account":
        return action(texts.connect(), () => list.signIn(name));
      case "attention":
        // A failed sign-in can be tried again. A service from the catalogue that has variables
        // also gets the way to its settings, where a value can be filled in.
        if (server.auth === "oauth") {
          const takesToken = origin.kind === "catalog" && list.variablesOf(origin.catalogId).length > 0;
          return (
            <>
              {takesToken && open(texts.configure())}
              {action(texts.tryAgain(), () => list.signIn(name))}
            </>
          );
        }
        // A plugin's connector has no settings to open here, so it gets no remedy; the row shows
        // the way to the plugins instead of the switch.
        return origin.kind === "plugin" ? null : open(texts.configure());
      case "values":
        return origin.kind === "plugin" ? null : open(texts.fillIn());
      default:
        return null;
    }
  };
  // The second list item also appears without a click, when an action failed or the browser was
  // not opened. Otherwise the message, or the address to copy, would stay hidden in a closed row.
  return (
    <>
      <TaskRow
        id={id}
        name={displayName}
        mark={MARKS[need]}
        state={stateText(server, need, visit)}
        isOff={need === "off"}
      >
        {remedy()}
        {origin.kind === "plugin" ? (
          <button type="button" class="button" onClick={() => go.toTab("settings", "plugins")}>
            {texts.seePlugin()}
          </button>
        ) : (
          <Toggle
            labelledBy={id}
            isOn={enabled}
            turn={(isOn) => void run(() => host.request("mcp/setEnabled", { name, enabled: isOn }))}
          />
        )}
        <button
          type="button"
          class="button only-icon opens"
          aria-expanded={isOpen}
          aria-label={texts.moreAbout(displayName)}
          title={texts.moreAbout(displayName)}
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name="right" />
        </button>
      </TaskRow>
      {(isOpen || problem !== "" || visit?.opened === false) && (
        <li class="sunken">
          {visit?.opened === false && <code class="whole-address">{visit.url}</code>}
          <Failure message={problem} />
          {isOpen && <Details server={server} configure={configure} />}
        </li>
      )}
    </>
  );
}

/**
 * Puts the need into words. The switch has no default, so with strict checks a new `Need` without
 * a text fails to compile.
 */
function stateText(server: McpServerInfo, need: Need, visit: BrowserVisit | undefined): string {
  const { authError = "", authState, transport, target, tools = [] } = server;
  switch (need) {
    case "off":
      return texts.off();
    case "browser":
      if (visit?.opened === false) return texts.browserClosed();
      // Without a known visit the text gets undefined in place of a duration. Otherwise it is the
      // clock minus the start: at 112, a visit since 100 has lasted 12.
      return texts.waitsForBrowser(visit && elapsedText(secondClock.value - visit.since));
    case "values":
      return texts.needsValues(missingValues(server).join(", "));
    case "account":
      return texts.needsAccount();
    case "attention":
      return authError;
    case "nothing": {
      // A program has no host to name, so it is only called a program. Being signed in takes the
      // place of both, and the number of tools goes in front if there are any: three tools give
      // their count, a dot and then the place.
      const place = transport === "stdio" ? texts.isProgram() : hostOf(target);
      const where = authState === "connected" ? texts.isSignedIn() : place;
      return tools.length > 0 ? `${texts.tools(tools.length)} · ${where}` : where;
    }
  }
}

/**
 * Gives the host with its port, if the address names one. A text that is not an address is
 * returned as it is, since `new URL` would throw while the row is being drawn.
 */
export const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).host : address);

/**
 * Has its own `run`, apart from the row's, so a failed test is reported next to its button and
 * doesn't disable the buttons of the row.
 */
function Details({ server, configure }: RowProps) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const [answer, setAnswer] = useState("");
  const [isAsking, setAsking] = useState(false);
  const { name, displayName, transport, target, auth, authState, origin, tools, enabled } = server;
  // A plugin's connector may be off because its program, or the address that would get a key, is not allowed yet.
  const canTest = enabled || origin.kind !== "plugin";
  // Asks the host to try the connector and tells how many tools it listed.
  const test = () =>
    run(async () => {
      // Clears the last answer first, or an old success would stand beside the message of a new
      // failure.
      setAnswer("");
      const { ok, tools: listed, error } = await host.request("mcp/test", { name });
      // The host reports a failed test as an ordinary answer. Throwing turns it into a failure for
      // `run`, so it is shown like one of the request itself.
      if (!ok) throw new Error(error);
      setAnswer(texts.answered(texts.tools(listed.length)));
    });
  const small = (label: string, act: () => Promise<unknown>) => (
    <button type="button" class="button" disabled={isBusy} onClick={() => run(act)}>
      {label}
    </button>
  );
  // The list of tools is left out while `tools` is absent, but an empty list still gets its
  // heading. Moving secrets, configuring and deleting are not offered for a plugin's connector.
  // Deleting goes through a question first; the button itself only opens that.
  return (
    <>
      <dl class="connector">
        <dt>{transport === "stdio" ? texts.command() : texts.address()}</dt>
        <dd>
          <code>{target}</code>
        </dd>
        {auth === "oauth" && authState === "connected" && (
          <>
            <dt>{texts.account()}</dt>
            <dd>
              {texts.connected()}
              {small(texts.disconnect(), () => host.request("mcp/logout", { name }))}
            </dd>
          </>
        )}
        {server.hasLiteralSecrets && origin.kind !== "plugin" && (
          <>
            <dt>{texts.secret()}</dt>
            <dd>
              {texts.secretInFile()}
              {small(texts.keepApart(), () => host.request("mcp/moveSecrets", { name }))}
            </dd>
          </>
        )}
        {tools && (
          <>
            <dt>{texts.toolList()}</dt>
            <dd>
              <ToolList tools={tools} />
            </dd>
          </>
        )}
      </dl>
      <Failure message={problem} />
      <div class="actions">
        {canTest && (
          <button type="button" class="button quiet" disabled={isBusy} onClick={test}>
            {texts.test()}
          </button>
        )}
        {origin.kind !== "plugin" && (
          <button type="button" class="button quiet" onClick={configure}>
            {texts.configure()}
          </button>
        )}
        <span class="faint" role="status">
          {answer}
        </span>
        <span class="grow" />
        {origin.kind !== "plugin" && (
          <button type="button" class="button" onClick={() => setAsking(true)}>
            {texts.delete()}
          </button>
        )}
      </div>
      {isAsking && (
        <Question
          title={texts.deleteTitle(displayName)}
          yes={texts.deleteNow()}
          act={() => void run(() => host.request("mcp/delete", { name }))}
          close={() => setAsking(false)}
        >
          <p>{texts.deleteDetail()}</p>
        </Question>
      )}
    </>
  );
}

function ToolList({ tools }: { tools: readonly McpToolInfo[] }) {
  // Lasts as long as the details are open: closing the row unmounts them, so the short list is
  // back next time.
  const [areAllShown, showAll] = useState(false);
  // Of ten tools the first four are shown and the button offers the other six. With four or fewer,
  // both lists are equally long and there is no button.
  const shown = areAllShown ? tools : tools.slice(0, FIRST_TOOLS);
  return (
    <>
      <ul>
        {shown.map(({ name, description }) => (
          <li key={name}>
            <code>{name}</code>
            <span class="dim">{description}</span>
          </li>
        ))}
      </ul>
      {shown.length < tools.length && (
        <button type="button" class="button" onClick={() => showAll(true)}>
          {texts.moreTools(tools.length - shown.length)}
        </button>
      )}
    </>
  );
}
