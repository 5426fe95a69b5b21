import { useEffect, useRef, useState } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { replaceText } from "../../ui/writing/insert-text.ts";
import type { Changes } from "./state.ts";
import { texts } from "./texts.ts";

/** The host accepts no more files in one commit. */
const MOST_FILES = 1000;
/** Without slow hooks a commit ends sooner than this, so it needs no button to stop it. */
const SLOW_AFTER_MS = 600;

/** The message field, with the buttons for commit and push. */
export function CommitForm({ session, changes }: { session: Session; changes: Changes }) {
  const { host } = useWorkbench();
  const field = useRef<HTMLTextAreaElement>(null);
  const { message, selection, ask } = changes;
  const scope = changes.scope.value;
  const { step, isBusy = false, done, problem } = changes.asked.value ?? {};
  const doing = isBusy ? step : undefined;
  // The commit may have been started in another window or session.
  const isCommitting = doing === "commit" || scope?.isCommitting === true;
  const stopping = useStopping(isCommitting || doing === "push");
  if (!scope) return null;
  const dir = session.folder.value;
  const { branch, head, snapshot, blockedReason } = scope;
  const chosen = selection.value;
  const selected = { dir, snapshot, selection: [...chosen] };

  const write = () =>
    void ask("write", async () => {
      const { message: written } = await host.request("app/git/generateMessage", selected);
      const element = field.current;
      // When the panel was closed meanwhile, there is no field whose change could be undone.
      const kept = element ? [] : [message.value];
      if (element) {
        element.readOnly = false;
        replaceText(element, written);
      }
      message.value = [...new Set([written, ...kept])].filter(Boolean).join("\n\n");
      return "";
    });
  const commit = (isByKeyboard: boolean) =>
    void ask("commit", async () => {
      changes.sent.value = message.value;
      const result = await host.request("app/git/commit", { ...selected, message: message.value });
      changes.sent.value = "";
      if (result.committed) message.value = "";
      await changes.read();
      // The commit button is disabled until there is a new message, so the keyboard moves to the message field.
      if (isByKeyboard && message.value === "") field.current?.focus();
      if (result.error) throw new Error(result.error);
      return texts.committed(result.sha?.slice(0, 7) ?? "");
    });
  const push = () =>
    void ask("push", async () => {
      const result = await host.request("app/git/push", { dir, branch, sha: head ?? "" });
      await changes.read();
      if (!result.ok) throw new Error(result.error);
      return texts.pushed(branch);
    });

  const isTooMuch = chosen.length > MOST_FILES;
  const isPossible =
    !isBusy && !isCommitting && chosen.length > 0 && !isTooMuch && blockedReason === undefined;
  const canCommit = isPossible && message.value.trim() !== "";
  const canPush = branch !== "" && head !== null && !scope.isPublished;
  const hasChanges = scope.changes.length > 0;
  // Keep a written message visible, also after the changes were undone.
  const hasMessage = hasChanges || message.value !== "";
  if (!hasMessage && !canPush && !done && !problem) return null;
  return (
    <div class="commit">
      {problem && <GitFailure message={problem} />}
      {done && (
        <p class="line" role="status">
          {done}
        </p>
      )}
      {blockedReason && hasChanges && <p class="line dim">{blockedReason}</p>}
      {isTooMuch && !blockedReason && <p class="line dim">{texts.tooMany()}</p>}
      {(hasMessage || canPush) && (
        <div class={hasMessage ? "message-box" : ""}>
          {hasMessage && (
            <textarea
              ref={field}
              rows={2}
              aria-label={texts.message()}
              placeholder={texts.messageHint()}
              value={message.value}
              readOnly={isBusy || isCommitting}
              onInput={(event) => {
                message.value = event.currentTarget.value;
              }}
              onKeyDown={(event) => {
                if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey) || !canCommit) return;
                event.preventDefault();
                commit(true);
              }}
            />
          )}
          <div class="tools">
            {stopping && isCommitting && <StopButton stopping={stopping} dir={dir} />}
            {hasChanges && !(stopping && isCommitting) && (
              <button type="button" class="button" disabled={!isPossible} onClick={write}>
                {doing === "write" ? texts.writing() : texts.writeMessage()}
              </button>
            )}
            {/* The push button never moves to where the commit button was: a second click would publish. */}
            {canPush && (
              <button type="button" class="button quiet" disabled={isBusy || isCommitting} onClick={push}>
                {doing === "push" ? texts.pushing() : texts.push()}
              </button>
            )}
            {/* Never where the push button comes back: a second click would push again. */}
            {stopping && !isCommitting && <StopButton stopping={stopping} dir={dir} />}
            {hasChanges && <span class="grow" />}
            {hasChanges && (
              <button
                type="button"
                class="button main"
                disabled={!canCommit}
                onClick={({ detail }) => commit(detail === 0)}
              >
                {isCommitting ? texts.committing() : texts.commit(chosen.length)}
              </button>
            )}
          </div>
        </div>
      )}
    </div>
  );
}

/** What git and its hooks have printed shows its end, as in a terminal: there they say why. */
export function GitFailure({ message }: { message: string }) {
  const [reason, ...printed] = message.split("\n");
  return (
    <div class="problem git-failure" role="alert">
      {reason}
      {printed.length > 0 && <div class="printed">{printed.join("\n")}</div>}
    </div>
  );
}

interface Stopping {
  isAsked: boolean;
  ask: (asked: Promise<unknown>) => void;
}

export function StopButton({ stopping, dir }: { stopping: Stopping; dir: string }) {
  const { host } = useWorkbench();
  return (
    <button
      type="button"
      class="button quiet"
      disabled={stopping.isAsked}
      onClick={() => stopping.ask(host.request("app/git/stop", { dir }))}
    >
      {stopping.isAsked ? texts.stopping() : texts.stop()}
    </button>
  );
}

/** Offers to stop a commit or push that takes long. */
export function useStopping(isRunning: boolean): Stopping | undefined {
  const [state, setState] = useState<"quick" | "slow" | "asked">("quick");
  useEffect(() => {
    if (!isRunning) return undefined;
    const timer = setTimeout(() => setState("slow"), SLOW_AFTER_MS);
    return () => {
      clearTimeout(timer);
      setState("quick");
    };
  }, [isRunning]);
  if (state === "quick") return undefined;
  return {
    isAsked: state === "asked",
    ask(asked) {
      setState("asked");
      asked.catch(() => setState("slow"));
    },
  };
}
