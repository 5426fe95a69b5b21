import { t } from "../language/ui-language.ts";

/** A host's message when its agent has no model to use. The page recognises it by this text. */
export const noAccess = () =>
  t(
    "O agente deste host não tem conta, chave nem provedor. Em Ajustes, Hosts remotos, use “Transferir ferramentas…”.",
    "The agent on this host has no account, key or provider. In Settings, Remote hosts, use “Transfer tools…”.",
  );
