import { useRef, useState } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import type { Changes } from "./state.ts";
import { texts } from "./texts.ts";

/** The host takes no more in one commit. */
const MOST_FILES = 1000;

/** Message, commit and push. */
export function CommitForm({ session, changes }: { session: Session; changes: Changes }) {
  const { host } = useWorkbench();
  const { isBusy, problem, run } = useAction();
  const [doing, setDoing] = useState<"write" | "commit" | "push">();
  const [done, setDone] = useState("");
  const field = useRef<HTMLTextAreaElement>(null);
  const { message, selection } = changes;
  const scope = changes.scope.value;
  if (!scope) return null;
  const dir = session.folder.value;
  const { branch, head, snapshot, blockedReason } = scope;
  const chosen = selection.value;
  const selected = { dir, snapshot, selection: [...chosen] };

  const act = (what: typeof doing, work: () => Promise<unknown>) => {
    setDoing(what);
    setDone("");
    void run(work).then(() => setDoing(undefined));
  };
  const write = () =>
    act("write", async () => {
      message.value = (await host.request("app/git/generateMessage", selected)).message;
    });
  const commit = (isByKeyboard: boolean) =>
    act("commit", async () => {
      const result = await host.request("app/git/commit", { ...selected, message: message.value });
      if (result.committed) {
        message.value = "";
        setDone(texts.committed(result.sha?.slice(0, 7) ?? ""));
      }
      await changes.read();
      // The button has nothing to do until there is another message.
      if (isByKeyboard && message.value === "") field.current?.focus();
      if (result.error) throw new Error(result.error);
    });
  const push = () =>
    act("push", async () => {
      const result = await host.request("app/git/push", { dir, branch, sha: head ?? "" });
      await changes.read();
      if (!result.ok) throw new Error(result.error);
      setDone(texts.pushed(branch));
    });

  const isTooMuch = chosen.length > MOST_FILES;
  const isPossible = !isBusy && chosen.length > 0 && !isTooMuch && blockedReason === undefined;
  const canCommit = isPossible && message.value.trim() !== "";
  const canPush = branch !== "" && head !== null && !scope.isPublished;
  const hasChanges = scope.changes.length > 0;
  if (!hasChanges && !canPush && !done && !problem) return null;
  return (
    <div class="commit">
      <Failure message={problem} />
      {done && (
        <p class="line" role="status">
          {done}
        </p>
      )}
      {blockedReason && hasChanges && <p class="line dim">{blockedReason}</p>}
      {isTooMuch && !blockedReason && <p class="line dim">{texts.tooMany()}</p>}
      {(hasChanges || canPush) && (
        <div class="message-box">
          {hasChanges && (
            <textarea
              ref={field}
              rows={2}
              aria-label={texts.message()}
              placeholder={texts.messageHint()}
              value={message.value}
              readOnly={isBusy}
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
            {hasChanges && (
              <button type="button" class="button" disabled={!isPossible} onClick={write}>
                {doing === "write" ? texts.writing() : texts.writeMessage()}
              </button>
            )}
            {/* A push never comes where the commit was, however short that gets: a second click would publish. */}
            {canPush && (
              <button type="button" class="button quiet" disabled={isBusy} onClick={push}>
                {doing === "push" ? texts.pushing() : texts.push()}
              </button>
            )}
            {hasChanges && <span class="grow" />}
            {hasChanges && (
              <button
                type="button"
                class="button main"
                disabled={!canCommit}
                onClick={({ detail }) => commit(detail === 0)}
              >
                {doing === "commit" ? texts.committing() : texts.commit(chosen.length)}
              </button>
            )}
          </div>
        </div>
      )}
    </div>
  );
}
