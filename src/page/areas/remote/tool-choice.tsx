/*
 * Draws the checkboxes for the tools and the account or key that go to a host. The candidates are
 * flattened into one list with a key for each, then split into access and other tools. A click
 * goes through turn, which computes the new list of taken keys and hands it to change; the
 * component keeps no state of its own and reads everything back from the draft.
 */
import { useWorkbench } from "../../store/workbench.ts";
import { hostConnection, isAccess, type ToolKind, toolKey } from "./state.ts";
import { texts } from "./texts.ts";

/** Selects what the agent on the host gets from this computer. Secrets are only sent if a box for them is checked. */
export function ToolChoice() {
  const { draft, candidates, change } = hostConnection(useWorkbench().host);
  const offered = candidates.value;
  // Without candidates the whole fieldset is left out, not shown empty.
  if (!offered) return null;
  const { taken, withSecrets } = draft.value;
  const kinds: [ToolKind, string][] = [
    ["mcpServers", texts.connector()],
    ["plugins", texts.plugin()],
    ["skills", texts.skill()],
    ["providers", texts.provider()],
  ];
  // The key joins kind and id, so equal ids of two kinds stay apart. Candidates of a kind without
  // hasCredentials count as having no secrets.
  const tools = kinds.flatMap(([kind, kindName]) =>
    offered[kind].map((candidate) => ({
      key: toolKey(kind, candidate.id),
      label: candidate.label,
      kindName,
      hasSecrets: "hasCredentials" in candidate && candidate.hasCredentials === true,
    })),
  );
  const access = tools.filter(({ key }) => isAccess(key));
  const others = tools.filter(({ key }) => !isAccess(key));
  // Builds a new list instead of changing the old one. Dropping the key first prevents duplicates.
  // If an account is taken and the key gets checked, the account is dropped and the key appended;
  // unchecking leaves the others alone.
  const turn = (key: string, isOn: boolean) => {
    // Only one of account and key can be selected.
    const kept = taken.filter((other) => other !== key && !(isOn && isAccess(key) && isAccess(other)));
    change({ taken: isOn ? [...kept, key] : kept });
  };
  const box = (key: string, label: string, kindName?: string) => (
    <label class="check" key={key}>
      <input
        type="checkbox"
        checked={taken.includes(key)}
        onChange={(event) => turn(key, event.currentTarget.checked)}
      />
      <span>
        {label} {kindName && <span class="faint">{kindName}</span>}
      </span>
    </label>
  );
  // Looks only at tools that are both taken and have secrets, so the box for secrets can't be used
  // when it would concern nothing.
  const takesSecrets = others.some(({ key, hasSecrets }) => hasSecrets && taken.includes(key));
  const hasAccess = access.some(({ key }) => taken.includes(key));
  return (
    <fieldset class="host-tools">
      <legend>
        {texts.take()}
        <small>{texts.takeHelp()}</small>
      </legend>
      <div class="whole-row">{access.map(({ key, label }) => box(key, label))}</div>
      {others.map(({ key, label, kindName }) => box(key, label, kindName))}
      {/* No element appears or disappears with a selection: the next click could hit the box for the secrets. */}
      {others.some(({ hasSecrets }) => hasSecrets) && (
        <>
          <label class="check secrets">
            <input
              type="checkbox"
              checked={withSecrets}
              disabled={!takesSecrets}
              onChange={(event) => change({ withSecrets: event.currentTarget.checked })}
            />
            {texts.withSecrets()}
          </label>
          <small data-idle={!takesSecrets}>
            {withSecrets ? texts.withoutAccounts() : texts.withoutSecrets()}
          </small>
        </>
      )}
      <small class="whole-row" data-idle={hasAccess}>
        {texts.noAccess()}
      </small>
    </fieldset>
  );
}
