import { Icon, type IconName } from "./icons.tsx";

interface InnerButtonProps {
  icon: IconName;
  name: string;
  isPressed?: boolean;
  /** Enter on the surrounding stop triggers this button. */
  isMain?: boolean;
  press: () => void;
}

/** An icon button inside a stop of a list, reached from there with the arrow keys. */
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
