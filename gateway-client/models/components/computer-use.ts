import {
  enumeration,
  integer,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
} from "../../lib/schema.ts";

/** The mouse button of a click. */
export const Button = enumeration({
  Left: "left",
  Right: "right",
  Wheel: "wheel",
  Back: "back",
  Forward: "forward",
});
export type Button = ValueOf<typeof Button>;

/** How far an item of a conversation is. */
export const Status = enumeration({
  InProgress: "in_progress",
  Completed: "completed",
  Incomplete: "incomplete",
});
export type Status = ValueOf<typeof Status>;

/** One point of a drag, in screen coordinates. */
export const Path = object({
  x: integer,
  y: integer,
});
export interface Path extends ValueOf<typeof Path> {}

/** Presses a mouse button once. */
export const ClickAction = object({
  type: literal("click"),
  button: Button,
  x: integer,
  y: integer,
});
export interface ClickAction extends ValueOf<typeof ClickAction> {}

/** Clicks twice. */
export const DoubleClickAction = object({
  type: literal("double_click"),
  x: integer,
  y: integer,
});
export interface DoubleClickAction extends ValueOf<typeof DoubleClickAction> {}

/** Drags the pointer along a path. */
export const DragAction = object({
  type: literal("drag"),
  path: list(Path),
});
export interface DragAction extends ValueOf<typeof DragAction> {}

/** Presses keys together. */
export const KeyPressAction = object({
  type: literal("keypress"),
  keys: list(string),
});
export interface KeyPressAction extends ValueOf<typeof KeyPressAction> {}

/** Moves the pointer. */
export const MoveAction = object({
  type: literal("move"),
  x: integer,
  y: integer,
});
export interface MoveAction extends ValueOf<typeof MoveAction> {}

/** Asks for a picture of the screen. */
export const ScreenshotAction = object({
  type: literal("screenshot"),
});
export interface ScreenshotAction extends ValueOf<typeof ScreenshotAction> {}

/** Scrolls with the pointer at a place. */
export const ScrollAction = object({
  type: literal("scroll"),
  scroll_x: integer,
  scroll_y: integer,
  x: integer,
  y: integer,
});
export interface ScrollAction extends ValueOf<typeof ScrollAction> {}

/** Types a text. */
export const TypeAction = object({
  type: literal("type"),
  text: string,
});
export interface TypeAction extends ValueOf<typeof TypeAction> {}

/** Gives the screen time to change. */
export const WaitAction = object({
  type: literal("wait"),
});
export interface WaitAction extends ValueOf<typeof WaitAction> {}

/** What a model wants done on the screen. */
export const ComputerAction = tagged(
  "type",
  ClickAction,
  DoubleClickAction,
  DragAction,
  KeyPressAction,
  MoveAction,
  ScreenshotAction,
  ScrollAction,
  TypeAction,
  WaitAction,
);
export type ComputerAction = ValueOf<typeof ComputerAction>;

/** A doubt about an action, for a person to settle before it is done. */
export const PendingSafetyCheck = object({
  code: string,
  id: string,
  message: string,
});
export interface PendingSafetyCheck extends ValueOf<typeof PendingSafetyCheck> {}

/** Asks for one action on the screen. */
export const ComputerToolCall = object({
  type: literal("computer_call"),
  id: string,
  call_id: string,
  action: ComputerAction,
  pending_safety_checks: list(PendingSafetyCheck),
  status: Status,
});
export interface ComputerToolCall extends ValueOf<typeof ComputerToolCall> {}

/** A request for an action on the screen, as a conversation stores it. */
export const ComputerToolCallWithId = object({
  type: literal("computer_call"),
  id: string,
  call_id: string,
  action: ComputerAction,
  pending_safety_checks: list(PendingSafetyCheck),
  status: Status,
  response_id: optional(nullable(string)),
  metadata: optional(nullable(map(string))),
});
export interface ComputerToolCallWithId extends ValueOf<typeof ComputerToolCallWithId> {}

/** A picture of the screen, as a stored file or an address. */
export const ComputerScreenshot = object({
  type: literal("computer_screenshot"),
  file_id: optional(string),
  image_url: optional(string),
});
export interface ComputerScreenshot extends ValueOf<typeof ComputerScreenshot> {}

/** A doubt about an action that a person has settled; its id is enough to name it. */
export const AcknowledgedSafetyCheck = object({
  id: string,
  code: optional(nullable(string)),
  message: optional(nullable(string)),
});
export interface AcknowledgedSafetyCheck extends ValueOf<typeof AcknowledgedSafetyCheck> {}

/** The screen after an action. */
export const ComputerToolCallOutput = object({
  type: literal("computer_call_output"),
  call_id: string,
  output: ComputerScreenshot,
  acknowledged_safety_checks: optional(list(AcknowledgedSafetyCheck)),
  id: optional(string),
  status: optional(Status),
});
export interface ComputerToolCallOutput extends ValueOf<typeof ComputerToolCallOutput> {}

/** The screen after an action, as a conversation stores it. */
export const ComputerToolCallOutputWithId = object({
  type: literal("computer_call_output"),
  call_id: string,
  output: ComputerScreenshot,
  acknowledged_safety_checks: optional(list(AcknowledgedSafetyCheck)),
  id: string,
  status: optional(Status),
  response_id: optional(nullable(string)),
  metadata: optional(nullable(map(string))),
});
export interface ComputerToolCallOutputWithId extends ValueOf<typeof ComputerToolCallOutputWithId> {}

/** Offers a model a screen of a given size. */
export const ComputerUseToolDefinition = object({
  type: literal("computer_use_preview"),
  display_height: integer,
  display_width: integer,
  environment: string,
});
export interface ComputerUseToolDefinition extends ValueOf<typeof ComputerUseToolDefinition> {}
