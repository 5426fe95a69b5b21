/*
 * Holds the words of the dictation strip and its button, Portuguese first and English second.
 */
import { text } from "../../language.ts";

export const texts = {
  dictate: () => text("Ditar", "Dictate"),
  listening: () => text("Ouvindo", "Listening"),
  writing: () => text("Escrevendo o que você disse…", "Writing down what you said…"),
  insert: () => text("Inserir", "Insert"),
  cancel: () => text("Cancelar", "Cancel"),
  close: () => text("Fechar", "Close"),
  tryAgain: () => text("Tentar novamente", "Try again"),
  // Shown when the transcription succeeded but came back blank, unlike the failures of the
  // microphone below.
  nothingSaid: () => text("Nada foi entendido na gravação.", "Nothing in the recording could be understood."),
  noMicrophone: () => text("Nenhum microfone foi encontrado.", "No microphone was found."),
  refused: () => text("O acesso ao microfone foi negado.", "Access to the microphone was denied."),
};
