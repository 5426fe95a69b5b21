/*
 * Draws the general settings: appearance, writing and sessions. Every control shows a value from
 * the current settings and has no draft of its own, so a choice takes effect at once, without a
 * save button. Most choices pass through save(), which sends a patch holding just the one changed
 * setting and shows an error at the top if that fails. The number of panes is the exception: it
 * goes to panes.setCount.
 */
import { useState } from "preact/hooks";
import type { SettingsPatch } from "../../../shared/protocol/requests.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { ModelMenu } from "../../pieces/run-choices.tsx";
import { useWorkbench } from "../../store/workbench.ts";
import { Field, Pick, Toggle } from "../../ui/forms/field.tsx";
import { MicrophoneChoice } from "../../ui/forms/microphone-choice.tsx";
import { chordText } from "../../ui/keyboard/chords.ts";
import { texts } from "./texts.ts";

export default function General() {
  // Both come from the shared workbench. The pane count is read from the settings but changed
  // through `panes`, so an error from that change does not reach `problem`.
  const { panes, settings } = useWorkbench();
  // An empty string means that there is nothing to report, and the alert is then left out.
  const [problem, setProblem] = useState("");
  // Reading `value` here redraws the page when the settings change, which is how a saved choice
  // becomes the one marked as chosen.
  const { theme, language, sendShortcut, followUpBehavior, toolsExpandedByDefault, model, agentPanes } =
    settings.current.value;
  // Takes only the fields to change, for example { theme: "dark" }. The catch turns a failure into
  // a message, so the controls can call this without handling a rejection.
  const save = async (patch: SettingsPatch) => {
    // Removes the message of an earlier attempt, which would otherwise stay beside a choice that
    // worked.
    setProblem("");
    await settings.save(patch).catch((error) => setProblem(errorMessage(error)));
  };
  return (
    <>
      {problem && (
        <p class="problem" role="alert">
          {problem}
        </p>
      )}
      <h2>{texts.appearance()}</h2>
      <Field label={texts.theme()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["system", texts.themes.system()],
              ["light", texts.themes.light()],
              ["dark", texts.themes.dark()],
            ]}
            chosen={theme}
            choose={(chosen) => save({ theme: chosen })}
          />
        )}
      </Field>
      <Field label={texts.language()} help={texts.languageHelp()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["pt-BR", "Português"],
              ["en", "English"],
            ]}
            chosen={language}
            choose={(chosen) => save({ language: chosen })}
          />
        )}
      </Field>

      <h2>{texts.writing()}</h2>
      <Field label={texts.sendWith()} help={texts.sendWithHelp()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["enter", chordText("Return")],
              ["mod-enter", chordText("CmdOrCtrl+Return")],
            ]}
            chosen={sendShortcut}
            choose={(chosen) => save({ sendShortcut: chosen })}
          />
        )}
      </Field>
      <Field label={texts.followUp()} help={texts.followUpHelp()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["queue", texts.followUps.queue()],
              ["interrupt", texts.followUps.interrupt()],
            ]}
            chosen={followUpBehavior}
            choose={(chosen) => save({ followUpBehavior: chosen })}
          />
        )}
      </Field>
      <Field label={texts.microphone()}>
        {() => (
          <MicrophoneChoice
            chosen={settings.current.value.microphoneId}
            choose={(microphoneId) => save({ microphoneId })}
          />
        )}
      </Field>

      <h2>{texts.sessions()}</h2>
      <Field label={texts.model()} help={texts.modelHelp()}>
        {() => (
          <ModelMenu
            isUsual
            name={texts.model()}
            class="quiet"
            chosen={model}
            choose={(chosen) => save({ model: chosen })}
          />
        )}
      </Field>
      <Field label={texts.panes()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[1, 2, 3, 4].map((panes) => [panes, String(panes)] as const)}
            chosen={agentPanes}
            choose={panes.setCount}
          />
        )}
      </Field>
      <Field label={texts.stepsOpen()} help={texts.stepsOpenHelp()}>
        {(id) => (
          <Toggle
            labelledBy={id}
            isOn={toolsExpandedByDefault}
            turn={(isOn) => save({ toolsExpandedByDefault: isOn })}
          />
        )}
      </Field>
    </>
  );
}
