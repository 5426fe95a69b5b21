import { text } from "../../../ui/text.ts";

export const texts = {
  attachments: () => text("Anexos", "Attachments"),
  attach: () => text("Anexar arquivos", "Attach files"),
  attaching: (name: string) => text(`Anexando ${name}…`, `Attaching ${name}…`),
  remove: (name: string) => text(`Retirar ${name}`, `Remove ${name}`),
  drop: () => text("Solte para anexar", "Drop to attach"),
  enlarge: (name: string) => text(`Ampliar ${name}`, `Enlarge ${name}`),
  copyImage: () => text("Copiar imagem", "Copy image"),
  copied: () => text("Copiada", "Copied"),
  notCopied: () => text("Não foi possível copiar a imagem.", "The image could not be copied."),
  saveImage: () => text("Salvar…", "Save…"),
  close: () => text("Fechar", "Close"),
  gone: () => text("A imagem não está mais aqui.", "The image is no longer here."),
};
