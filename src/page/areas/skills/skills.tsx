/*
 * Draws the settings page for skills and switches the account's skills on and off. Two independent
 * reads feed it: the account's catalogue, and the skills listed for the chosen project; the page
 * waits only for the second. The listed skills are then filtered by scope into groups. A change in
 * one of the account's rows goes to the host first and then calls `read` again, so the rows show
 * what the host reports and not a local guess.
 */
import type { ComponentChildren } from "preact";
import { useEffect, useId, useState } from "preact/hooks";
import type { SkillCatalogItem, SkillListing } from "../../../shared/skills/skill-requests.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { ProjectChoice, useChosenProject } from "../../pieces/project-choice.tsx";
import { SignInButton } from "../../pieces/sign-in-button.tsx";
import { isSignedIn } from "../../store/account/settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { folderName } from "../../words/folders.ts";
import { texts } from "./texts.ts";
import "./skills.css";

/** All skills that "/" offers, by origin. */
export default function Skills() {
  const { host, settings } = useWorkbench();
  const isIn = isSignedIn(settings.current.value);
  const project = useChosenProject();
  const { run, problem } = useAction();
  const [listed, setListed] = useState<readonly SkillListing[]>();
  const [own, setOwn] = useState<readonly SkillCatalogItem[]>();
  /** Why the account's skills are missing; the others are still shown. */
  const [gap, setGap] = useState("");
  // Asks for both lists at once. A failed catalogue request is caught in `readOwn` and becomes
  // `gap`, so it doesn't reject the `Promise.all` or hide the other list. A failure of the other
  // request goes through `run` and is shown as `problem`.
  const read = async () => {
    const readOwn = async () => {
      // Clears the previous message before asking, so that it doesn't stay on screen during a
      // retry.
      setGap("");
      try {
        setOwn((await host.request("app/skills/catalog")).skills);
      } catch (error) {
        // `own` isn't reset here. After an earlier successful read its rows stay below the
        // message.
        setGap(errorMessage(error));
      }
    };
    const readListed = () =>
      run(async () => setListed((await host.request("skills/list", { cwd: project })).skills));
    await Promise.all([readOwn(), readListed()]);
  };
  // The listed skills depend on the project's folder, so a new choice needs a new read. `void`
  // drops the promise, because an effect may only return a cleanup function.
  useEffect(() => void read(), [project]);

  // Applies only until the first list has arrived. During later reads the previous list stays on
  // screen.
  if (!listed) return <Failure message={problem} />;
  // A plugin's skill is listed once, under its full name.
  const known = listed.filter(({ id }) => !/^plugin\/[^/]+\/alias\//.test(id));
  // Works on `known`, so of a pair such as "plugin/r%40o/skills/mensal" and
  // "plugin/r%40o/alias/mensal" only the first can reach a group.
  const from = (scope: SkillListing["scope"]) => known.filter((skill) => skill.scope === scope);
  // Until a catalogue has been read, this provider's skills are listed here so that they aren't
  // missing from the page. Afterwards they are left to the section made from `own`. The test is
  // for `undefined`, so an empty catalogue counts as read too.
  const elsewhere = [...from("global"), ...from("admin")].filter(
    ({ provider }) => provider !== "vorq" || own === undefined,
  );
  return (
    <div class="skills">
      <PageTop title={texts.title()}>
        <ProjectChoice />
      </PageTop>
      <p class="dim lead">{texts.intro()}</p>
      <Failure message={problem} />
      {gap && !isIn && (
        <div class="field">
          <span>{texts.needsAccount()}</span>
          <SignInButton isQuiet />
        </div>
      )}
      {gap && isIn && (
        <div class="problem" role="alert">
          <p>
            {texts.noCatalogue()} {gap}
          </p>
          <button type="button" class="button" onClick={read}>
            {texts.tryAgain()}
          </button>
        </div>
      )}
      {own && own.length > 0 && (
        <>
          <h2>
            {texts.own()}
            <small>{texts.offHelp()}</small>
          </h2>
          <ul class="brief">
            {own.map((item) => (
              <OwnSkill key={item.id ?? item.name} item={item} changed={read} />
            ))}
          </ul>
        </>
      )}
      <Group title={texts.ofProject(folderName(project))} skills={from("project")} />
      <Group title={texts.elsewhere()} skills={elsewhere} />
      <Group title={texts.builtIn()} skills={from("builtin")} />
      <div class="actions last">
        <button
          type="button"
          class="button quiet"
          onClick={() => run(() => host.request("app/skills/openPlatform"))}
        >
          <Icon name="out" />
          {texts.create()}
        </button>
      </div>
    </div>
  );
}

/**
 * Draws a titled list without controls, and no heading when there is nothing to list. The place
 * loses its prefix, so "plugin:relatorios" is shown as "relatorios"; built-in skills show no
 * place.
 */
function Group({ title, skills }: { title: string; skills: readonly SkillListing[] }) {
  if (skills.length === 0) return null;
  return (
    <>
      <h2>{title}</h2>
      <ul class="brief">
        {skills.map(({ id, name, description, locationLabel, scope }) => (
          <Row key={id} name={name} description={description}>
            {scope !== "builtin" && (
              <span class="faint">{locationLabel.replace(/^(?:plugin|root):/, "")}</span>
            )}
          </Row>
        ))}
      </ul>
    </>
  );
}

interface RowProps {
  /**
   * Put on the element with the name, so that a toggle among the children can refer to it as its
   * label.
   */
  id?: string;
  name: string;
  description: string;
  children?: ComponentChildren;
}

/**
 * Layout shared by the listed skills and the account's own. The full description is also the title
 * of its element, so it can still be read where the text is cut short.
 */
function Row({ id, name, description, children }: RowProps) {
  return (
    <li>
      <code id={id}>/{name}</code>
      <span class="cut dim" title={description}>
        {description}
      </span>
      <span class="actions">{children}</span>
    </li>
  );
}

/**
 * Chooses the controls by the item's state. A "local" skill gets buttons for its folder and for
 * deletion; another gets a toggle if it is installable or already on; the rest get only a note. An
 * item that is on but not installable can therefore still be switched off.
 */
function OwnSkill({ item, changed }: { item: SkillCatalogItem; changed: () => Promise<void> }) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const [isAsking, setAsking] = useState(false);
  const label = useId();
  const { id, name, description, source, enabled, installable } = item;
  // Used by both the toggle and the confirmed deletion, so the host gets the same request for
  // either. The re-read comes after the request, and is skipped if the request fails.
  const disable = () =>
    run(async () => {
      await host.request("app/skills/disable", { name });
      await changed();
    });
  // Doesn't set a state of its own: the toggle gets `enabled` from the item, which is replaced
  // once `changed` has read the catalogue again.
  const turn = (isOn: boolean) => {
    if (!isOn) return void disable();
    void run(async () => {
      // The host is told either "preconfigured" or "custom"; any other source in the catalogue is
      // sent as "custom".
      const from = source === "preconfigured" ? source : "custom";
      // `id` is added only if the item has one, so the request doesn't carry the key with the
      // value `undefined`.
      await host.request("app/skills/enable", { name, source: from, ...(id !== undefined && { id }) });
      await changed();
    });
  };
  return (
    <>
      <Row id={label} name={name} description={description}>
        {source === "local" ? (
          <>
            <button
              type="button"
              class="button"
              onClick={() => run(() => host.request("app/skills/openFolder", { name }))}
            >
              {texts.openFolder()}
            </button>
            <button type="button" class="button" onClick={() => setAsking(true)}>
              {texts.delete()}
            </button>
          </>
        ) : installable || enabled ? (
          <Toggle labelledBy={label} isOn={enabled} turn={turn} />
        ) : (
          <span class="faint">{texts.notIncluded()}</span>
        )}
      </Row>
      <Failure message={problem} />
      {isAsking && (
        <Question
          title={texts.deleteTitle(name)}
          yes={texts.deleteNow()}
          act={disable}
          close={() => setAsking(false)}
        >
          <p>{texts.deleteDetail()}</p>
        </Question>
      )}
    </>
  );
}
