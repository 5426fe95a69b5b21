import { Icon, type IconName } from "./icons.tsx";

interface IconButtonProps {
  icon: IconName;
  name: string;
  disabled?: boolean | undefined;
  pressed?: boolean | undefined;
  press: (event: MouseEvent) => void;
}

/** A button with only an icon; its name is a tooltip and read by screen readers. */
export function IconButton({ icon, name, disabled, pressed, press }: IconButtonProps) {
  return (
    <button
      type="button"
      class="button only-icon"
      aria-label={name}
      title={name}
      disabled={disabled}
      aria-pressed={pressed}
      onClick={press}
    >
      <Icon name={icon} />
    </button>
  );
}
