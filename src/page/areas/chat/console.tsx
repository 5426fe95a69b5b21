/*
 * Draws the place where the person writes to a chat: attached pictures, the text field, the model
 * choice and the buttons. The draft lives in the chat's signals, not in the components, so typing,
 * pasting, dropping files and the added tools all write to the same `text` and `images`. Files
 * from each source go through `attach`, and both the send button and the keyboard go through
 * `send`. The text field is tied to its signal by an effect instead of by rendering.
 */
import { effect, useComputed } from "@preact/signals";
import { useLayoutEffect, useRef } from "preact/hooks";
import type { ChatImageUpload } from "../../../shared/chat/chat.ts";
import { isCustomModel } from "../../../shared/models/harness-provider.ts";
import { NotKept } from "../../pieces/not-kept.tsx";
import { goneModelText } from "../../pieces/run-choices.tsx";
import type { Settings } from "../../store/account/settings.ts";
import type { Chat } from "../../store/chats/chat.ts";
import { consoleToolsOf, useWorkbench } from "../../store/workbench.ts";
import { Picture } from "../../ui/conversation/picture.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { focusConsole } from "../../ui/keyboard/regions.ts";
import { ChoiceMenu } from "../../ui/surfaces/popup.tsx";
import { FilePicker } from "../../ui/writing/file-picker.tsx";
import { pastedFiles, useFileDrop } from "../../ui/writing/file-sources.ts";
import { insertText } from "../../ui/writing/insert-text.ts";
import { Piece, Pieces } from "../../ui/writing/pieces.tsx";
import { sendsWith } from "../../ui/writing/send-key.ts";
import { attach, send } from "./pictures.ts";
import { texts } from "./texts.ts";
import "../../ui/writing/console.css";

export function ChatConsole({ chat }: { chat: Chat }) {
  const workbench = useWorkbench();
  const { chats, models, settings } = workbench;
  const place = useRef<HTMLDivElement>(null);
  const isDropping = useFileDrop(place, (files) => void attach(chat, files));
  // Computed, so that the console renders again only when the result flips: going from "a" to "ab"
  // leaves it false. Text made of spaces alone counts as empty, but a picture without text can be
  // sent.
  const isEmpty = useComputed(() => chat.text.value.trim() === "" && chat.images.value.length === 0);
  const isAnswering = chat.answering.value !== null;
  return (
    <div class="console-place" ref={place}>
      <NotKept />
      <div class={`console${isDropping ? " dropping" : ""}`} data-region>
        {chat.images.value.length > 0 && <Attached chat={chat} />}
        {chat.images.value.length > 0 && !models.takesImages(modelOf(chat, settings)) && (
          <p class="unsuited">{texts.takesNoImages()}</p>
        )}
        <WritingField chat={chat} placeholder={isDropping ? texts.drop() : texts.placeholder()} />
        <div class="tools">
          <FilePicker
            name={texts.attach()}
            accept="image/png,image/jpeg,image/webp,image/gif"
            take={(files) => void attach(chat, files)}
          />
          <ModelChoice chat={chat} />
          <span class="grow" />
          {consoleToolsOf(workbench).map(({ id, tool: Tool }) => (
            <Tool
              key={id}
              writer={chat}
              append={(words) => {
                // Trimming removes the joining space when the draft is empty: "" and "hello" give
                // "hello", while "Say" and "hello" give "Say hello".
                chat.text.value = `${chat.text.peek()} ${words}`.trim();
              }}
            />
          ))}
          {isAnswering && (
            <button type="button" class="button quiet" onClick={() => void chats.stop(chat)}>
              <Icon name="stop" />
              {texts.stop()}
            </button>
          )}
          {/* Always shown, so that a second click does not hit the button that stops the answer. */}
          <IconButton
            icon="send"
            name={texts.send()}
            disabled={isEmpty.value}
            press={() => {
              void send(chats, chat);
              // Clicking the button takes the focus from the field, so it is given back for the
              // next message.
              focusConsole();
            }}
          />
        </div>
      </div>
    </div>
  );
}

/** The field is not rendered again while the person types. */
function WritingField({ chat, placeholder }: { chat: Chat; placeholder: string }) {
  const { chats, settings } = useWorkbench();
  const field = useRef<HTMLTextAreaElement>(null);
  // Runs again only for another chat. The returned function ends the effect, so the field stops
  // following the previous chat's text.
  useLayoutEffect(() => {
    const element = field.current;
    element?.focus();
    return effect(() => {
      // While the person types, the signal already equals the field and nothing is written.
      // Assigning the value regardless could move the caret. Only changes from elsewhere, such as
      // a tool's `append`, get through.
      if (element && element.value !== chat.text.value) element.value = chat.text.value;
    });
  }, [chat]);
  return (
    <textarea
      ref={field}
      data-console
      rows={2}
      spellcheck
      aria-label={texts.message()}
      placeholder={placeholder}
      onInput={(event) => {
        chat.text.value = event.currentTarget.value;
      }}
      onPaste={(event) => {
        const files = pastedFiles(event.clipboardData);
        // Pasted text without files is left to the browser.
        if (files.length === 0) return;
        event.preventDefault();
        void attach(chat, files);
      }}
      onKeyDown={(event) => {
        // During composition, Enter confirms the characters being composed, so it must neither
        // send nor insert a line.
        if (event.key !== "Enter" || event.isComposing) return;
        if (sendsWith(event, settings.current.peek().sendShortcut)) void send(chats, chat);
        // Ctrl+Enter inserts a line when it does not send; browsers don't do that by themselves.
        else if (event.ctrlKey || event.metaKey) insertText("\n");
        else return;
        // Reached only after sending or inserting a line, where the browser's own line break would
        // be one too many. Other uses of Enter have returned by now and keep it.
        event.preventDefault();
      }}
    />
  );
}

/** The chat can't use the person's own models. */
const modelOf = (chat: Chat, { current }: Settings) =>
  [chat.model.value, current.value.model].find((model) => model && !isCustomModel(model)) ?? "";

function ModelChoice({ chat }: { chat: Chat }) {
  const { models, settings } = useWorkbench();
  const offered = models.offered.value.filter((model) => !isCustomModel(model));
  // An empty string means that the chat has no model of its own and follows the usual one. Once a
  // model is chosen, it comes first even if it is no longer offered, and the set drops its
  // duplicate: "b" with "a" and "b" offered gives "b", "a".
  const chosen = chat.model.value;
  const usual = settings.current.value.model;
  // A conversation with a model of its own can change it but not return to the usual one.
  const choices = chosen === "" ? ["", ...offered] : [...new Set([chosen, ...offered])];
  // If the usual model is a custom one, the chat can't follow it, so the entry gets a general name
  // instead of that model's.
  const ofAccount = isCustomModel(usual) ? "" : usual;
  const usualName = ofAccount ? models.nameOf(ofAccount) : texts.usualModel();
  return (
    <ChoiceMenu
      name={texts.model()}
      class="model"
      choices={choices.map((model) => ({
        value: model,
        label: model ? models.nameOf(model) : usualName,
        ...(models.isGone(model || ofAccount) && { detail: goneModelText() }),
      }))}
      chosen={chosen}
      choose={(model) => {
        chat.model.value = model;
        focusConsole();
      }}
    />
  );
}

function Attached({ chat }: { chat: Chat }) {
  const { host } = useWorkbench();
  const remove = (image: ChatImageUpload) => {
    // Compares the objects themselves, so exactly this picture goes. A new array is assigned
    // because changing the old one in place would not notify the signal.
    chat.images.value = chat.images.peek().filter((other) => other !== image);
    focusConsole();
  };
  return (
    <Pieces name={texts.pictures()}>
      {chat.images.value.map((image, index) => {
        // Names follow the position, so removing the first picture renumbers the rest. The key is
        // the picture's id, which keeps each remaining piece tied to its own picture.
        const name = texts.picture(index + 1);
        return (
          <Piece key={image.id} name={name} remove={() => remove(image)}>
            <Picture
              name={name}
              width={image.width}
              height={image.height}
              address={`data:${image.mime};base64,${image.dataBase64}`}
              copy={async (dataBase64) => (await host.request("app/image/copy", { dataBase64 })).ok}
            />
          </Piece>
        );
      })}
    </Pieces>
  );
}
