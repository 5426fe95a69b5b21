/*
 * Lets a person switch the cloud on and, while it is on, see the environments and the GitHub
 * connection. The environments and the connection are signals of the account that
 * `cloudAccount(host)` gives; `account.read` is run when the cloud is offered, and the components
 * draw what the signals hold. Opening an environment, or starting a new one, replaces the whole
 * page with the form until that closes. Failures of reading and of the switch appear below the
 * switch, while those of a renewed GitHub reading appear beside the connection.
 */
import { useEffect, useState } from "preact/hooks";
import type { CloudEnvironment } from "../../../shared/cloud/cloud-environments.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { Field, Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { dayTimeText } from "../../words/times.ts";
import { EnvironmentForm } from "./environment-form.tsx";
import { ConnectButton } from "./repository-choice.tsx";
import { cloudAccount, granted } from "./state.ts";
import { texts } from "./texts.ts";
import "./cloud.css";

/**
 * The settings for the cloud: whether it is offered, the environments for its sessions, and the connected GitHub
 * account.
 */
export default function CloudSettings() {
  const { host, settings } = useWorkbench();
  const account = cloudAccount(host);
  const { run, problem, isBusy } = useAction();
  /** Null for a new environment, undefined when none is edited. */
  const [edited, setEdited] = useState<CloudEnvironment | null>();
  // The toggle shows this setting and not the click, so it stays off when the check is refused and
  // nothing is saved.
  const isOffered = settings.current.value.cloudSessionsEnabled;
  // `isOffered` is a dependency so that switching the cloud on reads the account at once, without
  // leaving the page.
  useEffect(() => {
    if (isOffered) void run(account.read);
  }, [account, isOffered]);

  // Compared with undefined, not tested for truth: null has to open an empty form. The return
  // comes after the hooks, so that they run in the same order with and without the form.
  if (edited !== undefined) {
    return <EnvironmentForm environment={edited} close={() => setEdited(undefined)} />;
  }
  // `granted` throws on a refusal, so the save is not reached and `run` gives the message to
  // `problem`. Switching off needs no check.
  const offer = (cloudSessionsEnabled: boolean) =>
    run(async () => {
      // Check the access first: without it, sessions would only fail later.
      if (cloudSessionsEnabled) granted(await host.request("app/sandbox/check"));
      await settings.save({ cloudSessionsEnabled });
    });
  const { environments } = account.environments.value;
  return (
    <div class="cloud-settings">
      <PageTop title={texts.cloud()}>
        {isOffered && (
          <button type="button" class="button main" onClick={() => setEdited(null)}>
            <Icon name="plus" />
            {texts.newEnvironment()}
          </button>
        )}
      </PageTop>
      <Field label={texts.offer()} help={texts.offerHelp()}>
        {(id) => <Toggle labelledBy={id} isOn={isOffered} turn={(isOn) => void offer(isOn)} />}
      </Field>
      <Failure message={problem} />
      {isOffered && (
        <>
          <h2>{texts.environments()}</h2>
          <p class="dim lead">{texts.lead()}</p>
          {environments.length === 0 && !isBusy && <p class="dim">{texts.noEnvironments()}</p>}
          <ul>
            {environments.map((environment) => (
              <Environment
                key={environment.environmentId}
                environment={environment}
                open={() => setEdited(environment)}
              />
            ))}
          </ul>
          <h2>GitHub</h2>
          <Connection />
        </>
      )}
    </div>
  );
}

function Environment({ environment, open }: { environment: CloudEnvironment; open: () => void }) {
  const { host } = useWorkbench();
  const { name, repositories, networkAccess } = environment;
  // The environment holds only ids; the names come from the account.
  const names = repositories.map(({ repositoryId }) => cloudAccount(host).nameOf(repositoryId));
  // Without repositories the joined names are empty and are filtered out, so the row doesn't begin
  // with a separator. Repositories a and b with a level called "None" give "a, b · none"; without
  // them it is just "none".
  const state = [names.join(", "), texts.network[networkAccess]().toLocaleLowerCase()].filter(Boolean);
  return (
    <TaskRow name={name} state={state.join(" · ")}>
      <IconButton icon="right" name={texts.openNamed(name)} press={open} />
    </TaskRow>
  );
}

/**
 * Tells two empty states apart: while the connection is undefined nothing is drawn, but null is
 * drawn as not connected, with the button to connect.
 */
function Connection() {
  const { host } = useWorkbench();
  const { connection, refresh } = cloudAccount(host);
  const { run, problem, isBusy } = useAction();
  const known = connection.value;
  if (known === undefined) return null;
  // NaN stands for both a missing and an unreadable time, so one test below leaves the time out.
  const readAt = known?.syncedAt ? Date.parse(known.syncedAt) : Number.NaN;
  // Stays null without a connection, which selects the text for that case below. A missing time
  // leaves `false` in the list, filtered out before joining. An invalid token hides these facts
  // altogether.
  const facts = known && [
    texts.granted(known.repositories.length),
    !Number.isNaN(readAt) && texts.readAt(dayTimeText(readAt, minuteClock.value)),
  ];
  return (
    <>
      <div class="field">
        <span>{known ? texts.connectedAs(known.githubLogin) : texts.notConnected()}</span>
        <span class="actions">
          {known && (
            <button type="button" class="button" disabled={isBusy} onClick={() => void run(refresh)}>
              {texts.readAgain()}
            </button>
          )}
          <ConnectButton label={known ? texts.chooseRepositories : texts.connectGitHub} />
        </span>
        <small>
          {known?.tokenInvalidAt
            ? texts.connectionInvalid()
            : facts
              ? facts.filter(Boolean).join(", ")
              : texts.noConnection()}
        </small>
      </div>
      <Failure message={problem} />
    </>
  );
}
