import type { Place } from "./table-view.ts";

/** A chart or picture on a sheet. */
export interface Drawing extends Place {
  /** How many columns it covers in the file. */
  columns: number;
  /** What it shows, in the author's words. */
  description: string;
  content: Chart | Blob;
}

export interface Chart {
  title: string;
  legend: "top" | "right" | "bottom" | "left" | undefined;
  categories: string[];
  series: Series[];
  /** The first one belongs to the categories, or to the x values of a scatter chart. */
  axes: Axis[];
  /** Whether its bars lie. */
  isHorizontal: boolean;
  /** Whether its dates count from 1904. */
  startsIn1904: boolean;
}

export type SeriesKind = "bar" | "line" | "area" | "pie" | "doughnut" | "scatter" | "bubble" | "radar";

export interface Series {
  kind: SeriesKind;
  name: string;
  values: (number | null)[];
  /** The x values of a scatter or bubble chart. */
  across: (number | null)[] | undefined;
  sizes: (number | null)[] | undefined;
  stacking: "none" | "values" | "shares";
  /** The place of its axis in the chart's list. */
  axis: number;
  /** A number stands for one of the theme's colours; without any, the series' place chooses one. */
  color: string | number | undefined;
  pointColors: (string | number | undefined)[];
  hasLine: boolean;
  hasMarkers: boolean;
  isSmooth: boolean;
  /** What stands beside each point. */
  labels: { hasName: boolean; hasValue: boolean; hasShare: boolean };
  /** The number format of its values. */
  format: string;
}

export interface Axis {
  title: string;
  format: string;
  isShown: boolean;
  isReversed: boolean;
  isLogarithmic: boolean;
  hasLines: boolean;
  /** Whether it stands opposite to its usual side. */
  isOpposite: boolean;
  least: number | undefined;
  most: number | undefined;
}
