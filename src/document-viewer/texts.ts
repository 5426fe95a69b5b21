import { t, uiLocale } from "../shared/language/ui-language.ts";

export const texts = {
  loading: () => t("Abrindo…", "Opening…"),
  page: () => t("Página", "Page"),
  slide: () => t("Slide", "Slide"),
  of: (count: number) =>
    t(`de ${count.toLocaleString(uiLocale())}`, `of ${count.toLocaleString(uiLocale())}`),
  previous: () => t("Anterior", "Previous"),
  next: () => t("Próxima", "Next"),
  zoom: () => t("Zoom", "Zoom"),
  fitWidth: () => t("Largura", "Width"),
  sheets: () => t("Planilhas", "Sheets"),
  slides: () => t("Slides", "Slides"),
  partial: () =>
    t("O documento é grande; só uma parte é mostrada.", "The document is large; only a part is shown."),
  withoutPictures: () =>
    t(
      "Os gráficos e as imagens da planilha não aparecem aqui.",
      "The spreadsheet's charts and pictures are not shown here.",
    ),
  uncalculated: () =>
    t("Algumas fórmulas não puderam ser calculadas.", "Some formulas could not be calculated."),
};
