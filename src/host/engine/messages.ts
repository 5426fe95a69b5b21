/*
 * Builds the texts the engine shows or throws, in Portuguese or English. Each text is a function
 * and not a constant, so `t` picks the language when the text is needed and a language set after
 * the import still counts. The Portuguese wording comes first and the English one second, and both
 * have to be changed together. Some English fragments are matched by the engine's tests, so
 * rewording them can break a test.
 */
import { productName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";

// Texts that several files of the engine use, or that callers rely on.

export const partTruncationMarker = () =>
  `\n${t(
    "… [instantâneo canônico truncado; a saída transmitida continua]",
    "… [canonical snapshot truncated; streamed output continues]",
  )}`;

export const noOutputNote = () =>
  t(
    "O modelo encerrou o turno sem resposta visível. Tente reformular o pedido.",
    "The model ended the turn without a visible response. Try rephrasing your request.",
  );

export const cutShortNote = () =>
  t(
    "A resposta parou no limite de tokens do modelo. Peça a continuação se faltar algo.",
    "The answer stopped at the model's token limit. Ask for the rest if something is missing.",
  );

export const busyHistory = () =>
  t(
    "O histórico não pôde ser lido porque a sessão está ocupada. Tente novamente em instantes.",
    "The history couldn't be read because the session is busy. Try again in a moment.",
  );

/**
 * The product name is asked for at each call too, once for either language.
 */
export const childGoneQuestion = () =>
  t(
    `O agente do ${productName()} foi encerrado antes da resposta. Envie a mensagem novamente.`,
    `The ${productName()} agent exited before receiving the answer. Send the message again.`,
  );

export const changedSteerPolicy = () =>
  t(
    "A mensagem não foi enfileirada porque o modo ou a política de permissões mudou. Aguarde o turno atual terminar e envie novamente.",
    "The message was not queued because its mode or permission policy changed. Wait for the current turn to finish and send it again.",
  );

/**
 * Used where a message was accepted but the run ended before it was read. A test looks for "Send
 * it again".
 */
export const lostSteering = () =>
  t(
    "A execução terminou antes de o agente ler esta mensagem. Envie-a novamente.",
    "The run ended before the agent read this message. Send it again.",
  );

export const shuttingDown = () => t("A extensão está sendo encerrada.", "The extension is shutting down.");
/**
 * A test compares this whole text, final period included, when a session closes while a follow-up
 * is being admitted.
 */
export const closingSession = () => t("A sessão está sendo encerrada.", "The session is closing.");
export const sessionNotFound = () => t("Sessão não encontrada.", "Session not found.");
export const emptyMessage = () => t("Mensagem vazia.", "Empty message.");

export const subagentsBelongToParent = () =>
  t(
    "Subagentes são controlados pela conversa principal.",
    "Subagents are controlled by their parent conversation.",
  );

/**
 * A start fails with this even if the session that had the identifier was closed before.
 */
export const unsafeFreshSessionIdentity = () =>
  t(
    "O agente reutilizou um identificador de sessão que ainda tem outro proprietário.",
    "The agent reused a session identifier that still has another owner.",
  );

export const excessiveStartupFrames = () =>
  t(
    "O agente excedeu o limite seguro de dados antes de identificar a sessão.",
    "The agent exceeded the safe data limit before identifying the session.",
  );

export const excessiveActiveToolState = () =>
  t(
    "O agente enviou um estado de ferramenta inválido ou excessivo.",
    "The agent sent invalid or excessive tool state.",
  );

export const omittedOutput = () => t("[... saída antiga omitida ...]", "[... older output omitted ...]");

export const omittedText = () => t("[... texto antigo omitido ...]", "[... older text omitted ...]");

/**
 * Shares the words "safe data limit" with the startup text above, so a match on that fragment
 * can't tell the two apart.
 */
export const excessiveTimeline = () =>
  t("O histórico excedeu o limite seguro de dados.", "The history exceeded the safe data limit.");

export const subagentModelUnavailable = () =>
  t(
    "O modelo solicitado não está disponível para o subagente.",
    "The requested model is unavailable to the subagent.",
  );

/**
 * Reading the history and starting a turn both fail with this text under a different account.
 */
export const projectMemoryOwnershipMessage = () =>
  t(
    "Esta conversa pertence a outra conta ou projeto. Volte à conta e ao projeto originais para abri-la.",
    "This conversation belongs to another account or project. Return to the original account and project to open it.",
  );

/**
 * Reported when a running turn is stopped because its preferences are no longer the current ones.
 */
export const projectMemoryChangedMessage = () =>
  t(
    "A memória do projeto ou a conta mudou. Envie a solicitação novamente para usar as preferências atuais.",
    "Project memory or the account changed. Send the request again to use the current preferences.",
  );
