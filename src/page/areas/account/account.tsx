import type { RefObject } from "preact";
import { useRef, useState } from "preact/hooks";
import type { ConnectionTest } from "../../../shared/protocol/requests.ts";
import { hasModel, isSignedIn } from "../../store/account/settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { copyAddressName, useCopy } from "../../ui/copy.ts";
import { Field } from "../../ui/forms/field.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { texts } from "./texts.ts";
import "./account.css";

interface ServerProps {
  /** The server's address as it stands in its field, saved or not: what the person does here is meant for that one. */
  server: RefObject<string>;
}

export default function Account() {
  const { account, settings } = useWorkbench();
  const { baseUrl, hasApiKey, hasSession } = settings.current.value;
  const server = useRef(baseUrl);
  return (
    <div class="account">
      <h2>{texts.account()}</h2>
      <Access server={server} />
      <ApiKey server={server} />
      <h2>{texts.server()}</h2>
      <Server server={server} />
      {/* The result only applies to this server and this kind of access. */}
      <Connection
        key={`${baseUrl} ${hasApiKey} ${hasSession} ${account.signIn.value.revision}`}
        server={server}
      />
    </div>
  );
}

function Access({ server }: ServerProps) {
  const { account, host, settings } = useWorkbench();
  const { run, problem } = useAction();
  const [isAsking, setAsking] = useState(false);
  const [isCopied, copy] = useCopy();
  const { baseUrl, hasSession, hasApiKey, sessionUser } = settings.current.value;
  const { signingIn, userCode, verificationUrl, error } = account.signIn.value;
  if (signingIn) {
    return (
      <section class="sign-in-code">
        {userCode === "" ? (
          <p>{texts.preparing()}</p>
        ) : (
          <>
            <p>{texts.confirmCode()}</p>
            <output>{userCode}</output>
            <p class="faint">{verificationUrl}</p>
          </>
        )}
        <div class="actions">
          {userCode !== "" && (
            <button
              type="button"
              class="button quiet"
              onClick={() => run(() => host.request("app/auth/reopen"))}
            >
              {texts.openAgain()}
            </button>
          )}
          {userCode !== "" && (problem || error) && (
            <button type="button" class="button quiet" onClick={() => copy(verificationUrl)}>
              {copyAddressName(isCopied)}
            </button>
          )}
          <button type="button" class="button" onClick={() => run(() => host.request("app/auth/cancel"))}>
            {texts.cancel()}
          </button>
        </div>
        <Failure message={problem || error} />
      </section>
    );
  }
  const place = [sessionUser?.organization?.name, sessionUser?.team?.name].filter(Boolean).join(" · ");
  const practises = host.bootstrap.practice === "gateway" && !hasSession;
  const withKey = practises ? texts.withPracticeKey() : texts.withApiKey();
  const who = sessionUser ? sessionUser.name || sessionUser.email : withKey;
  const isIn = isSignedIn(settings.current.value);
  const signIn = async () => {
    const address = server.current?.trim() ?? baseUrl;
    if (address !== baseUrl) await settings.save({ baseUrl: address });
    await host.request("app/auth/signIn");
  };
  const signOut = () => run(() => host.request("app/auth/signOut"));
  return (
    <>
      <div class="field">
        <span>{isIn ? who : texts.signedOut()}</span>
        <span class="actions">
          {!hasSession && (
            <button
              type="button"
              class={`button ${hasApiKey ? "quiet" : "main"}`}
              onClick={() => run(signIn)}
            >
              {texts.signIn()}
            </button>
          )}
          {isIn && !practises && (
            <button type="button" class="button quiet" onClick={hasSession ? signOut : () => setAsking(true)}>
              {hasSession ? texts.signOut() : texts.dropKey()}
            </button>
          )}
        </span>
        <small>
          {isIn
            ? [sessionUser?.email, place].filter(Boolean).join(" · ")
            : !hasModel(settings.current.value) && texts.signedOutHelp()}
        </small>
      </div>
      <Failure message={problem || (hasSession ? null : error)} />
      {isAsking && (
        <Question
          title={texts.dropKeyTitle()}
          close={() => setAsking(false)}
          yes={texts.dropKey()}
          act={() => void signOut()}
        >
          <p>{texts.dropKeyDetail()}</p>
        </Question>
      )}
    </>
  );
}

function ApiKey({ server }: ServerProps) {
  const { account } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const [key, setKey] = useState("");
  return (
    <form
      {...savedWith(async () => {
        if (await run(() => account.useApiKey(key, server.current ?? ""))) setKey("");
      }, isBusy)}
    >
      <Field label={texts.apiKey()} help={texts.apiKeyHelp()}>
        {(id) => (
          <span class="actions">
            <input
              class="text-field"
              type="password"
              autocomplete="off"
              aria-labelledby={id}
              value={key}
              onInput={(event) => setKey(event.currentTarget.value)}
            />
            <button type="submit" class="button quiet" disabled={isBusy || key.trim() === ""}>
              {texts.useKey()}
            </button>
          </span>
        )}
      </Field>
      <Failure message={problem} />
    </form>
  );
}

function Server({ server }: ServerProps) {
  const { settings } = useWorkbench();
  const { baseUrl, verificationUrlOverride, defaultVerificationUrl } = settings.current.value;
  return (
    <>
      <AddressField
        key={`server ${baseUrl}`}
        label={texts.address()}
        help={texts.addressHelp()}
        value={baseUrl}
        written={server}
        save={(address) => settings.save({ baseUrl: address })}
      />
      <AddressField
        key={`verification ${verificationUrlOverride}`}
        label={texts.verification()}
        help={texts.verificationHelp()}
        value={verificationUrlOverride}
        placeholder={defaultVerificationUrl}
        save={(address) => settings.save({ verificationUrlOverride: address })}
      />
    </>
  );
}

interface AddressProps {
  label: string;
  help: string;
  value: string;
  placeholder?: string;
  /** Holds the field's content. */
  written?: RefObject<string>;
  save: (address: string) => Promise<void>;
}

function AddressField({ label, help, value, placeholder, written, save }: AddressProps) {
  const { run, problem, isBusy } = useAction();
  const [address, setAddress] = useState(value);
  if (written) written.current = address;
  const submit = async () => {
    // An address that means the present one changes nothing but the field.
    if (await run(() => save(address.trim()))) setAddress(value);
  };
  return (
    <form {...savedWith(submit, isBusy)}>
      <Field label={label} help={help}>
        {(id) => (
          <span class="actions">
            <input
              class="text-field"
              inputmode="url"
              spellcheck={false}
              aria-labelledby={id}
              placeholder={placeholder}
              value={address}
              onInput={(event) => setAddress(event.currentTarget.value)}
            />
            <button type="submit" class="button quiet" disabled={isBusy || address.trim() === value}>
              {texts.save()}
            </button>
          </span>
        )}
      </Field>
      <Failure message={problem} />
    </form>
  );
}

function Connection({ server }: ServerProps) {
  const { host, models } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const [result, setResult] = useState<ConnectionTest>();
  const test = () =>
    run(async () => {
      setResult(undefined);
      setResult(await host.request("app/connection/test", { baseUrl: server.current ?? "" }));
      // The host has just read them anew.
      await models.read(false);
    });
  return (
    <>
      <div class="field">
        <span role="status">
          {isBusy ? texts.testing() : result?.ok ? texts.works(result.models.length) : texts.connection()}
        </span>
        <button type="button" class="button quiet" disabled={isBusy} onClick={test}>
          {texts.test()}
        </button>
      </div>
      <Failure message={problem || (result && !result.ok ? result.error : null)} />
    </>
  );
}
