/*
 * Supplies the viewer's wording in Portuguese and English. Each entry is a function, so `t`
 * chooses at the moment of use; constants would be fixed when the module loads, before the viewer
 * has called `setLanguage`.
 */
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
  /** Says what a spreadsheet has besides, but can't be drawn. */
  missing: (kinds: ReadonlySet<"chart" | "picture">) => {
    // Expects at least one kind, since an empty set would get the text about charts;
    // `showWorkbook` checks the size first. Only a set with both kinds reaches the last text.
    if (!kinds.has("picture")) {
      return t(
        "Alguns gráficos da planilha não aparecem aqui.",
        "Some of the spreadsheet's charts are not shown here.",
      );
    }
    if (!kinds.has("chart")) {
      return t(
        "Algumas imagens da planilha não aparecem aqui.",
        "Some of the spreadsheet's pictures are not shown here.",
      );
    }
    return t(
      "Alguns gráficos e imagens da planilha não aparecem aqui.",
      "Some of the spreadsheet's charts and pictures are not shown here.",
    );
  },
  // Empty parts drop out with their separator: "Sales" with North and South gives "Chart Sales:
  // North, South", while no title and no series give just "Chart".
  chart: (title: string, series: readonly string[]) =>
    [title ? `${t("Gráfico", "Chart")} ${title}` : t("Gráfico", "Chart"), series.join(", ")]
      .filter(Boolean)
      .join(": "),
  series: (number: number) => t(`Série ${number}`, `Series ${number}`),
  picture: () => t("Imagem", "Picture"),
  uncalculated: () =>
    t("Algumas fórmulas não puderam ser calculadas.", "Some formulas could not be calculated."),
};
