import { randomUUID } from "node:crypto";
import type { ChatAnalyticsSink, ChatTurnReport } from "../../host/analytics/desktop-analytics.ts";
import { friendlyMessage, GatewayError, withRetry } from "../../host/gateway/gateway-error.ts";
import type { AnswerUsage } from "../../host/models/dialects/dialect.ts";
import { desktopGatewayEndpoint } from "../../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import {
  type ChatConversation,
  type ChatEvent,
  type ChatImage,
  type ChatImageUpload,
  type ChatMessage,
  DEFAULT_CONVERSATION_TITLE,
} from "../../shared/chat/chat.ts";
import type { Asked } from "../../shared/chat/chat-requests.ts";
import { t } from "../../shared/language/ui-language.ts";
import { streamAnswer } from "../completions/ask-model.ts";
import { chosenModel } from "../completions/chosen-model.ts";
import { imagesUnsupported, refusesImageInput } from "../completions/image-refusal.ts";
import { generateTitle } from "../completions/title.ts";
import { removeImages, saveImages } from "./chat-images.ts";
import { type LogLine, messageLine } from "./conversation-log.ts";
import type { Conversations } from "./conversations.ts";
import { historyOf, systemPrompt } from "./model-request.ts";

/** How much of an answer may be lost in a crash. */
const STORE_INTERVAL_MS = 1000;
const MAX_TITLE_CHARACTERS = 40;
/** After a sleep, a connection that is silent for this long counts as dead. */
const SILENT_FOR_MS = 30_000;

/** An answer in progress. Once its signal is aborted, other code has recorded its end. */
interface Answer {
  readonly id: string;
  readonly conversation: ChatConversation;
  /** The text from which the conversation gets its name, if it has none. */
  readonly subject: string;
  readonly abort: AbortController;
  /** Ends the present connection, as if the server had done it. */
  connection: AbortController;
  /** The earlier answer to the same question, which stays until this one has begun. */
  replaces: string | undefined;
  text: string;
  /** How much of the text is in the log, and since when. */
  storedChars: number;
  storedAt: number;
}

interface NewMessage {
  text: string;
  /** "" for the conversation's own model. */
  model: string;
  images: readonly ChatImageUpload[];
}

/**
 * Lets a model answer conversations. A request is complete when its message is stored; the answer follows as events.
 * Each change is a single append to the log, after which a replaced answer is ended, with nothing in between.
 */
export class ChatService {
  readonly #conversations: Conversations;
  readonly #tell: (event: ChatEvent) => void;
  readonly #analytics: ChatAnalyticsSink;
  readonly #answers = new Map<string, Answer>();

  constructor(conversations: Conversations, tell: (event: ChatEvent) => void, analytics: ChatAnalyticsSink) {
    this.#conversations = conversations;
    this.#tell = tell;
    this.#analytics = analytics;
  }

  /** The conversation, including the answer in progress so far. */
  load(id: string): { conversation: ChatConversation | null; answering?: string } {
    const conversation = this.#conversations.read(id);
    const answer = this.#answers.get(id);
    if (!conversation || !answer) return { conversation: conversation ?? null };
    const messages = conversation.messages.filter((message) => message.id !== answer.id);
    if (answer.text) messages.push(answerMessage(answer));
    return { conversation: { ...conversation, messages }, answering: answer.id };
  }

  create(): ChatConversation {
    const id = randomUUID();
    const createdAt = Date.now();
    if (!this.#conversations.append(id, { type: "created", id, createdAt })) throw new Error(notKept());
    const title = DEFAULT_CONVERSATION_TITLE;
    return { id, title, createdAt, updatedAt: createdAt, messages: [], model: "" };
  }

  delete(id: string): void {
    this.#end(id);
    this.#conversations.remove(id);
  }

  rename(id: string, name: string): void {
    const title = name.trim() || DEFAULT_CONVERSATION_TITLE;
    if (!this.#conversations.exists(id)) return;
    if (!this.#conversations.append(id, { type: "title", title, at: Date.now() })) throw new Error(notKept());
  }

  /** Stores a message and starts its answer. Undefined when there is nothing to answer; an event reports errors. */
  send(id: string, { text: typed, model, images: uploads }: NewMessage): Asked | undefined {
    const text = typed.trim();
    if (text === "" && uploads.length === 0) return undefined;
    const { conversation } = this.load(id);
    if (!conversation) return this.#fail(id, conversationMissing());
    const attachments = saveImages(id, uploads);
    if (!attachments) return this.#fail(id, notKept());

    const message = newMessage(text, attachments);
    const lines = [...this.#answerSoFar(id), ...modelLines(conversation, model), messageLine(message)];
    if (!this.#conversations.append(id, ...lines)) {
      removeImages(id, attachments);
      return this.#fail(id, notKept());
    }
    const messages = [...conversation.messages, message];
    const subject = text || imagesSubject(uploads.length);
    return { message, answering: this.#start(withModel({ ...conversation, messages }, model), subject) };
  }

  /** Replaces a message and removes everything after it, unless there are questions that are not among `later`. */
  edit(
    id: string,
    messageId: string,
    typed: string,
    model: string,
    later: readonly unknown[],
  ): Asked | undefined {
    const text = typed.trim();
    if (text === "") return undefined;
    const { conversation } = this.load(id);
    if (!conversation) return this.#fail(id, conversationMissing());
    const place = conversation.messages.findIndex((message) => message.id === messageId);
    const edited = conversation.messages[place];
    if (edited?.role !== "user") {
      return this.#fail(
        id,
        t("Só é possível editar mensagens do usuário.", "Only user messages can be edited."),
      );
    }
    const isUnseen = ({ id: other, role }: ChatMessage) => role === "user" && !later.includes(other);
    if (conversation.messages.slice(place + 1).some(isUnseen)) {
      return this.#fail(
        id,
        t(
          "A conversa continuou em outra janela. Veja o que há de novo antes de editar.",
          "The conversation went on in another window. Look at what is new before you edit.",
        ),
      );
    }
    const message = newMessage(text, edited.attachments);
    const cut: LogLine = { type: "truncate", fromMessageId: messageId, at: message.createdAt };
    const lines = [...modelLines(conversation, model), cut, messageLine(message)];
    if (!this.#conversations.append(id, ...lines)) return this.#fail(id, notKept());
    removeImages(id, imagesOf(conversation.messages.slice(place + 1)));
    const messages = [...conversation.messages.slice(0, place), message];
    return { message, answering: this.#start(withModel({ ...conversation, messages }, model), text) };
  }

  /** Answers the person's last message again. The present answer stays if no other one comes. */
  retry(id: string, model: string): Pick<Asked, "answering"> | undefined {
    const { conversation } = this.load(id);
    const asked = conversation?.messages.findLastIndex((message) => message.role === "user") ?? -1;
    const question = conversation?.messages[asked];
    if (!conversation || !question) return undefined;
    const lines = [...this.#answerSoFar(id), ...modelLines(conversation, model)];
    if (lines.length > 0 && !this.#conversations.append(id, ...lines)) return this.#fail(id, notKept());
    const messages = conversation.messages.slice(0, asked + 1);
    const subject = question.content || imagesSubject(question.attachments.length);
    const answered = conversation.messages[asked + 1]?.id;
    return { answering: this.#start(withModel({ ...conversation, messages }, model), subject, answered) };
  }

  /** Stops the answer in progress and keeps its text so far. */
  stop(id: string): void {
    const answer = this.#end(id);
    if (answer) this.#settle(answer);
  }

  /** The machine has slept: a dead connection brings nothing more, and never ends. */
  checkConnections(): void {
    for (const answer of this.#answers.values()) {
      const { connection, text } = answer;
      const check = () => {
        if (answer.text === text) connection.abort(new GatewayError({ kind: "unreachable" }));
      };
      setTimeout(check, SILENT_FOR_MS).unref();
    }
  }

  dispose(): void {
    for (const id of [...this.#answers.keys()]) {
      const lines = this.#answerSoFar(id);
      this.#end(id);
      if (lines.length > 0) this.#conversations.append(id, ...lines);
    }
  }

  #answerSoFar(id: string): LogLine[] {
    const answer = this.#answers.get(id);
    return answer ? answerLines(answer) : [];
  }

  #end(id: string): Answer | undefined {
    const answer = this.#answers.get(id);
    this.#answers.delete(id);
    answer?.abort.abort();
    return answer;
  }

  /** Starts an answer and returns its id. */
  #start(conversation: ChatConversation, subject: string, replaces?: string): string {
    const replaced = this.#end(conversation.id);
    if (replaced) this.#tell({ kind: "done", conversationId: conversation.id, messageId: replaced.id });
    const answer: Answer = {
      id: randomUUID(),
      conversation,
      subject,
      abort: new AbortController(),
      connection: new AbortController(),
      replaces,
      text: "",
      storedChars: 0,
      storedAt: Date.now(),
    };
    this.#answers.set(conversation.id, answer);
    const analytics = this.#analytics.snapshot();
    // Later, so that the page knows the answer's id before the first event.
    setImmediate(() => void this.#answer(answer, analytics));
    return answer.id;
  }

  async #answer(answer: Answer, analytics: ChatAnalyticsSink): Promise<void> {
    const { conversation, abort } = answer;
    const startedAt = performance.now();
    let model = conversation.model;
    let usage: AnswerUsage | undefined;
    let failure: string | undefined;
    try {
      const endpoint = desktopGatewayEndpoint(getDesktopSettings());
      model = await chosenModel(model);
      const request = { model, instructions: systemPrompt(), messages: historyOf(conversation) };
      usage = await withRetry(
        () => {
          answer.connection = new AbortController();
          const signal = AbortSignal.any([abort.signal, answer.connection.signal]);
          return streamAnswer(endpoint, request, (text) => this.#grow(answer, text), signal);
        },
        () => answer.text === "" && !abort.signal.aborted,
      );
      if (answer.text === "") throw new GatewayError({ kind: "empty-stream" });
    } catch (error) {
      failure = failureText(error, answer);
    }
    analytics.capture({
      outcome: outcomeOf(answer, failure),
      durationMs: Math.round(performance.now() - startedAt),
      model,
      attachmentCount: conversation.messages.findLast(({ role }) => role === "user")?.attachments.length ?? 0,
      ...usage,
    });
    if (abort.signal.aborted) return;
    this.#answers.delete(conversation.id);
    this.#settle(answer, failure);
  }

  #grow(answer: Answer, text: string): void {
    const { id, conversation } = answer;
    answer.text += text;
    this.#tell({ kind: "delta", conversationId: conversation.id, messageId: id, delta: text });
    const at = Date.now();
    if (answer.replaces === undefined && at - answer.storedAt < STORE_INTERVAL_MS) return;
    answer.storedAt = at;
    const piece: LogLine = { type: "piece", messageId: id, text: answer.text.slice(answer.storedChars), at };
    if (!this.#conversations.append(conversation.id, ...cutLines(answer), piece)) return;
    answer.storedChars = answer.text.length;
    answer.replaces = undefined;
  }

  /** Stores the text of an ended answer, and reports how it ended. */
  #settle(answer: Answer, failure?: string): void {
    const { id, conversation } = answer;
    const lines = answerLines(answer);
    const isKept = lines.length === 0 || this.#conversations.append(conversation.id, ...lines);
    const error = failure ?? (isKept ? undefined : notKept());
    if (error) return void this.#fail(conversation.id, error, id);
    this.#tell({ kind: "done", conversationId: conversation.id, messageId: id });
    if (conversation.title === DEFAULT_CONVERSATION_TITLE) void this.#name(answer);
  }

  async #name({ conversation: { id, model }, subject }: Answer): Promise<void> {
    const title = (await generateTitle(subject, model)) || beginningOf(subject);
    // The person may have named or deleted the conversation meanwhile.
    if (this.#conversations.read(id)?.title !== DEFAULT_CONVERSATION_TITLE) return;
    if (this.#conversations.append(id, { type: "title", title, at: Date.now() })) {
      this.#tell({ kind: "title", conversationId: id, title });
    }
  }

  #fail(conversationId: string, error: string, messageId?: string): undefined {
    this.#tell({ kind: "error", conversationId, ...(messageId && { messageId }), error });
  }
}

/** The conversation with the chosen model, which it keeps; "" for the present one. */
const withModel = (conversation: ChatConversation, chosen: string): ChatConversation => ({
  ...conversation,
  model: chosen.trim() || conversation.model,
});

function modelLines(conversation: ChatConversation, chosen: string): LogLine[] {
  const { model } = withModel(conversation, chosen);
  return model === conversation.model ? [] : [{ type: "model", model, at: Date.now() }];
}

function newMessage(content: string, attachments: ChatImage[]): ChatMessage {
  return { id: randomUUID(), role: "user", content, createdAt: Date.now(), attachments };
}

function answerMessage({ id, text }: Answer): ChatMessage {
  return { id, role: "assistant", content: text, createdAt: Date.now(), attachments: [] };
}

/** Removes the earlier answer to the same question, if it is still there. */
const cutLines = ({ replaces }: Answer): LogLine[] =>
  replaces === undefined ? [] : [{ type: "truncate", fromMessageId: replaces, at: Date.now() }];

/** The whole answer for the log; nothing as long as it has no text. */
const answerLines = (answer: Answer): LogLine[] =>
  answer.text === "" ? [] : [...cutLines(answer), messageLine(answerMessage(answer))];

const imagesOf = (messages: readonly ChatMessage[]) => messages.flatMap(({ attachments }) => attachments);

function outcomeOf({ abort }: Answer, failure: string | undefined): ChatTurnReport["outcome"] {
  if (abort.signal.aborted) return "cancelled";
  return failure === undefined ? "completed" : "failed";
}

function failureText(error: unknown, { text, conversation }: Answer): string {
  if (text !== "") return connectionLost();
  const hasImages = imagesOf(conversation.messages).length > 0;
  return hasImages && refusesImageInput(error) ? imagesUnsupported() : friendlyMessage(error);
}

/** A name for a conversation when the model has provided none. */
function beginningOf(subject: string): string {
  const characters = [...subject.replace(/\s+/g, " ").trim()];
  const beginning = characters.slice(0, MAX_TITLE_CHARACTERS).join("");
  return characters.length > MAX_TITLE_CHARACTERS ? `${beginning.trimEnd()}…` : beginning;
}

const imagesSubject = (count: number) =>
  count === 1
    ? t("Imagem enviada sem texto", "Image sent without text")
    : t("Imagens enviadas sem texto", "Images sent without text");

const conversationMissing = () => t("Conversa não encontrada.", "Chat not found.");

const notKept = () =>
  t(
    "Não foi possível salvar a conversa. Confira o espaço em disco e tente novamente.",
    "Couldn't save the chat. Check the disk space and try again.",
  );

const connectionLost = () =>
  t(
    "A conexão caiu no meio da resposta. O trecho recebido até aqui continua na conversa e será substituído quando você tentar de novo. Confira sua internet e clique em Tentar novamente.",
    "The connection dropped during the response. The text received so far remains in the chat and will be replaced when you try again. Check your internet connection and click Try again.",
  );
