/*
 * Draws a conversation as exchanges, each a question with the answers up to the next question. The
 * chat's entries are grouped in a computed value, and only the last exchanges are rendered; the
 * button at the top and a jump to a target message raise their number. Two effects follow the
 * chat's signals: one brings the target into view, the other scrolls when an answer begins and
 * announces its end. A question can turn into an editor, whose text is kept under the question's
 * id until it is sent or given up.
 */
import { useComputed, useSignalEffect } from "@preact/signals";
import { useId, useRef, useState } from "preact/hooks";
import type { ChatImage } from "../../../shared/chat/chat.ts";
import { EditForm } from "../../pieces/edit-form.tsx";
import { useStoredImage } from "../../pieces/stored-image.ts";
import type { Chat, ChatEntry } from "../../store/chats/chat.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Markdown } from "../../text/markdown.tsx";
import { announce } from "../../ui/announce.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { Picture } from "../../ui/conversation/picture.tsx";
import { isFormKept, useKeptForm } from "../../ui/forms/kept-form.ts";
import { InnerButton } from "../../ui/inner-button.tsx";
import { focusConsole } from "../../ui/keyboard/regions.ts";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { Mark } from "../../ui/mark.tsx";
import { momentText } from "../../words/times.ts";
import { texts } from "./texts.ts";

/**
 * Counts exchanges, not messages. The button adds five times as many, so 40 become 240 and then
 * 440.
 */
const DRAWN_AT_ONCE = 40;

/** A question with its answers. */
interface Exchange {
  /**
   * Undefined for answers that come before the first question.
   */
  question: ChatEntry | undefined;
  answers: ChatEntry[];
}

export function Messages({ chat }: { chat: Chat }) {
  const scroller = useRoving<HTMLElement>({ beginsAtEnd: true });
  const [drawn, setDrawn] = useState(DRAWN_AT_ONCE);
  const exchanges = useComputed(() => exchangesOf(chat.entries.value));
  const all = exchanges.value;

  // Runs when a target is set and, while one waits, when the history changes: before the history
  // is read, the message may not be among the exchanges.
  useSignalEffect(() => {
    const target = chat.target.value;
    if (target === null || chat.history.value !== "read") return;
    // Cleared before the search, so that a target leads to one jump at most, even if no message
    // has its id.
    chat.target.value = null;
    // Read with `peek`, so that new entries don't run the effect again.
    const place = exchanges.peek().findIndex(({ question, answers }) => {
      return question?.id === target || answers.some(({ id }) => id === target);
    });
    if (place < 0) return;
    // Exchanges are drawn from the end, so the one at `place` needs all from there on: with 100
    // exchanges and place 30, at least 70 are drawn. `Math.max` keeps earlier messages that are
    // already shown.
    setDrawn((before) => Math.max(before, exchanges.peek().length - place));
    // In the next frame, when the message has been rendered.
    requestAnimationFrame(() => {
      const message = scroller.current?.querySelector<HTMLElement>(`[data-message="${target}"]`);
      message?.scrollIntoView({ block: "start" });
      // The line before has already scrolled to the start of the message; a second scroll by the
      // focus could move it again.
      message?.focus({ preventScroll: true });
    });
  });

  // Holds the state of the previous run, so that only the change from answering to not answering
  // is announced, and not a chat that is opened at rest.
  const wasAnswering = useRef(false);
  // Follows `answering` alone. The problem is only peeked at: it suppresses the announcement if it
  // is set at that moment, but setting or clearing it later announces nothing.
  useSignalEffect(() => {
    const isAnswering = chat.answering.value !== null;
    // A person who asks wants to see the answer.
    if (isAnswering) scroller.current?.scrollTo(0, 0);
    else if (wasAnswering.current && chat.problem.peek() === null) announce(texts.answered());
    wasAnswering.current = isAnswering;
  });

  return (
    <section class="timeline messages" data-region ref={scroller} aria-label={texts.conversation()}>
      <div class="turns">
        {all.length > drawn && (
          <button type="button" class="button earlier" onClick={() => setDrawn(drawn + 5 * DRAWN_AT_ONCE)}>
            {texts.earlierMessages()}
          </button>
        )}
        {chat.history.value === "reading" && <p class="reading dim">{texts.reading()}</p>}
        {chat.history.value === "read" && all.length === 0 && <p class="hint">{texts.begin()}</p>}
        {all.slice(-drawn).map((exchange, index, shown) => (
          <ExchangeView
            key={exchange.question?.id ?? "first"}
            chat={chat}
            exchange={exchange}
            isLast={index === shown.length - 1}
          />
        ))}
      </div>
    </section>
  );
}

/**
 * A question opens an exchange and anything else joins the latest one. Assistant, user, assistant,
 * assistant gives two exchanges: one without a question, and one with two answers. A question that
 * has no answer yet keeps an empty list.
 */
function exchangesOf(entries: readonly ChatEntry[]): Exchange[] {
  const exchanges: Exchange[] = [];
  for (const entry of entries) {
    if (entry.role === "user") exchanges.push({ question: entry, answers: [] });
    else if (exchanges.length === 0) exchanges.push({ question: undefined, answers: [entry] });
    else exchanges.at(-1)?.answers.push(entry);
  }
  return exchanges;
}

interface ExchangeProps {
  chat: Chat;
  exchange: Exchange;
  isLast: boolean;
}

function ExchangeView({ chat, exchange: { question, answers }, isLast }: ExchangeProps) {
  const id = useId();
  const answering = chat.answering.value;
  // `answering` is the id of an answer that may not have an entry yet. Until it has one, the last
  // exchange shows that the model is thinking; after that the answer itself is drawn as growing.
  const isExpected = isLast && answering !== null && !answers.some((answer) => answer.id === answering);
  return (
    <section class="turn" aria-labelledby={question && id}>
      {question && <Question id={id} chat={chat} question={question} isLast={isLast} />}
      {question && question.attachments.length > 0 && (
        <div class="pictures">
          {question.attachments.map((image, index) => (
            <SentPicture key={image.id} chat={chat} image={image} name={texts.picture(index + 1)} />
          ))}
        </div>
      )}
      {answers.map((answer) => (
        <Answer key={answer.id} answer={answer} isGrowing={answer.id === answering} />
      ))}
      {isExpected && (
        <p class="expected dim">
          <Mark state="runs" />
          {texts.thinking()}
        </p>
      )}
    </section>
  );
}

/**
 * The text signal is read here, so a change of the text alone renders this answer again and not
 * the whole list.
 */
function Answer({ answer, isGrowing }: { answer: ChatEntry; isGrowing: boolean }) {
  return (
    <div
      class={`prose answer${isGrowing ? " growing" : ""}`}
      data-stop
      data-message={answer.id}
      tabIndex={-1}
    >
      <Markdown text={answer.text.value} growing={isGrowing} />
    </div>
  );
}

interface QuestionProps {
  id: string;
  chat: Chat;
  question: ChatEntry;
  isLast: boolean;
}

function Question({ id, chat, question, isLast }: QuestionProps) {
  const { chats, layout } = useWorkbench();
  // Asked once, when the question is mounted: a kept text, such as one that could not be sent,
  // opens the editor right away.
  const [isEditing, setEditing] = useState(() => isFormKept(layout, editedName(question)));
  if (isEditing) {
    return <Editor id={id} chat={chat} question={question} close={() => setEditing(false)} />;
  }
  return (
    <header class="request" data-stop data-message={question.id} tabIndex={-1}>
      <div class="grow">
        <h2 id={id}>{question.text.value || texts.pictures()}</h2>
      </div>
      <div class="side">
        <time>{momentText(question.createdAt, minuteClock.value)}</time>
        <div class="request-actions">
          {isLast && (
            <InnerButton icon="reload" name={texts.tryAgain()} press={() => void chats.retry(chat)} />
          )}
          <InnerButton icon="pencil" name={texts.edit()} isMain press={() => setEditing(true)} />
        </div>
      </div>
    </header>
  );
}

/** The name under which the edited text of a question is kept. */
const editedName = ({ id }: ChatEntry) => `question ${id}`;

function Editor({ id, chat, question, close }: Omit<QuestionProps, "isLast"> & { close: () => void }) {
  const { chats } = useWorkbench();
  // Serves as the heading and as the first text of the form when none is kept. `peek` doesn't
  // subscribe the editor to the question.
  const before = question.text.peek();
  const { form, change, forget } = useKeptForm(editedName(question), () => ({ text: before }));
  return (
    <EditForm
      id={id}
      heading={before || texts.pictures()}
      name={texts.edit()}
      before={before}
      written={form.text}
      write={(text) => change({ text })}
      choice={<span class="grow faint">{texts.editWarning()}</span>}
      send={(text) => {
        // An empty text is ignored and leaves the editor open. Otherwise the editor closes before
        // the outcome is known, and the kept text is forgotten only after the edit reports that it
        // was sent.
        if (text === "") return;
        close();
        focusConsole();
        // A text that could not be sent comes back, to be sent again.
        void chats.edit(chat, question, text).then((isSent) => isSent && forget());
      }}
      close={() => {
        // Giving up drops the kept text too, or the question would open in the editor again at its
        // next mount.
        forget();
        close();
      }}
    />
  );
}

/**
 * The picture is asked from the host by conversation id and file. Copying sends the image data to
 * the host and passes on whether that worked; saving only names the conversation and the file.
 */
function SentPicture({ chat, image, name }: { chat: Chat; image: ChatImage; name: string }) {
  const { host } = useWorkbench();
  const id = chat.id.value ?? "";
  const { file, width, height } = image;
  const address = useStoredImage(`${id}/${file}`, (from) =>
    from.request("app/chat/attachment", { id, file }),
  );
  return (
    <Picture
      name={name}
      width={width}
      height={height}
      address={address}
      copy={async (dataBase64) => (await host.request("app/image/copy", { dataBase64 })).ok}
      // The host itself reports a failure.
      save={() => void host.request("app/image/save", { conversationId: id, file })}
    />
  );
}
