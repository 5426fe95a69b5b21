import {
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  object,
  optional,
  string,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** The token of the Telegram bot that a connector answers through. */
export const Credentials = object({
  bot_token: string,
});
export interface Credentials extends InputOf<typeof Credentials> {}

/** How a connector decides who may write to its agent: by a list of those allowed. */
export const CreateTelegramAgentConnectorRequestMode = enumeration({ Allowlist: "allowlist" });
export type CreateTelegramAgentConnectorRequestMode = ValueOf<typeof CreateTelegramAgentConnectorRequestMode>;

/** The Telegram chats that may reach the agent. */
export const CreateTelegramAgentConnectorRequestAccess = object({
  mode: CreateTelegramAgentConnectorRequestMode,
  chat_ids: list(integer),
});
export interface CreateTelegramAgentConnectorRequestAccess
  extends InputOf<typeof CreateTelegramAgentConnectorRequestAccess> {}

/** Connects an agent to a Telegram bot. */
export const CreateTelegramAgentConnectorRequest = object({
  provider: literal("telegram"),
  name: optional(string),
  credentials: Credentials,
  access: CreateTelegramAgentConnectorRequestAccess,
  drop_pending_updates: withDefault(literal(true), true),
});
export interface CreateTelegramAgentConnectorRequest
  extends InputOf<typeof CreateTelegramAgentConnectorRequest> {}

/** The access token and secret of the WhatsApp business app. */
export const CreateWhatsAppAgentConnectorRequestCredentials = object({
  access_token: string,
  app_secret: string,
});
export interface CreateWhatsAppAgentConnectorRequestCredentials
  extends InputOf<typeof CreateWhatsAppAgentConnectorRequestCredentials> {}

/** The WhatsApp business account and number that the connector serves. */
export const Account = object({
  app_id: string,
  whatsapp_business_account_id: string,
  phone_number_id: string,
});
export interface Account extends InputOf<typeof Account> {}

/** The WhatsApp users who may reach the agent. */
export const CreateWhatsAppAgentConnectorRequestAccess = object({
  mode: CreateTelegramAgentConnectorRequestMode,
  user_ids: list(string),
});
export interface CreateWhatsAppAgentConnectorRequestAccess
  extends InputOf<typeof CreateWhatsAppAgentConnectorRequestAccess> {}

/** Connects an agent to a WhatsApp business number. */
export const CreateWhatsAppAgentConnectorRequest = object({
  provider: literal("whatsapp"),
  name: optional(string),
  credentials: CreateWhatsAppAgentConnectorRequestCredentials,
  account: Account,
  access: CreateWhatsAppAgentConnectorRequestAccess,
});
export interface CreateWhatsAppAgentConnectorRequest
  extends InputOf<typeof CreateWhatsAppAgentConnectorRequest> {}

/** Connects an agent to a chat service. */
export const CreateAgentConnectorRequest = union(
  CreateTelegramAgentConnectorRequest,
  CreateWhatsAppAgentConnectorRequest,
);
export type CreateAgentConnectorRequest = InputOf<typeof CreateAgentConnectorRequest>;

/** Names the WhatsApp app whose webhook is to be set up. */
export const WhatsAppWebhookSetupRequest = object({
  app_id: string,
});
export interface WhatsAppWebhookSetupRequest extends InputOf<typeof WhatsAppWebhookSetupRequest> {}

/** Marks a record as the webhook settings of a WhatsApp app. */
export const WhatsAppWebhookSetupObject = enumeration({
  AgentConnectorWhatsappWebhookSetup: "agent.connector.whatsapp_webhook_setup",
});
export type WhatsAppWebhookSetupObject = ValueOf<typeof WhatsAppWebhookSetupObject>;

/** What to enter at WhatsApp so that its messages reach the agent connectors. */
export const WhatsAppWebhookSetup = object({
  object: WhatsAppWebhookSetupObject,
  app_id: string,
  callback_url: string,
  verify_token: string,
});
export interface WhatsAppWebhookSetup extends ValueOf<typeof WhatsAppWebhookSetup> {}

/** Further names of the forms above, one for each model that uses them. */
export { CreateTelegramAgentConnectorRequestMode as CreateWhatsAppAgentConnectorRequestMode };
