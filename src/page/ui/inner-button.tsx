import { Icon, type IconName } from "./icons.tsx";

interface InnerButtonProps {
  icon: IconName;
  name: string;
  isPressed?: boolean;
  /** What Enter does on the stop around it. */
  isMain?: boolean;
  press: () => void;
}

/** An icon button inside a stop of a list: the arrows lead from the stop to it. */
export function InnerButton({ icon, name, isPressed, isMain, press }: InnerButtonProps) {
  return (
    <button
      type="button"
      class="button only-icon"
      data-inner
      data-main={isMain}
      tabIndex={-1}
      aria-label={name}
      title={name}
      aria-pressed={isPressed}
      onClick={press}
    >
      <Icon name={icon} />
    </button>
  );
}
