import type { ChartConfiguration, ChartDataset, ChartType, ScaleOptionsByType } from "chart.js";
import labelsPlugin from "chartjs-plugin-datalabels";
import { uiLocale } from "../../shared/language/ui-language.ts";
import { oneLine } from "../../shared/text/cut-text.ts";
import { cellText } from "./cell-text.ts";
import { textColorOn, visibleColor } from "./chart-colors.ts";
import type { Axis, Chart, Series } from "./drawings.ts";

const [MAX_LABEL_CHARS, MAX_TITLE_CHARS] = [28, 60];
/** Below this width, the legend stands under the chart instead of beside it. */
const LEGEND_ROOM = 420;
/** The width of a letter in labels with some room around them, and the height of a line with its distance to others. */
const [CHARACTER, LABEL_HEIGHT] = [7.5, 28];
/** From so many points on, lines are thin. */
const MANY_POINTS = 150;
/** More labels than this can't be read, and comparing their places would take long. */
const MAX_POINT_LABELS = 400;

export interface Look {
  text: string;
  muted: string;
  line: string;
  page: string;
  /** The colours of the series, in their order. */
  series: string[];
  font: string;
}

interface Size {
  width: number;
  height: number;
}

/** What the parts of the options are made from. */
interface Sketch extends Chart {
  look: Look;
  size: Size;
  /** The categories, cut so that they fit beside each other. */
  names: string[];
  isRound: boolean;
  isScatter: boolean;
  isStacked: boolean;
  hasLabels: boolean;
  format(value: number, code: string): string;
}

/** Tells the library that draws charts how this one looks. */
export function chartOptions(chart: Chart, look: Look, size: Size): ChartConfiguration {
  const { categories, series, legend, isHorizontal, startsIn1904 } = chart;
  const locale = uiLocale();
  const kind = series[0]?.kind ?? "bar";
  const sketch: Sketch = {
    ...{ ...chart, look, size },
    names: categories.map((text) => oneLine(text, MAX_LABEL_CHARS)),
    isRound: kind === "pie" || kind === "doughnut",
    isScatter: kind === "scatter" || kind === "bubble",
    isStacked: series.some(({ stacking }) => stacking !== "none"),
    hasLabels: series.some(isLabelled) && series.length * categories.length <= MAX_POINT_LABELS,
    format: (value, code) =>
      code
        ? cellText(String(value), "n", code, { startsIn1904, locale })
        : value.toLocaleString(locale, { maximumFractionDigits: 4 }),
  };
  // The labels of lying bars and the names around a pie need the room beside them.
  const isBeside = size.width >= LEGEND_ROOM && !isHorizontal && !hasNamesAround(sketch);
  return {
    type: typeOf(kind),
    plugins: [labelsPlugin],
    data: {
      labels: sketch.names,
      datasets: series.map((one, index) => datasetOf(one, index, sketch) as unknown as ChartDataset),
    },
    options: {
      ...{ locale, animation: false, responsive: false, indexAxis: isHorizontal ? "y" : "x" },
      color: look.muted,
      font: { family: look.font, size: 11.5 },
      layout: { padding: { right: isHorizontal && sketch.hasLabels ? 24 : 4 } },
      scales: scalesOf(sketch) as Record<string, ScaleOptionsByType<never>>,
      plugins: {
        legend: {
          display: legend !== undefined,
          position: isBeside || legend === "top" ? (legend ?? "right") : "bottom",
          labels: {
            ...{ boxWidth: 10, boxHeight: 10, color: look.muted },
            sort: (one, other) => (one.datasetIndex ?? 0) - (other.datasetIndex ?? 0),
          },
        },
        tooltip: {
          callbacks: { label: ({ datasetIndex, dataIndex }) => hintFor(sketch, datasetIndex, dataIndex) },
        },
      },
    },
  };
}

const typeOf = (kind: Series["kind"]): ChartType => (kind === "area" ? "line" : kind);

const isLabelled = ({ labels }: Series) => labels.hasName || labels.hasValue || labels.hasShare;

const hasNamesAround = ({ series, isRound, hasLabels }: Sketch) =>
  isRound && hasLabels && series.some(({ labels }) => labels.hasName);

/** What is said of the point under the pointer. */
function hintFor({ series, axes, names, isRound, format }: Sketch, of: number, at: number): string {
  const { name = "", values = [], across, format: code = "" } = series[of] ?? {};
  const value = format(values[at] ?? 0, code);
  if (across) return `${name} (${format(across[at] ?? 0, axes[0]?.format ?? "")}; ${value})`;
  return `${isRound ? names[at] : name}: ${value}`;
}

/** The library knows by the first letter which way a scale goes. */
function scaleNames(isHorizontal: boolean) {
  const [along, up] = isHorizontal ? ["y", "x"] : ["x", "y"];
  return { along, valuesOf: (axis: number) => (axis > 1 ? `${up}${axis}` : `${up}`) };
}

function scalesOf(sketch: Sketch): Record<string, unknown> {
  const { series, axes, look, isRound, isScatter, isHorizontal } = sketch;
  if (isRound) return {};
  if (series[0]?.kind === "radar") {
    const lines = { color: look.line };
    const ticks = { color: look.muted, backdropColor: "transparent", maxTicksLimit: 5 };
    return {
      r: { beginAtZero: true, grid: lines, angleLines: lines, pointLabels: { color: look.muted }, ticks },
    };
  }
  const { along, valuesOf } = scaleNames(isHorizontal);
  const used = [...new Set(series.map(({ axis }) => axis))];
  return {
    [`${along}`]: isScatter ? valueScale(sketch, axes[0], 0) : categoryScale(sketch),
    ...Object.fromEntries(used.map((at) => [valuesOf(at), valueScale(sketch, axes[at], at)])),
  };
}

const titleOf = (axis: Axis | undefined, { muted }: Look) => ({
  display: Boolean(axis?.title),
  text: oneLine(axis?.title ?? "", MAX_TITLE_CHARS),
  color: muted,
});

function categoryScale({ series, axes, names, look, size, isHorizontal, isStacked }: Sketch) {
  const [axis] = axes;
  // The library gives labels beside the chart half of its width.
  const room = isHorizontal ? size.width / 2 : (size.width * 0.66) / names.length;
  const labels = brokenLabels(names, room / CHARACTER) ?? names;
  return {
    type: "category",
    axis: isHorizontal ? "y" : "x",
    display: axis?.isShown ?? true,
    // The first of several lying bars is the lowest.
    reverse: isHorizontal !== (axis?.isReversed ?? false),
    stacked: isStacked,
    offset: series.some(({ kind }) => kind === "bar"),
    title: titleOf(axis, look),
    grid: { display: false },
    border: { color: look.line },
    ticks: { color: look.muted, maxRotation: 45, callback: (value: number) => labels[value] ?? "" },
  };
}

/** The labels in lines of so many characters, broken between words; undefined if one doesn't fit. */
function brokenLabels(names: readonly string[], chars: number): string[][] | undefined {
  const broken = names.map((name) => {
    const lines: string[] = [];
    for (const word of name.split(" ")) {
      const longer = `${lines.at(-1)} ${word}`;
      if (lines.length > 0 && longer.length <= chars) lines[lines.length - 1] = longer;
      else lines.push(word);
    }
    return lines;
  });
  const isFitting = (lines: string[]) => lines.length <= 3 && lines.every(({ length }) => length <= chars);
  return broken.every(isFitting) ? broken : undefined;
}

/** The scale for the axis in this place of the chart's list. */
function valueScale(sketch: Sketch, axis: Axis | undefined, at: number) {
  const { series, look, size, isHorizontal, isScatter, isStacked, hasLabels, format } = sketch;
  const lies = isHorizontal || (isScatter && at === 0);
  const own = series.filter((one) => at === 0 || one.axis === at);
  const points = own.flatMap(({ across, values }) => (at === 0 ? (across ?? []) : values));
  const known = points.filter((value) => value !== null);
  const [least, most] = [Math.min(...known), Math.max(...known)];
  const longest = format(Math.max(-least, most), axis?.format ?? "").length + 2;
  const room = lies ? (size.width * 0.7) / (longest * CHARACTER) : size.height / LABEL_HEIGHT - 2;
  const isLogarithmic = axis?.isLogarithmic ?? false;
  return {
    type: isLogarithmic ? "logarithmic" : "linear",
    axis: lies ? "x" : "y",
    position: (lies ? ["bottom", "top"] : ["left", "right"])[Number(axis?.isOpposite ?? false)],
    display: axis?.isShown ?? true,
    reverse: axis?.isReversed ?? false,
    stacked: isStacked,
    // As spreadsheet programs do, unless all values are about the same.
    beginAtZero: isStacked || most - least > most / 6,
    min: axis?.least,
    max: axis?.most ?? (own.some(({ stacking }) => stacking === "shares") ? 1 : undefined),
    ...(hasLabels && { grace: isHorizontal ? "20%" : "8%" }),
    title: titleOf(axis, look),
    grid: { display: at === 1 || (axis?.hasLines ?? false), color: look.line },
    border: { display: false },
    ticks: {
      ...{ color: look.muted, autoSkip: lies || isLogarithmic, maxRotation: 0 },
      maxTicksLimit: Math.min(11, Math.max(3, Math.floor(room))),
      ...(axis?.format && { callback: (value: number) => format(value, axis.format) }),
    },
  };
}

function datasetOf(series: Series, index: number, sketch: Sketch) {
  const { look, isRound, isHorizontal, hasLabels } = sketch;
  const { kind, name, values, color, pointColors, across, sizes, stacking, axis } = series;
  const colorAt = (own: string | number | undefined, at: number) =>
    typeof own === "string" ? visibleColor(own, look) : (look.series[(own ?? at) % look.series.length] ?? "");
  const main = colorAt(color, index);
  const fill = values.map((_, at) =>
    isRound || pointColors[at] !== undefined ? colorAt(pointColors[at], at) : main,
  );
  const isFilled = isRound || kind === "bar";
  // These may cover each other.
  const isTransparent = kind === "area" || kind === "bubble" || kind === "radar";
  const { along, valuesOf } = scaleNames(isHorizontal);
  const largest = Math.max(1, ...(sizes ?? []).map((size) => Math.abs(size ?? 0)));
  const radius = (at: number) => 3 + 17 * Math.sqrt(Math.abs(sizes?.[at] ?? 0) / largest);
  return {
    type: typeOf(kind),
    label: oneLine(name, MAX_LABEL_CHARS),
    data: across
      ? values.map((y, at) => ({ x: across[at] ?? Number.NaN, y: y ?? Number.NaN, r: radius(at) }))
      : drawnValues(series, sketch),
    ...(!isRound &&
      kind !== "radar" && { [`${along}AxisID`]: along, [`${valuesOf(1)}AxisID`]: valuesOf(axis) }),
    // The library would also stack the lines above stacked bars.
    ...(kind === "line" && stacking === "none" && { stack: `line ${index}` }),
    ...(kind === "area" && { fill: stacking === "none" ? "origin" : "stack" }),
    backgroundColor: isFilled ? fill : isTransparent ? `${main}${kind === "radar" ? "33" : "99"}` : main,
    borderColor: isRound ? look.page : isFilled ? fill : main,
    // Leaves room for the labels, which stand outside.
    ...(isRound && hasLabels && { radius: "75%" }),
    borderWidth: isRound ? 1 : kind === "bar" ? 0 : values.length > MANY_POINTS ? 1 : 2,
    showLine: series.hasLine,
    ...{ pointRadius: series.hasMarkers ? 3 : 0, pointHitRadius: 8 },
    tension: series.isSmooth ? 0.35 : 0,
    // Lines lie above bars and areas.
    order: kind === "line" || kind === "scatter" ? 0 : 1,
    maxBarThickness: 80,
    datalabels: pointLabels(series, main, sketch),
  };
}

const shareOf = (value: number, values: readonly (number | null)[]) => {
  const whole = values.reduce<number>((sum, one) => sum + Math.abs(one ?? 0), 0);
  return whole ? value / whole : 0;
};

function drawnValues({ values, stacking }: Series, { series }: Sketch): (number | null)[] {
  if (stacking !== "shares") return values;
  return values.map((value, at) =>
    shareOf(
      value ?? 0,
      series.map((one) => one.values[at] ?? null),
    ),
  );
}

/** The texts beside the points, or in stacked ones. */
function pointLabels(series: Series, color: string, { names, look, hasLabels, format }: Sketch) {
  const { values, labels, stacking, format: code } = series;
  const isInside = stacking !== "none";
  return {
    // Leaves out those that would cover others.
    display: hasLabels && isLabelled(series) ? "auto" : false,
    color: isInside ? textColorOn(color, look) : look.text,
    ...{ font: { size: 10.5 }, padding: 1 },
    ...(!isInside && { anchor: "end", align: "end", offset: 2 }),
    formatter: (_: unknown, { dataIndex: at }: { dataIndex: number }) => {
      const value = values[at] ?? 0;
      const parts = [
        labels.hasName && names[at],
        labels.hasValue && format(value, code),
        labels.hasShare && format(shareOf(value, values), "0%"),
      ];
      return parts.filter(Boolean).join(" · ");
    },
  };
}
