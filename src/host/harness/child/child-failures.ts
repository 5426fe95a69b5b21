/*
 * Builds the messages that the child channel reports when a harness process can't start, stops or
 * sends too much. Each message is a function, so the product name and the language are looked up
 * at the moment of the failure and not on import. The Portuguese text is passed first and the
 * English one second.
 */
import { productName } from "../../../shared/brand/brand-record.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { writeFailure } from "../../state/state-directory.ts";

/**
 * Covers a spawn that throws and one that reports its error later as an event.
 */
export const ompUnavailable = () =>
  t(
    `Não foi possível iniciar o agente do ${productName()}. Verifique a instalação e tente novamente.`,
    `Couldn't start the ${productName()} agent. Check the installation and try again.`,
  );

export const noReadyFrame = () =>
  t(
    `O agente do ${productName()} não respondeu ao iniciar. Verifique a instalação e tente novamente.`,
    `The ${productName()} agent didn't respond during startup. Check the installation and try again.`,
  );

export const startupStopped = () =>
  t("A inicialização do agente foi interrompida.", "Agent startup was stopped.");

/**
 * The channel ends with this once a line exceeds its 16 MiB limit.
 */
export const frameTooLarge = () =>
  t(
    "O agente enviou um frame RPC acima do limite seguro.",
    "The agent sent an RPC frame above the safe limit.",
  );

export const rejected = () =>
  t(`O agente do ${productName()} recusou o comando.`, `The ${productName()} agent rejected the command.`);

export const requestTimedOut = () =>
  t(
    `O agente do ${productName()} não respondeu ao comando a tempo.`,
    `The ${productName()} agent didn't respond to the command in time.`,
  );

/**
 * Also the beginning of `exitMessage`, which appends, for example, " (code 1, signal null)".
 */
export const childGone = () =>
  t(`O processo do agente do ${productName()} foi encerrado.`, `The ${productName()} agent process exited.`);

/** An agent that can't save its conversation exits, so a full disk is named as the reason. */
export const exitMessage = (code: number | null, signal: string | null) =>
  writeFailure(childGone() + t(` (código ${code}, sinal ${signal})`, ` (code ${code}, signal ${signal})`))
    .message;
