import { useEffect, useState } from "preact/hooks";
import type { PublicHarnessProvider } from "../../../shared/models/harness-provider.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { Icon } from "../../ui/icons.tsx";
import { ProviderForm } from "./provider-form.tsx";
import { texts } from "./texts.ts";
import "./models.css";

/** Where the person gives the agent models of their own. */
export default function Models() {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const [providers, setProviders] = useState<readonly PublicHarnessProvider[]>();
  /** The provider whose form is open; "" for a new one. */
  const [edited, setEdited] = useState<string>();
  const read = () => run(async () => setProviders((await host.request("harness/providers/list")).providers));
  useEffect(() => void read(), []);

  if (problem) {
    return (
      <>
        <Failure message={problem} />
        <div class="actions">
          <button type="button" class="button quiet" onClick={read}>
            {texts.tryAgain()}
          </button>
        </div>
      </>
    );
  }
  if (!providers) return null;
  const form = (provider?: PublicHarnessProvider) => (
    <ProviderForm
      provider={provider}
      saved={(all) => {
        setProviders(all);
        setEdited(undefined);
      }}
      cancel={() => setEdited(undefined)}
    />
  );
  return (
    <div class="providers">
      <p class="dim">{texts.intro()}</p>
      {providers.map((provider) =>
        provider.id === edited ? (
          <div key={provider.id}>{form(provider)}</div>
        ) : (
          <Provider
            key={provider.id}
            provider={provider}
            edit={() => setEdited(provider.id)}
            deleted={setProviders}
          />
        ),
      )}
      {edited === "" && form()}
      {edited === undefined && (
        <div class="actions">
          <button type="button" class="button quiet" onClick={() => setEdited("")}>
            <Icon name="plus" />
            {texts.add()}
          </button>
        </div>
      )}
    </div>
  );
}

interface ProviderProps {
  provider: PublicHarnessProvider;
  edit: () => void;
  deleted: (others: readonly PublicHarnessProvider[]) => void;
}

function Provider({ provider, edit, deleted }: ProviderProps) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const [isAsking, setAsking] = useState(false);
  const { id, name, baseUrl, models } = provider;
  const remove = () => {
    setAsking(false);
    void run(async () =>
      deleted((await host.request("harness/providers/delete", { providerId: id })).providers),
    );
  };
  return (
    <>
      <div class="field">
        <span>{name}</span>
        <span class="actions">
          <button type="button" class="button quiet" onClick={edit}>
            {texts.edit()}
          </button>
          <button type="button" class="button quiet" disabled={isBusy} onClick={() => setAsking(true)}>
            {texts.delete()}
          </button>
        </span>
        <small>
          {models.map((model) => model.name).join(", ")} · {baseUrl}
        </small>
      </div>
      <Failure message={problem} />
      {isAsking && (
        <Dialog title={texts.deleteTitle(name)} close={() => setAsking(false)}>
          <p>{texts.deleteDetail()}</p>
          <div class="actions">
            <button type="button" class="button quiet" onClick={() => setAsking(false)}>
              {texts.cancel()}
            </button>
            <button type="button" class="button main" onClick={remove}>
              {texts.deleteNow()}
            </button>
          </div>
        </Dialog>
      )}
    </>
  );
}
