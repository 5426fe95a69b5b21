/*
 * Lets a person pick repositories, set a branch for each and connect GitHub when there is nothing
 * to pick from. `RepositoryChoice` keeps no state: each edit builds a new array and passes it to
 * `change`, and the caller hands it back as `chosen`. `AddRepository` also serves other lists,
 * which tell it what is taken and receive an id. What can be picked comes from the shared
 * account's `connection`, so once `ConnectButton` succeeds, the menu takes its place without
 * further wiring.
 */
import type { CloudEnvironmentRepository } from "../../../shared/cloud/cloud-environments.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { MenuItem, Popup } from "../../ui/surfaces/popup.tsx";
import { cloudAccount } from "./state.ts";
import { texts } from "./texts.ts";
import "./cloud.css";

/**
 * The arrays are readonly because edits must arrive as new ones through `change`; altering
 * `chosen` in place would go unnoticed.
 */
interface RepositoryChoiceProps {
  chosen: readonly CloudEnvironmentRepository[];
  change: (chosen: readonly CloudEnvironmentRepository[]) => void;
}

/** Repositories with the branch of each, and the way to more of them. */
export function RepositoryChoice({ chosen, change }: RepositoryChoiceProps) {
  const { host } = useWorkbench();
  const account = cloudAccount(host);
  return (
    <>
      <ul class="cloud-repositories">
        {chosen.map((repository) => {
          // A null `ref` means that no branch was named. The field is then empty and shows the
          // default branch as its placeholder, if the account knows the repository.
          const { repositoryId, ref } = repository;
          const name = account.nameOf(repositoryId);
          return (
            <li key={repositoryId}>
              <Icon name="branch" />
              <b class="cut">{name}</b>
              <input
                class="text-field"
                autocomplete="off"
                spellcheck={false}
                aria-label={texts.branchOf(name)}
                placeholder={account.find(repositoryId)?.defaultBranch ?? ""}
                value={ref ?? ""}
                onInput={({ currentTarget: { value } }) => {
                  // Spaces around the name are cut and an empty field becomes null: " dev " is
                  // stored as "dev", and three spaces as null.
                  const changed = { repositoryId, ref: value.trim() || null };
                  // The entry is found by identity, which works because `repository` comes from
                  // this same array. The others keep their objects and their order.
                  change(chosen.map((other) => (other === repository ? changed : other)));
                }}
              />
              <IconButton
                icon="cross"
                name={texts.takeAway(name)}
                press={() => change(chosen.filter((other) => other !== repository))}
              />
            </li>
          );
        })}
      </ul>
      {chosen.length < account.environments.value.maxRepositories && (
        <AddRepository
          taken={chosen.map(({ repositoryId }) => repositoryId)}
          add={(repositoryId) => change([...chosen, { repositoryId, ref: null }])}
        />
      )}
    </>
  );
}

/**
 * `taken` holds ids that are left out of the menu. The caller has to check its limit, since no
 * maximum is known here.
 */
interface AddProps {
  taken: readonly number[];
  disabled?: boolean;
  add: (repositoryId: number) => void;
}

/** Adds one of the repositories that GitHub grants; as long as there are none, leads to the settings for them. */
export function AddRepository({ taken, disabled = false, add }: AddProps) {
  const { host } = useWorkbench();
  const { connection } = cloudAccount(host);
  // Undefined means the connection has not been read yet. Showing nothing avoids offering to
  // connect an account that may turn out to be connected.
  if (connection.value === undefined) return null;
  if (connection.value === null) return <ConnectGitHub />;
  // Computed on each render, so an added repository leaves the menu and a removed one returns.
  // With 1, 2 and 3 granted and 2 taken, 1 and 3 are left.
  const left = connection.value.repositories.filter(({ repositoryId }) => !taken.includes(repositoryId));
  return (
    <Popup
      role="menu"
      class="cloud-add"
      disabled={disabled}
      label={
        <>
          <Icon name="plus" />
          {texts.repository()}
        </>
      }
    >
      {(close) =>
        left.length === 0 ? (
          <p>{texts.allTaken()}</p>
        ) : (
          left.map(({ repositoryId, owner, repository }) => (
            <MenuItem
              key={repositoryId}
              act={() => {
                // The menu closes before the list changes, since the new entry may reach the
                // limit, at which the callers stop rendering this component.
                close();
                add(repositoryId);
              }}
            >
              {`${owner}/${repository}`}
            </MenuItem>
          ))
        )
      }
    </Popup>
  );
}

function ConnectGitHub() {
  return (
    <div class="cloud-connect">
      <span class="dim">{texts.noConnection()}</span>
      <ConnectButton />
    </div>
  );
}

/** Opens GitHub's page and waits until the person has finished there. */
export function ConnectButton({ label = texts.connectGitHub }: { label?: () => string }) {
  // `label` is a function, like the texts, so its language is chosen on render.
  const { host } = useWorkbench();
  const { connect, isConnecting } = cloudAccount(host);
  const { run, problem } = useAction();
  // The flag belongs to the account, not to this button: wherever a `ConnectButton` is shown, it
  // switches to the waiting state and can end it.
  if (isConnecting.value) {
    return (
      <>
        <span class="dim" role="status">
          {texts.connecting()}
        </span>
        <button
          type="button"
          class="button quiet"
          onClick={() => {
            // This ends the loop in `connect`, which notices it after its current pause and read.
            isConnecting.value = false;
          }}
        >
          {texts.stopWaiting()}
        </button>
      </>
    );
  }
  // If the request to open the page is refused, the waiting state is never entered, so the button
  // stays with the error beside it.
  return (
    <>
      <button type="button" class="button quiet" onClick={() => void run(connect)}>
        {label()}
      </button>
      <Failure message={problem} />
    </>
  );
}
