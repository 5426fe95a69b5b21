import {
  enumeration,
  type InputOf,
  integer,
  list,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** How much care goes into an image. */
export const Quality = enumeration({
  Low: "low",
  Medium: "medium",
  High: "high",
  Auto: "auto",
  Standard: "standard",
  Hd: "hd",
});
export type Quality = ValueOf<typeof Quality>;

/** Whether images come as links or as data. */
export const ImageGenerationRequestResponseFormat = enumeration({ Url: "url", B64Json: "b64_json" });
export type ImageGenerationRequestResponseFormat = ValueOf<typeof ImageGenerationRequestResponseFormat>;

/** The size of an image in pixels. */
export const Size = enumeration({
  TwoHundredAndFiftySixx256: "256x256",
  FiveHundredAndTwelvex512: "512x512",
  OneThousandAndTwentyFourx1024: "1024x1024",
  OneThousandAndTwentyFourx1536: "1024x1536",
  OneThousandFiveHundredAndThirtySixx1024: "1536x1024",
  OneThousandSevenHundredAndNinetyTwox1024: "1792x1024",
  OneThousandAndTwentyFourx1792: "1024x1792",
  Auto: "auto",
});
export type Size = ValueOf<typeof Size>;

/** Whether an image looks dramatic or natural. */
export const Style = enumeration({ Vivid: "vivid", Natural: "natural" });
export type Style = ValueOf<typeof Style>;

/** The file format of an image. */
export const OutputFormat = enumeration({ Png: "png", Webp: "webp", Jpeg: "jpeg" });
export type OutputFormat = ValueOf<typeof OutputFormat>;

/** Asks for images from a prompt. */
export const ImageGenerationRequest = object({
  model: withDefault(string, "auto"),
  prompt: string,
  n: withDefault(integer, 1),
  quality: withDefault(Quality, "auto"),
  response_format: withDefault(ImageGenerationRequestResponseFormat, "url"),
  size: withDefault(Size, "1024x1024"),
  style: withDefault(Style, "vivid"),
  output_format: optional(OutputFormat),
  user: optional(string),
});
export interface ImageGenerationRequest extends InputOf<typeof ImageGenerationRequest> {}

/** One generated image, as a link or as data. */
export const ImageGenerationResponseData = object({
  url: optional(string),
  b64_json: optional(string),
  revised_prompt: optional(string),
});
export interface ImageGenerationResponseData extends ValueOf<typeof ImageGenerationResponseData> {}

/** The generated images. */
export const ImageGenerationResponse = object({
  created: number,
  data: list(ImageGenerationResponseData),
});
export interface ImageGenerationResponse extends ValueOf<typeof ImageGenerationResponse> {}

/** Further names of the forms above, one for each model that uses them. */
export { OutputFormat as ImageGenerationToolDefinitionOutputFormat };
