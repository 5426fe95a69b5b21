import { isCustomModel } from "../../shared/models/harness-provider.ts";
import { PERMISSION_MODES, type PermissionMode } from "../../shared/settings/settings.ts";
import { text } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";
import { ChoiceMenu } from "../ui/surfaces/popup.tsx";

interface MenuProps<T> {
  chosen: T;
  choose: (value: T) => void;
  /** Set where "Model" alone would be unclear. */
  name?: string;
  class?: string;
}

interface ModelMenuProps extends MenuProps<string> {
  /** Without the person's own providers, which are only available on their computer. */
  ofAccount?: boolean;
  /** The menu selects the default model itself. */
  isUsual?: boolean;
}

/** Said of a model that was chosen once and is not offered any more. */
export const goneModelText = () => text("Não existe mais", "No longer exists");

/** Selects an agent's model; "" for the default. */
export function ModelMenu({
  chosen,
  name = text("Modelo", "Model"),
  ofAccount = false,
  isUsual = false,
  ...menu
}: ModelMenuProps) {
  const { models, settings } = useWorkbench();
  const { model: own } = settings.current.value;
  const standard = (!isUsual && !(ofAccount && isCustomModel(own)) && own) || models.usual.value;
  const offered = models.offered.value.filter((model) => !(ofAccount && isCustomModel(model)));
  // A model that is no longer available stays selected until the person chooses another.
  const ids = chosen && !offered.includes(chosen) ? [chosen, ...offered] : offered;
  const usual = {
    value: "",
    label: text("Modelo padrão", "Default model"),
    ...(standard && { detail: models.nameOf(standard) }),
  };
  const choices = [
    usual,
    ...ids.map((id) => ({
      value: id,
      label: models.nameOf(id),
      ...(models.isGone(id) && { detail: goneModelText() }),
    })),
  ];
  return <ChoiceMenu name={name} choices={choices} chosen={chosen} {...menu} />;
}

/** Selects what an agent may do without asking. */
export function PermissionMenu({
  name = text("Permissões", "Permissions"),
  ...menu
}: MenuProps<PermissionMode>) {
  const choices = PERMISSION_MODES.map((mode) => ({ value: mode, ...MODES[mode]() }));
  return <ChoiceMenu name={name} choices={choices} {...menu} />;
}

const MODES: Record<PermissionMode, () => { label: string; detail: string }> = {
  "always-ask": () => ({
    label: text("Perguntar sempre", "Always ask"),
    detail: text("Você aprova cada passo do agente", "You approve each step of the agent"),
  }),
  auto: () => ({
    label: text("Automático", "Automatic"),
    detail: text(
      "Alterações e comandos de leitura não pedem aprovação",
      "File changes and read-only commands don't need approval",
    ),
  }),
  "accept-files": () => ({
    label: text("Aceitar alterações", "Accept changes"),
    detail: text(
      "Alterações não pedem aprovação; comandos pedem",
      "File changes don't need approval; commands do",
    ),
  }),
  bypass: () => ({
    label: text("Nunca perguntar", "Never ask"),
    detail: text("Nada pede aprovação", "Nothing needs approval"),
  }),
};
