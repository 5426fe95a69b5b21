/*
 * Holds the words of the chat area in Portuguese and English. Entries are functions, so `text`
 * runs when the words are needed and not when the module loads. Portuguese is the first argument
 * and English the second, an order that new entries have to keep.
 */
import { text } from "../../language.ts";

export const texts = {
  conversation: () => text("Conversa", "Conversation"),
  none: () => text("As conversas que você começar aparecem aqui.", "Chats you start appear here."),
  today: () => text("Hoje", "Today"),
  // Covers the six days before today, not the calendar week.
  thisWeek: () => text("Esta semana", "This week"),
  earlier: () => text("Antes", "Earlier"),
  name: () => text("Nome da conversa", "Chat name"),

  more: () => text("Mais", "More"),
  rename: () => text("Renomear", "Rename"),
  // The dots announce the dialog that follows; `deleteNow`, the button that really deletes, has
  // none.
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: () => text("Excluir esta conversa?", "Delete this chat?"),
  deleteDetail: (title: string) =>
    text(
      `A conversa “${title}” e suas imagens são apagadas.`,
      `The chat “${title}” and its images are deleted.`,
    ),
  deleteNow: () => text("Excluir", "Delete"),
  cancel: () => text("Cancelar", "Cancel"),

  begin: () =>
    text(
      "Pergunte algo que não precise dos seus arquivos: o modelo responde na hora, sem o agente.",
      "Ask something that doesn't need your files: the model answers right away, without the agent.",
    ),
  reading: () => text("Lendo…", "Reading…"),
  // Stands in for an answer that has no entry yet.
  thinking: () => text("Pensando…", "Thinking…"),
  earlierMessages: () => text("Mostrar mensagens anteriores", "Show earlier messages"),
  edit: () => text("Editar", "Edit"),
  editWarning: () =>
    text("Tudo o que veio depois desta mensagem é apagado.", "Everything after this message is deleted."),
  tryAgain: () => text("Tentar novamente", "Try again"),

  // Announced, not drawn, when answering ends without a problem.
  answered: () => text("Resposta pronta", "Answer ready"),

  message: () => text("Mensagem", "Message"),
  placeholder: () => text("Pergunte algo", "Ask something"),
  send: () => text("Enviar", "Send"),
  stop: () => text("Parar", "Stop"),
  model: () => text("Modelo", "Model"),
  usualModel: () => text("Modelo padrão", "Default model"),
  attach: () => text("Anexar imagens", "Attach images"),
  drop: () => text("Solte para anexar", "Drop to attach"),
  // Also the heading of a question without text.
  pictures: () => text("Imagens", "Images"),
  // Counts from one, so callers add one to an index.
  picture: (number: number) => text(`Imagem ${number}`, `Image ${number}`),
  // Used for files of another type and for images that can't be decoded. The tests match the first
  // Portuguese words of this text and of `tooLargeTogether`, so both have to change together with
  // them.
  notAPicture: () =>
    text(
      "Só imagens PNG, JPEG, WebP e GIF podem ser anexadas.",
      "Only PNG, JPEG, WebP and GIF images can be attached.",
    ),
  takesNoImages: () =>
    text(
      "O modelo escolhido não trabalha com imagens. Escolha outro para esta mensagem.",
      "The selected model doesn't work with images. Choose another one for this message.",
    ),
  // Concerns a single file; `tooLargeTogether` is about the sum of a message.
  tooLarge: () => text("A imagem é grande demais.", "That image is too large."),
  tooLargeTogether: () =>
    text(
      "Juntas, as imagens são grandes demais para uma mensagem.",
      "Together the images are too large for one message.",
    ),
  // The limit is passed in, so that the words follow the constant.
  tooMany: (most: number) =>
    text(`Uma mensagem pode ter no máximo ${most} imagens.`, `A message can have at most ${most} images.`),
};
