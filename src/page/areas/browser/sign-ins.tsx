import { useEffect, useState } from "preact/hooks";
import type { CookieImportResult, ForeignProfiles } from "../../../shared/browser/browser-state.ts";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { texts } from "./texts.ts";

/** Imports the sign-ins of another browser, after asking the person. */
export function SignIns({ api, close }: { api: BrowserApi; close: () => void }) {
  const [found, setFound] = useState<ForeignProfiles | null>(null);
  const [chosen, choose] = useState("");
  const [result, setResult] = useState<CookieImportResult | null>(null);
  const { isBusy, problem, run } = useAction();
  useEffect(() => {
    void run(async () => {
      const answer = await api.importProfiles();
      setFound(answer);
      choose(answer.profiles[0]?.id ?? "");
    });
  }, [api]);
  const failure = found?.failure
    ? texts.profilesFailure(found.failure)
    : result?.ok === false
      ? texts.importFailure(result.failure)
      : problem;
  const isDone = result?.ok === true;
  return (
    <>
      <form
        class="empty"
        onSubmit={(event) => {
          event.preventDefault();
          void run(async () => setResult(await api.importCookies(chosen)));
        }}
      >
        <b>{texts.signIns()}</b>
        {isDone ? <p role="status">{texts.brought(result.imported)}</p> : <p>{texts.signInsDetail()}</p>}
        {!isDone && (
          <div class="profiles" role="radiogroup" aria-label={texts.signIns()}>
            {found?.profiles.map(({ id, name, account }) => (
              <label key={id} data-chosen={id === chosen}>
                <input type="radio" name="profile" checked={id === chosen} onChange={() => choose(id)} />
                <span>
                  {name}
                  <small>{account || texts.noAccount()}</small>
                </span>
              </label>
            ))}
          </div>
        )}
        <div class="actions">
          {!isDone && found && !found.failure && (
            <button type="submit" class="button main" disabled={isBusy}>
              {texts.bring()}
            </button>
          )}
          <button type="button" class="button quiet" onClick={close}>
            {isDone || found?.failure ? texts.done() : texts.cancel()}
          </button>
        </div>
      </form>
      <Failure message={failure} />
    </>
  );
}
